#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <opencv2/imgproc.hpp>

#include "Execution/FileMetadata.h"
#include "Execution/tflite/TFLiteExecutionEngine.h"
#include "interpreter/ModelWriter.h"
#include "test_model/TestModel.h"

namespace vesk::tflite {
namespace {

using testing::ElementsAre;
using ::tflite::ModelWriter;
using ::tflite::file::Operator;
using ::tflite::file::Type;

FileMetadata metadata(const std::string& text) { return FileMetadata({text.begin(), text.end()}); }

float* floats(const TensorMap& tensors, const std::string& identifier) {
  return static_cast<float*>(tensors.at(identifier)->tensor().data);
}

/// Joints that tell points and coordinates apart.
TestModelJoints joints(float first) {
  TestModelJoints joints;
  for (size_t i = 0; i < joints.size(); ++i) joints[i] = first + 0.01f * static_cast<float>(i);
  return joints;
}

TEST(TFLiteExecutionEngine, FindsHandsInPicturesOfEverySize) {
  TestModelOptions options;
  options.leftJoints = joints(0.1f);
  options.rightJoints = joints(-0.5f);
  const TestModel model = writeTestModel(options);
  TensorMap tensors;
  const auto engine = create_execution_engine(model.network, metadata(model.metadata), tensors);
  ASSERT_TRUE(engine);
  const auto image = tensors.at("input_image|stereo_nhwc_var");
  *floats(tensors, "init_threshold|classifier_threshold") = 0.05f;
  floats(tensors, "calibration|any")[12] = 42;

  int runs = 0;
  for (const cv::Size size : {cv::Size(384, 384), cv::Size(640, 240)}) {
    SCOPED_TRACE(size.width);
    ASSERT_TRUE(
        engine->reshape_tensor("input_image|stereo_nhwc_var", {1, size.height, size.width, 2}, tensors));
    EXPECT_EQ(tensors.at("input_image|stereo_nhwc_var"), image);

    // The left camera sees a spot right of and below the middle, the right one nothing.
    cv::Mat pixels(size, CV_32FC2, image->tensor().data);
    EXPECT_EQ(cv::sum(pixels), cv::Scalar());
    const cv::Point spot(size.width * 3 / 4, size.height * 5 / 8);
    cv::circle(pixels, spot, size.height / 4, cv::Scalar(200, 0), cv::FILLED);
    ASSERT_TRUE(engine->run());

    const float* hands = floats(tensors, "hand_data|hands184");
    EXPECT_NEAR(hands[182], cv::mean(pixels)[0] / 255 - 0.05, 1e-4);
    EXPECT_EQ(hands[183], 0);
    EXPECT_FLOAT_EQ(hands[94], -3);
    EXPECT_FLOAT_EQ(hands[4], 42);
    EXPECT_FLOAT_EQ(hands[9], static_cast<float>(runs++));
    for (const int joint : {0, 27}) {
      EXPECT_NEAR(hands[10 + 3 * joint], options.leftJoints[3 * joint] + 0.3f / 4, 1e-3);
      EXPECT_NEAR(hands[11 + 3 * joint], options.leftJoints[3 * joint + 1] + 0.3f / 8, 1e-3);
      EXPECT_FLOAT_EQ(hands[12 + 3 * joint], options.leftJoints[3 * joint + 2]);
      EXPECT_FLOAT_EQ(hands[96 + 3 * joint], options.rightJoints[3 * joint]);
    }
    std::memcpy(floats(tensors, "frame_state|opaque"), floats(tensors, "frame_state_out|opaque"),
                4 * sizeof(float));
  }
}

/// A stage that adds 1 to "in" and hands "through" on unchanged.
std::vector<uint8_t> incrementModel(const std::string& in, const std::vector<int>& shape,
                                    Type type = Type::Float32) {
  ModelWriter writer;
  const int input = writer.addTensor(in, shape);
  const int through = writer.addTensor("through", {3}, type);
  const int output = writer.addTensor("out", shape);
  writer.addNode(Operator::ADD, {input, writer.addConstant({1}, {1.0f})}, output,
                 ::tflite::file::AddOptionsT());
  return writer.write({input, through}, {output, through});
}

TEST(TFLiteExecutionEngine, SharesTensorsBetweenStages) {
  const auto first = metadata(R"({
    "inputs": [{"name": "in", "class": "a", "format": "x"}, {"name": "through", "class": "t", "format": "x"}],
    "outputs": [{"name": "out", "class": "b", "format": "x"}, {"name": "through", "class": "t_out", "format": "x"}]})");
  const auto second = metadata(R"({
    "inputs": [{"name": "in", "class": "b", "format": "x"}, {"name": "through", "class": "t", "format": "x"}],
    "outputs": [{"name": "out", "class": "c", "format": "x"}]})");
  TensorMap tensors;
  const auto stage0 = create_execution_engine(incrementModel("in", {2}), first, tensors);
  const auto stage1 = create_execution_engine(incrementModel("in", {2}), second, tensors);
  ASSERT_TRUE(stage0 && stage1);
  EXPECT_EQ(tensors.at("t|x"), tensors.at("t_out|x"));

  const auto result = [&](size_t size) {
    EXPECT_TRUE(stage0->run() && stage1->run());
    const float* values = floats(tensors, "c|x");
    return std::vector<float>(values, values + size);
  };
  floats(tensors, "a|x")[1] = 5;
  EXPECT_THAT(result(2), ElementsAre(2, 7));

  // Resized by one stage, the tensor is the same for the other.
  EXPECT_FALSE(stage0->reshape_tensor("unknown", {1}, tensors));
  EXPECT_FALSE(stage0->reshape_tensor("a|x", {1000}, tensors)) << "its output's buffer is too small";
  ASSERT_TRUE(stage0->reshape_tensor("a|x", {2}, tensors));
  ASSERT_TRUE(stage1->reshape_tensor("t|x", {1000}, tensors));
  EXPECT_THAT(result(2), ElementsAre(2, 2));

  EXPECT_FALSE(create_execution_engine(incrementModel("in", {3}), second, tensors)) << "another size of b";
}

TEST(TFLiteExecutionEngine, RefusesModelsThatItCannotRun) {
  const auto none = metadata("");
  TensorMap tensors;
  EXPECT_FALSE(create_execution_engine({1, 2, 3}, none, tensors));
  EXPECT_FALSE(create_execution_engine(incrementModel("in", {2}, Type::String), none, tensors));
  EXPECT_FALSE(create_execution_engine(incrementModel("empty", {0}), none, tensors));
  EXPECT_THROW(create_execution_engine(incrementModel("", {2}), none, tensors), std::runtime_error);
}

}  // namespace
}  // namespace vesk::tflite
