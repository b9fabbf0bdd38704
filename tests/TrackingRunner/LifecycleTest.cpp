/*
 * Follows a runner from its start to its end: idle, tracking, stopped, failed or left by its
 * listener. The tests change the scripted camera and tracker while the runner works, then wait for
 * the diary line that the change must cause. A count given to the diary includes earlier lines of
 * the same text, so tests clear it where an old line could pass for a new one.
 */
#include "TrackingRunner/Fixture.h"

namespace vesk::test {
namespace {

TEST_F(TrackingRunnerTest, StartsIdleTracksWhenAskedAndStops) {
  start();
  EXPECT_TRUE(diary.has("7 idle"));
  EXPECT_EQ(errorOf([this] { runner->start(); }), "Tried to start a runner that was already started");

  push<ControlMessage<Message::StartTracking>>();
  EXPECT_TRUE(diary.has("device status 1"));
  EXPECT_TRUE(diary.has("7 tracking"));
  EXPECT_TRUE(diary.has("7 hands", 3));
  EXPECT_TRUE(diary.has("7 image", 3));
  EXPECT_TRUE(runner->status().tracking);

  push<ControlMessage<Message::StopTracking>>();
  EXPECT_TRUE(diary.has("device status 0"));
  // The first idle line came from the start, so the stop must add a second.
  EXPECT_TRUE(diary.has("7 idle", 2));
  EXPECT_FALSE(runner->status().tracking);

  runner->stop();
  EXPECT_EQ(diary.countOf("7 ended"), 1);
}

TEST_F(TrackingRunnerTest, TriesAgainAfterErrorsButNotForEver) {
  hands.errors = 3;
  start();
  track();
  ASSERT_TRUE(diary.has("7 hands"));
  EXPECT_EQ(diary.countOf("7 ended"), 0);

  hands.errors = 1000;
  EXPECT_TRUE(diary.has("7 ended"));
  // Three errors are survived, but a thousand leave no success between them: the eleventh ends the
  // runner, with 989 unused.
  EXPECT_EQ(hands.errors, 1000 - 11);
  EXPECT_EQ(runner->status().error, "tracker stopped by exception");
  EXPECT_FALSE(runner->status().tracking);
}

TEST_F(TrackingRunnerTest, EndsWhenTheDeviceKeepsFailingBesideTheFrames) {
  camera->on_motion = []() -> std::optional<ImuSample> { throw std::runtime_error("no luck"); };
  start();
  track();
  EXPECT_TRUE(diary.has("7 ended"));
  // Frames still arrive here and only motion samples throw, so the runner ends with an error and
  // mustn't report that the device closed.
  EXPECT_EQ(diary.countOf("7 closed"), 0);
}

TEST_F(TrackingRunnerTest, EndsWhenTheDeviceCloses) {
  // First the camera is closed before the runner starts, then only after hands were reported.
  // Neither counts as an error.
  for (const bool after_frames : {false, true}) {
    SCOPED_TRACE(after_frames);
    diary.clear();
    camera->silent = !after_frames;
    camera->open = after_frames;
    start();
    push<ControlMessage<Message::StartTracking>>();
    EXPECT_TRUE(!after_frames || diary.has("7 hands"));
    camera->silent = true;
    camera->open = false;
    EXPECT_TRUE(diary.has("7 ended"));
    EXPECT_TRUE(diary.has("7 closed"));
    EXPECT_EQ(runner->status().error, std::nullopt);
  }
}

TEST_F(TrackingRunnerTest, TellsWhetherItCouldTrack) {
  resources->models = {modelNamed("for larger images", 1, false, 16)};
  start();
  EXPECT_TRUE(diary.has("7 able"));
  EXPECT_EQ(runner->status().can_track, false);

  ASSERT_TRUE(runner->setModel("own"));
  EXPECT_TRUE(diary.has("7 model"));
  EXPECT_EQ(runner->status().can_track, true);

  track();
  // Without this, the line from the start would satisfy the wait below.
  diary.clear();
  camera->ended = true;
  EXPECT_TRUE(diary.has("7 able"));
  EXPECT_EQ(runner->status().can_track, false);
}

TEST_F(TrackingRunnerTest, ReportsNothingMoreOnceItLeaves) {
  start();
  track();
  ASSERT_TRUE(diary.has("7 hands", 3));
  runner->leave();
  diary.clear();
  runner->stop();
  // Lines of the listener begin with the runner's id, 7. Others, such as those of the device, may
  // still be written during the stop.
  for (const std::string& line : diary.lines()) EXPECT_NE(line.front(), '7') << line;
}

TEST_F(TrackingRunnerTest, TellsWhenFramesStayAway) {
  camera->on_read = [missed = false]() mutable {
    // std::exchange returns the old value, so the first read gives no frame and all later ones do.
    return std::exchange(missed, true) ? DiaryCamera::frame(false) : nullptr;
  };
  start({{"no_video_device_reboot_timeout", 50}});
  // Longer than the timeout of 50 ms, but the runner is idle, so missing frames mean nothing yet.
  std::this_thread::sleep_for(80ms);
  track();
  EXPECT_TRUE(diary.has("7 video"));
  EXPECT_EQ(diary.countOf("7 broken"), 0) << "none were expected before";
  for (int gap = 1; gap <= 2; ++gap) {
    camera->silent = true;
    EXPECT_TRUE(diary.has("7 video error", gap));
    std::this_thread::sleep_for(80ms);
    camera->silent = false;
    EXPECT_TRUE(diary.has("7 video", 1 + gap));
  }
  // Both gaps outlast the timeout and each has its own video error, yet the device is reported as
  // broken once.
  EXPECT_EQ(diary.countOf("7 broken"), 1);
}

TEST_F(TrackingRunnerTest, FollowsACalibrationThatChangesOnTheWay) {
  start();
  track();
  const auto moved = std::make_shared<qm::KbRad4>(std::vector<qm::KbRad4Camera>(2));
  // Stored atomically because the runner may read the pointer at the same time.
  std::atomic_store(&camera->calibration, std::shared_ptr<Calibration>(moved));
  EXPECT_TRUE(diary.has("calibration"));
  EXPECT_EQ(runner->source().calibration, moved);
  diary.clear();
  EXPECT_TRUE(diary.has("7 hands", 5));
  // Five more reports without this line show that one change is applied once, not with every
  // frame.
  EXPECT_EQ(diary.countOf("calibration"), 0);
}

}  // namespace
}  // namespace vesk::test
