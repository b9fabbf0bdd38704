/*
 * Runs the real command line tool against a server in the test's own process. The fixture starts
 * the server on a port of its own and leads the tool there through a configuration file in a
 * temporary folder. A service behind it answers from a table and notes each request as a line of
 * text. Most tests are lists of cases that compare these requests, the output and the exit code
 * exactly. Others send signals, end the server while the tool waits, or leave requests unanswered.
 */
#include <fcntl.h>
#include <gmock/gmock.h>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <future>
#include <map>
#include <mutex>
#include <thread>
#include <vector>

#include "Streaming/BroadcastServerHost.h"
#include "support/TemporaryFolder.h"
#include "support/WaitUntil.h"
#include "utility/Json.h"

namespace vesk {
namespace {

// Lies between 20000 and 29999; process 12345 gets 22345. Tests that run side by side then rarely
// meet on the same port.
const int kPort = 20000 + getpid() % 10000;  // every test has a process of its own
constexpr char kSilence[] = "silence";
// The quotes keep a path with spaces together, and the space at the end separates the arguments.
const std::string kTool = "\"" VESK_CONTROL_TOOL "\" ";  // as the shell takes it

/// JSON texts by the type of request: the payload of the answer, `kSilence`, or an error when the text isn't
/// JSON. The members of a hash are added to those of the request, all others are sent back as they came.
using Answers = std::map<std::string, std::string>;

/// Answers from a table and notes what it is asked.
class Service : public IMessageHandler {
 public:
  // The server calls this while the test's thread changes or reads the same members, hence the
  // lock.
  std::optional<JsonMessage> HandleMessage(const JsonMessage& request) override {
    const std::lock_guard lock(mutex_);
    const Value payload = request.getOptionalPayload().value_or(Value());
    // A request without a payload is noted as "null", so `GetDevices` becomes "GetDevices null".
    // Slashes stay unescaped to keep the expected texts readable.
    requests_ += request.getType() + ' ' + WriteJson(payload, {/*escapeSlash=*/false}) + '\n';
    const auto known = answers_.find(request.getType());
    // Without an entry the request itself is the answer: a success that carries the payload it
    // came with.
    if (known == answers_.end()) return request;
    // Something is sent, but of another type, so the tool goes on waiting for its answer.
    if (known->second == kSilence) return JsonMessage("Notification");

    JsonMessage answer = request;
    Value data = Value::parse(known->second);
    // A text that can't be parsed yields null and becomes the error message, as with "gone" or
    // "refused".
    if (data.isNull()) answer.setError(known->second);
    // Inserting doesn't replace what exists, so the table wins over the request. An answer with
    // "camera_orientation" to a request for device 7 gets "device_id" 7 added.
    if (data.is<Value::Hash>()) data.asHash().insert(payload.asHash().begin(), payload.asHash().end());
    if (!data.isNull()) answer.setPayload(std::move(data));
    return answer;
  }

  // Also forgets the earlier requests, so a case is compared with its own requests alone.
  void Expect(Answers answers) {
    const std::lock_guard lock(mutex_);
    requests_.clear();
    answers_ = std::move(answers);
  }
  std::string Requests() {
    const std::lock_guard lock(mutex_);
    return requests_;
  }

 private:
  std::mutex mutex_;  // guards both
  std::string requests_;
  Answers answers_;
};

struct Outcome {
  std::string output;
  int code;
};

/// Runs a command line of the shell, with Enter pressed whenever the tool waits for it.
Outcome RunTool(const std::string& arguments, const std::string& variables = "") {
  // The variables stand before the command and hold for this one run. Errors are merged into the
  // output in the order in which they are written. Reading from /dev/null gives the end of input
  // at once, which the tool takes like Enter.
  FILE* tool = popen((variables + " " + kTool + arguments + " 2>&1 < /dev/null").c_str(), "r");
  Outcome outcome;
  // Reads to the end before pclose(), as a tool with much to say would otherwise block on a full
  // pipe.
  for (int letter = fgetc(tool); letter != EOF; letter = fgetc(tool))
    outcome.output += static_cast<char>(letter);
  outcome.code = WEXITSTATUS(pclose(tool));
  return outcome;
}

class ControlTool : public testing::Test {
 protected:
  // The tool inherits the variable and finds the port in the file. The handler is added before the
  // server starts, so no request can arrive without it.
  ControlTool() {
    std::ofstream(folder_ / "hand_tracker_config.json") << "{\"broadcast_server_port\": " << kPort << "}";
    setenv("OSTREL_CONFIG_DIR", folder_.c_str(), 1);
    host_->AddMessageHandler(service_);
    host_->Start("127.0.0.1", std::to_string(kPort));
  }

