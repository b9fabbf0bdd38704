/*
 * Drives a HandTracker with scripted models and a camera that notes its calls, one 10 ms frame at
 * a time. The fixture holds what the tests turn: `left` and the flags say what a model sees,
 * `info` is the clock, and next() moves it on and hands the frame over. An empty result means that
 * the frame gave no answer, for instance because a new model was tried on it. Such a model gets
 * some of the frames until it takes over, and hands, ids and settings have to survive the change.
 */
#include <gmock/gmock.h>

#include <atomic>
#include <cmath>
#include <limits>
#include <opencv2/core.hpp>
#include <thread>

#include "../../Capture/PlainCamera.h"
#include "Calibration/FlatCalibration.h"
#include "HandTracker/pipeline/HandTracker.h"
#include "ScriptedEvaluator.h"
#include "geometry/PackedVectors.h"
#include "support/ErrorOf.h"

namespace vesk {
namespace {

using test::errorOf;
using testing::ElementsAre;

constexpr float kNan = std::numeric_limits<float>::quiet_NaN();
constexpr int64_t kFrameTime = 10'000;  // microseconds

/// A camera that remembers what it was told.
class ToldCamera : public PlainCamera {
 public:
  bool supports_auto_exposure() const override { return has_auto_exposure; }
  void reset_exposure() override { ++exposure_resets; }
  void set_camera_orientation(CameraOrientation orientation) override { orientations.push_back(orientation); }
  ImageTurn image_turn() const override { return turn; }
  std::shared_ptr<Calibration> get_calibration() const override { return calibration; }

  bool has_auto_exposure = false;
  int exposure_resets = 0;
  std::vector<CameraOrientation> orientations;
  ImageTurn turn = ImageTurn::None;
  std::shared_ptr<Calibration> calibration;
};

std::shared_ptr<Calibration> someCalibration() {
  return std::make_shared<FlatCalibration>(std::vector<float>(71), "flat");
}

class HandTrackerTest : public testing::Test {
 protected:
  std::shared_ptr<HandTracker> make(TrackingMode mode = TrackingMode::Hmd) {
    return HandTracker::create(
        camera, mode, [&](float) { ++exposure_steps; }, config);
  }

  /// A model that sees the left hand where `left` says, while `sees` holds.
  std::unique_ptr<ScriptedEvaluator> model(const std::atomic<bool>& sees,
                                           bool uses_frame_subtraction = false) {
    // Looks at `left` and `sees` afresh in each run, so a test can change what the model sees
    // without making a new one. `sees` is held by reference and has to outlive the model's last
    // run.
    return std::make_unique<ScriptedEvaluator>(
        [&] {
          return EvaluatorOutput{poseOf(sees ? left : std::nullopt, std::nullopt), {}, {}};
        },
        uses_frame_subtraction);
  }

  std::vector<TrackingResult> next(int frames = 1,
                                   const std::shared_ptr<const Calibration>& calibration = nullptr) {
    // The clock moves before the frame is handed over, so a test that wants a certain time sets it
    // one kFrameTime back. A count above one gives the tracker a set of frames, as models with
    // frame subtraction need, here with the same image in each place.
    info.frame_index += 1;
    info.timestamp += kFrameTime;
    return tracker->process(info, HandTracker::Frames(frames, frame), calibration);
  }

