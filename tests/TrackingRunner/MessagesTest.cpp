/*
 * Sends messages to a running or idle TrackingRunner and checks what reaches the device, the hand
 * tracker and the listener. Messages are applied in the order in which they were pushed, and
 * several tests build on that: once the answer to the last one is in the diary, those before it
 * have been dealt with, and a missing line means that nothing was reported. The tests also cover
 * one camera that serves several models, each under its own id.
 */
#include "TrackingRunner/Fixture.h"
#include "support/WaitUntil.h"

namespace vesk::test {
namespace {

TEST_F(TrackingRunnerTest, AppliesChangesBetweenFramesAndReportsThem) {
  start();
  track();
  push<CameraOrientationMessage>(CameraOrientation::FixedInverted);
  EXPECT_TRUE(diary.has("orientation fixed-inverted"));
  EXPECT_TRUE(diary.has("7 turned"));
  push<ImageMaskMessage>(MaskConfig{0.1f, 0, 0, 0, 5});
  EXPECT_TRUE(diary.has("mask 5"));
  EXPECT_TRUE(diary.has("7 masked"));
  push<AutoexposureEnabledMessage>();
  EXPECT_TRUE(diary.has("auto exposure true"));
  EXPECT_TRUE(diary.has("7 auto exposure"));
  push<ISPEnabledMessage>(true);
  EXPECT_TRUE(diary.has("isp true"));
  runner->setFrameRate(60);
  EXPECT_TRUE(diary.has("fps 60"));
  push<ModelEvaluationPausedMessage>(true);
  EXPECT_TRUE(diary.has("paused true"));

  const TrackingRunner::Status status = runner->status();
  EXPECT_EQ(status.camera_orientation, CameraOrientation::FixedInverted);
  EXPECT_EQ(status.image_mask, (MaskConfig{0.1f, 0, 0, 0, 5}));
  EXPECT_TRUE(status.auto_exposure_enabled);

  push<ImagesOnMessage>(false);
  EXPECT_TRUE(diary.has("7 images"));
  // Cleared only after the change is confirmed, since images from before it are legitimate.
  diary.clear();
  EXPECT_TRUE(diary.has("7 hands", 5));
  EXPECT_EQ(diary.countOf("7 image"), 0);

  // What is so already changes nothing; the last message tells when the others have been applied.
  push<CameraOrientationMessage>(CameraOrientation::FixedInverted);
  push<ImageMaskMessage>(MaskConfig{0.1f, 0, 0, 0, 5});
  reload(std::nullopt, std::vector<std::string>(), std::nullopt);
  push<ControlMessage<Message::StartTracking>>();
  push<ImagesOnMessage>(false);
  EXPECT_TRUE(diary.has("7 images"));
  for (const char* line : {"7 turned", "7 masked", "7 model", "7 tracking"})
    EXPECT_EQ(diary.countOf(line), 0) << line;
}

TEST_F(TrackingRunnerTest, ReportsAStopAndAStartOfOneRound) {
  const auto frame = std::make_shared<std::mutex>();  // the runner outlives this function
  camera->on_read = [frame] {
    const std::lock_guard lock(*frame);
    return DiaryCamera::frame(false);
  };
  start();
  track();
  diary.clear();
  {
    // While the lock is held, no new frame can be read, so both messages can be waiting when the
    // runner next looks. The stop must be reported although the start directly follows it.
    const std::lock_guard lock(*frame);
    push<ControlMessage<Message::StopTracking>>();
    push<ControlMessage<Message::StartTracking>>();
  }
  EXPECT_TRUE(diary.has("7 idle"));
  EXPECT_TRUE(diary.has("7 tracking"));
  EXPECT_TRUE(diary.has("7 hands"));
}

TEST_F(TrackingRunnerTest, AnIdleRunnerAppliesEachMessageAtOnce) {
  start();
  push<ImagesOnMessage>(true);
  ASSERT_TRUE(diary.has("7 images"));
  std::chrono::steady_clock::duration slowest{};
  // Counting begins at 2 because the line before the loop was the first.
  for (int i = 2; i <= 1000; ++i) {
    // The pause varies between 0 and 300 microseconds: 100 for i = 2, none for i = 7. Messages
    // thus meet the runner at different moments of falling asleep, and a missed wake-up would show
    // as a slow round.
    std::this_thread::sleep_for(std::chrono::microseconds(i % 7 * 50));
    const auto start = std::chrono::steady_clock::now();
    push<ImagesOnMessage>(true);
    ASSERT_TRUE(diary.has("7 images", i));
    slowest = std::max(slowest, std::chrono::steady_clock::now() - start);
  }
  EXPECT_LT(slowest, 500ms);  // 10 ms on a machine of its own
}

TEST_F(TrackingRunnerTest, RunsSeveralModelsSideBySide) {
  start();
  // Two entries on device 7, whose reports come under the ids 21 and 22.
  const std::vector<MultiModelEntry> entries{{21, 7, "own", {}}, {22, 7, "own", {}}};
  // Neither model will do: one subtracts frames and the other wants larger images. Further down,
  // the first stands beside one that fits, and the same entries load.
  resources->own_models = {modelNamed("subtracts", 1, true), modelNamed("larger", 1, false, 16)};
  EXPECT_EQ(errorOf([&] { runner->loadMultiModel(entries); }),
            "Couldn't enable multi-model: Model own incompatible");
  resources->own_models.clear();
  EXPECT_EQ(errorOf([&] { runner->loadMultiModel(entries); }),
            "Couldn't enable multi-model: Model own does not exist");

  resources->own_models = {modelNamed("subtracts", 1, true), modelNamed("fits")};
  // Errors are thrown by loadMultiModel itself, to the caller. What it returns on success is a
  // message, and the runner changes once that is pushed.
  runner->pushMessage(runner->loadMultiModel(entries));
  EXPECT_TRUE(diary.has("devices changed"));
  push<ControlMessage<Message::StartTracking>>();
  for (const char* line : {"21 tracking", "22 tracking", "21 hands", "22 hands", "21 image", "22 image"})
    EXPECT_TRUE(diary.has(line)) << line;

  EXPECT_EQ(runner->getActiveModels().size(), 2u);

  // An application gets no image that follows another without hands between them.
  diary.clear();
  // The diary may have been cleared in the middle of a round, so the test waits for several and
  // accepts the expected order anywhere among the lines.
  ASSERT_TRUE(diary.has("22 image", 3));
  std::string order;
  for (const std::string& line : diary.lines())
    for (const char* kind : {"21 hands", "21 image", "22 hands", "22 image"})
      if (line == kind) order += line + ", ";
  EXPECT_NE(order.find("21 hands, 21 image, 22 hands, 22 image, "), std::string::npos) << order;

  // Nothing answers a refusal, so it's proved at the end, where the device still has no line for
  // this orientation.
  push<CameraOrientationMessage>(CameraOrientation::FixedInverted);  // refused
  EXPECT_FALSE(runner->setModel("fits"));
  push<ImageMaskMessage>(MaskConfig{0.1f, 0, 0, 0, 5});  // the camera's
  EXPECT_TRUE(diary.has("mask 5"));
  // Pushed to the one runner, yet answered under the id of a model.
  push<ImagesOnMessage>(false);
  EXPECT_TRUE(diary.has("21 images"));
  EXPECT_FALSE(runner->status().images_on);
  push<ReloadMessage>(true);  // a setting of all cameras, for later
  runner->disableMultiModel();
  EXPECT_TRUE(diary.has("devices changed"));
  EXPECT_EQ(diary.countOf("orientation fixed-inverted"), 0);
  // Tracking is asked for anew after the change back, and reports then come under 7 again.
  push<ControlMessage<Message::StartTracking>>();
  EXPECT_TRUE(diary.has("7 hands"));
  EXPECT_TRUE(diary.has("7 model"));
  EXPECT_EQ(runner->getActiveModels().size(), 1u);
}

TEST_F(TrackingRunnerTest, ReportsMarkersWhileTheyAreTracked) {
  start({{"fiducial_tracker", Value::Hash{{"size", 0.06}}}});
  const auto isReported = [this] {
    diary.clear();
    push<FiducialsDetectedMessage>(MarkersFound{std::vector<qm::fiducial::Data>(1), {}});
    // Serves as an end mark: its answer shows that the markers before it were handled, so a count
    // of zero is final and not just early.
    push<ImagesOnMessage>(true);
    EXPECT_TRUE(diary.has("7 images"));
    return diary.countOf("7 markers") == 1;
  };
  EXPECT_FALSE(isReported());
  push<FiducialTrackerStateMessage>(true);
  track();  // Frames go on while the tracker gets ready.
  // Asked repeatedly, because the tracker becomes ready at some later time and markers are dropped
  // until then.
  EXPECT_TRUE(waitUntil(isReported));
  push<FiducialTrackerStateMessage>(false);
  EXPECT_FALSE(isReported());
}

}  // namespace
}  // namespace vesk::test