  // The requests are one line each in the order in which they came. The code may be left out for
  // runs that should succeed.
  struct Case {
    const char* arguments;
    Answers answers;
    const char* requests;
    const char* output;
    int code = 0;
  };
  void Check(const std::vector<Case>& cases) {
    for (const auto& [arguments, answers, requests, output, code] : cases) {
      // Adds the arguments to each failure message, which otherwise wouldn't tell which case it
      // was.
      SCOPED_TRACE(arguments);
      service_->Expect(answers);
      const Outcome outcome = RunTool(arguments);
      EXPECT_EQ(service_->Requests(), requests);
      EXPECT_EQ(outcome.output, output);
      EXPECT_EQ(outcome.code, code);
    }
  }

  const test::TemporaryFolder folder_;
  const std::shared_ptr<Service> service_ = std::make_shared<Service>();
  // Held by a pointer so that a test can end the server before the fixture goes.
  std::unique_ptr<BroadcastServerHost> host_ = std::make_unique<BroadcastServerHost>();
};

const Answers kOneDevice{{"GetDevices", R"([{"device_id": 7, "serial_number": "A"}])"}};
// The entries 1 and {} have no serial number. The tool has to pass over them and still find both
// devices.
const Answers kTwoDevices{
    {"GetDevices",
     R"([{"device_id": 7, "serial_number": "A"}, 1, {}, {"device_id": 8, "serial_number": "B"}])"}};
const Answers kNoDevices{{"GetDevices", "[]"}};

// If both tables have an entry for a type, the left one stays.
Answers operator+(Answers all, const Answers& more) {
  all.insert(more.begin(), more.end());
  return all;
}

TEST_F(ControlTool, ListsDevices) {
  // A list that can't be read ends the run with code 1. A device whose details fail is still
  // shown, with UNKNOWN, false or -1 for what is missing, and the code stays 0. An entry without
  // an id is even asked about as device -1.
  Check({
      {"devices", kNoDevices, "GetDevices null\n", "No devices connected to the service.\n"},
      {"devices", {{"GetDevices", "{"}}, "GetDevices null\n", "Error occurred: {\nExiting.\n", 1},
      {"devices",
       {{"GetDevices", "1"}},
       "GetDevices null\n",
       "Error occurred: Type is not array\nExiting.\n",
       1},
      {"devices",
       {{"GetDevices", R"([{"device_id": 7, "type": "KVN", "clients": 2, "streaming": true}])"},
        {"GetDeviceInfo", R"({"device_serial": "A", "device_firmware": "1.7"})"},
        {"GetCameraOrientation", R"({"camera_orientation": "automatic"})"}},
       "GetDevices null\nGetDeviceInfo {\"device_id\":7}\nGetCameraOrientation {\"device_id\":7}\n",
       "==== Device 7 ====\n"
       "Type:             KVN\n"
       "Firmware version: 1.7\n"
       "Serial number:    A\n"
       "Tracking:         true\n"
       "Orientation:      automatic\n"
       "Client count:     2\n\n"},
      {"devices",
       {{"GetDevices", "[{}]"}, {"GetDeviceInfo", "gone"}, {"GetCameraOrientation", "gone"}},
       "GetDevices null\nGetDeviceInfo {\"device_id\":-1}\nGetCameraOrientation {\"device_id\":-1}\n",
       "==== Device -1 ====\n"
       "Type:             UNKNOWN\n"
       "Firmware version: UNKNOWN\n"
       "Serial number:    UNKNOWN\n"
       "Tracking:         false\n"
       "Orientation:      UNKNOWN\n"
       "Client count:     -1\n\n"},
  });
}

TEST_F(ControlTool, ShowsSettings) {
  // The orientation is asked for each device in turn, and "inverted" is shown as "fixed-inverted".
  // The mask lists lower, upper, left and right, with 0 for sides the answer doesn't name. A
  // payload of the wrong type, such as 3 for a yes or no, has a message of its own.
  Check({
      {"config orientation",
       kTwoDevices + Answers{{"GetCameraOrientation", R"({"camera_orientation": "inverted"})"}},
       "GetDevices null\nGetCameraOrientation {\"device_id\":7}\nGetCameraOrientation {\"device_id\":8}\n",
       "Device: A - Orientation: fixed-inverted\nDevice: B - Orientation: fixed-inverted\n"},
      {"config orientation", kOneDevice + Answers{{"GetCameraOrientation", "gone"}},
       "GetDevices null\nGetCameraOrientation {\"device_id\":7}\n", "Error occurred: gone\nExiting.\n", 1},
      {"config image-masking",
       kOneDevice + Answers{{"GetImageMask", R"({"lower": 0.1, "right": 0.25, "grey_level": 9})"}},
       "GetDevices null\nGetImageMask {\"device_id\":7}\n",
       "Device: A - Mask Config: 0.1, 0, 0, 0.25, grey level: 9\n"},
      {"config images-streaming",
       {{"GetAllowImages", "true"}},
       "GetAllowImages null\n",
       "Image streaming to clients is enabled\n"},
      {"config images-streaming",
       {{"GetAllowImages", "3"}},
       "GetAllowImages null\n",
       "Diagnostic Message: `GetAllowImages` received but payload corrupt.",
       1},
      {"config tracking", {{"GetPause", "false"}}, "GetPause null\n", "Tracking service is running\n"},
      {"config tracking", {{"GetPause", "no"}}, "GetPause null\n", "Error occurred: no\nExiting.\n", 1},
  });
}

TEST_F(ControlTool, ChangesSettings) {
  // The commands treat the device differently. With one device connected, an orientation goes to
  // it even if another name is given, while a mask is refused. With two, the orientation needs a
  // name, and thresholds go to both, the second also after the first has failed. Grey levels are
  // cut to whole numbers and limited: 100.9 becomes 100 and 1e30 becomes 255.
  Check({
      {"config images-streaming 1", {}, "SetAllowImages true\n", ""},
      {"config images-streaming ON",
       {},
       "",
       "Error occurred: Cannot parse ON, please consult veskctl config images-streaming --help for more "
       "information.\nExiting.\n",
       1},
      {"config tracking resume", {}, "SetPause false\n", ""},
      {"config tracking pause",
       {{"SetPause", "refused"}},
       "SetPause true\n",
       "Error occurred: refused\nExiting.\n",
       1},

      {"config orientation inverted --device other", kOneDevice,
       "GetDevices null\nSetCameraOrientation {\"camera_orientation\":\"fixed-inverted\",\"device_id\":7}\n",
       ""},
      {"config --device B orientation normal", kTwoDevices,
       "GetDevices null\nSetCameraOrientation "
       "{\"camera_orientation\":\"fixed-normal\",\"device_id\":\"8\"}\n",
       ""},
      {"config orientation sideways", kNoDevices, "GetDevices null\n",
       "Error occurred: Could not construct a camera orientation from sideways, pass --help for more "
       "information.\nExiting.\n",
       1},
      {"config orientation normal", kNoDevices, "GetDevices null\n",
       "Error occurred: Cannot set orientation: no devices connected to the service\nExiting.\n", 1},
      {"config orientation normal", kTwoDevices, "GetDevices null\n",
       "Error occurred: Please specify which device\nAvailable devices:\nDevice: A\nDevice: B\n\nExiting.\n",
       1},

      {"config image-masking 0.1 0.2 0 0.5 100.9 --device B", kTwoDevices,
       "GetDevices null\nSetImageMask "
       R"({"device_id":8,"grey_level":100,"left":0.000000,"lower":0.100000,"right":0.500000,"upper":0.200000})"
       "\n",
       ""},
      {"config image-masking 0 0 0 0 1e30", kOneDevice,
       "GetDevices null\nSetImageMask "
       R"({"device_id":7,"grey_level":255,"left":0.000000,"lower":0.000000,"right":0.000000,"upper":0.000000})"
       "\n",
       ""},
      {"config image-masking 0 0 0", kOneDevice, "GetDevices null\n",
       "Error occurred: Incorrect number of inputs. Expected: 4 or 5, actual: 3. Pass --help for more "
       "information\nExiting.\n",
       1},
      {"config image-masking 0 0 0 0 --device b", kOneDevice, "GetDevices null\n",
       "Error occurred: Error: Cannot set image mask for device \"b\" which is not currently connected\n"
       "Available device: A\n\nExiting.\n",
       1},
      {"config image-masking 0 0 0 0 --device b", kTwoDevices, "GetDevices null\n",
       "Error occurred: Error: Cannot set image mask for device \"b\" which is not currently connected\n"
       "Available devices:\nDevice: A\nDevice: B\n\nExiting.\n",
       1},

      {"threshold --set 0.5 0.25", kTwoDevices + Answers{{"SetClassifierThresholds", "no"}},
       "GetDevices null\n"
       "SetClassifierThresholds "
       "{\"acquire_confidence\":0.500000,\"device_id\":7,\"release_confidence\":0.250000}\n"
       "SetClassifierThresholds "
       "{\"acquire_confidence\":0.500000,\"device_id\":8,\"release_confidence\":0.250000}\n",
       "Error: no\nError: no\n", 1},
      {"threshold --set 0 1", kNoDevices, "GetDevices null\n",
       "Error occurred: Cannot set thresholds, no devices connected to the service.\nExiting.\n", 1},
  });
}

TEST_F(ControlTool, Records) {
  const char* const kStopped = "Recordings:\n{path: \"/r/x.bin\", num_frames: 5}\n";
  const Answers recorded{
      {"StopRecording", R"({"recordings": [{"recording_path": "/r/x.bin", "num_recorded_frames": 5}]})"}};
  // Without --num_frames the number sent is 4294967295, the largest of 32 bits; the tool then
  // waits for Enter and sends StopRecording. With 9 frames it returns at once. The calibration
  // file is named after the recording without folder and ending, so x.bin2 gives
  // x_calibration.json. Together with --save-settings, --stop has no effect. Wrong arguments, such
  // as a device that isn't a number, are refused before any request, so quotes from the command
  // line can't alter the JSON.
  Check({
      {R"(RECORD --DEVICE 1 --NAME '/r/a "b\.bin')", recorded,
       R"(StartRecording {"calibration_filepath":"a \"b\\_calibration.json","device_id":1,"format":"bin",)"
       R"("num_frames":4294967295,"pause_tracking":false,"recording_filename":"/r/a \"b\\.bin",)"
       R"("repeat_recording":false})"
       "\nStopRecording "
       R"({"device_id":"1","recording_filename":"/r/a \"b\\.bin"})"
       "\n",
       "Starting recording for device 1 with name: /r/a \"b\\.bin\n"
       "Record file name: /r/a \"b\\.bin\n"
       "Calibration file path: a \"b\\_calibration.json\n"
       "Press 'Enter' to stop recording\n"
       "Recordings:\n{path: \"/r/x.bin\", num_frames: 5}\n"},
      {"record --device 1 --name x.bin2 --num_frames 9 --pause-tracking",
       {},
       R"(StartRecording {"calibration_filepath":"x_calibration.json","device_id":1,"format":"bin2",)"
       R"("num_frames":9,"pause_tracking":true,"recording_filename":"x.bin2","repeat_recording":false})"
       "\n",
       "Starting recording for device 1 with name: x.bin2\nRecord file name: x.bin2\n"},
      {"record --device 1 --name x.bin2",
       {{"StartRecording", "Could not find tracking runner with id: 1"}},
       R"(StartRecording {"calibration_filepath":"x_calibration.json","device_id":1,"format":"bin2",)"
       R"("num_frames":4294967295,"pause_tracking":false,"recording_filename":"x.bin2",)"
       R"("repeat_recording":false})"
       "\n",
       "Starting recording for device 1 with name: x.bin2\nRecord file name: x.bin2\n"
       "Error occurred: Could not find tracking runner with id: 1. 'veskctl devices' lists the ids.\n"
       "Exiting.\n",
       1},
      {"record --device 1 --stop", recorded, "StopRecording {\"device_id\":\"1\"}\n", kStopped},
      {"record --device 1 --stop --save-settings --repeat --name x.bin2",
       {},
       R"(SetRecordingSettings {"calibration_filepath":"x_calibration.json","device_id":1,"format":"bin2",)"
       R"("pause_tracking":false,"recording_filename":"x.bin2","repeat_recording":true})"
       "\n",
       "Settings saved successfully"},

