#include "test_model/TestModel.h"

#include <algorithm>
#include <utility>

#include "interpreter/ModelWriter.h"
#include "utility/Json.h"

namespace vesk {
namespace {

using tflite::file::Activation;
using tflite::file::Operator;
using tflite::file::Type;
using Shape = std::vector<int>;

// Where "hand_data" holds what, for the left and the right hand.
constexpr int kHandData = 184;
constexpr int kCalibrationEcho = 4;
constexpr int kStateEcho = 9;
constexpr int kJoints[] = {10, 96};
constexpr int kVariance[] = {94, 180};  // its logarithm
constexpr int kPresence[] = {182, 183};

constexpr int kHands = 2;
constexpr int kPoints = 28;
constexpr int kState = 4;
constexpr float kWhite = 255;
constexpr float kReach = 0.3f;  // metres that a hand moves while the light crosses the picture

/// Rows and columns are stretched to this length, so that one network measures pictures of every size.
constexpr int kRuler = 1024;

/// The weights of a fully connected node: a row for each output.
struct Weights {
  Weights(int outputs, int inputs) : shape{outputs, inputs}, values(outputs * inputs) {}
  float& at(int output, int input) { return values[output * shape[1] + input]; }

  Shape shape;
  std::vector<float> values;
};

/// The network and its metadata file while they grow. What adds a tensor returns it.
class Builder {
 public:
  int input(const std::string& name, const std::string& format, const Shape& shape, Type type = Type::Float32,
            const Shape& signature = {}) {
    inputs_.push_back(network_.addTensor(name, shape, type, signature));
    inputEntries_.push_back(entry(name, format));
    return inputs_.back();
  }

  /// The images of all cameras, from 0 to 255.
  int images(const Shape& shape, bool areBytes) {
    const int image = input("input_image", "stereo_nhwc_var", shape, areBytes ? Type::UInt8 : Type::Float32,
                            {1, -1, -1, shape[3]});
    if (!areBytes) return image;
    network_.quantize(image, {1}, {0});
    return node(Operator::DEQUANTIZE, {image}, shape);
  }

  /// Makes the result of a node an output.
  void output(const std::string& name, const std::string& format, int tensor) {
    network_.rename(tensor, name);
    outputs_.push_back(tensor);
    outputEntries_.push_back(entry(name, format));
  }

  int constant(const Shape& shape, const std::vector<float>& values) {
    return network_.addConstant(shape, values);
  }

  template <typename Options>
  int node(Operator code, const std::vector<int>& operands, const Shape& shape, Options options) {
    const int result = network_.addTensor("step_" + std::to_string(steps_++), shape);
    network_.addNode(code, operands, result, std::move(options));
    return result;
  }
  int node(Operator code, const std::vector<int>& operands, const Shape& shape) {
    return node(code, operands, shape, tflite::file::OptionsUnion());
  }
  int sum(int a, int b) { return node(Operator::ADD, {a, b}, {1, kHandData}, tflite::file::AddOptionsT()); }

  /// One element of a row.
  int part(int row, int element) {
    return node(Operator::STRIDED_SLICE,
                {row, network_.addConstant({0, element}), network_.addConstant({1, element + 1}),
                 network_.addConstant({1, 1})},
                {1, 1}, tflite::file::StridedSliceOptionsT());
  }

  int mean(int tensor, const std::vector<int>& axes, const Shape& shape) {
    tflite::file::ReducerOptionsT options;
    options.keep_dims = shape.size() == 4;
    return node(Operator::MEAN, {tensor, network_.addConstant(axes)}, shape, options);
  }

  int resize(int image, int height, int width, int channels) {
    tflite::file::ResizeBilinearOptionsT options;
    options.half_pixel_centers = true;
    return node(Operator::RESIZE_BILINEAR, {image, network_.addConstant({height, width})},
                {1, height, width, channels}, options);
  }

  int connect(int tensor, const Weights& weights, const std::vector<float>& bias = {}) {
    const int outputs = weights.shape[0];
    return node(
        Operator::FULLY_CONNECTED,
        {tensor, constant(weights.shape, weights.values), bias.empty() ? -1 : constant({outputs}, bias)},
        {1, outputs}, tflite::file::FullyConnectedOptionsT());
  }

  TestModel write() {
    const Value metadata = Value::Hash{
        {"inputs", inputEntries_},
        {"outputs", outputEntries_},
        {"arg_dict", Value::Hash{{"init_threshold", 0.05}, {"kill_threshold", 0.5}}},
        {"manual_update", Value::Array{Value::Hash{{"input", "frame_state"}, {"value", "frame_state_out"}}}},
    };
    return {network_.write(inputs_, outputs_), WriteJson(metadata, kIndentedJson)};
  }

 private:
  static Value entry(const std::string& name, const std::string& format) {
    return Value::Hash{{"name", name}, {"class", name}, {"format", format}};
  }

