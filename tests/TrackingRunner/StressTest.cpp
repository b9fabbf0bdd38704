/*
 * Lets four threads send all kinds of requests to a runner that is stopped in the midst of them,
 * three times over. Afterwards the process must have as many threads and open files as before.
 */
#include <filesystem>
#include <iterator>

#include "TrackingRunner/Fixture.h"
#include "recording/Recordings.h"

namespace vesk::test {
namespace {

/// Entries of a folder below /proc/self: its threads or its open files.
int countOwn(const char* what) {
  // Reading a folder takes a file descriptor itself, but that is so in every count and cancels out
  // in the comparison.
  const std::filesystem::directory_iterator entries(std::filesystem::path("/proc/self") / what);
  return static_cast<int>(std::distance(begin(entries), end(entries)));
}

void wish(TrackingRunner& runner, int number) {
  switch (number % 10) {
    case 0:
      return runner.pushMessage(std::make_shared<ControlMessage<Message::StartTracking>>());
    case 1:
      return runner.pushMessage(std::make_shared<ControlMessage<Message::StopTracking>>());
    case 2:
      return runner.pushMessage(std::make_shared<ReloadMessage>(true));
    case 3:
      return runner.pushMessage(
          std::make_shared<CameraOrientationMessage>(CameraOrientation(1 + number / 10 % 2)));
    case 4:
      return runner.startRecording({"bin"}, number / 10 % 2 == 0);
    case 5:
      return static_cast<void>(Recordings::Get().stop(7));
    case 6:
      return runner.pushMessage(runner.loadMultiModel({{21, 7, "own", {}}, {22, 7, "own", {}}}));
    case 7:
      return runner.disableMultiModel();
    case 8:
      return runner.setClassifierThresholds(0.5, number);
    case 9:
      return runner.setFrameRate(number % 120);
  }
}

TEST_F(TrackingRunnerTest, BearsFourCallersWhileItComesAndGoes) {
  // One start and end comes before the counting, so that what stays open after the first use isn't
  // taken for a leak.
  start();
  runner.reset();
  const int threads = countOwn("task");
  const int files = countOwn("fd");

  for (int round = 0; round < 3; ++round) {
    start();
    std::vector<std::thread> callers;
    for (int caller = 0; caller < 4; ++caller) {
      callers.emplace_back([this, caller] {
        for (int i = 0; i < 70; ++i) {
          // Refusals are in order: another caller has been faster.
          errorOf([&] { wish(*runner, i * 7 + caller * 3); });
          std::this_thread::sleep_for(1ms);
        }
      });
    }
    // Stops after 0, 30 and 60 ms, while each caller needs at least 70.
    std::this_thread::sleep_for(round * 30ms);
    runner->stop();
    for (std::thread& caller : callers) caller.join();
    // Only after the joins, as the callers use the runner until they end.
    runner.reset();
  }
  EXPECT_EQ(countOwn("task"), threads);
  EXPECT_EQ(countOwn("fd"), files);
}

}  // namespace
}  // namespace vesk::test