      {"record --device 1",
       {},
       "",
       "Error occurred: --name must be provided to start a recording\nExiting.\n",
       1},
      {"record --device 1 --name x.bin --repeat",
       {},
       "",
       "Error occurred: --num_frames must be provided with --repeat\nExiting.\n",
       1},
      {"record --device 1 --name x.mp4",
       {},
       "",
       "Error occurred: Only bin or bin2 formats supported\nExiting.\n",
       1},
      {"record --device 1 --save-settings", {}, "", "Error: only bin or bin2 formats supported", 1},
      {R"(record --device '1,"format":"x"' --name x.bin)",
       {},
       "",
       "Error occurred: --device must be a device id as reported by 'devices', not 1,\"format\":\"x\"\n"
       "Exiting.\n",
       1},
  });
}

/// Without an end, they would go on until the disk is full. Nobody reads the output, as behind "| true".
TEST_F(ControlTool, EndsWhatItHasStartedOnCtrlC) {
  // Each command is paired with the request that has to end what it started.
  const std::pair<const char*, const char*> cases[] = {
      {"record --device 1 --name x.bin2", "StopRecording"},
      {"play --name x.bin2", "RemoveFakeDevice"},
  };
  for (const int signal : {SIGINT, SIGTERM, SIGHUP}) {
    for (const auto& [arguments, end] : cases) {
      // Clears the requests of the previous run. `play` also needs the id in this answer to know
      // which device to remove.
      service_->Expect({{"AddFakeDevice", R"({"device_id": 3})"}});
      // Nothing is ever written to the input, and its other end stays open, so the tool keeps
      // waiting for Enter until the signal comes.
      int input[2], output[2];
      // The flag closes the pipes' original ends when the shell starts, while the copies made by
      // dup2() stay open. Each call returns 0 or -1, so the sum is 0 only if both succeed.
      ASSERT_EQ(pipe2(input, O_CLOEXEC) + pipe2(output, O_CLOEXEC), 0);
      // Without a reader, writing to the output fails and raises SIGPIPE. The tool has to get past
      // that and still send its last request.
      close(output[0]);
      // With exec the tool takes the place of the shell and keeps its process id, so the signal
      // below hits the tool itself.
      const std::string command = "exec " + kTool + arguments;
      const pid_t tool = fork();
      if (tool == 0) {
        dup2(input[0], STDIN_FILENO);
        dup2(output[1], STDOUT_FILENO);
        execl("/bin/sh", "sh", "-c", command.c_str(), nullptr);
        // Reached only if the shell can't be started. _exit() leaves without running the cleanup
        // of the test process that was copied.
        _exit(127);
      }
      // A signal before the first request would find nothing to end.
      EXPECT_TRUE(test::waitUntil([&] { return !service_->Requests().empty(); }));
      kill(tool, signal);
      int status = 0;
      waitpid(tool, &status, 0);
      for (const int end_of_pipe : {input[0], input[1], output[1]}) close(end_of_pipe);
      // The tool has exited by now, so its last request must have been noted already.
      EXPECT_THAT(service_->Requests(), testing::HasSubstr(end)) << signal;
      // Zero means a normal exit with code 0; death by the signal would give another status.
      EXPECT_EQ(status, 0);
    }
  }
}