  const std::shared_ptr<ToldCamera> camera = std::make_shared<ToldCamera>();
  Config config{""};
  int exposure_steps = 0;
  // make() uses the camera and the configuration, so both have to be declared, and thus
  // initialised, before this member.
  const std::shared_ptr<HandTracker> tracker = make();
  const std::shared_ptr<ImageFrame> frame = std::make_shared<ImageFrame>(cv::Mat::zeros(480, 1280, CV_8U));
  FrameInfo info{0, 1'000'000'000, false};
  std::optional<ScriptedHand> left;
  const std::atomic<bool> always = true;
  const std::atomic<bool> never = false;
};

TEST_F(HandTrackerTest, KeepsAHandOverTimeAndModels) {
  std::atomic<bool> newcomer_sees = false;
  int64_t appeared = 0;
  uint32_t id = 0;
  const auto appearAt = [&](double x) {
    left = ScriptedHand{1, 0, {x, 200, 0}};
    // The time that the coming next() will stamp on its frame, from which the hand's visible time
    // counts.
    appeared = info.timestamp + kFrameTime;
    ++id;
  };
  const auto follow = [&](int frames) {
    for (int i = 0; i < frames; ++i) {
      // The hand moves on in frames without a result too, so its speed has to be right across such
      // gaps.
      left->position.x() += 1;  // 100 mm/s
      const auto results = next();
      if (results.empty()) continue;  // the newcomer's turn
      ASSERT_EQ(results.size(), 1u);
      ASSERT_EQ(results[0].event().hand_count, 1u) << info.frame_index;
      const VESK_HAND& hand = results[0].hands()[0];
      EXPECT_EQ(hand.id + 0, id);
      EXPECT_NEAR(hand.visible_time + 0, info.timestamp - appeared, 1);
      const float speed = info.timestamp == appeared ? 0 : 100;
      EXPECT_NEAR((unpacked(hand.palm.velocity) - Eigen::Vector3f(speed, 0, 0)).norm(), 0, 0.1)
          << info.frame_index;
    }
  };

  tracker->set_evaluator(model(always));
  appearAt(0);
  follow(5);
  // next() stamps the coming frame like the last one, though the hand has moved by another 1 mm.
  // With no time in between, the speed has to stay at 100 and the id the same.
  info.timestamp -= kFrameTime;  // the same frame once more, in which the model sees something else
  follow(1);
  left.reset();
  EXPECT_EQ(next().at(0).event().hand_count, 0u);
  appearAt(300);
  follow(5);

  tracker->set_evaluator(model(newcomer_sees));
  follow(8);
  newcomer_sees = true;
  // Seeing the same hand, the newcomer takes over without a new id. At most six of the sixteen
  // frames were its turn, fewer than the eleven that a model seeing nothing needs.
  follow(8);
  newcomer_sees = false;  // it has taken over by now
  EXPECT_EQ(next().at(0).event().hand_count, 0u);
}

TEST_F(HandTrackerTest, TellsNoLeapsAfterAFrameThatWasLate) {
  tracker->set_evaluator(model(always));
  left = ScriptedHand{1, 0, {0, 200, 0}};
  info.timestamp = 0;
  // Pairs of a frame's stamp and the moment it shows, in milliseconds. The picture from 30 is
  // stamped 130, and the next one, from 125, is stamped 131. The hand moves 9.5 mm in what looks
  // like 1 ms, which would be 9500 mm/s, and the reported speed still has to stay below 120.
  for (const auto& [time, taken] :
       {std::pair(10, 10), {20, 20}, {130, 30}, {131, 125}, {132, 132}, {142, 142}}) {
    info.timestamp = 1000 * time - kFrameTime;
    left->position.x() = 0.1 * taken;  // 100 mm/s
    EXPECT_LT(unpacked(next().at(0).hands()[0].palm.velocity).norm(), 120) << time;
  }
}

TEST_F(HandTrackerTest, ReportsWhatTheModelSays) {
  // Its exponential is 0.25, half the kill threshold of its row, and the confidence expected for
  // it is 0.5. With 1 or NaN in its place the hand is still reported, but with confidence 0.
  const float half_sure = std::log(0.25f);
  const struct {
    const char* what;
    std::optional<ScriptedHand> left, right;
    float kill_threshold;
    std::optional<std::pair<int32_t, int32_t>> gestures;
    std::vector<float> confidences;  // of the hands that are reported
    std::vector<uint32_t> flags;
    size_t raw_hands;
  } cases[] = {
      {"both hands", ScriptedHand{}, ScriptedHand{}, 0, {{2, 4}}, {1, 1}, {3, 9}, 2},
      {"doubts", ScriptedHand{1, half_sure}, ScriptedHand{1, 1}, 0.5f, {{0, 5}}, {0.5f, 0}, {1, 0}, 2},
      {"no variance", std::nullopt, ScriptedHand{1, kNan}, 0.5f, {{1, 3}}, {0}, {5}, 1},
      {"joints without a hand", ScriptedHand{-1}, std::nullopt, 0, std::nullopt, {}, {}, 1},
      {"a hand nowhere", ScriptedHand{1, 0, {kNan, 0, 0}}, ScriptedHand{}, -1, std::nullopt, {1}, {0}, 2},
  };
  // Gestures 2 to 4 set bit 0 and bit g - 1 of the flags: 2 gives 1 + 2 = 3, 3 gives 1 + 4 = 5 and
  // 4 gives 1 + 8 = 9. A 0 sets bit 0 alone, and a 5 sets nothing. The pair holds the left hand's
  // gesture first, so the row with only a right hand reports what its 3 gives.
  for (const auto& [what, left_hand, right_hand, kill_threshold, gestures, confidences, flags, raw_hands] :
       cases) {
    SCOPED_TRACE(what);
    const EvaluatorOutput output{poseOf(left_hand, right_hand), {}, gestures};
    auto evaluator = std::make_unique<ScriptedEvaluator>([&output] { return output; });
    evaluator->kill_threshold = kill_threshold;
    const auto tracker = make();
    tracker->set_evaluator(std::move(evaluator));

    const TrackingResult result = tracker->process({7, 1'000'000, false}, {frame}, nullptr).at(0);
    EXPECT_EQ(result.event().info.frame_id + 0, 7);
    ASSERT_EQ(result.event().hand_count, confidences.size());
    for (size_t i = 0; i < confidences.size(); ++i) {
      EXPECT_FLOAT_EQ(result.hands()[i].confidence + 0, confidences[i]);
      EXPECT_EQ(result.hands()[i].flags + 0, flags[i]);
    }
    // 84 is 28 joints of three coordinates. They are kept even for hands that aren't reported, and
    // they fill the places from the front: a lone right hand stands at 0.
    for (size_t i = 0; i < 2; ++i) EXPECT_EQ(result.joints[i].size(), i < raw_hands ? 84u : 0u);
  }
}

TEST_F(HandTrackerTest, LaysBonesAlongTheJointsUnlessToldOtherwise) {
  BoneLengths lengths{};
  lengths[HandJoints::tip(1) - 1] = 0.05f;  // an index finger with a very long end
  EvaluatorOutput output{poseOf(ScriptedHand{}, std::nullopt), {}, {}};
  output.pose.applyLeftBoneLengths(lengths);
  for (const bool squishy : {true, false}) {
    config.set("use_squishy_hands", squishy);
    const auto tracker = make();
    tracker->set_evaluator(std::make_unique<ScriptedEvaluator>([&] { return output; }));
    const TrackingResult result = tracker->process(info, {frame}, nullptr).at(0);
    const VESK_HAND& hand = result.hands()[0];
    EXPECT_NEAR(hand.palm.width + 0, CapsuleHand::kWidth, 1e-3);
    const Eigen::Vector3f tip(&result.joints[0][3 * HandJoints::tip(1)]);
    const float distance = (unpacked(hand.digits[1].distal.next_joint) - tip).norm();
    // Checks both ways at once: with the setting on, the record's tip lies on the raw joint, and
    // with it off, the model's own bone lengths keep it at least 1e-3 away.
    EXPECT_EQ(distance < 1e-3f, squishy) << distance;
  }
}

/// A finger that is half bent stays as it was, so that it doesn't flicker.
TEST_F(HandTrackerTest, RemembersWhichFingersAreExtended) {
  left.emplace();
  tracker->set_evaluator(model(always));
  // A bend of 0.8 comes three times and keeps the state it finds: extended after 0.1, not extended
  // after 1.2.
  for (const auto& [bend, extended] :
       {std::pair(0.1, 1u), {0.8, 1u}, {1.2, 0u}, {0.8, 0u}, {0.1, 1u}, {0.8, 1u}}) {
    left->index_bend = bend;
    EXPECT_EQ(next().at(0).hands()[0].digits[1].is_extended + 0, extended) << bend;
  }
}

TEST_F(HandTrackerTest, LetsANewModelTakeOver) {
  EXPECT_FALSE(tracker->has_evaluator());
  EXPECT_TRUE(next().empty());
  left.emplace();
  tracker->set_evaluator(model(always));
  EXPECT_EQ(next().size(), 1u);

  tracker->set_evaluator(
      std::make_unique<ScriptedEvaluator>([]() -> EvaluatorOutput { throw std::runtime_error("no"); }));
  int errors = 0;
  for (int i = 0; i < 60; ++i) errors += errorOf([&] { next(); }) == "no";
  EXPECT_EQ(errors, 11) << "one that can't run doesn't disturb for ever";

  // One that sees nothing gets every third frame, and the job with its eleventh.
  tracker->set_evaluator(model(never));
  for (int i = 0; i < 30; ++i) EXPECT_EQ(next().size(), i % 3 == 0 ? 0u : 1u) << i;
  EXPECT_EQ(next().at(0).event().hand_count, 0u);

  tracker->set_evaluator(model(always));  // nobody misses the old one
  EXPECT_EQ(next().at(0).event().hand_count, 1u);

  // A model of the other kind gets the frames that only it can use.
  auto subtracting = model(never, true);
  const ScriptedEvaluator& newcomer = *subtracting;
  tracker->set_evaluator(std::move(subtracting));
  EXPECT_EQ(tracker->frame_subtraction_state(), FrameSubtractionState::Disagree);
  const auto calibration = someCalibration();
  // Single frames suit only the old model, so none of them is lost to the newcomer. Three at once
  // suit only the newcomer, whose trial gives no result.
  for (int i = 0; i < 4; ++i) EXPECT_EQ(next(1, calibration).size(), 1u);
  EXPECT_EQ(newcomer.calibration, nullptr);
  EXPECT_TRUE(next(3).empty());
  EXPECT_EQ(newcomer.calibration, calibration) << "it came with another model's frame";
  // With the set above these are eleven turns, enough for the newcomer to take over.
  for (int i = 0; i < 10; ++i) next(3);
  EXPECT_EQ(tracker->frame_subtraction_state(), FrameSubtractionState::On);

  frame->dark = true;
  EXPECT_TRUE(next(1).empty());
  EXPECT_EQ(next(3).size(), 1u);
}

TEST_F(HandTrackerTest, AdjustsTheExposureWhereItShould) {
  const struct {
    TrackingMode mode;
    bool supported;
    const char* setting;
    bool enabled;
  } cases[] = {{TrackingMode::Hmd, true, "", false},
               {TrackingMode::Hmd, true, "auto_exposure_hmd_enabled", true},
               {TrackingMode::Desktop, true, "", true},
               {TrackingMode::Desktop, false, "", false},
               {TrackingMode::Screentop, true, "", false},
               {TrackingMode::Screentop, true, "auto_exposure_screentop_enabled", true}};
  // Settings stay in the shared configuration from row to row, so for Hmd and Screentop the row
  // with the default has to come before the one that switches it on. Desktop needs no setting,
  // only a camera that supports it.
  for (const auto& [mode, supported, setting, enabled] : cases) {
    camera->has_auto_exposure = supported;
    camera->exposure_resets = 0;
    config.set(setting, true);
    EXPECT_EQ(make(mode)->is_auto_exposure_enabled(), enabled) << setting;
    // Without automatic control the camera's exposure is reset exactly once, and with it not at
    // all.
    EXPECT_EQ(camera->exposure_resets, !enabled);
  }
  config.set("auto_exposure_config", "bright");
  make();  // all the same

  tracker->set_evaluator(model(never));
  for (int i = 0; i < 3; ++i) next();
  EXPECT_EQ(exposure_steps, 0);
  tracker->set_auto_exposure_enabled(true, TrackingMode::Desktop);
  for (int i = 0; i < 3; ++i) next();
  EXPECT_EQ(exposure_steps, 1);
  EXPECT_EQ(errorOf([&] { next(3); }),
            "Multiple frames provided to auto exposure controller despite frame subtraction being off");
  tracker->set_evaluator(model(never, true));
  for (int i = 0; i < 3; ++i) next(3);
  EXPECT_EQ(exposure_steps, 1);
}

TEST_F(HandTrackerTest, TellsModelsAndCameraWhatChanges) {
  tracker->set_camera_orientation(CameraOrientation::FixedInverted, camera);
  auto evaluators = std::array{model(always), model(always)};
  const ScriptedEvaluator* const models[] = {evaluators[0].get(), evaluators[1].get()};
  left.emplace();
  // This model finds a hand and keeps its job, so the second one is still waiting when the
  // settings change. They have to reach both.
  tracker->set_evaluator(std::move(evaluators[0]));
  next();
  tracker->set_evaluator(std::move(evaluators[1]));

  // A single marked pixel shows how preprocess() moves the image in place. Each call goes on from
  // where the last one left it, beginning with row 0 to row 240, the top of the lower image.
  frame->matrix.at<uint8_t>(0, 0) = 9;
  camera->turn = ImageTurn::Exchange;
  tracker->set_camera_orientation(CameraOrientation::Automatic, camera);  // without a calibration
  tracker->preprocess(*frame);
  EXPECT_EQ(frame->matrix.at<uint8_t>(240, 0), 9) << "the images have changed places";
  camera->turn = ImageTurn::Half;
  tracker->set_camera_orientation(CameraOrientation::FixedInverted, camera);
  tracker->preprocess(*frame);
  // Half a turn of all 480 rows and 1280 columns takes row 240 to 479 - 240 = 239 and column 0 to
  // 1279.
  EXPECT_EQ(frame->matrix.at<uint8_t>(239, 1279), 9) << "the images are turned";

  camera->turn = ImageTurn::None;
  camera->calibration = someCalibration();
  tracker->set_camera_orientation(CameraOrientation::FixedNormal, camera);
  tracker->set_classifier_thresholds(0.25f, 0.75f);
  for (const ScriptedEvaluator* model : models) {
    EXPECT_EQ(model->calibration, camera->calibration);
    EXPECT_EQ(model->init_threshold, 0.25f);
    EXPECT_EQ(model->kill_threshold, 0.75f);
  }
  tracker->preprocess(*frame);
  EXPECT_EQ(frame->matrix.at<uint8_t>(239, 1279), 9) << "upright";
  tracker->set_image_mask({0.5f, 0, 0, 0, 0}, nullptr);
  tracker->preprocess(*frame);
  EXPECT_EQ(cv::countNonZero(frame->matrix), 0);

  std::vector<std::unique_ptr<IEvaluator>> several;
  several.push_back(model(always));
  tracker->set_multi_model_evaluators(std::move(several));
  const std::string refusal = "Operation not supported in multi-model mode";
  EXPECT_EQ(errorOf([&] { tracker->set_camera_orientation(CameraOrientation::FixedInverted, camera); }),
            refusal);
  EXPECT_EQ(errorOf([&] { tracker->set_classifier_thresholds(0, 0); }), refusal);
  // The refused call isn't among these four, so it stopped before it reached the camera.
  EXPECT_THAT(camera->orientations,
              ElementsAre(CameraOrientation::FixedInverted, CameraOrientation::Automatic,
                          CameraOrientation::FixedInverted, CameraOrientation::FixedNormal));
}

TEST_F(HandTrackerTest, RunsModelsSideBySide) {
  left.emplace();
  tracker->set_evaluator(model(always));
  const uint32_t id = next().at(0).hands()[0].id;

  std::atomic<bool> done = false;
  // Reads the scores from another thread while models are exchanged. It starts after a first frame
  // has set them, and from then on the left hand's score has to be 1 even in the middle of a
  // change.
  std::thread reader([&] {
    while (!done) EXPECT_EQ(tracker->get_model_scores().left, 1);
  });
  for (int round = 0; round < 20; ++round) {
    std::vector<std::unique_ptr<IEvaluator>> several;
    several.push_back(model(always));
    several.push_back(
        std::make_unique<ScriptedEvaluator>([]() -> EvaluatorOutput { throw std::runtime_error("no"); }));
    several.push_back(model(always));
    several.resize(round % 2 ? 3 : 2);
    const size_t count = several.size();
    tracker->set_multi_model_evaluators(std::move(several));
    EXPECT_TRUE(tracker->is_multi_model());
    for (int i = 0; i < 3; ++i) {
      const auto results = next();
      ASSERT_EQ(results.size(), count);
      // The results stand in the order of the models. The first model goes on with the hand that
      // the single one had, and the second, which throws, gives an empty result with the frame's
      // time instead of passing its error on.
      EXPECT_EQ(results[0].hands()[0].id + 0, id);
      EXPECT_EQ(results[1].event().hand_count, 0u);
      EXPECT_EQ(results[1].event().info.timestamp + 0, info.timestamp);
      EXPECT_NE(results.back().hands()[0].id + 0, id) << "the third model has a hand of its own";
    }
    tracker->clear_multi_model_evaluators();
    EXPECT_FALSE(tracker->is_multi_model());
    EXPECT_EQ(next().at(0).hands()[0].id + 0, id) << "the first model's hand goes on";
  }
  // Has to come before join(), or the reader's loop would never end.
  done = true;
  reader.join();

  // A new model that hasn't had its turn yet is the one that goes on, also where no frame suits the old one.
  for (const bool subtracting : {true, false}) {
    tracker->set_evaluator(model(always, subtracting));
    std::vector<std::unique_ptr<IEvaluator>> one;
    one.push_back(model(always));
    tracker->set_multi_model_evaluators(std::move(one));
    tracker->clear_multi_model_evaluators();
    EXPECT_EQ(tracker->frame_subtraction_state(),
              subtracting ? FrameSubtractionState::On : FrameSubtractionState::Off);
  }

  const auto unused = make();
  unused->set_multi_model_evaluators({});
  EXPECT_FALSE(unused->has_evaluator());
}

}  // namespace
}  // namespace vesk
