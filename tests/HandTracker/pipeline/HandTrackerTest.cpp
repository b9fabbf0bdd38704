#include <gmock/gmock.h>

#include "../../Capture/PlainCamera.h"
#include "HandTracker/hand_model/PackedVectors.h"
#include "HandTracker/pipeline/HandTracker.h"
#include "ScriptedEvaluator.h"
#include "support/ErrorOf.h"

namespace vesk {
namespace {

constexpr int64_t kFrameTime = 10'000;  // microseconds

class HandTrackerTest : public testing::Test {
 protected:
  /// A model that sees the left hand where `left` says, while it may.
  std::unique_ptr<IEvaluator> model(const bool& sees) {
    return std::make_unique<ScriptedEvaluator>([&] {
      return EvaluatorOutput{poseOf(sees ? left : std::nullopt, std::nullopt), {}, {}};
    });
  }

  std::vector<TrackingResult> next() {
    info.frame_index += 1;
    info.timestamp += kFrameTime;
    return tracker->process(info, {frame}, nullptr);
  }

  const std::shared_ptr<PlainCamera> camera = std::make_shared<PlainCamera>();
  const Config config{""};
  const std::shared_ptr<HandTracker> tracker = HandTracker::create(
      camera, TrackingMode::Hmd, [](float) {}, config);
  const std::shared_ptr<ImageFrame> frame = std::make_shared<ImageFrame>(cv::Mat::zeros(480, 1280, CV_8U));
  FrameInfo info{0, 1'000'000'000, false};
  std::optional<ScriptedHand> left;
};

TEST_F(HandTrackerTest, KeepsAHandOverTimeAndModels) {
  const bool always = true;
  bool newcomer_sees = false;
  int64_t appeared = 0;
  uint32_t id = 0;
  const auto follow = [&](int frames) {
    for (int i = 0; i < frames; ++i) {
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
  const auto appearAt = [&](double x) {
    left = ScriptedHand{{x, 200, 0}};
    appeared = info.timestamp + kFrameTime;
    ++id;
  };

  tracker->set_evaluator(model(always));
  appearAt(0);
  follow(5);
  left.reset();
  EXPECT_EQ(next().at(0).event().hand_count, 0u);
  appearAt(300);
  follow(5);

  tracker->set_evaluator(model(newcomer_sees));
  follow(8);
  newcomer_sees = true;
  follow(8);
  newcomer_sees = false;  // it has taken over by now
  EXPECT_EQ(next().at(0).event().hand_count, 0u);
}

}  // namespace
}  // namespace vesk