TEST_F(ControlTool, TellsAtOnceWhenTheServiceEnds) {
  service_->Expect({{"AddFakeDevice", R"({"device_id": 3})"}});
  // A named pipe serves as the keyboard of both tools, and nobody writes to it.
  ASSERT_EQ(mkfifo((folder_ / "keyboard").c_str(), 0600), 0);
  const auto read = [&](const char* name) {
    std::ifstream file(folder_ / name);
    return std::string(std::istreambuf_iterator<char>(file), {});
  };
  std::vector<std::future<Outcome>> outcomes;
  // The tools run at the same time, so a single end of the server tests both.
  for (const std::string command : {"record --device 1", "play"}) {
    // The first four letters name the output file: "reco" and "play".
    const std::string screen = command.substr(0, 4);
    // Opening the pipe with <> for reading and writing neither blocks nor ever meets an end of
    // input. The # at the end turns the redirections that RunTool() appends into a comment;
    // otherwise /dev/null would replace the keyboard and act as Enter.
    outcomes.push_back(std::async(std::launch::async, RunTool,
                                  command + R"( --name x.bin2 0<> "$OSTREL_CONFIG_DIR/keyboard")" +
                                      R"( > "$OSTREL_CONFIG_DIR/)" + screen + "\" #",
                                  ""));
    // The prompt shows that the tool has started its work and waits, which is the moment the
    // server has to vanish.
    EXPECT_TRUE(test::waitUntil([&] { return read(screen.c_str()).find("Press") != std::string::npos; }));
  }
  host_.reset();
  // get() waits for the tool to exit, so the files are complete when they are read below.
  for (std::future<Outcome>& outcome : outcomes) EXPECT_EQ(outcome.get().code, 1);
  EXPECT_THAT(read("reco"), testing::HasSubstr("The tracking service has ended, and the recording with it."));
  EXPECT_THAT(read("play"), testing::HasSubstr("The tracking service has ended, and the playback with it."));
}

