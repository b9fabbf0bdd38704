/*
 * Builds random models of one node each, for checking an interpreter against a reference, and
 * lists the builders by name in the table of `operators()`. A builder gets a `OneNode`, draws
 * shapes and options from it, adds the operands to it and ends with `node.node(...)`, which takes
 * the operands' indices in the order that the format asks for. The draws all go through that one
 * object, so their order is part of what a builder does, and both ends given to `any` are possible
 * values. Wishes such as `keepScale` and `fixScale` come before the final call.
 */
#include <algorithm>
#include <numeric>

#include "OneNode.h"

/// How a random node of each operator looks.
namespace tflite::reference {
namespace {

using file::Activation;
using file::Operator;
using file::Type;

// These lists end up in the table of `operators()`, which copies them on its first call. They are
// built during static initialization, so that first call must not come from another static
// initializer.
const std::vector<Numbers> kAll = {Numbers::Floats, Numbers::Int8, Numbers::UInt8};
const std::vector<Numbers> kProduct = {Numbers::Floats, Numbers::Int8, Numbers::UInt8, Numbers::Int8Weights};
const std::vector<Numbers> kPlain = {Numbers::Floats, Numbers::Int32, Numbers::Int64};
const std::vector<Numbers> kEvery = {Numbers::Floats, Numbers::Int8, Numbers::UInt8, Numbers::Int32,
                                     Numbers::Int64};
/// Where small integers may also be numbers as they are.
const std::vector<Numbers> kAny = {Numbers::Floats, Numbers::Int8,      Numbers::UInt8,     Numbers::Int32,
                                   Numbers::Int64,  Numbers::PlainInt8, Numbers::PlainUInt8};

Activation activation(OneNode& node) {
  return node.oneOf<Activation>(
      {Activation::None, Activation::Relu, Activation::Relu6, Activation::ReluN1To1});
}

// Makes two operands that broadcast to `result`: one has the whole shape, the other a part of it,
// and a draw decides which. The second one's numbers come from 1 to 3, so the operators that
// divide get no zero divisor and POW on integers gets no negative exponent.
template <Operator Code, typename Options = file::OptionsUnion>
void combine(OneNode& node) {
  const Shape result = node.shape(node.any(0, 4));
  Options options;
  // Operators whose options stay at `OptionsUnion` draw no activation, and the discarded branch
  // needs no such member in that type.
  if constexpr (!std::is_same_v<Options, file::OptionsUnion>) options.activation = activation(node);
  const bool repeatsFirst = node.maybe();
  const int first = node.input(repeatsFirst ? node.partOf(result) : result);
  const int second = node.inputOrConstant(repeatsFirst ? result : node.partOf(result), {1, 3});
  node.node(Code, {first, second}, options);
}

/// One that the reference computes on integers as they are: they must have the same scale.
template <Operator Code>
void combineLikes(OneNode& node) {
  const Shape result = node.shape(node.any(0, 4));
  const int first = node.input(result);
  // Unlike in `combine`, the first operand has the full shape, so only the second one is ever
  // broadcast.
  const int second = node.inputOrConstant(node.partOf(result));
  node.keepScale();
  node.node(Code, {first, second});
}

// Both operands have one shape, so broadcasting is not tried here.
void atan2(OneNode& node) {
  const Shape shape = node.shape(node.any(0, 4));
  const int first = node.input(shape);
  node.node(Operator::ATAN2, {first, node.input(shape)});
}

template <Operator Code>
void compare(OneNode& node) {
  const Shape result = node.shape(node.any(0, 4));
  const int first = node.input(result);
  // The last argument names the result's type, since a comparison answers with truths whatever
  // numbers it compares.
  node.node(Code, {first, node.inputOrConstant(node.partOf(result))}, {}, {Type::Bool});
}

template <Operator Code>
void combineTruths(OneNode& node) {
  const Shape result = node.shape(node.any(0, 4));
  const int first = node.input(Type::Bool, result, {0, 1});
  node.node(Code, {first, node.input(Type::Bool, node.partOf(result), {0, 1})}, {}, {Type::Bool});
}

void logicalNot(OneNode& node) {
  node.node(Operator::LOGICAL_NOT, {node.input(Type::Bool, node.shape(3), {0, 1})}, {}, {Type::Bool});
}

// One pair of ranges serves both XOR and the shift. The second operand stays between 0 and 20
// because shifting a 32-bit integer by a negative count, or by 32 and more, is undefined in C++.
// The first may be negative, so that the sign is shifted in as well: -100 shifted right by 3 is
// -13.
template <Operator Code>
void combineBits(OneNode& node) {
  const Shape result = node.shape(node.any(1, 4));
  const int first = node.input(Type::Int32, result, {-100, 100});
  node.node(Code, {first, node.input(Type::Int32, node.partOf(result), {0, 20})}, {}, {Type::Int32});
}

void addN(OneNode& node) {
  const Shape shape = node.shape(node.any(1, 4));
  std::vector<int> operands;
  // The count is drawn once, in the loop's initializer; in the condition it would be drawn again
  // at every pass.
  for (int i = node.any(2, 4); i > 0; --i) operands.push_back(node.input(shape));
  node.node(Operator::ADD_N, operands);
}

// SELECT takes both choices in the full shape, and its condition either in that shape or with one
// truth for each row: {3} for {3, 4}. SELECT_V2 broadcasts the choices instead. Its condition
// keeps the full shape, so the result has that shape even when both choices are smaller.
template <Operator Code>
void select(OneNode& node) {
  const Shape shape = node.shape(node.any(1, 4));
  // The first dimension is read here, which is why the rank starts at 1.
  const bool choosesRows = Code == Operator::SELECT && node.maybe();
  const int condition = node.input(Type::Bool, choosesRows ? Shape{shape[0]} : shape, {0, 1});
  const int first = node.input(Code == Operator::SELECT ? shape : node.partOf(shape));
  const int second = node.input(Code == Operator::SELECT ? shape : node.partOf(shape));
  node.keepScale();
  node.node(Code, {condition, first, second});
}

// The bounds are template arguments so that an entry in the table can narrow them: LOG, SQRT and
// RSQRT take 1 to 5, which keeps them away from zero and negative numbers.
template <Operator Code, int Low = -3, int High = 3>
void computeEach(OneNode& node) {
  node.node(Code, {node.input(node.shape(node.any(1, 4)), {Low, High})});
}

void leakyRelu(OneNode& node) {
  file::LeakyReluOptionsT options;
  // The slopes go beyond the usual small ones: 1.5 turns -2 into -3, and -0.5 turns it into 1, so
  // the result may lie outside the input's range.
  options.alpha = node.oneOf<float>({0.2f, 0.01f, 1.5f, -0.5f});
  node.node(Operator::LEAKY_RELU, {node.input(node.shape(node.any(1, 4)))}, options);
}

void gelu(OneNode& node) {
  file::GeluOptionsT options;
  options.approximate = node.maybe();
  node.node(Operator::GELU, {node.input(node.shape(node.any(1, 4)))}, options);
}

void fakeQuant(OneNode& node) {
  file::FakeQuantOptionsT options;
  // Each pair of limits has zero inside or at its lower end, and the lower limit is always below
  // the upper one. With 2 bits there are at most 4 levels between them.
  options.min = node.oneOf<float>({-2, -0.5f, 0});
  options.max = node.oneOf<float>({1, 2.5f});
  options.num_bits = node.any(2, 8);
  node.node(Operator::FAKE_QUANT, {node.input(node.shape(3))}, options);
}

void bucketize(OneNode& node) {
  file::BucketizeOptionsT options;
  // Counting down makes the boundaries ascend, as BUCKETIZE needs them: 3 gives 0, 1, 2, and 6
  // gives -3 to 2. The last one is 2 in each case.
  for (int i = node.any(1, 6); i > 0; --i) options.boundaries.push_back(3 - static_cast<float>(i));
  node.node(Operator::BUCKETIZE, {node.input(node.shape(3))}, options, {Type::Int32});
}

void normalizeRows(OneNode& node) {
  // Over the 255 steps of an 8-bit number this range gives a scale of exactly 1/128 with zero in
  // the middle, which is what TensorFlow Lite demands of this operator's result.
  node.fixScale({-1, 127.0 / 128});
  node.node(Operator::L2_NORMALIZATION, {node.input(node.shape(node.any(1, 4)))}, file::L2NormOptionsT());
}

void normalizeChannels(OneNode& node) {
  file::LocalResponseNormalizationOptionsT options;
  options.radius = node.any(0, 4);
  // With a bias of 1 and a positive alpha, the sum that divides each element is at least 1, so it
  // cannot be zero even for an input of zeros.
  options.bias = 1;
  options.alpha = node.oneOf<float>({0.1f, 1});
  options.beta = node.oneOf<float>({0.5f, 0.75f, 1});
  node.node(Operator::LOCAL_RESPONSE_NORMALIZATION, {node.input(node.shape(4, 9))}, options);
}

void logSoftmax(OneNode& node) {
  // Logarithms of probabilities are never positive, so zero is the top of the range. The 255 steps
  // below it are 1/16 each.
  node.fixScale({-16 * 255.0 / 256, 0});
  node.node(Operator::LOG_SOFTMAX, {node.input(node.shape(node.any(1, 4)))});
}

// Both functions have bounded results, so the range is fixed rather than left to the input. For
// LOGISTIC, 0 to 255/256 makes 255 steps of 1/256; TANH also needs the negative side.
template <Operator Code>
void computeFraction(OneNode& node) {
  node.fixScale({Code == Operator::TANH ? -1.0 : 0.0, 255.0 / 256});
  node.node(Code, {node.input(node.shape(node.any(1, 4)))});
}

void softmax(OneNode& node) {
  file::SoftmaxOptionsT options;
  options.beta = node.oneOf<float>({1, 0.5f, 2});
  // The same steps of 1/256 as for LOGISTIC: probabilities need no negative side, and 1 itself
  // falls just beyond the last step.
  node.fixScale({0, 255.0 / 256});
  node.node(Operator::SOFTMAX, {node.input(node.shape(node.any(1, 4)))}, options);
}

// There is one slope for each channel, shared by all batches, rows and columns: an input of {2, 4,
// 3, 5} takes slopes of {1, 1, 5}.
void prelu(OneNode& node) {
  const Shape shape = node.shape(4);
  const int input = node.input(shape);
  node.node(Operator::PRELU, {input, node.inputOrConstant({1, 1, shape[3]})});
}

// Draws what 2D convolutions and pools have in common; it is a template because their option types
// are separate but name these members alike. Callers may still change the result, as the depthwise
// convolution does with its strides.
template <typename Options>
Options window(OneNode& node) {
  Options options;
  options.padding = node.maybe() ? file::Padding::Same : file::Padding::Valid;
  options.stride_h = node.any(1, 3);
  options.stride_w = node.any(1, 3);
  options.activation = activation(node);
  return options;
}

// Gives batch, height, width and channels. Sides of at least 5 leave the largest window one place
// even without padding: a 3-wide one with a dilation of 2 covers 5, and the depthwise one is up to
// 5 wide. Enlarging a window elsewhere means enlarging these sides too.
Shape image(OneNode& node) { return {node.any(1, 2), node.any(5, 9), node.any(5, 9), node.any(1, 9)}; }

void conv2D(OneNode& node) {
  const Shape shape = image(node);
  auto options = window<file::Conv2DOptionsT>(node);
  // Dilation and strides above 1 are not combined: a dilation is drawn only if both strides are 1,
  // and then both sides share it.
  if (options.stride_h == 1 && options.stride_w == 1)
    options.dilation_h = options.dilation_w = node.any(1, 2);
  const int outputs = node.any(1, 9);
  const int input = node.input(shape);
  // The last argument is the position of the outputs in the shape: 0 here, 3 for the depthwise and
  // 4 for the 3D convolution. The recurrent builders pass -1 instead.
  const int weights = node.weights({outputs, node.any(1, 3), node.any(1, 3), shape[3]}, 0);
  // In TensorFlow Lite, a quantized bias has the input's scale times that of the weights. `bias`
  // is told neither, and the builders ask for it after adding both.
  node.node(Operator::CONV_2D, {input, weights, node.bias(outputs)}, options);
}

void depthwiseConv2D(OneNode& node) {
  const Shape shape = image(node);
  auto options = window<file::DepthwiseConv2DOptionsT>(node);
  // Both sides use one stride. The width's own was already drawn in `window`, so it has used up a
  // draw although it is overwritten.
  options.stride_w = options.stride_h;
  options.depth_multiplier = node.any(1, 2);
  // Each input channel yields `depth_multiplier` outputs, 3 channels and 2 making 6, and the
  // weights hold them in their last dimension behind a leading 1.
  const int outputs = shape[3] * options.depth_multiplier;
  const int input = node.input(shape);
  const int weights = node.weights({1, node.any(1, 3), node.any(1, 5), outputs}, 3);
  node.node(Operator::DEPTHWISE_CONV_2D, {input, weights, node.bias(outputs)}, options);
}

// Only the last dimension meets the weights. With 5 outputs, an input of {2, 3, 4} becomes {2, 3,
// 5} if `keep_num_dims` is set and {6, 5} if the leading dimensions are flattened.
void fullyConnected(OneNode& node) {
  file::FullyConnectedOptionsT options;
  options.activation = activation(node);
  options.keep_num_dims = node.maybe();
  const Shape shape = node.shape(node.any(2, 4), 9);
  const int outputs = node.any(1, 9);
  const int input = node.input(shape);
  const int weights = node.weights({outputs, shape.back()}, 0);
  // An index of -1 is the format's sign for an optional operand that is left out.
  node.node(Operator::FULLY_CONNECTED, {input, weights, node.maybe() ? node.bias(outputs) : -1}, options);
}

/// Weights that another node could compute.
void conv2DByInput(OneNode& node) {
  const Shape shape = image(node);
  const auto options = window<file::Conv2DOptionsT>(node);
  const int outputs = node.any(1, 9);
  const int input = node.input(shape);
  // An ordinary input instead of `weights`: its numbers are there only when the network runs, so
  // nothing can be prepared from them earlier.
  const int weights = node.input({outputs, node.any(1, 3), node.any(1, 3), shape[3]});
  node.node(Operator::CONV_2D, {input, weights, node.bias(outputs)}, options);
}

void fullyConnectedByInput(OneNode& node) {
  const Shape shape = node.shape(2, 9);
  const int outputs = node.any(1, 9);
  const int input = node.input(shape);
  const int weights = node.input({outputs, shape.back()});
  // The bias is an input as well, where there is one.
  node.node(Operator::FULLY_CONNECTED, {input, weights, node.maybe() ? node.input({outputs}) : -1},
            file::FullyConnectedOptionsT());
}

// Multiplies rows x inputs by inputs x columns for each batch. The second operand may have only a
// part of the batches' shape, so that it is broadcast over the first one's.
void batchMatMul(OneNode& node) {
  file::BatchMatMulOptionsT options;
  options.adj_x = node.maybe();
  options.adj_y = node.maybe();
  const Shape batches = node.shape(node.any(0, 2), 3);
  const int rows = node.any(1, 9), inputs = node.any(1, 9), columns = node.any(1, 9);
  Shape first = batches, second = node.partOf(batches);
  // An adjoint operand is stored with its last two dimensions swapped: 2 rows of 3 inputs come as
  // {3, 2} with `adj_x` and as {2, 3} without. The second operand follows the same rule, so the
  // inner sizes still meet.
  first.insert(first.end(), {options.adj_x ? inputs : rows, options.adj_x ? rows : inputs});
  second.insert(second.end(), {options.adj_y ? columns : inputs, options.adj_y ? inputs : columns});
  const int input = node.input(first);
  node.node(Operator::BATCH_MATMUL, {input, node.inputOrConstant(second)}, options);
}

/// One side of what a transposed convolution makes of an image.
int enlarged(int image, int window, int stride, file::Padding padding) {
  // Gives a size from which an ordinary convolution would lead back to `image`. For 5 places, a
  // window of 3 and a stride of 2, Same gives 10 and Valid (5 - 1) * 2 + 3 = 11.
  return padding == file::Padding::Same ? image * stride : (image - 1) * stride + window;
}

void transposeConv(OneNode& node) {
  const Shape shape = image(node);
  file::TransposeConvOptionsT options;
  options.padding = node.maybe() ? file::Padding::Same : file::Padding::Valid;
  options.stride_h = node.any(1, 3);
  options.stride_w = node.any(1, 3);
  const Shape filter{node.any(1, 9), node.any(1, 4), node.any(1, 4), shape[3]};
  // The operator takes its result's shape as an operand, so it must be worked out here and agree
  // with the padding, strides and filter drawn above.
  const int result = node.list({shape[0], enlarged(shape[1], filter[1], options.stride_h, options.padding),
                                enlarged(shape[2], filter[2], options.stride_w, options.padding), filter[0]});
  const int input = node.input(shape);
  const int weights = node.weights(filter, 0);
  // The format wants shape, weights, image in this order, which is not the order in which they
  // were added.
  std::vector<int> operands{result, weights, input};
  // A missing bias shortens the list here, while `fullyConnected` passes -1 in its place.
  if (node.maybe()) operands.push_back(node.bias(filter[0]));
  node.node(Operator::TRANSPOSE_CONV, operands, options);
}

// Shared by both 3D builders. It leaves the activation alone, so only `conv3D` draws one.
file::Conv3DOptionsT volumeOptions(OneNode& node) {
  file::Conv3DOptionsT options;
  options.padding = node.maybe() ? file::Padding::Same : file::Padding::Valid;
  options.stride_d = node.any(1, 2);
  options.stride_h = node.any(1, 2);
  options.stride_w = node.any(1, 2);
  return options;
}

void conv3D(OneNode& node) {
  auto options = volumeOptions(node);
  options.activation = activation(node);
  // Sides start at 3, the largest window drawn below, so that Valid padding still leaves at least
  // one place.
  const Shape shape{node.any(1, 2), node.any(3, 6), node.any(3, 6), node.any(3, 6), node.any(1, 4)};
  const int outputs = node.any(1, 9);
  const int input = node.input(shape);
  // Depth, height, width, inputs, outputs: the outputs come last, so their position is 4.
  const int weights = node.weights({node.any(1, 3), node.any(1, 3), node.any(1, 3), shape[4], outputs}, 4);
  node.node(Operator::CONV_3D, {input, weights, node.maybe() ? node.bias(outputs) : -1}, options);
}

void conv3DTranspose(OneNode& node) {
  const auto options = volumeOptions(node);
  const Shape shape{node.any(1, 2), node.any(1, 4), node.any(1, 4), node.any(1, 4), node.any(1, 4)};
  // The reference loses layers where windows begin before the first one.
  const Shape filter{node.any(1, 2), node.any(1, 3), node.any(1, 3), node.any(1, 9), shape[4]};
  // A filter at most 2 deep never needs padding in front: with Same and a stride of 1 the padding
  // is 2 - 1 = 1, and half of it, rounded down, is 0. A depth of 3 would put one layer there.
  const int result = node.list({shape[0], enlarged(shape[1], filter[0], options.stride_d, options.padding),
                                enlarged(shape[2], filter[1], options.stride_h, options.padding),
                                enlarged(shape[3], filter[2], options.stride_w, options.padding), filter[3]});
  // Compared with `conv3D`, the last two dimensions change places: outputs are at 3 and the
  // input's channels at 4.
  const int weights = node.weights(filter, 3);
  node.node(Operator::CONV_3D_TRANSPOSE, {result, weights, node.input(shape)}, options);
}

const std::vector<Numbers> kRecurrent = {Numbers::Floats, Numbers::Int8Weights};
const std::vector<Numbers> kRecurrentInt8 = {Numbers::Floats, Numbers::Int8Weights, Numbers::Int8};

/// Sequences, or their single moment, in which the batch comes first unless `timeMajor`.
struct Batch {
  // The index of the operand that `batch` has added, not its data.
  int input;
  // How many sequences there are, whichever dimension counts them. The memories have one row for
  // each.
  int rows;
  int features;
};
Batch batch(OneNode& node, int rank, bool timeMajor) {
  const Shape shape = node.shape(rank);
  // For {4, 2, 5} there are 4 rows with the batch first and 2 with the times first. An input of
  // rank 2 has no times, so its first dimension is the batch in either case.
  return {node.input(shape), shape[timeMajor && rank == 3 ? 1 : 0], shape.back()};
}

// Adds the input and then, for each direction, weights for the input, weights for the last output,
// a bias and the memory of that output. `Rank` is 2 for a single moment and 3 for sequences;
// `kBoth` adds a second direction.
template <Operator Code, typename Options, int Rank>
void simpleRecurrent(OneNode& node) {
  constexpr bool kBoth = Code == Operator::BIDIRECTIONAL_SEQUENCE_RNN;
  Options options;
  // Limits, without which the reference's rounding would grow from time to time.
  options.activation = node.oneOf<Activation>({Activation::Tanh, Activation::Relu6, Activation::ReluN1To1});
  // These defaults stand for operators whose options lack the two members, which is also why they
  // are only touched under `if constexpr`.
  bool timeMajor = false, merged = true;
  if constexpr (Rank == 3) timeMajor = options.time_major = node.maybe();
  // With 8-bit weights and the times first, the reference goes through the sequences once for each time.
  if constexpr (kBoth)
    if (node.numbers() == Numbers::Int8Weights) timeMajor = options.time_major = false;
  if constexpr (kBoth) merged = options.merge_outputs = node.maybe();
  const Batch from = batch(node, Rank, timeMajor);
  std::vector<int> operands{from.input};
  for (int i = 0; i < (kBoth ? 2 : 1); ++i) {
    // Drawn anew for each direction, so the two may differ in width: 3 and 5 cells give merged
    // outputs of 8.
    const int cells = node.any(1, 9);
    operands.push_back(node.weights({cells, from.features}, -1));
    operands.push_back(node.weights({cells, cells}, -1));
    operands.push_back(node.bias(cells));
    operands.push_back(node.memory({from.rows, cells}, {-1, 1}));
  }
  // The bidirectional operator has places for an auxiliary input and its two weights. Leaving them
  // out still takes three entries, which makes 1 + 2 * 4 + 3 = 12 operands.
  if (kBoth) operands.insert(operands.end(), {-1, -1, -1});
  // Unmerged directions give two results. Float32 is passed whatever `node.numbers()` is, so the
  // number of entries is what matters here.
  node.node(Code, operands, options, std::vector<Type>(merged ? 1 : 2, Type::Float32));
}

/// What the gates of a long short-term memory take, by the format's order.
struct Gates {
  // Members are initialized in the order of their declaration below, and `outputs` needs `cells`
  // to be set already. With at least 2 cells, a projection to fewer outputs is always possible,
  // though not always drawn.
  Gates(OneNode& node, bool canNormalize)
      : cells(node.any(2, 9)),
        outputs(node.maybe() ? node.any(1, cells) : cells),
        hasPeepholes(node.maybe()),
        admits(node.maybe()),
        normalizes(canNormalize && node.maybe()) {
    // In 8 bits, the reference shows only as many cells to the last gate as there are outputs.
    if (node.numbers() == Numbers::Int8 && outputs < cells) hasPeepholes = false;
  }

