/*
 * Runs a TrackingRunner against a scripted camera and hand tracker, and judges it by the lines
 * they and the listener write into a shared diary. The tests cover how frames are grouped for
 * models that subtract a dark image, which image is reported with the hands, how seldom frames are
 * evaluated while nobody is there, and how recordings begin and end. A test sets the scripts
 * first, then starts the runner and asks it to track. Counts that must be exact are taken after
 * the runner is destroyed, when it can't add lines any more.
 */
#include "TrackingRunner/Fixture.h"
#include "TrackingRunner/LowPower.h"
#include "recording/Bin2Recording.h"
#include "recording/Recordings.h"
#include "support/WaitUntil.h"

namespace vesk::test {
namespace {

/// Every second frame is dark, beginning with the first.
void alternate(DiaryCamera& camera) {
  camera.on_read = [lit = true]() mutable { return DiaryCamera::frame(lit = !lit); };
}

TEST_F(TrackingRunnerTest, GivesModelsThatSubtractADarkALitAndADarkFrame) {
  for (const auto state : {FrameSubtractionState::On, FrameSubtractionState::Disagree}) {
    diary.clear();
    alternate(*camera);
    hands.subtraction = state;
    hands.on_process = [this](const HandTracker::Frames& frames) {
      std::string line = "frames";
      for (const auto& frame : frames) line += frame->dark ? " dark" : " lit";
      diary.write(line);
    };
    start();
    track();
    // Five triples prove that grouping goes on beyond the first one. The order matters as much as
    // the number, because the lit frame has to be in the middle.
    EXPECT_TRUE(diary.has("frames dark lit dark", 5));
    runner.reset();
    const int singles = diary.countOf("frames lit");
    const int triples = diary.countOf("frames dark lit dark");
    // While one kind of model takes over from the other, both get what they need.
    EXPECT_EQ(singles > 0, state == FrameSubtractionState::Disagree);
    // Each group handed to the tracker leads to one report, so no group is dropped or reported
    // twice, of whichever size it is.
    EXPECT_EQ(diary.countOf("7 hands"), singles + triples);
  }
}

TEST_F(TrackingRunnerTest, ReportsTheImageThatTheHandsWereFoundIn) {
  struct ImageListener : DiaryListener {
    using DiaryListener::DiaryListener;
    void onImageEvent(uint32_t, const FrameInfo& info, const cv::Mat& image,
                      const std::shared_ptr<const UndistortionTable>&,
                      const std::shared_ptr<const Calibration>&) override {
      // Brightness carries the number of the triple: frame 3 is filled with 100 + 3 / 2 = 101 and
      // must be reported with frame_index 1. A neighbouring dark frame would show 0 instead.
      EXPECT_EQ(image.at<uint8_t>(0, 0), 100 + info.frame_index);
      ++images;
    }
    std::atomic<int> images = 0;
  } images(diary);

  camera->on_read = [index = 0]() mutable {
    // The second lit frame, number 3, is part of triple 1, and so on.
    const bool dark = index % 2 == 0;
    auto frame = DiaryCamera::frame(dark);
    frame->matrix = dark ? 0 : 100 + index / 2;
    ++index;
    return frame;
  };
  hands.subtraction = FrameSubtractionState::On;
  runner = std::make_unique<TrackingRunner>(config, images, 7, camera, CameraOrientation::FixedNormal,
                                            MaskConfig(), resources);
  runner->start();
  push<ControlMessage<Message::StartTracking>>();
  EXPECT_TRUE(diary.has("7 hands", 5));
  runner.reset();
  EXPECT_GE(images.images, 4);
}

TEST_F(TrackingRunnerTest, SubtractsNoFramesFromBeforeTheCameraWasTurned) {
  camera->on_read = [this, lit = true]() mutable {
    auto frame = DiaryCamera::frame(lit = !lit);
    // Each frame is filled with the orientation at the time it was read, so a triple that spans a
    // turn has unequal values and fails the check in on_process.
    frame->matrix = static_cast<int>(camera->orientation.load());
    return frame;
  };
  hands.subtraction = FrameSubtractionState::On;
  hands.on_process = [](const HandTracker::Frames& frames) {
    for (const auto& frame : frames) EXPECT_EQ(frame->matrix.at<uint8_t>(), frames[0]->matrix.at<uint8_t>());
  };
  start();
  track();
  // Even turns invert the camera and odd ones turn it back, so both directions are tried three
  // times. Two reports after each turn show that triples are formed again.
  for (int turn = 0; turn < 6; ++turn) {
    diary.clear();
    push<CameraOrientationMessage>(turn % 2 == 0 ? CameraOrientation::FixedInverted
                                                 : CameraOrientation::FixedNormal);
    EXPECT_TRUE(diary.has("7 turned"));
    EXPECT_TRUE(diary.has("7 hands", 2));
  }
}

TEST_F(TrackingRunnerTest, LooksAtFewFramesWhileNobodyIsThere) {
  hands.hands = 0;
  start({{"low_power", Value::Hash{{"inactive_time_ms", 100}, {"reduced_model_fps", 5}}}});
  track();
  // Longer than the 100 ms of inactivity, so the reduced rate applies before the runs are counted
  // from zero.
  std::this_thread::sleep_for(150ms);
  hands.runs = 0;
  const auto begin = std::chrono::steady_clock::now();
  std::this_thread::sleep_for(500ms);
  EXPECT_GE(hands.runs, 3);
  // At 5 fps there are 200 ms between evaluated frames. For exactly 500 ms the division gives 2,
  // so up to 3 * (2 + 1) = 9 runs are allowed. The time is measured again because a busy machine
  // may sleep longer, which raises the limit.
  EXPECT_LE(hands.runs, 3 * ((std::chrono::steady_clock::now() - begin) / 200ms + 1))
      << "three for each frame";

  // A hand has to bring the full rate back: at five frames a second, fifty reports would take ten
  // seconds.
  hands.hands = 1;
  diary.clear();
  EXPECT_TRUE(diary.has("7 hands", 50));
}

TEST_F(TrackingRunnerTest, SavesPowerOnlyWhenTheSettingIsNotFalse) {
  for (const auto& [setting, saves] : {std::pair(Value(Value::Hash()), true), {Value(false), false}}) {
    config.set("low_power", setting);
    LowPower power(config);
    const auto later = LowPower::Clock::now() + 1min;
    // Both calls get the same moment, so no time has passed since the last evaluation, and a
    // minute without hands is reached without sleeping.
    power.noteEvaluation(later);
    EXPECT_EQ(power.skips(later), saves);
  }
}

TEST_F(TrackingRunnerTest, RecordsWithAndWithoutTracking) {
  RecordingSettings settings;
  settings.format = "bin";
  settings.file_name = "recording.bin";
  start();
  track();
  EXPECT_FALSE(Recordings::Get().stop(7));

  // With true, the recording takes the place of tracking: hands stay away until it's stopped, and
  // come back afterwards without another message.
  runner->startRecording(settings, true);
  EXPECT_TRUE(runner->isRecording());
  EXPECT_EQ(errorOf([&] { runner->startRecording(settings, true); }), "TrackingRunner is already recording");
  diary.clear();
  std::this_thread::sleep_for(50ms);
  EXPECT_LE(diary.countOf("7 hands"), 1) << "from a frame on its way";
  const auto files = Recordings::Get().stop(7)->files;
  ASSERT_EQ(files.size(), 1u);
  EXPECT_GT(files.front().frames, 0u);
  EXPECT_TRUE(diary.has("7 hands"));

  // One that ends by itself makes room for the next.
  settings.frame_count = 3;
  // The second round would throw "already recording" if the first hadn't ended after its three
  // frames.
  for (int i = 0; i < 2; ++i) {
    runner->startRecording(settings, false);
    EXPECT_TRUE(waitUntil([this] { return !runner->isRecording(); }));
  }

  // When nobody else needs the camera, it runs exactly while it's recorded.
  settings.frame_count.reset();
  diary.clear();
  push<ControlMessage<Message::TrackIfRecorded>>();
  for (int i = 1; i <= 2; ++i) {
    // The message itself leads to the first idle line and each stopped recording to one more,
    // hence i before each round and 3 after the second.
    EXPECT_TRUE(diary.has("7 idle", i));
    runner->startRecording(settings, true);
    EXPECT_TRUE(diary.has("7 tracking", i));
    std::this_thread::sleep_for(50ms);
    EXPECT_GT(Recordings::Get().stop(7)->files.at(0).frames, 0u);
  }
  EXPECT_TRUE(diary.has("7 idle", 3));
}

TEST_F(TrackingRunnerTest, IsRecordingUntilTheFileCanBePlayed) {
  camera->image_size = {2000, 2000};  // takes longer to write than to capture
  resources->models = {modelNamed("large", 1, false, 2000)};
  camera->on_read = [] {
    // Rows come first: 4000 rows of 2000 columns, twice the height of image_size.
    return std::make_shared<ImageFrame>(cv::Mat(4000, 2000, CV_8U, cv::Scalar(0)), 0, 0, 0, 0, false, 2,
                                        std::vector<uint32_t>(), std::vector<uint32_t>(),
                                        std::vector<uint32_t>());
  };
  start();
  track();
  RecordingSettings settings{"bin2", "a.bin2"};
  settings.frame_count = 5;
  runner->startRecording(settings, true);
  ASSERT_TRUE(waitUntil([this] { return !runner->isRecording(); }));
  // The file is opened with no further wait, so isRecording() must not turn false before all five
  // frames are written.
  EXPECT_EQ(qm::Bin2Recording(folder / "a.bin2").frames.size(), 5u);
}

}  // namespace
}  // namespace vesk::test