TEST_F(ControlTool, Plays) {
  const Answers playing{{"AddFakeDevice", R"({"device_id": 3})"}};
  // Recordings are repeated unless --once is given, and the rate is sent as text, "0.0" by
  // default. A plain .bin needs both a calibration and a camera type. Options may be written in
  // capitals, but the ending may not: x.BIN2 is refused. The mp4 case has no table, so the echoed
  // answer lacks a device id, which the tool must report. If the removal fails, the tool prints
  // the error and the whole answer and ends with 1.
  Check({
      {"play --NAME x.bin2 --filepath /r --once", playing + Answers{{"RemoveFakeDevice", "no"}},
       R"(AddFakeDevice {"fast_playback":false,"fps":"0.0","load_video":true,"location":"root",)"
       R"("looping":false,"video":"/r/x.bin2"})"
       "\nRemoveFakeDevice {\"device_id\":\"3\",\"video\":\"/r/x.bin2\"}\n",
       "Starting playback of bin2 video with name: x.bin2\n"
       "Playback file path: /r/x.bin2\n"
       "Created video playback device with ID: 3\n"
       "Playback started.\n"
       "Press 'Enter' to stop playback\n"
       "Stopping playback for device 3\n"
       "Video playback device stopped.\n"
       R"(Error: no{"error":"no","payload":{"device_id":"3","video":"\/r\/x.bin2"},"status":1,"type":"RemoveFakeDevice"})",
       1},
      {"play --name x.bin.bz2 --filepath /r/ --calibration c.json --camera_type KVN --fps 60",
       {{"AddFakeDevice", "no"}},
       R"(AddFakeDevice {"calibration":"/r/c.json","camera_type":"KVN","fast_playback":false,"fps":"60",)"
       R"("load_video":true,"location":"root","looping":true,"video":"/r/x.bin.bz2"})"
       "\n",
       "Starting playback of KVN video with name: x.bin.bz2\n"
       "Playback file path: /r/x.bin.bz2\n"
       "Calibration file path: /r/c.json\n"
       "Error: no\n",
       1},
      {"play --name x.mp4 --filepath /",
       {},
       R"(AddFakeDevice {"fast_playback":false,"fps":"0.0","load_video":true,"location":"root",)"
       R"("looping":true,"video":"/x.mp4"})"
       "\n",
       "Starting playback of mp4 video with name: x.mp4\n"
       "Playback file path: /x.mp4\n"
       "Error occurred: The server did not say which device plays the recording.\nExiting.\n",
       1},
      {"play --name x.bin --camera_type KVN",
       {},
       "",
       "Error: --calibration argument must be supplied for .bin format recordings",
       1},
      {"play --name x.bin --calibration c.json",
       {},
       "",
       "Error: --camera_type argument must be supplied for .bin format recordings",
       1},
      {"play --name x.BIN2", {}, "", "Error: supported formats are: .bin | .bin.bz2 | .bin2 | .mp4", 1},
  });
  // Without a folder, the recording lies where the tool is started.
  service_->Expect({});
  // The tool inherits the working directory of the test. The answer is an echo without a device
  // id, so the run fails, but only the path in the request matters here.
  RunTool("play --name x.bin2");
  EXPECT_NE(service_->Requests().find((std::filesystem::current_path() / "x.bin2").string()),
            std::string::npos);
}

