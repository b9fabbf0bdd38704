/*
 * Builds small models in memory, runs them through the interpreter and checks results, new input
 * shapes, refused models and damaged files. Functions here write tensors and nodes and give back
 * the bytes of a model; a Network then loads its own copy and owns the buffers of inputs and
 * outputs. The order is resize, allocate, fill the inputs, invoke: Network::allocate() replaces
 * the buffers, so numbers written before it are gone. The tests of refusals and of damage capture
 * stderr, where the interpreter's complaints go.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "Models.h"
#include "OperatorCases.h"
#include "interpreter/Interpreter.h"
#include "reference/OneNode.h"

namespace tflite {
namespace {

using file::Operator;
using file::Type;
using testing::ElementsAre;

/// Doubles `state` into `seen` after it has written `state` + 1 into `next`; also hands `same` through.
std::vector<uint8_t> recurrentModel() {
  ModelWriter writer;
  const int state = writer.addTensor("state", {2});
  const int same = writer.addTensor("same", {2});
  const int unused = writer.addTensor("unused", {3});
  const int next = writer.addTensor("next", {2});
  const int seen = writer.addTensor("seen", {2});
  const int sum = writer.addTensor("sum", {2});
  // This node stands before the one that doubles `state`. When `next` shares the buffer of
  // `state`, simply running the nodes in this order would double the new number instead of the old
  // one.
  writer.addNode(Operator::ADD, {state, writer.addConstant({1}, {1.0f})}, next, file::AddOptionsT());
  writer.addNode(Operator::MUL, {state, writer.addConstant({1}, {2.0f})}, seen, file::MulOptionsT());
  writer.addNode(Operator::ADD, {next, seen}, sum, file::AddOptionsT());
  return writer.write({state, same, unused}, {next, seen, sum, same});
}

TEST(Interpreter, RunsOnTheOldStateWhenInputAndOutputShareABuffer) {
  Network network(recurrentModel());
  ASSERT_TRUE(network.interpreter);
  ASSERT_EQ(network.allocate(), kTfLiteOk);
  const TestBuffer& state = network.input(0);
  const int next = network.interpreter->outputs()[0];
  ASSERT_EQ(network.interpreter->SetCustomAllocationForTensor(next, state.allocation()), kTfLiteOk);
  EXPECT_EQ(network.interpreter->Invoke(), kTfLiteError) << "before the new buffer is allocated";
  // Calls the interpreter directly, since Network::allocate() would throw away the buffers,
  // `state` among them, and give `next` one of its own again.
  ASSERT_EQ(network.interpreter->AllocateTensors(), kTfLiteOk);

  for (int i = 0; i < 3; ++i) ASSERT_EQ(network.interpreter->Invoke(), kTfLiteOk);
  // The buffer starts at 0 and goes to 1, 2 and 3. The last run reads 2, so `next` is 3, `seen` is
  // 2 * 2 = 4 and `sum` is 3 + 4 = 7.
  EXPECT_THAT(state.floats(), ElementsAre(3, 3));
  EXPECT_THAT(network.output(1).floats(), ElementsAre(4, 4));
  EXPECT_THAT(network.output(2).floats(), ElementsAre(7, 7));
}

/// Half-precision weights that become floats, then a convolution, a pool and the mean of the image.
std::vector<uint8_t> convolutionModel() {
  ModelWriter writer;
  const int image = writer.addTensor("image", {1, 4, 4, 1}, Type::Float32, {1, -1, -1, 1});
  const int halves = writer.addConstant<uint16_t>({1, 1, 1, 1}, {0x3800}, Type::Float16);  // 0.5
  const int weights = writer.addTensor("weights", {1, 1, 1, 1});
  const int scaled = writer.addTensor("scaled", {1, 4, 4, 1}, Type::Float32, {1, -1, -1, 1});
  const int pooled = writer.addTensor("pooled", {1, 2, 2, 1}, Type::Float32, {1, -1, -1, 1});
  const int mean = writer.addTensor("mean", {1, 1});
  file::Conv2DOptionsT options;
  options.stride_w = options.stride_h = 1;
  file::Pool2DOptionsT pool;
  pool.padding = file::Padding::Valid;
  pool.stride_w = pool.stride_h = pool.filter_w = pool.filter_h = 2;
  writer.addNode(Operator::DEQUANTIZE, {halves}, weights);
  writer.addNode(Operator::CONV_2D, {image, weights, -1}, scaled, options);
  writer.addNode(Operator::MAX_POOL_2D, {scaled}, pooled, pool);
  writer.addNode(Operator::MEAN, {pooled, writer.addConstant({1, 2})}, mean, file::ReducerOptionsT());
  return writer.write({image}, {mean, weights});
}

TEST(Interpreter, FollowsNewInputShapes) {
  Network network(convolutionModel());
  ASSERT_TRUE(network.interpreter);
  Interpreter& interpreter = *network.interpreter;
  const int image = interpreter.inputs()[0];
  for (const int size : {4, 100}) {
    ASSERT_EQ(interpreter.ResizeInputTensor(image, {1, size, 2 * size, 1}), kTfLiteOk);
    // A float has 4 bytes and the image size * 2 * size pixels, which makes 128 bytes for 4 and
    // 80000 for 100. The tensor has to report this right after the resize, before memory is
    // allocated.
    EXPECT_EQ(interpreter.tensor(image)->bytes, 8u * size * size);
    EXPECT_EQ(interpreter.Invoke(), kTfLiteError);
    EXPECT_EQ(interpreter.AllocateTensors(), kTfLiteError) << "without a buffer, or with one too small";

    ASSERT_EQ(network.allocate(), kTfLiteOk);
    std::fill_n(network.input(0).as<float>(), 2 * size * size, 201.0f);
    ASSERT_EQ(interpreter.Invoke(), kTfLiteOk);
    EXPECT_FLOAT_EQ(network.output(0).floats()[0], 100.5f);
    EXPECT_FLOAT_EQ(network.output(1).floats()[0], 0.5f) << "a constant output";
  }
  // Networks for images of every size are stored with a single pixel.
  ASSERT_EQ(interpreter.ResizeInputTensor(image, {1, 1, 1, 1}), kTfLiteOk);
  // One pixel is less than the 2 by 2 window of the pool, which has no padding, so there is
  // nothing to take a maximum of. Allocating such a network has to succeed, and running it to
  // fail.
  EXPECT_EQ(network.allocate(), kTfLiteOk);
  EXPECT_EQ(interpreter.Invoke(), kTfLiteError);
}

/// What converters write for images in batches of any size: the batch decides the shapes of all else.
std::vector<uint8_t> batchModel() {
  ModelWriter writer;
  const auto integers = [&](const std::vector<int>& shape) {
    return writer.addTensor("integers", shape, Type::Int32);
  };
  const auto list = [&](const std::vector<int>& numbers) { return writer.addConstant(numbers); };
  const auto number = [&](int value) { return writer.addConstant<int>({}, {value}, Type::Int32); };
  const int images = writer.addTensor("images", {1, 2, 2}, Type::Float32, {-1, 2, 2});
  const int shape = integers({3}), batch = integers({});
  file::StridedSliceOptionsT first;
  // Bit 0 drops dim 0 of the slice, so `batch` is a single number without dims, like those from
  // `number` that PACK joins it with.
  first.shrink_axis_mask = 1;
  writer.addNode(Operator::SHAPE, {images}, shape);
  writer.addNode(Operator::STRIDED_SLICE, {shape, list({0}), list({1}), list({1})}, batch, first);
  // Adds a PACK node and returns its result, {batch, columns}. Called among the arguments of
  // addNode, it runs before that node is added, so the sizes come before the node that needs them.
  const auto sizes = [&](int columns) {
    const int packed = integers({2});
    writer.addNode(Operator::PACK, {batch, number(columns)}, packed, file::PackOptionsT());
    return packed;
  };
  const auto rows = [&](int columns) {
    return writer.addTensor("rows", {1, columns}, Type::Float32, {-1, columns});
  };
  const int flat = rows(4), tiled = rows(4), filled = rows(4), wide = rows(4), sum = rows(4), part = rows(3);
  writer.addNode(Operator::RESHAPE, {images, sizes(4)}, flat, file::ReshapeOptionsT());
  writer.addNode(Operator::TILE, {writer.addConstant({1, 4}, {1, 2, 3, 4}), sizes(1)}, tiled);
  writer.addNode(Operator::FILL, {sizes(4), writer.addConstant({}, {0.5f})}, filled);
  writer.addNode(Operator::BROADCAST_TO, {writer.addConstant({1}, {10}), sizes(4)}, wide);
  // For images of 100 a row is 100 + {1, 2, 3, 4} + 0.5 + 10 = {111.5, 112.5, 113.5, 114.5}. The
  // slice below begins at column 1 and leaves the last three.
  writer.addNode(Operator::ADD_N, {flat, tiled, filled, wide}, sum);
  writer.addNode(Operator::SLICE, {sum, list({0, 1}), sizes(3)}, part);
  return writer.write({images}, {part});
}

TEST(Interpreter, KnowsShapesThatTheNetworkComputesOfOthers) {
  Network network(batchModel());
  ASSERT_TRUE(network.interpreter);
  Interpreter& interpreter = *network.interpreter;
  for (const int batch : {1, 3}) {
    ASSERT_EQ(interpreter.ResizeInputTensor(interpreter.inputs()[0], {batch, 2, 2}), kTfLiteOk);
    // A least size of 1000 bytes is room enough for the output, which takes at most 3 * 3 floats
    // or 36 bytes, whatever size its tensor reports before the shapes are worked out.
    ASSERT_EQ(network.allocate(1000), kTfLiteOk);
    std::fill_n(network.input(0).as<float>(), 4 * batch, 100.0f);
    ASSERT_EQ(interpreter.Invoke(), kTfLiteOk);
    const TfLiteTensor& result = *interpreter.tensor(interpreter.outputs()[0]);
    EXPECT_EQ(std::vector<int>(result.dims->data, result.dims->data + 2), (std::vector<int>{batch, 3}));
    EXPECT_THAT(std::vector<float>(network.output(0).as<float>() + 3 * (batch - 1),
                                   network.output(0).as<float>() + 3 * batch),
                ElementsAre(112.5f, 113.5f, 114.5f));
  }
}

/// A column of numbers, whose rows have one each.
TEST(Interpreter, TransformsSingleNumbers) {
  ModelWriter writer;
  const int column = writer.addTensor("column", {2, 1});
  const int spectrum = writer.addTensor("spectrum", {2, 1}, Type::Complex64);
  const int magnitudes = writer.addTensor("magnitudes", {2, 1});
  writer.addNode(Operator::RFFT2D, {column, writer.addConstant({2, 1})}, spectrum);
  writer.addNode(Operator::COMPLEX_ABS, {spectrum}, magnitudes);
  Network network(writer.write({column}, {magnitudes}));
  ASSERT_EQ(network.allocate(), kTfLiteOk);
  network.input(0).as<float>()[0] = 3;
  network.input(0).as<float>()[1] = 5;
  ASSERT_EQ(network.interpreter->Invoke(), kTfLiteOk);
  // Over two rows the transform is the sum and the difference, 3 + 5 = 8 and 3 - 5 = -2, whose
  // magnitudes are 8 and 2.
  EXPECT_THAT(network.output(0).floats(), ElementsAre(8, 2));
}

TEST(Interpreter, RefusesUnfitBuffers) {
  Network network(recurrentModel());
  const int state = network.interpreter->inputs()[0];
  const TestBuffer buffer(64);
  // The two floats of `state` need 8 bytes at an aligned address. These offer no memory, an
  // address 16 bytes past a multiple of 64, and one byte too few.
  for (const TfLiteCustomAllocation& unfit :
       {TfLiteCustomAllocation{nullptr, 8}, {buffer.as<uint8_t>() + 16, 8}, {buffer.data(), 7}})
    EXPECT_EQ(network.interpreter->SetCustomAllocationForTensor(state, unfit), kTfLiteError);
  EXPECT_EQ(network.interpreter->SetCustomAllocationForTensor(99, buffer.allocation()), kTfLiteError);
  EXPECT_EQ(network.interpreter->AllocateTensors(), kTfLiteError) << "without buffers";
}

/// What the interpreter says of a model that it refuses: one node that makes `output` of two inputs.
std::string refusal(Operator code, const std::vector<int>& left, const std::vector<int>& right,
                    const std::vector<int>& output, Type type = Type::Float32) {
  ModelWriter writer;
  const int a = writer.addTensor("a", left, type);
  const int b = writer.addTensor("b", right);
  const int between = writer.addTensor("between", output);
  const int result = writer.addTensor("result", {1});
  // The result goes on to a mean and not out of the model, so its memory is the interpreter's to
  // find: Network::allocate() hands over buffers for inputs and outputs alone.
  writer.addNode(code, {a, b}, between);
  writer.addNode(Operator::MEAN, {between, writer.addConstant({0, 1})}, result);
  testing::internal::CaptureStderr();
  Network network(writer.write({a, b}, {result}));
  if (network.interpreter && network.allocate() == kTfLiteOk) ADD_FAILURE() << "it is not refused";
  return testing::internal::GetCapturedStderr();
}

TEST(Interpreter, SaysWhyItRefusesAModel) {
  using testing::HasSubstr;
  EXPECT_THAT(refusal(Operator::WHILE, {1}, {1}, {1}), HasSubstr("node 0, WHILE of Float32, Float32"));
  EXPECT_THAT(refusal(Operator::ADD, {1}, {1}, {1}, Type::Complex64), HasSubstr("node 0, ADD of Complex64"));
  EXPECT_THAT(refusal(Operator::ADD, {2}, {3}, {1}), HasSubstr("shapes"));
  // Shapes of 2^14 by 1 and 1 by 2^15 broadcast to 2^29 floats, which is 2048 MB from inputs of 64
  // and 128 KB.
  EXPECT_THAT(refusal(Operator::ADD, {1 << 14, 1}, {1, 1 << 15}, {1, 1}), HasSubstr("more than 1024 MB"));
  EXPECT_THAT(refusal(Operator::ADD, {1 << 30}, {1}, {1}), HasSubstr("too large"));
}

/// Whatever the bytes are, the interpreter refuses them or runs.
void survive(const std::vector<uint8_t>& model) {
  Network network(model);
  if (!network.interpreter) return;
  Interpreter& interpreter = *network.interpreter;
  for (const auto* indices : {&interpreter.inputs(), &interpreter.outputs()})
    for (const int index : *indices)
      if (interpreter.tensor(index)->bytes > 1000000) return;  // valid, but slow
  if (network.allocate() == kTfLiteOk) interpreter.Invoke();
}

TEST(Interpreter, SurvivesDamagedFiles) {
  testing::internal::CaptureStderr();
  for (const std::vector<uint8_t>& model : {recurrentModel(), convolutionModel()}) {
    for (size_t size = 0; size < model.size(); size += 7) survive({model.begin(), model.begin() + size});
    // Steps of 11 reach different bits of the bytes: 0 is bit 0 of byte 0, 11 is bit 3 of byte 1,
    // 22 is bit 6 of byte 2.
    for (size_t bit = 0; bit < 8 * model.size(); bit += 11) {
      std::vector<uint8_t> damaged = model;
      damaged[bit / 8] ^= 1 << bit % 8;
      survive(damaged);
    }
  }
  std::mt19937 random;
  for (const reference::Family& family : reference::families()) {
    const std::vector<uint8_t> model = reference::write(family, family.numbers.back(), 0).file;
    for (int i = 0; i < 20; ++i) {
      std::vector<uint8_t> damaged = model;
      // Since C++17 the right side of an assignment is evaluated first, so the bit is drawn before
      // the byte. With the default seed above, the draws are the same in each run.
      damaged[random() % damaged.size()] ^= 1 << random() % 8;
      survive(damaged);
    }
  }
  testing::internal::GetCapturedStderr();
}

}  // namespace
}  // namespace tflite
