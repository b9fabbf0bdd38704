#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

#include "Calibration/FlatCalibration.h"
#include "Calibration/KbRad4.h"
#include "Evaluator/Evaluator.h"
#include "HandTracker/hand_model/CapsuleHand.h"
#include "Models.h"

namespace vesk {
namespace {

using testing::Each;
using testing::ElementsAre;
using testing::FloatEq;
using testing::Pointwise;

using Frames = std::vector<std::shared_ptr<ImageFrame>>;

std::shared_ptr<Calibration> calibrationOf(std::vector<float> values) {
  return std::make_shared<FlatCalibration>(std::move(values), "flat");
}

TestModelJoints joints(bool left) {
  CapsuleHand hand;
  if (!left) hand.basis.col(0) = -hand.basis.col(0);
  hand.update();
  const HandJoints inMillimetres = hand.getJointPositions();
  TestModelJoints joints;
  Eigen::Map<Eigen::Matrix<float, 3, HandJoints::kCount>>(joints.data()) = inMillimetres.points / 1000;
  return joints;
}

TEST(Evaluator, FindsHandsInPicturesOfEverySize) {
  TestModelOptions options;
  options.leftJoints = joints(true);
  options.rightJoints = joints(false);
  options.patchesAndGestures = true;
  const TestModel network = writeTestModel(options);
  std::vector<float> numbers(71);
  numbers[12] = 42;

  for (const cv::Size size : {cv::Size(384, 384), cv::Size(640, 240)}) {
    SCOPED_TRACE(size.width);
    const auto model = modelOf({network}, "\"image_resolution\": [" + std::to_string(size.width) + "," +
                                              std::to_string(size.height) + "]");
    const auto evaluator = Evaluator::create(calibrationOf(numbers), model, {}, false);
    ASSERT_TRUE(evaluator);
    EXPECT_FLOAT_EQ(evaluator->getInitThreshold(), 0.05f);
    EXPECT_FLOAT_EQ(evaluator->getKillThreshold(), 0.5f);

    // A round light in the middle of the right camera's picture.
    cv::Mat pixels(2 * size.height, size.width, CV_8U, cv::Scalar(0));
    cv::circle(pixels, {size.width / 2, size.height * 3 / 2}, size.height / 4, 200, cv::FILLED);
    const cv::Mat right = pixels.rowRange(size.height, 2 * size.height);
    const auto frame = std::make_shared<ImageFrame>(pixels);

    for (int run = 1; run <= 2; ++run) {
      const EvaluatorOutput output = evaluator->getOutput({frame}, nullptr);
      EXPECT_EQ(output.pose.leftPresence(), 0);
      EXPECT_NEAR(output.pose.rightPresence(), cv::mean(right)[0] / 255 - 0.05, 1e-4);
      EXPECT_THAT(output.pose.leftJoints(), Pointwise(FloatEq(), options.leftJoints));
      EXPECT_THAT(output.pose.rightJoints(), Pointwise(testing::FloatNear(1e-3f), options.rightJoints));
      EXPECT_EQ(output.pose.rightVariance(), -3);
      EXPECT_EQ(output.pose.leftScalarA(), 42) << "from the calibration";
      EXPECT_EQ(output.pose.rightScalarA(), run) << "from the state";
      EXPECT_EQ(output.gestures, std::make_pair(1, 2));
      ASSERT_EQ(output.patches.size(), 1u);
      EXPECT_THAT(output.patches[0].dims, ElementsAre(1, 16, 16, 2));
    }

    evaluator->setInitThreshold(0.9f);
    evaluator->getOutput({frame}, nullptr);
    const EvaluatorOutput output = evaluator->getOutput({frame}, nullptr);
    EXPECT_EQ(output.pose.rightPresence(), 0);
    EXPECT_TRUE(output.patches.empty());
    EXPECT_FLOAT_EQ(evaluator->getInitThreshold(), 0.9f);
  }
}

}  // namespace
}  // namespace vesk