TEST_F(ControlTool, ReadsItsCommandLine) {
  // `output` is just a part of the expected text, as the help and the messages of the parser are
  // long.
  const struct {
    const char* arguments;
    bool valid;
    const char* output;
  } cases[] = {
      {"", true, "Zorvalith tracking control utility, version 1.0.0"},
      {"--help", true, "  threshold "},
      {"config --device A", true, "  image-masking "},
      {"DEVICES", false, "DEVICES"},
      {"record --name x.bin", false, "--device is required"},
      {"threshold --set 0.5 1.5", false, "Value 1.5 not in range"},
      {"record --device 1 --name x.bin --num_frames 0", false, "Value 0 not in range"},
      {"play --name x.bin2 --fps fast", false, "--fps must be a number"},
      {"config image-masking 0 0 0 0 0 0", false, "At Most 5"},
      {"config tracking pause orientation normal", false, "not expected"},
  };
  for (const auto& [arguments, valid, output] : cases) {
    const Outcome outcome = RunTool(arguments);
    EXPECT_EQ(outcome.code == 0, valid) << arguments;
    EXPECT_NE(outcome.output.find(output), std::string::npos) << arguments << ": " << outcome.output;
  }
  // Neither help nor a refused command line may bother the service, not even to look up device A.
  EXPECT_EQ(service_->Requests(), "");
}

