/*
 * Starts and ends recordings and playbacks in the service. Both commands check their options
 * first, send the request that begins the work, wait for Enter or Ctrl-C and then send the request
 * that ends it over a new connection. The object that catches Ctrl-C is made before the beginning
 * request, so an interrupt during it leads to an orderly end and leaves nothing running. Two
 * shorter commands store recording settings for later or stop a recording that was started
 * elsewhere.
 */
#include <charconv>
#include <chrono>
#include <cmath>
#include <filesystem>
#include <future>
#include <iostream>
#include <limits>
#include <stdexcept>
#include <string_view>
#include <utility>

#include "control_tool/Commands.h"
#include "control_tool/Requests.h"
#include "platform/Termination.h"

namespace vesk {
namespace {

namespace fs = std::filesystem;

// Prints the text itself and throws a type that carries none, so the caller has nothing left to
// print.
[[noreturn]] void Fail(const std::string& text) {
  std::cout << text;
  throw ReportedFailure();
}

/// Empty when the text holds anything else.
template <typename Number>
std::optional<Number> ReadNumber(const std::string& text) {
  Number number{};
  const char* end = text.data() + text.size();
  const auto [rest, error] = std::from_chars(text.data(), end, number);
  // The whole text has to be used up: "30" gives 30, but "30fps" stops at the "f" and gives
  // nothing. An empty text is an error of `from_chars`, and so is "-1" for an unsigned type.
  return error == std::errc() && rest == end ? std::optional(number) : std::nullopt;
}

/// Ctrl-C counts as Enter, from when `interrupt` was made: before something begins that has to be ended.
/// Throws `loss` as soon as the service has ended, and with it what the client has begun.
void WaitForEnter(const platform::TerminationRequest& interrupt, const char* purpose,
                  const ControlClient& client, const char* loss) {
  std::cout << "Press 'Enter' to " << purpose << std::endl;  // a script waits for this line
  bool isOver = false;
  while (!isOver) {
    isOver = interrupt.waitForLine(std::chrono::milliseconds(100));
    // Checked after each wait of up to 100 ms, the last one included. When the service has gone by
    // the time Enter is pressed, the user hears of the loss and no request to stop is sent.
    if (!client.IsConnected()) throw std::runtime_error(loss);
  }
}

/// Asks for something that has to be ended again. Whoever gave up would leave it behind, so this waits as
/// long as the service works on it, also after Ctrl-C.
JsonMessage Begin(ControlClient& client, const char* type, Value::Hash payload,
                  const platform::TerminationRequest& interrupt) {
  using namespace std::chrono_literals;
  // The request runs in a thread of its own so that this one can watch for Ctrl-C. The lambda
  // refers to this function's variables, which holds because the function doesn't return before
  // the answer is there.
  auto answer = std::async(std::launch::async,
                           [&] { return Ask(client, type, std::move(payload), kNoResponse, kHoweverLong); });
  while (!interrupt.wait(0ms) && answer.wait_for(50ms) != std::future_status::ready) continue;
  // The loop ends on an answer or on Ctrl-C. After Ctrl-C the answer gets another 50 ms before the
  // user is asked for patience.
  if (answer.wait_for(50ms) != std::future_status::ready)
    std::cout << "Please wait: the service can't be interrupted now." << std::endl;
  // Also throws here, in the caller's thread, what `Ask` threw in the other one.
  return answer.get();
}

// ---- Record ----

uint32_t DeviceId(const RecordOptions& options) {
  const auto id = ReadNumber<uint32_t>(options.device);
  if (!id)
    throw std::runtime_error("--device must be a device id as reported by 'devices', not " + options.device);
  return *id;
}

// Exact comparison, so ".BIN" is refused. So is an empty path, as it has no extension.
bool IsSupported(const fs::path& recording) {
  return recording.extension() == ".bin" || recording.extension() == ".bin2";
}

/// A name without a folder: the service keeps the file in its own. ".bin2" recordings hold their calibration.
std::string CalibrationFile(const fs::path& recording) {
  return recording.stem().string() + "_calibration.json";
}

void PrintCalibrationFile(const fs::path& recording) {
  if (recording.extension() == ".bin")
    std::cout << "Calibration file path: " << CalibrationFile(recording) << '\n';
}

// Callers check `IsSupported` first, because `substr(1)` throws on an empty extension. "take1.bin"
// gives the format "bin" and the calibration file "take1_calibration.json".
Value::Hash RecordingSettings(const RecordOptions& options, const fs::path& recording) {
  Value::Hash settings{
      {"device_id", DeviceId(options)},           {"format", recording.extension().string().substr(1)},
      {"recording_filename", recording.string()}, {"calibration_filepath", CalibrationFile(recording)},
      {"pause_tracking", options.pause_tracking}, {"repeat_recording", options.repeat}};
  // Left out when the user gave none. The caller decides what that means: recording fills in the
  // highest number, saving settings leaves it open.
  if (options.num_frames) settings["num_frames"] = *options.num_frames;
  return settings;
}

/// With the name that the recording was started with, the service stops no other one.
void StopRecording(Value::Hash request) {
  ControlClient client;
  // The service completes the files before it answers.
  const JsonMessage answer = Demand(client, "StopRecording", std::move(request), kNoResponse, kHoweverLong);
  std::cout << "Recordings:\n";
  for (const Value& recording : answer.getPayload().getArray("recordings", {}))
    std::cout << "{path: \"" << recording.getOr<std::string>("recording_path", "")
              << "\", num_frames: " << recording.getOr<uint64_t>("num_recorded_frames", 0) << "}\n";
}

// ---- Play ----

bool EndsWith(std::string_view text, std::string_view end) {
  // The sizes are compared first, as the subtraction would wrap around for a text shorter than the
  // ending.
  return text.size() >= end.size() && text.substr(text.size() - end.size()) == end;
}

/// Raw recordings don't tell what camera they come from.
bool IsRaw(const PlayOptions& options) {
  return EndsWith(options.name, ".bin") || EndsWith(options.name, ".bin.bz2");
}

void CheckOptions(const PlayOptions& options) {
  // No option reads as 0 and passes; a text that is no number becomes -1 and fails. `from_chars`
  // also accepts "inf" and "nan", hence the test for finite. As the default passes, `options.fps`
  // holds a text whenever the error below is built.
  const double fps = ReadNumber<double>(options.fps.value_or("0")).value_or(-1);
  if (!std::isfinite(fps) || fps < 0)
    throw std::runtime_error("--fps must be a number of frames per second, not " + *options.fps);
  if (!IsRaw(options)) {
    if (!EndsWith(options.name, ".bin2") && !EndsWith(options.name, ".mp4"))
      Fail("Error: supported formats are: .bin | .bin.bz2 | .bin2 | .mp4");
    return;
  }
  // `PlaybackDevice` and the messages of `RunPlayCommand` dereference both options for raw
  // recordings, so these checks have to come before them.
  if (!options.calibration) Fail("Error: --calibration argument must be supplied for .bin format recordings");
  if (!options.camera_type) Fail("Error: --camera_type argument must be supplied for .bin format recordings");
}

Value::Hash PlaybackDevice(const PlayOptions& options) {
  // An absolute `filepath` replaces the current folder, a relative one is appended: "rec" in
  // "/home" with "a.bin2" gives "/home/rec/a.bin2". The service gets the full path, as its own
  // working folder may be another.
  const fs::path folder = fs::current_path() / options.filepath.value_or("");
  Value::Hash device{{"video", (folder / options.name).string()},
                     {"looping", !options.once},
                     {"load_video", true},
                     {"location", "root"},
                     {"fps", options.fps.value_or("0.0")},
                     {"fast_playback", false}};
  if (IsRaw(options)) {
    device["calibration"] = (folder / *options.calibration).string();
    device["camera_type"] = *options.camera_type;
  }
  return device;
}

/// With the name of the recording that it plays, the service removes no other device.
void StopPlayback(int32_t id, const std::string& video) {
  ControlClient client;
  std::cout << "Stopping playback for device " << id << '\n';
  const JsonMessage answer =
      Ask(client, "RemoveFakeDevice", Value::Hash{{"device_id", std::to_string(id)}, {"video", video}});
  std::cout << "Video playback device stopped.\n";
  if (answer.isError()) Fail("Error: " + answer.getError() + answer.toString());
}

}  // namespace

void RunRecordCommand(const RecordOptions& options) {
  if (!options.name) throw std::runtime_error("--name must be provided to start a recording");
  if (options.repeat && !options.num_frames)
    throw std::runtime_error("--num_frames must be provided with --repeat");
  const fs::path recording = *options.name;
  if (!IsSupported(recording)) throw std::runtime_error("Only bin or bin2 formats supported");
  Value::Hash settings = RecordingSettings(options, recording);
  // `try_emplace` leaves a number that came from the user as it is.
  settings.try_emplace("num_frames", std::numeric_limits<uint32_t>::max());  // or a saved number would count

  std::cout << "Starting recording for device " << options.device << " with name: " << *options.name << '\n'
            << "Record file name: " << recording.string() << '\n';
  PrintCalibrationFile(recording);
  ControlClient client;
  const platform::TerminationRequest interrupt;
  Successful(Begin(client, "StartRecording", std::move(settings), interrupt));
  // With --repeat the number doesn't end the recording, so the command goes on to wait for the
  // user.
  if (options.num_frames && !options.repeat) return;  // the service ends it

  WaitForEnter(
      interrupt, "stop recording", client,
      "The tracking service has ended, and the recording with it. The file keeps what was recorded, and "
      "can be played once the service has started again.");
  StopRecording(
      {{"device_id", std::to_string(DeviceId(options))}, {"recording_filename", recording.string()}});
}

void RunSaveRecordingSettings(const RecordOptions& options) {
  const fs::path recording = options.name.value_or("");
  // A missing name has become an empty path, which is refused here as well.
  if (!IsSupported(recording)) Fail("Error: only bin or bin2 formats supported");
  Value::Hash settings = RecordingSettings(options, recording);
  PrintCalibrationFile(recording);
  ControlClient client;
  Demand(client, "SetRecordingSettings", std::move(settings));
  std::cout << "Settings saved successfully";
}

void RunStopRecording(const RecordOptions& options) {
  // Names the device alone, so the request isn't tied to a particular recording as it is at the
  // end of `RunRecordCommand`.
  StopRecording({{"device_id", std::to_string(DeviceId(options))}});
}

void RunPlayCommand(const PlayOptions& options) {
  CheckOptions(options);
  Value::Hash device = PlaybackDevice(options);
  // Copied now, because `device` is moved into the request below and the path is needed again to
  // end the playback.
  const std::string video = device["video"].ToString();
  ControlClient client;
  std::cout << "Starting playback of "
            << (IsRaw(options) ? *options.camera_type : fs::path(options.name).extension().string().substr(1))
            << " video with name: " << options.name << '\n'
            << "Playback file path: " << video << '\n';
  if (IsRaw(options)) std::cout << "Calibration file path: " << device["calibration"].ToString() << '\n';

  const platform::TerminationRequest interrupt;
  const JsonMessage answer = Begin(client, "AddFakeDevice", std::move(device), interrupt);
  // A refusal is handled before the id is read, so a missing id below means that the service
  // agreed but didn't name the device.
  if (answer.isError()) Fail("Error: " + answer.getError() + '\n');
  const auto id = answer.getPayload().getOptional<int32_t>("device_id");
  if (!id) throw std::runtime_error("The server did not say which device plays the recording.");
  std::cout << "Created video playback device with ID: " << *id << "\nPlayback started.\n";
  // Throws when the service has ended, which skips `StopPlayback`: the playback device went with
  // the service.
  WaitForEnter(interrupt, "stop playback", client,
               "The tracking service has ended, and the playback with it.");
  StopPlayback(*id, video);
}

}  // namespace vesk