  // Appends 17 operands for one direction in every case: 4 weights for the input, 4 for the last
  // output, 3 peepholes, 4 biases and the projection's weights and bias. The format knows an
  // operand by its position, so a missing one must become -1 rather than be skipped.
  void add(OneNode& node, int features, std::vector<int>& operands) const {
    const bool projects = outputs < cells;
    // The gates come in the format's order: input, forget, cell, output. Only the first can be
    // missing, and then it must be missing from each group.
    for (const int width : {features, outputs})
      for (int gate = 0; gate < 4; ++gate)
        operands.push_back(gate > 0 || admits ? node.weights({cells, width}, -1) : -1);
    // The cell gate has no peephole, so these three belong to the input, forget and output gates.
    for (int gate = 0; gate < 3; ++gate)
      operands.push_back(hasPeepholes && (gate > 0 || admits) ? node.fineWeights({cells}) : -1);
    // With normalization, the bias is added after the sum has been normalized. It then no longer
    // goes with the product of input and weights, and gets a scale of its own.
    for (int gate = 0; gate < 4; ++gate)
      operands.push_back(gate == 0 && !admits ? -1
                         : normalizes         ? node.bias(cells, 1.0f / 32768 / 1024)
                                              : node.bias(cells));
    // Both belong to the projection, so the bias is drawn only if there are weights: 8 cells and 5
    // outputs give weights of {5, 8} and perhaps a bias of {5}.
    operands.push_back(projects ? node.weights({outputs, cells}, -1) : -1);
    operands.push_back(projects && node.maybe() ? node.bias(outputs, 1.0f / 128 / 127) : -1);
  }