TEST_F(ControlTool, TellsWhenNobodyAnswers) {
  // The list of devices is still answered, as `devices` and `threshold` would otherwise stop
  // before the request that is to stay unanswered.
  service_->Expect(kOneDevice + Answers{{"GetDeviceInfo", kSilence},
                                        {"GetCameraOrientation", kSilence},
                                        {"SetClassifierThresholds", kSilence},
                                        {"SetPause", kSilence}});
  const std::pair<const char*, const char*> cases[] = {
      {"devices",
       "Error occurred: Failed to get device information. The server did not respond.\nExiting.\n"},
      {"config orientation",
       "Error occurred: Failed to get a response from the server, is the Zorvalith Tracking service "
       "running?\nExiting.\n"},
      {"config tracking pause",
       "Error occurred: Failed to get a response from the server, is the Zorvalith Tracking service "
       "running?\nExiting.\n"},
      {"threshold --set 0 1",
       "Error: Failed to get a response from the server, is the Zorvalith Tracking service running?\n"},
  };
  // Each run waits until it gives up on its answer. Started together, they take about as long as
  // the slowest one.
  std::vector<std::future<Outcome>> outcomes;
  for (const auto& [arguments, output] : cases)
    outcomes.push_back(std::async(std::launch::async, RunTool, arguments, ""));

  const test::TemporaryFolder elsewhere;
  // Leads one more run to a port where no service listens. The folder is passed for this run
  // alone, so the tools started above keep theirs.
  std::ofstream(elsewhere / "hand_tracker_config.json") << R"({"broadcast_server_port": 1})";
  EXPECT_EQ(
      RunTool("devices", "OSTREL_CONFIG_DIR=\"" + elsewhere.string() + '"').output,
      "Warning: Unable to connect to Zorvalith Tracking Service, some features have been disabled.\n"
      "Error occurred: Socket could not connect to Zorvalith Tracking Service after 5 attempts.\nExiting.\n");
  // The futures were added in the order of the cases, so the index fits both.
  for (size_t i = 0; i < outcomes.size(); ++i) EXPECT_EQ(outcomes[i].get().output, cases[i].second);
}

}  // namespace
}  // namespace vesk
