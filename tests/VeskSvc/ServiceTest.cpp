/*
 * Starts the built service as a child process and judges it from outside: by the frames that a
 * client gets, its exit status, its output and what it tells a service manager. RunningService
 * prepares a folder and the environment, start() spawns the program with them, and seesHand()
 * connects as a client would. The child inherits the environment when it starts, so variables and
 * files have to be in place before that. A missing frame or message costs up to a minute and then
 * fails the expectation.
 */
#include <gmock/gmock.h>
#include <sys/stat.h>

#include "RunningService.h"
#include "VeskC/VeskC.h"
#include "support/WaitUntil.h"

namespace vesk::test {
namespace {

using testing::HasSubstr;

/// Connects and waits up to a minute for a frame that shows a hand.
bool seesHand() {
  VESK_CONNECTION_CONFIG config{};
  config.size = sizeof config;
  config.server_settings = RunningService::kClientSettings;
  VESK_CONNECTION connection{};
  VeskCreateConnection(&config, &connection);
  VeskOpenConnection(connection);
  bool seen = false;
  // A poll that fails or times out goes round again, so this clock, in microseconds, is what ends
  // the wait.
  const int64_t end = VeskGetNow() + 60'000'000;
  while (!seen && VeskGetNow() < end) {
    VESK_CONNECTION_MESSAGE message;
    if (VeskPollConnection(connection, 1000, &message) != eVeskRS_Success) continue;
    seen = message.type == eVeskEventType_Tracking &&
           static_cast<const VESK_TRACKING_EVENT*>(message.event)->hand_count > 0;
  }
  VeskDestroyConnection(connection);
  return seen;
}

TEST(ServiceTest, ShowsHandsUntilItIsToldToEnd) {
  RunningService service;
  // Made after the service, whose constructor unsets NOTIFY_SOCKET, and before start(), when the
  // child inherits it.
  const ServiceManager manager(service.folder / "manager");
  service.start({"--bg"});
  EXPECT_EQ(manager.hear(), "READY=1");
  EXPECT_TRUE(seesHand()) << service.output();
  EXPECT_EQ(service.stop(SIGTERM), 0);
  EXPECT_EQ(manager.hear(), "STOPPING=1");

  // What a service leaves behind when it is killed doesn't keep the next one from starting.
  for (int i = 0; i < 2; ++i) {
    service.start();
    EXPECT_TRUE(seesHand()) << service.output();
    // The raw wait status equals the signal number after SIGKILL, and 0 after an orderly exit.
    const int signal = i == 0 ? SIGKILL : SIGINT;
    EXPECT_EQ(service.stop(signal), i == 0 ? SIGKILL : 0);
  }
}

TEST(ServiceTest, HasADemonstrationForEveryKindOfCamera) {
  RunningService service;
  const std::pair<std::string, std::string> cases[] = {
      {R"("model": "Dravik Rig 2")", "false"},
      {R"("model": "Vesk Sensor 2", "firmware": "4.0.5")", "true"},
      {R"("model": "Vesk Sensor 2", "calibration_version": 2)", "true"},
  };
  for (const auto& [camera, frame_subtraction] : cases) {
    service.write("cameras.json", R"({"cameras": [{)" + camera + "}]}");
    // write() replaces the whole file, so the port has to be given again.
    service.write("hand_tracker_config.json",
                  R"({"broadcast_server_port": 0, "frame_subtraction": )" + frame_subtraction + "}");
    service.start();
    EXPECT_TRUE(seesHand()) << camera << service.output();
    EXPECT_EQ(service.stop(SIGTERM), 0);
  }
}

TEST(ServiceTest, NeedsNobodyWhoReadsItsOutput) {
  RunningService service;
  const std::string output = service.folder / "output";
  // A pipe takes the place of the output file. The holder has both ends open, so the service can
  // open it without waiting for a reader; once the pipe is full, a write that blocks would hang
  // the service.
  ASSERT_EQ(::mkfifo(output.c_str(), 0600), 0);
  const platform::FileDescriptor holder(::open(output.c_str(), O_RDWR | O_NONBLOCK));
  while (::write(holder.get(), "\n", 1) > 0) continue;  // until it is full

  service.start();
  ASSERT_TRUE(seesHand());
  EXPECT_EQ(service.stop(SIGTERM), 0);
  std::ostringstream log;
  log << std::ifstream(service.folder / "tracker_log.txt").rdbuf();
  EXPECT_THAT(log.str(), HasSubstr("Server Destructed"));
}

TEST(ServiceTest, ObeysAtOnceWhileItStarts) {
  RunningService service;
  // The delays make the signal arrive at different moments of the start. Each start truncates the
  // output, so the text found belongs to this run.
  for (const int delay : {20, 60, 100, 140, 180, 250}) {
    service.start();
    EXPECT_TRUE(waitUntil([&] { return service.output().find("Constructing Server") != std::string::npos; }));
    std::this_thread::sleep_for(std::chrono::milliseconds(delay));
    EXPECT_EQ(service.stop(SIGTERM), 0) << service.output();
  }
}

TEST(ServiceTest, FailsWhenNoClientCanConnect) {
  RunningService service;
  const ServiceManager manager(service.folder / "manager");
  ::setenv("VESK_SOCKET_DIRECTORY", "/dev/null/none", true);
  // The variable was changed after the constructor had set it. Nothing can be created below
  // /dev/null, which isn't a folder.
  service.start({"--bg"});
  EXPECT_EQ(WEXITSTATUS(service.wait()), 1) << service.output();
  EXPECT_THAT(service.output(), HasSubstr("Network layer failed to start"));
  // The service has ended, so what it sent is here already; waiting would take the full minute.
  EXPECT_NE(manager.hear(MSG_DONTWAIT), "READY=1");
}

TEST(ServiceTest, ReportsItsCrash) {
  RunningService service;
  const auto crashes = service.folder / "crashes";
  std::filesystem::create_directory(crashes);
  // Twelve old reports, 1600000010 to 1600000021, and the one from the future make 13. Ten may
  // stay, so the future one and the two oldest have to go.
  for (int second = 10; second < 22; ++second)
    std::ofstream(crashes / ("crash-16000000" + std::to_string(second) + "-1.txt"));
  std::ofstream(crashes / "crash-9999999999-1.txt");  // from a clock that was ahead
  service.start();
  ASSERT_TRUE(seesHand());
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(crashes), {}), 10);
  for (const char* old : {"crash-1600000011-1.txt", "crash-9999999999-1.txt"})
    EXPECT_FALSE(std::filesystem::exists(crashes / old));
  std::filesystem::remove_all(crashes);
  std::filesystem::create_directory(crashes);
  // The service has to write its report and still end by the signal.
  const int status = service.stop(SIGSEGV);
  EXPECT_TRUE(WIFSIGNALED(status));
  EXPECT_EQ(WTERMSIG(status), SIGSEGV);
  std::ostringstream report;
  for (const auto& file : std::filesystem::directory_iterator(crashes)) {
    report << std::ifstream(file.path()).rdbuf();
    EXPECT_EQ(file.status().permissions(), std::filesystem::perms(0600));
  }
  EXPECT_THAT(report.str(),
              testing::AllOf(HasSubstr("Signal 11"), HasSubstr("VeskSvc(+0x"), HasSubstr("r-xp")));
  EXPECT_THAT(service.output(), HasSubstr("Crash dump written to: "));
}