  // From 2 to 9, and the width of the cell memory and of the gates.
  int cells;
  // At most `cells`; a smaller number means that a projection follows.
  int outputs;
  // Whether gates also see the cell memory. The constructor may take it back after the draw.
  bool hasPeepholes;
  // Whether there is an input gate of its own. Without one, the format lets in as much as the
  // forget gate drops.
  bool admits;
  // Never set for the bidirectional operator, which has no operands for it.
  bool normalizes;
};

// Puts together the operands of an LSTM: the input, the gates of each direction, the memories of
// each direction, and then either the normalization or the unused auxiliary operands. The order in
// which they are pushed is the order the format prescribes, so these blocks cannot be exchanged.
template <Operator Code, typename Options, int Rank>
void longShortTerm(OneNode& node) {
  constexpr bool kBoth = Code == Operator::BIDIRECTIONAL_SEQUENCE_LSTM;
  Options options;
  options.activation = Activation::Tanh;
  // In the format, a limit of 0 means no clipping, for the cells as well as for the projection.
  options.cell_clip = node.oneOf<float>({0, 0.5f});
  options.proj_clip = node.oneOf<float>({0, 0.3f});
  bool timeMajor = false, merged = true;
  if constexpr (Rank == 3) timeMajor = options.time_major = node.maybe();
  const Batch from = batch(node, Rank, timeMajor);
  // With merged outputs and the batch first, the reference looks for what later rows remember as many places
  // further as the output is wider: the same sequence then has another answer in each row.
  if constexpr (kBoth) merged = options.merge_outputs = (timeMajor || from.rows == 1) && node.maybe();
  // Both directions share these draws, so unlike in `simpleRecurrent` they have equal widths and
  // the same optional parts.
  const Gates gates(node, !kBoth);
  std::vector<int> operands{from.input};
  for (int i = 0; i < (kBoth ? 2 : 1); ++i) gates.add(node, from.features, operands);
  // With zero points of 0: the reference subtracts them where it should add, and forgets them where it clips.
  const Range hidden{-1, 127.0 / 128};
  // Without a projection, an output is a tanh times a gate and stays between -1 and 1, in steps of
  // 1/128. A projection sums several cells and may go further, so it gets -4 to 127/32, in steps
  // of 1/32. Both ranges put zero at the quantized 0.
  const Range range = gates.outputs < gates.cells ? Range{-4, 127.0 / 32} : hidden;
  // For each direction the output comes before the cells, and the two differ in width if there is
  // a projection.
  for (int i = 0; i < (kBoth ? 2 : 1); ++i) {
    operands.push_back(node.memory({from.rows, gates.outputs}, range));
    operands.push_back(node.memory({from.rows, gates.cells}, {-16, 16}, true));
  }
  // The bidirectional operator ends with an auxiliary input and 8 weights for it, all left out: 1
  // + 2 * 17 + 2 * 2 + 9 = 48 operands. The others have 20, or 24 with normalization.
  if (kBoth)
    operands.insert(operands.end(), 9, -1);
  else if (gates.normalizes)
    for (int gate = 0; gate < 4; ++gate)
      operands.push_back(gate > 0 || gates.admits ? node.normalization(gates.cells) : -1);
  // Five intermediates, one for each gate and one for the output before projection, from which the
  // 8-bit computation takes its scales. They are added for every kind of numbers.
  for (int gate = 0; gate < 4; ++gate) node.intermediate({-32, 32}, true);
  node.intermediate(hidden, false);
  // The result is also what is remembered as the last output, so both have the same range.
  node.fixScale(range);
  node.node(Code, operands, options, std::vector<Type>(merged ? 1 : 2, Type::Float32));
}

void svdf(OneNode& node) {
  file::SVDFOptionsT options;
  options.rank = node.any(1, 3);
  options.activation = node.oneOf<Activation>({Activation::None, Activation::Relu});
  if (node.numbers() == Numbers::Int8) {  // the reference leaves it to the scale to cut off negative numbers
    options.activation = Activation::Relu;
    node.fixScale({0, 16});
  }
  const Batch from = batch(node, 2, false);
  // Each output sums `rank` filters, and each filter remembers `ages` moments: 3 outputs of rank 2
  // make 6 filters, and with 5 ages the memory has 30 numbers for each row.
  const int outputs = node.any(1, 5), ages = node.any(1, 5), filters = outputs * options.rank;
  const int features = node.weights({filters, from.features}, -1);
  const int times = node.fineWeights({filters, ages});
  const int bias = node.maybe() ? node.bias(outputs, 16.0f / 32768 / 32768) : -1;
  node.node(Operator::SVDF,
            {from.input, features, times, bias, node.memory({from.rows, ages * filters}, {-16, 16}, true)},
            options);
}

template <Operator Code>
void pool(OneNode& node) {
  auto options = window<file::Pool2DOptionsT>(node);
  options.filter_h = node.any(1, 4);
  options.filter_w = node.any(1, 4);
  // An average or a maximum stays within the input's range, so the input's scale suits the result.
  node.keepScale();
  node.node(Code, {node.input(image(node))}, options);
}

// Chooses axes for a reduction. Each gets in by its own draw and is then counted from the front or
// from the back, as 1 or -2 in rank 3, so that none appears twice.
std::vector<int> axes(OneNode& node, int rank) {
  std::vector<int> axes;
  for (int i = 0; i < rank; ++i)
    if (node.maybe()) axes.push_back(node.maybe() ? i : i - rank);
  // Makes sure that there is at least one axis to reduce. The rank must be 1 or more for this
  // range to hold a value.
  if (axes.empty()) axes.push_back(node.any(-rank, rank - 1));
  return axes;
}

template <Operator Code>
void reduce(OneNode& node) {
  const Shape shape = node.shape(node.any(1, 4));
  file::ReducerOptionsT options;
  options.keep_dims = node.maybe();
  const int input = node.input(shape);
  // The extremes are elements of the input, so its scale fits them. A sum can leave the input's
  // range and is left without this wish.
  if (Code == Operator::REDUCE_MAX || Code == Operator::REDUCE_MIN) node.keepScale();
  node.node(Code, {input, node.list(axes(node, static_cast<int>(shape.size())))}, options);
}

template <Operator Code>
void reduceTruths(OneNode& node) {
  const Shape shape = node.shape(node.any(1, 4));
  file::ReducerOptionsT options;
  options.keep_dims = node.maybe();
  // The truths are drawn as 0 or 1, and the result is named as Bool below because the reduction
  // stays among truths.
  const int input = node.input(Type::Bool, shape, {0, 1});
  node.node(Code, {input, node.list(axes(node, static_cast<int>(shape.size())))}, options, {Type::Bool});
}

int anyAxis(OneNode& node, const Shape& shape) {
  // For rank 4 this is -4 to 3. The size is cast before the minus, since negating an unsigned
  // number would wrap around. A shape without dimensions has no axis and must not come here.
  return node.any(-static_cast<int>(shape.size()), static_cast<int>(shape.size()) - 1);
}

/// A constant without dims.
int number(OneNode& node, int value) {
  const double exactly = value;
  // Equal ends leave the draw only one possible number, so the constant is exactly `value`.
  return node.constant(Type::Int32, {}, {exactly, exactly});
}

template <Operator Code, typename Options>
void findBest(OneNode& node) {
  const Shape shape = node.shape(node.any(1, 4));
  Options options;
  options.output_type = node.maybe() ? Type::Int32 : Type::Int64;
  const int input = node.input(shape);
  // The type is told twice, in the options and as the result's type, and the two must agree.
  node.node(Code, {input, number(node, anyAxis(node, shape))}, options, {options.output_type});
}

// The two options are independent. For 1, 2, 3 the sums are 1, 3, 6; exclusive 0, 1, 3; reversed
// 6, 5, 3; and with both 5, 3, 0.
void cumsum(OneNode& node) {
  const Shape shape = node.shape(node.any(1, 4));
  file::CumsumOptionsT options;
  options.exclusive = node.maybe();
  options.reverse = node.maybe();
  const int input = node.input(shape);
  node.node(Operator::CUMSUM, {input, number(node, anyAxis(node, shape))}, options);
}

void topK(OneNode& node) {
  const Shape shape = node.shape(node.any(1, 3), 9);
  const int input = node.input(shape);
  node.keepScale();
  // The count is at most the last dimension, along which the best are sought. The results are the
  // elements, which keep the input's scale, and then their positions.
  node.node(Operator::TOPK_V2, {input, number(node, node.any(1, shape.back()))}, {},
            {Type::Float32, Type::Int32});
}

void segmentSum(OneNode& node) {
  node.copyResults();
  const Shape shape = node.shape(node.any(1, 3));
  std::vector<int> segments;
  // Gives each two rows a segment: 0, 0, 1, 1, 2 for five rows. SEGMENT_SUM needs numbers that
  // ascend, and these also leave no gaps.
  for (int i = 0; i < shape[0]; ++i) segments.push_back(i / 2);
  const int input = node.input(shape);
  node.node(Operator::SEGMENT_SUM, {input, node.list(segments)});
}

template <Operator Code>
void reduceSegments(OneNode& node) {
  node.copyResults();
  const Shape shape = node.shape(node.any(1, 4));
  // The segment numbers cover the leading dimensions of the data: for {3, 4, 2} they may be {3},
  // {3, 4} or {3, 4, 2}. With {3, 4}, each number places a piece of 2 elements.
  const Shape numbered(shape.begin(), shape.begin() + node.any(1, static_cast<int>(shape.size())));
  const int input = node.input(shape);
  const int segments = node.input(Type::Int32, numbered, {0, 3});
  // There are 4 segments for numbers from 0 to 3, so each number is valid. Numbers are drawn
  // without order, and a segment may stay empty.
  node.node(Code, {input, segments, number(node, 4)});
}

void resizeBilinear(OneNode& node) {
  file::ResizeBilinearOptionsT options;
  options.half_pixel_centers = node.maybe();
  // The two ways of placing pixels exclude each other, so corners are aligned only without
  // half-pixel centers.
  options.align_corners = !options.half_pixel_centers && node.maybe();
  node.keepScale();
  const int input = node.input(image(node));
  // Sides of 1 to 12 against an image of 5 to 9 both shrink and enlarge it.
  node.node(Operator::RESIZE_BILINEAR, {input, node.list({node.any(1, 12), node.any(1, 12)})}, options);
}

void resizeNearestNeighbor(OneNode& node) {
  file::ResizeNearestNeighborOptionsT options;
  options.half_pixel_centers = node.maybe();
  options.align_corners = !options.half_pixel_centers && node.maybe();
  // The result is made of the input's own elements, so no other scale is needed.
  node.keepScale();
  const int input = node.input(image(node));
  node.node(Operator::RESIZE_NEAREST_NEIGHBOR, {input, node.list({node.any(1, 12), node.any(1, 12)})},
            options);
}

void concatenation(OneNode& node) {
  Shape shape = node.shape(node.any(1, 4));
  const int rank = static_cast<int>(shape.size());
  file::ConcatenationOptionsT options;
  options.axis = node.any(-rank, rank - 1);
  std::vector<int> operands;
  for (int i = node.any(1, 4); i > 0; --i) {
    // Operands may differ only along the axis, so just this dimension is drawn again. A negative
    // axis is first counted from the front: -1 in rank 4 becomes 3.
    shape[(options.axis + rank) % rank] = node.any(1, 4);
    // The first operand is always an input, so the network never consists of constants alone.
    operands.push_back(operands.empty() ? node.input(shape) : node.inputOrConstant(shape));
  }
  node.keepScale();
  node.node(Operator::CONCATENATION, operands, options);
}

void pad(OneNode& node) {
  const Shape shape = node.shape(node.any(1, 4));
  const int input = node.input(shape);
  // A row for each dimension, with what goes before it and what goes after.
  const int padding = node.constant(Type::Int32, {static_cast<int>(shape.size()), 2}, {0, 3});
  node.keepScale();
  node.node(Operator::PAD, {input, padding});
}

void padV2(OneNode& node) {
  const Shape shape = node.shape(node.any(1, 4));
  const int input = node.input(shape);
  const int padding = node.constant(Type::Int32, {static_cast<int>(shape.size()), 2}, {0, 3});
  node.keepScale();
  // Differs from `pad` in this last operand, the number to fill with.
  node.node(Operator::PADV2, {input, padding, node.constant({1})});
}

// Reflect leaves out the edge itself, so a side can be extended by at most `dim - 1`: a, b, c
// extended by 2 in front is c, b, a, b, c. Symmetric would allow one more, but both modes share
// the smaller limit. The increment of each dimension gives the smallest ones room for some
// padding.
void mirrorPad(OneNode& node) {
  Shape shape = node.shape(node.any(1, 4));
  for (int& dim : shape) ++dim;
  file::MirrorPadOptionsT options;
  options.mode = node.maybe() ? file::MirrorPadMode::Reflect : file::MirrorPadMode::Symmetric;
  std::vector<int> padding;
  for (const int dim : shape)
    for (int side = 0; side < 2; ++side) padding.push_back(node.any(0, dim - 1));
  const int input = node.input(shape);
  node.keepScale();
  node.node(Operator::MIRROR_PAD, {input, node.table(padding)}, options);
}

void spaceToBatch(OneNode& node) {
  const int blocks = node.any(1, 2);
  Shape shape = node.shape(2 + blocks);
  std::vector<int> sides, padding;
  for (int i = 0; i < blocks; ++i) {
    sides.push_back(node.any(1, 3));
    padding.push_back(node.any(0, 2));
    padding.push_back(node.any(0, 2));
    // Each side must be a multiple of its block once padded. A block of 3, a factor of 2 and
    // paddings of 2 and 1 give 6 - 3 = 3. If too little is left, the loop adds further multiples
    // of the block, so the sum stays divisible.
    shape[i + 1] = sides[i] * node.any(2, 3) - padding[2 * i] - padding[2 * i + 1];
    while (shape[i + 1] < 1) shape[i + 1] += 2 * sides[i];
  }
  const int input = node.input(shape);
  node.keepScale();
  const int list = node.list(sides);
  node.node(Operator::SPACE_TO_BATCH_ND, {input, list, node.table(padding)});
}

void batchToSpace(OneNode& node) {
  const int blocks = node.any(1, 2);
  Shape shape = node.shape(2 + blocks);
  std::vector<int> sides, crops;
  for (int i = 0; i < blocks; ++i) {
    sides.push_back(node.any(1, 3));
    // The batch must be divisible by the product of all blocks, so it is multiplied by each.
    shape[0] *= sides[i];
    // Two more places make up for the crops, which take at most 1 from each end, so that something
    // is left even with a block of 1.
    shape[i + 1] += 2;
    crops.push_back(node.any(0, 1));
    crops.push_back(node.any(0, 1));
  }
  const int input = node.input(shape);
  node.keepScale();
  const int list = node.list(sides);
  node.node(Operator::BATCH_TO_SPACE_ND, {input, list, node.table(crops)});
}

template <Operator Code, typename Options>
void moveBlocks(OneNode& node) {
  Options options;
  options.block_size = node.any(1, 3);
  Shape shape = node.shape(4);
  // Each direction needs its own multiple: blocks of 3 turn {1, 6, 9, 2} into {1, 2, 3, 18}, and
  // the other way round the depth must be a multiple of 9.
  if (Code == Operator::SPACE_TO_DEPTH) {
    shape[1] *= options.block_size;
    shape[2] *= options.block_size;
  } else {
    shape[3] *= options.block_size * options.block_size;
  }
  const int input = node.input(shape);
  node.keepScale();
  node.node(Code, {input}, options);
}

void slice(OneNode& node) {
  const Shape shape = node.shape(node.any(1, 5));
  std::vector<int> begin, size;
  for (const int dim : shape) {
    begin.push_back(node.any(0, dim - 1));
    // A size of -1 takes all that is left. Otherwise it stops at the end of the dimension: from
    // place 3 of 5 it is 1 or 2. No slice is empty.
    size.push_back(node.maybe() ? -1 : node.any(1, dim - begin.back()));
  }
  const int input = node.input(shape);
  const int first = node.list(begin);
  node.keepScale();
  node.node(Operator::SLICE, {input, first, node.list(size)});
}

/// The network says where the slice begins.
void sliceAnywhere(OneNode& node) {
  const Shape shape = node.shape(node.any(1, 5));
  Shape larger = shape;
  // With two more places in each dimension, a beginning from 0 to 2 always leaves room for
  // `shape`: 3 places from 2 end exactly at 5. The size does not depend on the network's input.
  for (int& dim : larger) dim += 2;
  const int input = node.input(larger);
  const int begin = node.input(Type::Int32, {static_cast<int>(shape.size())}, {0, 2});
  node.keepScale();
  node.copyResults();
  node.node(Operator::SLICE, {input, begin, node.list(shape)});
}

/// The network says which elements of some dimensions are taken.
void pickElements(OneNode& node) {
  Shape shape = node.shape(node.any(1, 4));
  file::StridedSliceOptionsT options;
  for (size_t i = 0; i < shape.size(); ++i) {
    const bool isPicked = i == 0 || node.maybe();
    // A picked dimension has at least 3 places, so that the indices from -3 to 2 drawn below all
    // lie inside. One element is taken and the dimension disappears.
    if (isPicked) shape[i] += 2;
    (isPicked ? options.shrink_axis_mask : options.begin_mask) |= 1 << i;
  }
  // Dimensions that are not picked ignore both drawn limits and are taken whole. For picked ones
  // the end does not matter, since the operator shrinks them to the element at the beginning.
  options.end_mask = options.begin_mask;
  const int rank = static_cast<int>(shape.size());
  const int input = node.input(shape);
  const int begin = node.input(Type::Int32, {rank}, {-3, 2});
  const int end = node.input(Type::Int32, {rank}, {-3, 2});
  node.keepScale();
  node.copyResults();
  node.node(Operator::STRIDED_SLICE, {input, begin, end, node.list(std::vector<int>(rank, 1))}, options);
}

void split(OneNode& node) {
  file::SplitOptionsT options;
  options.num_splits = node.any(1, 3);
  Shape shape = node.shape(node.any(1, 4));
  const int axis = anyAxis(node, shape);
  // Multiplying keeps the dimension divisible into equal parts. The sum is unsigned, but a
  // negative axis still comes out right: -1 in rank 4 gives 3.
  shape[(axis + shape.size()) % shape.size()] *= options.num_splits;
  // SPLIT takes the axis before the input, whereas SPLIT_V takes it last.
  const int dimension = number(node, axis);
  const int input = node.input(shape);
  node.keepScale();
  node.node(Operator::SPLIT, {dimension, input}, options,
            std::vector<Type>(options.num_splits, Type::Float32));
}

void splitV(OneNode& node) {
  file::SplitVOptionsT options;
  options.num_splits = node.any(1, 3);
  Shape shape = node.shape(node.any(1, 4));
  const int axis = anyAxis(node, shape);
  // Borrows `shape` to draw the sizes of the parts. Their sum becomes the dimension along the
  // axis, so 2, 1 and 3 make 6.
  const Shape sizes = node.shape(options.num_splits);
  shape[(axis + shape.size()) % shape.size()] = std::accumulate(sizes.begin(), sizes.end(), 0);
  const int input = node.input(shape);
  const int list = node.list(sizes);
  node.keepScale();
  node.node(Operator::SPLIT_V, {input, list, number(node, axis)}, options,
            std::vector<Type>(options.num_splits, Type::Float32));
}

void pack(OneNode& node) {
  const Shape shape = node.shape(node.any(0, 3));
  file::PackOptionsT options;
  options.values_count = node.any(1, 4);
  // The axis is one of the result, which has a dimension more than the operands: -3 to 2 for
  // operands of rank 2. So scalars can be packed too.
  options.axis = node.any(-static_cast<int>(shape.size()) - 1, static_cast<int>(shape.size()));
  std::vector<int> operands;
  for (int i = 0; i < options.values_count; ++i) operands.push_back(node.input(shape));
  node.keepScale();
  node.node(Operator::PACK, operands, options);
}

void unpack(OneNode& node) {
  const Shape shape = node.shape(node.any(1, 4));
  file::UnpackOptionsT options;
  options.axis = anyAxis(node, shape);
  // The count must be the size of the dimension taken apart, since each of its places becomes a
  // result of its own.
  options.num = shape[(options.axis + shape.size()) % shape.size()];
  const int input = node.input(shape);
  node.keepScale();
  node.node(Operator::UNPACK, {input}, options, std::vector<Type>(options.num, Type::Float32));
}

void tile(OneNode& node) {
  const Shape shape = node.shape(node.any(1, 4));
  const int input = node.input(shape);
  node.keepScale();
  // `shape` is used here to draw one factor for each dimension.
  node.node(Operator::TILE, {input, node.list(node.shape(static_cast<int>(shape.size()), 3))});
}

void expandDims(OneNode& node) {
  const Shape shape = node.shape(node.any(0, 4));
  const int rank = static_cast<int>(shape.size());
  const int input = node.input(shape);
  node.keepScale();
  // There is one more place for a new dimension than there are dimensions: -3 to 2 in rank 2.
  // `anyAxis` would miss both ends and could not deal with a scalar.
  node.node(Operator::EXPAND_DIMS, {input, number(node, node.any(-rank - 1, rank))});
}

void broadcastTo(OneNode& node) {
  const Shape shape = node.shape(node.any(1, 5));
  // Starts from a part of the target shape, so that broadcasting is always possible.
  const int input = node.input(node.partOf(shape));
  node.keepScale();
  node.node(Operator::BROADCAST_TO, {input, node.list(shape)});
}

void fill(OneNode& node) {
  const int shape = node.list(node.shape(node.any(1, 4)));
  // The value is a scalar, and the result holds nothing else, so it takes over the scale.
  const int input = node.input(Shape());
  node.keepScale();
  node.node(Operator::FILL, {shape, input});
}

void shapeOf(OneNode& node) {
  node.copyResults();
  file::ShapeOptionsT options;
  options.out_type = node.maybe() ? Type::Int32 : Type::Int64;
  node.node(Operator::SHAPE, {node.input(node.shape(node.any(1, 4)))}, options, {options.out_type});
}

void rank(OneNode& node) {
  node.copyResults();
  node.node(Operator::RANK, {node.input(node.shape(node.any(1, 4)))}, {}, {Type::Int32});
}

void reverse(OneNode& node) {
  const Shape shape = node.shape(node.any(1, 4));
  const int first = node.any(0, static_cast<int>(shape.size()) - 1);
  const int input = node.input(shape);
  node.keepScale();
  node.node(Operator::REVERSE_V2, {input, node.list({first})});
}

void reverseSequence(OneNode& node) {
  const Shape shape = node.shape(node.any(2, 4));
  file::ReverseSequenceOptionsT options;
  options.seq_dim = node.any(0, static_cast<int>(shape.size()) - 1);
  // The two dimensions must differ, which is why the rank starts at 2.
  options.batch_dim = options.seq_dim == 0 ? 1 : 0;
  const int input = node.input(shape);
  const double longest = shape[options.seq_dim];
  const Type type = node.maybe() ? Type::Int32 : Type::Int64;
  // One length for each batch, at most the size of the reversed dimension: {3, 5} with `seq_dim` 0
  // takes 5 lengths from 1 to 3.
  const int lengths = node.input(type, {shape[options.batch_dim]}, {1, longest});
  node.keepScale();
  node.node(Operator::REVERSE_SEQUENCE, {input, lengths}, options);
}

void gather(OneNode& node) {
  const Shape shape = node.shape(node.any(1, 4));
  file::GatherOptionsT options;
  options.axis = node.any(0, static_cast<int>(shape.size()) - 1);
  // Batch dimensions lie before the axis, and the indices must begin with the same ones: for {2,
  // 3, 4} with axis 1 and one batch dimension, they begin with 2 and hold 0 to 2.
  options.batch_dims = node.any(0, options.axis);
  Shape indices = node.shape(node.any(0, 2));
  indices.insert(indices.begin(), shape.begin(), shape.begin() + options.batch_dims);
  const double last = shape[options.axis] - 1;
  const int input = node.input(shape);
  const Type type = node.maybe() ? Type::Int32 : Type::Int64;
  const int numbers = node.input(type, indices, {0, last});
  // The axis is counted from the back only now, because the lines above use it as an index into
  // `shape`.
  if (node.maybe()) options.axis -= static_cast<int>(shape.size());
  node.keepScale();
  node.node(Operator::GATHER, {input, numbers}, options);
}

void gatherNd(OneNode& node) {
  const Shape shape = node.shape(node.any(1, 4));
  Shape indices = node.shape(node.any(1, 3));
  // The last dimension of the indices says how many coordinates each has. With fewer than the
  // rank, whole pieces are gathered instead of elements.
  indices.back() = node.any(1, static_cast<int>(shape.size()));
  // One range serves all coordinates, so the smallest dimension limits it: {5, 2, 4} allows only 0
  // and 1.
  const double last = *std::min_element(shape.begin(), shape.end()) - 1;
  const int input = node.input(shape);
  node.keepScale();
  node.node(Operator::GATHER_ND, {input, node.input(Type::Int32, indices, {0, last})});
}

void embeddingLookup(OneNode& node) {
  const Shape shape = node.shape(node.any(2, 4));
  // The numbers choose among the rows, so the first dimension limits them.
  const double last = shape[0] - 1;
  const int numbers = node.input(Type::Int32, node.shape(1), {0, last});
  const int input = node.input(shape);
  node.keepScale();
  node.node(Operator::EMBEDDING_LOOKUP, {numbers, input});
}

void scatterNd(OneNode& node) {
  const Shape shape = node.shape(node.any(1, 4));
  const int depth = node.any(1, static_cast<int>(shape.size()));
  const int count = node.any(1, 4);
  // An update fills the dimensions that its index leaves open. For {4, 5, 6}, a depth of 2 and 3
  // updates, the indices are {3, 2} and the updates {3, 6}; with full depth each update is one
  // number. Indices may repeat, and SCATTER_ND then adds the updates up.
  Shape updates(shape.begin() + depth, shape.end());
  updates.insert(updates.begin(), count);
  const double last = *std::min_element(shape.begin(), shape.end()) - 1;
  const int indices = node.input(Type::Int32, {count, depth}, {0, last});
  const int input = node.input(updates);
  node.node(Operator::SCATTER_ND, {indices, input, node.list(shape)});
}

void sparseToDense(OneNode& node) {
  node.copyResults();
  const Shape shape = node.shape(1, 9);
  std::vector<int> indices;
  // The step is drawn anew at each pass, so the indices ascend from 0 with random gaps and no
  // repeats.
  for (int i = 0; i < shape[0]; i += node.any(1, 3)) indices.push_back(i);
  const int list = node.list(indices);
  const int size = node.list(shape);
  // Either one value for all indices or one for each.
  const int value = node.input(node.maybe() ? Shape() : Shape{static_cast<int>(indices.size())});
  node.keepScale();
  node.node(Operator::SPARSE_TO_DENSE, {list, size, value, node.constant(Shape())});
}

void oneHot(OneNode& node) {
  const Shape shape = node.shape(node.any(0, 3));
  file::OneHotOptionsT options;
  options.axis = node.any(-1, static_cast<int>(shape.size()));
  // Indices go beyond the depth on purpose of the ranges: with a depth of 3, both -1 and 5 give a
  // row that holds only the other value.
  const int indices = node.input(node.maybe() ? Type::Int32 : Type::Int64, shape, {-1, 5});
  const int depth = number(node, node.any(1, 5));
  const int on = node.input(Shape());
  node.node(Operator::ONE_HOT, {indices, depth, on, node.constant(Shape())}, options);
}

void updateSlice(OneNode& node) {
  const Shape shape = node.shape(node.any(1, 4));
  Shape size;
  // The update is never larger than the input in any dimension.
  for (const int dim : shape) size.push_back(node.any(1, dim));
  const int input = node.input(shape);
  const int update = node.input(size);
  node.keepScale();
  // The beginnings may lie outside, and the operator moves them until the update fits: in a
  // dimension of 4, an update of 3 drawn at 4 goes to 1, and one at -1 goes to 0.
  node.node(Operator::DYNAMIC_UPDATE_SLICE,
            {input, update, node.input(Type::Int32, {static_cast<int>(shape.size())}, {-1, 4})});
}

void densify(OneNode& node) {
  node.copyResults();
  const int rows = node.any(2, 5);
  const int pieces = node.any(2, 5);
  node.node(Operator::DENSIFY, {node.sparse(rows, pieces, node.oneOf<int>({1, 2, 4}))});
}

void matrixDiag(OneNode& node) {
  // The result has one dimension more, {2, 3} becoming {2, 3, 3}, so rank 3 already leads to 4.
  const Shape shape = node.shape(node.any(1, 3));
  node.node(Operator::MATRIX_DIAG, {node.input(shape)});
}

void matrixSetDiag(OneNode& node) {
  const Shape shape = node.shape(node.any(2, 4));
  Shape diagonal(shape.begin(), shape.end() - 1);
  // The diagonal is as long as the shorter side of the matrix: both {2, 3, 5} and {2, 5, 3} take a
  // diagonal of {2, 3}.
  diagonal.back() = std::min(diagonal.back(), shape.back());
  const int input = node.input(shape);
  node.keepScale();
  node.node(Operator::MATRIX_SET_DIAG, {input, node.input(diagonal)});
}

template <Operator Code>
void takePart(OneNode& node) {
  node.node(Code, {node.input(Type::Complex64, {node.any(1, 2), 1 << node.any(0, 3), 1 << node.any(1, 4)},
                              {-3, 3})});
}

// Adds boxes of four coordinates with their scores, then how many to keep, the overlap limit and
// the score limit. V5 takes one more number, which softens the suppression, and returns the scores
// between the chosen indices and their count.
template <Operator Code>
void suppress(OneNode& node) {
  const bool isSoft = Code == Operator::NON_MAX_SUPPRESSION_V5;
  const int count = node.any(1, 20);
  // A float constant without dimensions, fixed by equal ends as in `number`.
  const auto limit = [&](double value) { return node.constant(Type::Float32, {}, {value, value}); };
  std::vector<int> operands = {node.input(Type::Float32, {count, 4}, {0, 1}),
                               node.input(Type::Float32, {count}, {0, 1})};
  operands.push_back(number(node, node.any(1, 10)));
  // An overlap cannot exceed 1, so with a limit of 1 no box suppresses another.
  operands.push_back(limit(node.oneOf<double>({0.1, 0.3, 0.5, 1})));
  operands.push_back(limit(node.oneOf<double>({0, 0.2})));
  if (isSoft) operands.push_back(limit(node.oneOf<double>({0, 0.5, 1})));
  node.node(Code, operands, {},
            isSoft ? std::vector<Type>{Type::Int32, Type::Float32, Type::Int32}
                   : std::vector<Type>{Type::Int32, Type::Int32});
}

void range(OneNode& node) {
  node.copyResults();
  const int first = number(node, node.any(-3, 3));
  // The end is always above the start and the step positive, so the range is never empty: -3 to 9
  // in steps of 4 gives -3, 1, 5.
  const int last = number(node, node.any(4, 9));
  node.node(Operator::RANGE, {first, last, number(node, node.any(1, 4))}, {}, {Type::Int32});
}

void broadcastArgs(OneNode& node) {
  node.copyResults();
  const Shape shape = node.shape(node.any(1, 4));
  // The shapes are the operator's data here, not the dimensions of its operands.
  const int first = node.list(shape);
  node.node(Operator::BROADCAST_ARGS, {first, node.list(node.partOf(shape))}, {}, {Type::Int32});
}

void transpose(OneNode& node) {
  const Shape shape = node.shape(node.any(1, 5));
  std::vector<int> order;
  // Puts each axis at a random place among those before it, which yields every order without
  // repeats: the places 0, 0, 1 give 0, then 1 0, then 1 2 0.
  for (int i = 0; i < static_cast<int>(shape.size()); ++i) order.insert(order.begin() + node.any(0, i), i);
  const int input = node.input(shape);
  node.keepScale();
  node.node(Operator::TRANSPOSE, {input, node.list(order)});
}

void reshape(OneNode& node) {
  const Shape shape = node.shape(node.any(1, 4));
  Shape result = shape;
  result.insert(result.begin() + node.any(0, static_cast<int>(shape.size())), 1);
  // Replaces one dimension by -1, which the operator works out from the others. {2, 3} may become
  // {2, 1, 3} and then {2, 1, -1}. Only one such entry is allowed, and the element count always
  // fits, since the inserted 1 does not change it.
  result[node.any(0, static_cast<int>(shape.size()))] = -1;
  const int input = node.input(shape);
  node.keepScale();
  node.node(Operator::RESHAPE, {input, node.list(result)}, file::ReshapeOptionsT());
}

void squeeze(OneNode& node) {
  Shape shape = node.shape(node.any(1, 4));
  file::SqueezeOptionsT options;
  const int axis = node.any(0, static_cast<int>(shape.size()) - 1);
  shape[axis] = 1;
  // Without a list, the operator drops every dimension of 1, also those that were drawn by chance:
  // {1, 3, 1} becomes {3}.
  if (node.maybe()) options.squeeze_dims.push_back(axis);
  const int input = node.input(shape);
  node.keepScale();
  node.node(Operator::SQUEEZE, {input}, options);
}

void stridedSlice(OneNode& node) {
  const Shape shape = node.shape(node.any(1, 4), 7);
  std::vector<int> begin, end, strides;
  file::StridedSliceOptionsT options;
  for (size_t i = 0; i < shape.size(); ++i) {
    begin.push_back(node.any(-shape[i], shape[i] - 1));
    end.push_back(node.any(-shape[i], shape[i]));
    strides.push_back(node.oneOf<int>({1, 1, 2, -1, -2}));
    // Counts a negative beginning from the front: in 5 places, -2 becomes 3, and 3 stays 3.
    const int first = (begin[i] + shape[i]) % shape[i];
    // Ignores an end that would make the slice empty, as from 3 to 1 with a stride of 1, where (1
    // - 3) * 1 is negative. With a stride of -1 the same limits are kept. Negative ends are
    // ignored too, since they cannot be compared with `first`.
    if ((end[i] - first) * strides[i] <= 0 || end[i] < 0) options.end_mask |= 1 << i;
    // Ignoring the beginning only makes a slice longer, so it cannot become empty here.
    if (node.any(0, 3) == 0) options.begin_mask |= 1 << i;
    if (strides[i] == 1 && node.any(0, 4) == 0) options.shrink_axis_mask |= 1 << i;
  }
  // The addition comes before the comparison, so this holds only if no mask has a bit set.
  options.offset = options.begin_mask + options.end_mask + options.shrink_axis_mask == 0;
  // Ends then count from the beginning instead of from 0: 1 to 4 is written as 1 and 3.
  for (size_t i = 0; options.offset && i < shape.size(); ++i) end[i] -= begin[i];
  const int input = node.input(shape);
  const int first = node.list(begin);
  const int last = node.list(end);
  node.keepScale();
  node.node(Operator::STRIDED_SLICE, {input, first, last, node.list(strides)}, options);
}

void cast(OneNode& node) {
  const std::vector<Type> types = {Type::Float32, Type::Int32, Type::Int64, Type::UInt8, Type::Bool};
  file::CastOptionsT options;
  options.in_data_type = node.oneOf(types);
  options.out_data_type = node.oneOf(types);
  // Numbers up to 200 fit every type in the list except Bool, so no cast between numbers
  // overflows.
  const double high = options.in_data_type == Type::Bool ? 1 : 200;
  node.node(Operator::CAST, {node.input(options.in_data_type, node.shape(3), {0, high})}, options,
            {options.out_data_type});
}

}  // namespace

// The table is built on the first call and lives until the program ends, so the reference stays
// valid. A name need not be an operator's own: CONV_2D_BY_INPUT, SLICE_ANYWHERE and others are
// further ways to build an operator that is also listed plainly. An entry without a list of
// numbers keeps the default of `Family`.
const std::vector<Family>& operators() {
  static const std::vector<Family> operators = {
      {"ABS", computeEach<Operator::ABS>, {Numbers::Floats, Numbers::Int8, Numbers::Int32}},
      {"ADD", combine<Operator::ADD, file::AddOptionsT>, kEvery},
      {"ADD_N", addN, {Numbers::Floats, Numbers::Int32}},
      {"ARG_MAX",
       findBest<Operator::ARG_MAX, file::ArgMaxOptionsT>,
       {Numbers::Floats, Numbers::Int8, Numbers::UInt8, Numbers::Int32}},
      {"ARG_MIN",
       findBest<Operator::ARG_MIN, file::ArgMinOptionsT>,
       {Numbers::Floats, Numbers::Int8, Numbers::UInt8, Numbers::Int32}},
      {"ATAN2", atan2},
      {"AVERAGE_POOL_2D", pool<Operator::AVERAGE_POOL_2D>, kAll},
      {"BATCH_MATMUL", batchMatMul, {Numbers::Floats, Numbers::Int8}},
      {"BATCH_TO_SPACE_ND", batchToSpace, kEvery},
      {"BIDIRECTIONAL_SEQUENCE_LSTM",
       longShortTerm<Operator::BIDIRECTIONAL_SEQUENCE_LSTM, file::BidirectionalSequenceLSTMOptionsT, 3>,
       kRecurrent},
      {"BIDIRECTIONAL_SEQUENCE_RNN",
       simpleRecurrent<Operator::BIDIRECTIONAL_SEQUENCE_RNN, file::BidirectionalSequenceRNNOptionsT, 3>,
       kRecurrent},
      {"BITWISE_XOR", combineBits<Operator::BITWISE_XOR>},
      {"BROADCAST_ARGS", broadcastArgs},
      {"BROADCAST_TO", broadcastTo, kEvery},
      {"BUCKETIZE", bucketize, kPlain},
      {"CAST", cast},
      {"CEIL", computeEach<Operator::CEIL>},
      {"COMPLEX_ABS", takePart<Operator::COMPLEX_ABS>},
      {"CONCATENATION", concatenation, kEvery},
      {"CONV_2D", conv2D, kProduct},
      {"CONV_2D_BY_INPUT", conv2DByInput},
      {"CONV_3D", conv3D},
      {"CONV_3D_TRANSPOSE", conv3DTranspose},
      {"COS", computeEach<Operator::COS>},
      {"CUMSUM", cumsum, kPlain},
      {"DENSIFY", densify},
      {"DEPTHWISE_CONV_2D", depthwiseConv2D, kProduct},
      {"DEPTH_TO_SPACE", moveBlocks<Operator::DEPTH_TO_SPACE, file::DepthToSpaceOptionsT>, kEvery},
      {"DIV", combine<Operator::DIV, file::DivOptionsT>, {Numbers::Floats, Numbers::Int32}},
      {"DYNAMIC_UPDATE_SLICE", updateSlice, {Numbers::Floats, Numbers::Int8, Numbers::Int32, Numbers::Int64}},
      {"ELU", computeEach<Operator::ELU>, {Numbers::Floats, Numbers::Int8}},
      {"EMBEDDING_LOOKUP", embeddingLookup, kAll},
      {"EQUAL", compare<Operator::EQUAL>, kEvery},
      {"EXP", computeEach<Operator::EXP>, {Numbers::Floats, Numbers::Int8}},
      {"EXPAND_DIMS", expandDims, kEvery},
      {"FAKE_QUANT", fakeQuant},
      {"FILL", fill, kEvery},
      {"FLOOR", computeEach<Operator::FLOOR>},
      {"FLOOR_DIV", combine<Operator::FLOOR_DIV>, {Numbers::Floats, Numbers::Int32}},
      {"FLOOR_MOD", combine<Operator::FLOOR_MOD>, kPlain},
      {"FULLY_CONNECTED", fullyConnected, kProduct},
      {"FULLY_CONNECTED_BY_INPUT", fullyConnectedByInput},
      {"GATHER", gather, kEvery},
      {"GATHER_ND", gatherNd, kEvery},
      {"GELU", gelu, kAll},
      {"GREATER", compare<Operator::GREATER>, kEvery},
      {"GREATER_EQUAL", compare<Operator::GREATER_EQUAL>, kEvery},
      {"HARD_SWISH", computeEach<Operator::HARD_SWISH>, kAll},
      {"IMAG", takePart<Operator::IMAG>},
      {"L2_NORMALIZATION", normalizeRows, kAll},
      {"L2_POOL_2D", pool<Operator::L2_POOL_2D>},
      {"LEAKY_RELU", leakyRelu, kAll},
      {"LESS", compare<Operator::LESS>, kEvery},
      {"LESS_EQUAL", compare<Operator::LESS_EQUAL>, kEvery},
      {"LOCAL_RESPONSE_NORMALIZATION", normalizeChannels},
      {"LOG", computeEach<Operator::LOG, 1, 5>, {Numbers::Floats, Numbers::Int8}},
      {"LOGICAL_AND", combineTruths<Operator::LOGICAL_AND>},
      {"LOGICAL_NOT", logicalNot},
      {"LOGICAL_OR", combineTruths<Operator::LOGICAL_OR>},
      {"LOGISTIC", computeFraction<Operator::LOGISTIC>, kAll},
      {"LOG_SOFTMAX", logSoftmax, kAll},
      {"LSTM", longShortTerm<Operator::LSTM, file::LSTMOptionsT, 2>, kRecurrentInt8},
      {"MATRIX_DIAG", matrixDiag, {Numbers::Floats, Numbers::Int32}},
      {"MATRIX_SET_DIAG", matrixSetDiag, {Numbers::Floats, Numbers::Int32}},
      {"MAXIMUM", combineLikes<Operator::MAXIMUM>, kAny},
      {"MAX_POOL_2D", pool<Operator::MAX_POOL_2D>, kAll},
      {"MEAN", reduce<Operator::MEAN>, kEvery},
      {"MINIMUM", combineLikes<Operator::MINIMUM>, kAny},
      {"MIRROR_PAD", mirrorPad, kEvery},
      {"MUL", combine<Operator::MUL, file::MulOptionsT>, kEvery},
      {"NEG", computeEach<Operator::NEG>, kPlain},
      {"NON_MAX_SUPPRESSION_V4", suppress<Operator::NON_MAX_SUPPRESSION_V4>},
      {"NON_MAX_SUPPRESSION_V5", suppress<Operator::NON_MAX_SUPPRESSION_V5>},
      {"NOT_EQUAL", compare<Operator::NOT_EQUAL>, kEvery},
      {"ONE_HOT", oneHot, kPlain},
      {"PACK", pack, kEvery},
      {"PAD", pad, kEvery},
      {"PADV2", padV2, kEvery},
      {"POW", combine<Operator::POW>, {Numbers::Floats, Numbers::Int32}},
      {"PRELU", prelu, kAll},
      {"RANGE", range},
      {"RANK", rank},
      {"REAL", takePart<Operator::REAL>},
      {"REDUCE_ALL", reduceTruths<Operator::REDUCE_ALL>},
      {"REDUCE_ANY", reduceTruths<Operator::REDUCE_ANY>},
      {"REDUCE_MAX", reduce<Operator::REDUCE_MAX>, kAny},
      {"REDUCE_MIN", reduce<Operator::REDUCE_MIN>, kAny},
      {"REDUCE_PROD", reduce<Operator::REDUCE_PROD>, kPlain},
      {"RELU", computeEach<Operator::RELU>, kAll},
      {"RELU6", computeEach<Operator::RELU6>, kAll},
      {"RELU_0_TO_1", computeEach<Operator::RELU_0_TO_1>, kAll},
      {"RELU_N1_TO_1", computeEach<Operator::RELU_N1_TO_1>, kAll},
      {"RESHAPE", reshape, kEvery},
      {"RESIZE_BILINEAR", resizeBilinear, kAll},
      {"RESIZE_NEAREST_NEIGHBOR", resizeNearestNeighbor, kAll},
      {"REVERSE_SEQUENCE", reverseSequence, kPlain},
      {"REVERSE_V2", reverse, kPlain},
      {"RIGHT_SHIFT", combineBits<Operator::RIGHT_SHIFT>},
      {"RNN", simpleRecurrent<Operator::RNN, file::RNNOptionsT, 2>, kRecurrent},
      {"ROUND", computeEach<Operator::ROUND>},
      {"RSQRT", computeEach<Operator::RSQRT, 1, 5>, {Numbers::Floats, Numbers::Int8}},
      {"SCATTER_ND", scatterNd, kPlain},
      {"SEGMENT_SUM", segmentSum, {Numbers::Floats, Numbers::Int32}},
      {"SELECT", select<Operator::SELECT>, kEvery},
      {"SELECT_V2", select<Operator::SELECT_V2>, kEvery},
      {"SHAPE", shapeOf, kEvery},
      {"SIGN", computeEach<Operator::SIGN>, {Numbers::Floats, Numbers::Int32}},
      {"SIN", computeEach<Operator::SIN>},
      {"SLICE", slice, kEvery},
      {"SLICE_ANYWHERE", sliceAnywhere, kEvery},
      {"SOFTMAX", softmax, kAll},
      {"SPACE_TO_BATCH_ND", spaceToBatch, kEvery},
      {"SPACE_TO_DEPTH", moveBlocks<Operator::SPACE_TO_DEPTH, file::SpaceToDepthOptionsT>, kEvery},
      {"SPARSE_TO_DENSE", sparseToDense, kPlain},
      {"SPLIT", split, kEvery},
      {"SPLIT_V", splitV, kEvery},
      {"SQRT", computeEach<Operator::SQRT, 1, 5>},
      {"SQUARE", computeEach<Operator::SQUARE>},
      {"SQUARED_DIFFERENCE",
       combine<Operator::SQUARED_DIFFERENCE>,
       {Numbers::Floats, Numbers::Int8, Numbers::Int32}},
      {"SQUEEZE", squeeze, kEvery},
      {"STRIDED_SLICE", stridedSlice, kEvery},
      {"STRIDED_SLICE_OF_ELEMENTS", pickElements, kEvery},
      {"SUB", combine<Operator::SUB, file::SubOptionsT>, kEvery},
      {"SUM", reduce<Operator::SUM>, kEvery},
      {"SVDF", svdf, kRecurrentInt8},
      {"TANH", computeFraction<Operator::TANH>, kAll},
      {"TILE", tile, kEvery},
      {"TOPK_V2", topK, kAny},
      {"TRANSPOSE", transpose, kEvery},
      {"TRANSPOSE_CONV", transposeConv, kProduct},
      {"UNIDIRECTIONAL_SEQUENCE_LSTM",
       longShortTerm<Operator::UNIDIRECTIONAL_SEQUENCE_LSTM, file::UnidirectionalSequenceLSTMOptionsT, 3>,
       kRecurrentInt8},
      {"UNIDIRECTIONAL_SEQUENCE_RNN",
       simpleRecurrent<Operator::UNIDIRECTIONAL_SEQUENCE_RNN, file::SequenceRNNOptionsT, 3>, kRecurrent},
      {"UNPACK", unpack, {Numbers::Floats, Numbers::Int8, Numbers::UInt8, Numbers::Int32}},
      {"UNSORTED_SEGMENT_MAX",
       reduceSegments<Operator::UNSORTED_SEGMENT_MAX>,
       {Numbers::Floats, Numbers::Int32}},
      {"UNSORTED_SEGMENT_MIN",
       reduceSegments<Operator::UNSORTED_SEGMENT_MIN>,
       {Numbers::Floats, Numbers::Int32}},
      {"UNSORTED_SEGMENT_PROD",
       reduceSegments<Operator::UNSORTED_SEGMENT_PROD>,
       {Numbers::Floats, Numbers::Int32}},
      {"UNSORTED_SEGMENT_SUM",
       reduceSegments<Operator::UNSORTED_SEGMENT_SUM>,
       {Numbers::Floats, Numbers::Int32}},
      {"ZEROS_LIKE", computeEach<Operator::ZEROS_LIKE>, kPlain},
  };
  return operators;
}

}  // namespace tflite::reference