  tflite::ModelWriter network_;
  std::vector<int> inputs_, outputs_;
  Value::Array inputEntries_, outputEntries_;
  int steps_ = 0;
};

/// One value for each camera from one for each image: the lit one's less the mean of the dark ones, which
/// come before and after it.
int subtractDark(Builder& model, int values, int images) {
  const int frames = images / kHands;
  Weights weights(kHands, images);
  for (int image = 0; image < images; ++image)
    weights.at(image % kHands, image) = image / kHands == frames / 2 ? 1 : -1 / (frames - 1.0f);
  return model.connect(values, weights);
}

/// How far each camera's light lies from the middle, in fractions of the picture and along one side of it.
/// `profile` is the brightness along that side of each image, `ruler` the shape of the stretched one.
int lightOffset(Builder& model, int profile, const Shape& ruler, int brightness) {
  std::vector<float> places(kRuler);
  for (int i = 0; i < kRuler; ++i) places[i] = (static_cast<float>(i) + 0.5f) / kRuler - 0.5f;

  const int images = ruler[3];
  const int stretched = model.resize(profile, ruler[1], ruler[2], images);
  const int weighted =
      model.node(Operator::MUL, {stretched, model.constant({1, ruler[1], ruler[2], 1}, places)}, ruler,
                 tflite::file::MulOptionsT());
  const int total = model.node(Operator::MAXIMUM, {brightness, model.constant({1}, {1e-3f})}, {1, kHands});
  const int light = subtractDark(model, model.mean(weighted, {1, 2}, {1, images}), images);
  return model.node(Operator::DIV, {light, total}, {1, kHands}, tflite::file::DivOptionsT());
}

/// Moves one coordinate of every joint with the light that the hand's camera sees.
int moveJoints(Builder& model, int offset, int coordinate) {
  Weights weights(kHandData, kHands);
  for (int hand = 0; hand < kHands; ++hand)
    for (int point = 0; point < kPoints; ++point)
      weights.at(kJoints[hand] + 3 * point + coordinate, hand) = kReach;
  return model.connect(offset, weights);
}

/// The mean brightness that a hand's camera sees above the threshold, from 0 to 1.
int presence(Builder& model, int brightness, int threshold) {
  Weights weights(kHandData, kHands);
  for (int hand = 0; hand < kHands; ++hand) weights.at(kPresence[hand], hand) = 1 / kWhite;
  std::vector<float> mask(kHandData);
  for (const int element : kPresence) mask[element] = 1;

  const int level = model.node(Operator::MUL, {model.constant({1, kHandData}, mask), threshold},
                               {1, kHandData}, tflite::file::MulOptionsT());
  tflite::file::SubOptionsT options;
  options.activation = Activation::Relu;
  return model.node(Operator::SUB, {model.connect(brightness, weights), level}, {1, kHandData}, options);
}

/// What no picture changes: the joints in the middle and their variance; beside them the echo of the
/// calibration.
int restingHands(Builder& model, int calibration, const TestModelOptions& options) {
  std::vector<float> values(kHandData);
  const TestModelJoints* joints[] = {&options.leftJoints, &options.rightJoints};
  for (int hand = 0; hand < kHands; ++hand) {
    std::copy(joints[hand]->begin(), joints[hand]->end(), values.begin() + kJoints[hand]);
    values[kVariance[hand]] = -3;
  }
  const int echoed = model.part(calibration, 12);
  Weights weights(kHandData, 1);
  weights.at(kCalibrationEcho, 0) = 1;
  return model.connect(echoed, weights, values);
}

}  // namespace

TestModel writeTestModel(const TestModelOptions& options) {
  const int images = options.imageCount;
  Builder model;
  const int image = model.images({1, 64, 64, images}, options.takesBytes);
  const int calibration = model.input("calibration", "any", {1, options.calibrationSize});
  const int threshold = model.input("init_threshold", "classifier_threshold", {1});
  model.input("kill_threshold", "classifier_threshold", {1});
  model.input("image_input_shape", "any", {4}, Type::Int32);
  model.input("last_pose_l", "state_variable", {1, 3 * kPoints});
  model.input("last_pose_r", "state_variable", {1, 3 * kPoints});
  if (images > kHands) model.input("exposure_gain_alpha", "any", {1, 3 * images});
  const int state = model.input("frame_state", "opaque", {1, kState});

  const int columns = model.mean(image, {1}, {1, 1, 64, images});
  const int rows = model.mean(image, {2}, {1, 64, 1, images});
  const int brightness = subtractDark(model, model.mean(rows, {1, 2}, {1, images}), images);
  const int across = lightOffset(model, columns, {1, 1, kRuler, images}, brightness);
  const int down = lightOffset(model, rows, {1, kRuler, 1, images}, brightness);
  Weights count(kHandData, kState);
  count.at(kStateEcho, 0) = 1;

  int hands = restingHands(model, calibration, options);
  hands = model.sum(hands, presence(model, brightness, threshold));
  hands = model.sum(hands, moveJoints(model, across, 0));
  hands = model.sum(hands, moveJoints(model, down, 1));
  hands = model.sum(hands, model.connect(state, count));
  model.output("hand_data", "hands184", hands);
  model.output(
      "frame_state_out", "opaque",
      model.node(Operator::ADD, {state, model.constant({1}, {1})}, {1, kState}, tflite::file::AddOptionsT()));

  if (options.patchesAndGestures) {
    for (const char* patch : {"patch_l_raw", "patch_r_raw"})
      model.output(patch, "any", model.resize(image, 16, 16, images));
    int gesture = 1;
    for (const char* name : {"gesture_l", "gesture_r"}) {
      std::vector<float> scores(5);
      scores[gesture++] = 1;
      model.output(name, "opaque", model.connect(state, Weights(5, kState), scores));
    }
  }
  return model.write();
}

}  // namespace vesk