TEST(ServiceTest, ReadsItsCommandLine) {
  RunningService service;
  service.write("empty.json", "{}");
  service.write("text.json", R"({"vesk_service_config": 1})");
  service.write("good.json", R"({"vesk_service_config": {"process_niceness": 2, "cpu_affinity_mask": -1}})");
  struct {
    std::vector<std::string> arguments;
    int code;
    const char* output;
  } const cases[] = {
      {{"--version"}, 1, "6.2.0"},
      {{"--version", "--config", service.folder / "good.json"}, 1, "6.2.0"},
      {{"--version", "--config", service.folder / "empty.json"}, 255, "Value is not a hash"},
      {{"--version", "--config", service.folder / "text.json"}, 255, "Value is not a hash"},
      {{"--config", "/none"}, 255, "ParseError: "},
      {{"--unknown"}, 255, "ParseError: "},
      {{"--help"}, 0, "--install"},
      {{"--bg"}, 1, "Service failed to run w/err 0x"},
  };
  for (const auto& [arguments, code, output] : cases) {
    service.start(arguments);
    // These runs end by themselves, so no signal is sent.
    EXPECT_EQ(WEXITSTATUS(service.wait()), code) << arguments.back();
    EXPECT_THAT(service.output(), HasSubstr(output));
  }
  EXPECT_FALSE(std::filesystem::exists(service.folder / "tracker_log.txt")) << "nothing ran";
}

}  // namespace
}  // namespace vesk::test
