/*
 * Makes a table of operator cases: a name, the bytes of a model with one node, the shape of its
 * output and the numbers expected in it. Small helpers build constants and options, and `make`
 * passes them to `model`, which writes the file. Float constants come from pattern(), seeded by
 * the position of the operand. The inputs are not stored with a case: the expected numbers hold
 * for inputs filled from pattern() as well, with the index of the input as seed. A change to
 * pattern() or to the order of operands therefore changes what has to be expected here.
 */
#include "OperatorCases.h"

#include <functional>
#include <numeric>

namespace tflite {
namespace {

using file::Activation;
using file::Operator;
using file::Padding;
using Shape = std::vector<int>;

// A shape without dims counts 1, a single number, since the product starts at 1. That start is a
// size_t, so the product is not formed in int.
size_t count(const Shape& shape) {
  return std::accumulate(shape.begin(), shape.end(), size_t{1}, std::multiplies<>());
}

/// A constant operand: floats by their shape, or a list of integers.
struct Constant {
  Shape shape;
  // Empty means that the constant is one of floats, so an integer constant needs at least one
  // number. A list from integers() has one dim; the paddings of PAD spell out their shape {4, 2}
  // instead.
  std::vector<int> integers;
};
Constant weights(const Shape& shape) { return {shape, {}}; }
Constant integers(const std::vector<int>& values) { return {{static_cast<int>(values.size())}, values}; }

/// A model of one node: its inputs first, then its constant operands.
template <typename Options>
std::vector<uint8_t> model(Operator code, const std::vector<Shape>& inputs,
                           const std::vector<Constant>& constants, const Shape& output, Options options,
                           file::Type type = file::Type::Float32) {
  ModelWriter writer;
  std::vector<int> operands;
  // `type` holds for the inputs alone. The output is added without it, so a cast from UInt8 or
  // Int32 still has to make floats.
  for (const Shape& shape : inputs)
    operands.push_back(writer.addTensor("input_" + std::to_string(operands.size()), shape, type));
  // Copied before the constants join, because the file lists as its inputs just the tensors that a
  // caller fills, while the node reads both kinds.
  const std::vector<int> runtime = operands;
  // The seed is the position of the operand: after one input the weights get 1 and begin with
  // -1.75, the bias gets 2 and begins with -1. So the operands of a node do not begin with the
  // same numbers.
  for (const Constant& constant : constants)
    operands.push_back(
        constant.integers.empty()
            ? writer.addConstant(constant.shape, pattern(count(constant.shape), operands.size()))
            : writer.addConstant(constant.shape, constant.integers, file::Type::Int32));
  const int result = writer.addTensor("output", output);
  writer.addNode(code, operands, result, options);
  return writer.write(runtime, {result});
}

template <typename Options>
Options window(Padding padding, int stride, Activation activation) {
  Options options;
  options.padding = padding;
  options.stride_w = options.stride_h = stride;
  options.activation = activation;
  return options;
}

// A window of 2 dilated by 3 reaches over 1 + (2 - 1) * 3 = 4 pixels, so 5 pixels without padding
// give 5 - 4 + 1 = 2 results, as in the dilated case below. With padding Same the stride alone
// decides: 4 by 5 pixels at stride 2 give 2 by 3.
file::Conv2DOptionsT convolution(Padding padding, int stride, Activation activation, int dilation = 1) {
  auto options = window<file::Conv2DOptionsT>(padding, stride, activation);
  options.dilation_w = options.dilation_h = dilation;
  return options;
}

file::DepthwiseConv2DOptionsT depthwise(Padding padding, int stride, int multiplier) {
  auto options = window<file::DepthwiseConv2DOptionsT>(padding, stride, Activation::None);
  options.depth_multiplier = multiplier;
  return options;
}

// A stride of 3 with a window of 2 passes over pixels: of 6 columns 0, 1, 3 and 4 are read. Of 4
// rows the lower window holds just the last, and the average divides by the 2 pixels that are
// there, (0.75 + 1.5) / 2 = 1.125, not by 4.
file::Pool2DOptionsT pool(Padding padding, int stride, int size) {
  auto options = window<file::Pool2DOptionsT>(padding, stride, Activation::None);
  options.filter_w = options.filter_h = size;
  return options;
}

// The activation clips what the operator computes: in the case of MUL with Relu6, -0.25 * 0.5 =
// -0.125 becomes 0, while -2.5 * -1.75 = 4.375 stays.
template <typename Options>
Options activated(Activation activation) {
  Options options;
  options.activation = activation;
  return options;
}

// Without `keepDims` the input is cut into rows as long as those of the weights: {2, 2, 3} has 12
// numbers, which with weights {3, 6} make 2 rows and the result {2, 3}. With it the leading dims
// remain, so {1, 2, 3} under weights {2, 3} gives {1, 2, 2}.
file::FullyConnectedOptionsT connected(bool keepDims, Activation activation) {
  auto options = activated<file::FullyConnectedOptionsT>(activation);
  options.keep_num_dims = keepDims;
  return options;
}

file::ConcatenationOptionsT along(int axis) {
  file::ConcatenationOptionsT options;
  options.axis = axis;
  return options;
}

// The flags decide where a result pixel lies in the input. For column 1, when 3 columns become 5,
// half pixels give 1.5 * 3 / 5 - 0.5 = 0.4, corners 1 * 2 / 4 = 0.5, and neither flag 1 * 3 / 5 =
// 0.6. Between -2.5 and -1.75 that makes -2.2, -2.125 and -2.05.
file::ResizeBilinearOptionsT resize(bool alignCorners, bool halfPixelCenters) {
  file::ResizeBilinearOptionsT options;
  options.align_corners = alignCorners;
  options.half_pixel_centers = halfPixelCenters;
  return options;
}

file::ReducerOptionsT mean(bool keepDims) {
  file::ReducerOptionsT options;
  options.keep_dims = keepDims;
  return options;
}

// Beta scales the numbers before the exponential. In the case below, neighbours in the first row
// lie 0.75 apart, so with 0.5 each is e^0.375, about 1.455, times the one before: 0.1307, 0.1901,
// 0.2767.
file::SoftmaxOptionsT softmax(float beta) {
  file::SoftmaxOptionsT options;
  options.beta = beta;
  return options;
}

// Bit i of a mask speaks of entry i of begin, end and strides. An end mask of 2 lets dim 1 run to
// its edge: from -1 in steps of -2, that is columns 3 and 1 of 4. An ellipsis mask of 2 with a new
// axis mask of 1 puts a dim of 1 in front and keeps the middle dims whole, so {2, 2, 3} cut to one
// column becomes {1, 2, 2, 1}.
file::StridedSliceOptionsT slice(int beginMask, int endMask, int ellipsisMask, int newAxisMask,
                                 int shrinkMask) {
  file::StridedSliceOptionsT options;
  options.begin_mask = beginMask;
  options.end_mask = endMask;
  options.ellipsis_mask = ellipsisMask;
  options.new_axis_mask = newAxisMask;
  options.shrink_axis_mask = shrinkMask;
  return options;
}

}  // namespace

std::vector<OperatorCase> operatorCases() {
  const file::OptionsUnion none;
  const auto make = [](const std::string& name, Operator code, const std::vector<Shape>& inputs,
                       const std::vector<Constant>& constants, const Shape& output, const auto& options,
                       const std::vector<float>& expected, file::Type type = file::Type::Float32) {
    return OperatorCase{name, model(code, inputs, constants, output, options, type), output, expected};
  };
  // pattern() repeats after 41 numbers, so the 8 rows of 41 * 2000 in the case of long rows are
  // equal and their mean is the row itself. The cases of CAST expect the bytes of the pattern's
  // floats, read as another type: -2.5 is 0xC0200000, which gives the bytes 0, 0, 32 and 192, or
  // the Int32 -1071644672.
  return {
      make("conv, same, stride 2, relu6", Operator::CONV_2D, {{1, 4, 5, 2}},
           {weights({3, 3, 3, 2}), weights({3})}, {1, 2, 3, 3},
           convolution(Padding::Same, 2, Activation::Relu6),
           {0, 5.640625f, 0, 0, 0, 6, 0.828125f, 0, 0, 0, 0, 1.484375f, 0.828125f, 6, 0, 0, 6, 0}),
      make("conv, valid, dilated", Operator::CONV_2D, {{1, 5, 5, 2}}, {weights({2, 2, 2, 2}), weights({2})},
           {1, 2, 2, 2}, convolution(Padding::Valid, 1, Activation::ReluN1To1, 3),
           {1, 0.484375f, 1, -1, -1, 1, -0.875f, 1}),
      make("conv, pixel by pixel", Operator::CONV_2D, {{1, 2, 2, 3}}, {weights({4, 1, 1, 3}), weights({4})},
           {1, 2, 2, 4}, convolution(Padding::Same, 1, Activation::None),
           {5.375f, -5.6875f, 10.15625f, -0.90625f, -1.375f, 2.75f, -0.8125f, 3.3125f, -1.71875f, -5.46875f,
            1.03125f, -2.71875f, 0.5f, 0.40625f, 2.234375f, 2.140625f}),
      make("depthwise, same", Operator::DEPTHWISE_CONV_2D, {{1, 3, 4, 2}},
           {weights({1, 3, 3, 2}), weights({2})}, {1, 2, 2, 2}, depthwise(Padding::Same, 2, 1),
           {2.859375f, 7.4375f, 2.359375f, -5.640625f, 6.125f, 2.078125f, -6.984375f, 0.40625f}),
      make("depthwise, two results a channel", Operator::DEPTHWISE_CONV_2D, {{1, 3, 3, 2}},
           {weights({1, 2, 2, 4}), weights({4})}, {1, 2, 2, 4}, depthwise(Padding::Valid, 1, 2),
           {-3.078125f, 3.65625f, 1.359375f, -1.828125f, 2.53125f, 2.234375f, -3.890625f, -2.578125f,
            -12.51562f, -0.609375f, 6.75f, 5.53125f, 2.0625f, 3.09375f, -1.703125f, -2.265625f}),
      make("average, same", Operator::AVERAGE_POOL_2D, {{1, 3, 4, 2}}, {}, {1, 2, 2, 2},
           pool(Padding::Same, 2, 3),
           {-0.5625f, 0.1875f, 0.40625f, -0.125f, 0.3125f, 0.2083333f, 0, -0.53125f}),
      make("average, strides pass over pixels", Operator::AVERAGE_POOL_2D, {{1, 4, 6, 1}}, {}, {1, 2, 2, 1},
           pool(Padding::Same, 3, 2), {-1.15625f, -0.1875f, 1.125f, -1.75f}),
      make("average, valid", Operator::AVERAGE_POOL_2D, {{1, 4, 4, 1}}, {}, {1, 2, 2, 1},
           pool(Padding::Valid, 2, 2), {-0.625f, -0.40625f, 0.25f, -0.8125f}),
      make("maximum pool, same", Operator::MAX_POOL_2D, {{1, 3, 5, 2}}, {}, {1, 2, 3, 2},
           pool(Padding::Same, 2, 2),
           {1.375f, 2.125f, 2, 1.25f, 0.75f, 1.5f, 2.25f, -0.625f, 1.625f, 2.375f, -2, -1.25f}),
      make("maximum pool, strides pass over pixels", Operator::MAX_POOL_2D, {{1, 4, 6, 1}}, {}, {1, 2, 2, 1},
           pool(Padding::Same, 3, 2), {2, 0.5f, 1.5f, -1.375f}),
      make("maximum pool of single pixels", Operator::MAX_POOL_2D, {{1, 3, 5, 2}}, {}, {1, 2, 3, 2},
           pool(Padding::Same, 2, 1),
           {-2.5f, -1.75f, 0.5f, 1.25f, -1.625f, -0.875f, 2.25f, -2.125f, 0.125f, 0.875f, -2, -1.25f}),
      make("fully connected", Operator::FULLY_CONNECTED, {{2, 2, 3}}, {weights({3, 6}), weights({3})}, {2, 3},
           connected(false, Activation::Relu), {8.375f, 11.46875f, 1.75f, 0, 1.171875f, 13.65625f}),
      make("fully connected, keeps dims", Operator::FULLY_CONNECTED, {{1, 2, 3}}, {weights({2, 3})},
           {1, 2, 2}, connected(true, Activation::None), {6.375f, -5.4375f, -0.375f, 3}),
      make("add a channel's number", Operator::ADD, {{1, 2, 2, 3}}, {weights({3})}, {1, 2, 2, 3},
           activated<file::AddOptionsT>(Activation::Relu), {0, 0, 0, 0, 0, 1, 0.25f, 0, 0, 0, 0, 0.375f}),
      make("subtract, both repeated", Operator::SUB, {{2, 1, 2}, {1, 3, 1}}, {}, {2, 3, 2},
           activated<file::SubOptionsT>(Activation::None),
           {-0.75f, 0, -1.5f, -0.75f, -2.25f, -1.5f, 0.75f, 1.5f, 0, 0.75f, -0.75f, 0}),
      make("multiply", Operator::MUL, {{2, 3}, {2, 3}}, {}, {2, 3},
           activated<file::MulOptionsT>(Activation::Relu6), {4.375f, 1.75f, 0.25f, 0, 0.625f, 2.5f}),
      make("divide", Operator::DIV, {{2, 3}}, {weights({3})}, {2, 3},
           activated<file::DivOptionsT>(Activation::None), {1.428571f, 1.75f, 4, 0.1428571f, -0.5f, -5}),
      make("maximum", Operator::MAXIMUM, {{2, 3}}, {weights({1})}, {2, 3}, none,
           {-1.75f, -1.75f, -1, -0.25f, 0.5f, 1.25f}),
      make("minimum", Operator::MINIMUM, {{2, 3}, {3}}, {}, {2, 3}, none,
           {-2.5f, -1.75f, -1, -1.75f, -1, -0.25f}),
      make("relu", Operator::RELU, {{7}}, {}, {7}, none, {0, 0, 0, 0, 0.5f, 1.25f, 2}),
      make("relu6", Operator::RELU6, {{7}}, {}, {7}, none, {0, 0, 0, 0, 0.5f, 1.25f, 2}),
      make("prelu", Operator::PRELU, {{1, 2, 2, 3}}, {weights({1, 1, 3})}, {1, 2, 2, 3}, none,
           {4.375f, 1.75f, 0.25f, 0.4375f, 0.5f, 1.25f, 2, 2.375f, 0.40625f, 1.53125f, 0.125f, 0.625f}),
      make("prelu, a slope for each element", Operator::PRELU, {{2, 2, 3}}, {weights({2, 3})}, {2, 2, 3},
           none,
           {4.375f, 1.75f, 0.25f, -0.125f, 0.5f, 1.25f, 2, 2.375f, 0.40625f, -0.4375f, -0.15625f, 0.625f}),
      make("prelu, a slope for each row", Operator::PRELU, {{2, 3, 2}}, {weights({3, 1})}, {2, 3, 2}, none,
           {4.375f, 3.0625f, 1, 0.25f, 0.5f, 1.25f, 2, 4.15625f, 1.625f, 0.875f, 0.03125f, 0.625f}),
      make("logistic", Operator::LOGISTIC, {{7}}, {}, {7}, none,
           {0.07585818f, 0.1480472f, 0.2689414f, 0.4378235f, 0.6224594f, 0.7772999f, 0.8807971f}),
      make("tanh", Operator::TANH, {{7}}, {}, {7}, none,
           {-0.9866143f, -0.9413756f, -0.7615942f, -0.2449187f, 0.4621172f, 0.8482837f, 0.9640276f}),
      make("hard swish", Operator::HARD_SWISH, {{7}}, {}, {7}, none,
           {-0.2083333f, -0.3645834f, -0.3333333f, -0.1145833f, 0.2916667f, 0.8854167f, 1.666667f}),
      make("softmax", Operator::SOFTMAX, {{2, 4}}, {}, {2, 4}, softmax(0.5f),
           {0.1306812f, 0.1901401f, 0.2766522f, 0.4025265f, 0.2079213f, 0.3025237f, 0.4401694f, 0.04938563f}),
      make("mean of an image", Operator::MEAN, {{1, 3, 4, 2}}, {integers({1, 2})}, {1, 2}, mean(false),
           {-0.2291667f, -0.3333333f}),
      make("mean, last dim", Operator::MEAN, {{2, 3, 4}}, {integers({-1, 0})}, {1, 3, 1}, mean(true),
           {-0.71875f, 0.359375f, -0.484375f}),
      make("mean of long rows", Operator::MEAN, {{8, 41 * 2000}}, {integers({0})}, {41 * 2000}, mean(false),
           pattern(41 * 2000)),
      make("resize, half pixels", Operator::RESIZE_BILINEAR, {{1, 2, 3, 1}}, {integers({4, 5})}, {1, 4, 5, 1},
           resize(false, true), {-2.5f,    -2.2f,    -1.75f,      -1.3f,    -1,         -1.9375f, -1.6375f,
                                 -1.1875f, -0.7375f, -0.4375f,    -0.8125f, -0.5125f,   -0.0625f, 0.3875f,
                                 0.6875f,  -0.25f,   0.05000001f, 0.5f,     0.9500001f, 1.25f}),
      make("resize, corners", Operator::RESIZE_BILINEAR, {{1, 2, 3, 1}}, {integers({3, 5})}, {1, 3, 5, 1},
           resize(true, false),
           {-2.5f, -2.125f, -1.75f, -1.375f, -1, -1.375f, -1, -0.625f, -0.25f, 0.125f, -0.25f, 0.125f, 0.5f,
            0.875f, 1.25f}),
      make("resize, first pixels", Operator::RESIZE_BILINEAR, {{1, 2, 3, 1}}, {integers({3, 5})},
           {1, 3, 5, 1}, resize(false, false),
           {-2.5f, -2.05f, -1.6f, -1.15f, -1, -1, -0.55f, -0.0999999f, 0.35f, 0.5f, -0.25f, 0.2f, 0.65f, 1.1f,
            1.25f}),
      make("concatenate", Operator::CONCATENATION, {{2, 2, 1}, {2, 1, 1}}, {weights({2, 1, 1})}, {2, 4, 1},
           along(-2), {-2.5f, -1.75f, -1.75f, -1, -1, -0.25f, -1, -0.25f}),
      make("pad", Operator::PAD, {{1, 2, 2, 1}}, {Constant{{4, 2}, {0, 0, 1, 0, 0, 2, 0, 0}}}, {1, 3, 4, 1},
           none, {0, 0, 0, 0, -2.5f, -1.75f, 0, 0, -1, -0.25f, 0, 0}),
      make("transpose", Operator::TRANSPOSE, {{1, 2, 2, 3}}, {integers({0, 2, 3, 1})}, {1, 2, 3, 2}, none,
           {-2.5f, 2, -1.75f, -2.375f, -1, -1.625f, -0.25f, -0.875f, 0.5f, -0.125f, 1.25f, 0.625f}),
      make("reshape", Operator::RESHAPE, {{2, 3}}, {integers({3, -1})}, {3, 2}, file::ReshapeOptionsT(),
           {-2.5f, -1.75f, -1, -0.25f, 0.5f, 1.25f}),
      make("squeeze", Operator::SQUEEZE, {{1, 3, 1}}, {}, {3}, file::SqueezeOptionsT(), {-2.5f, -1.75f, -1}),
      make("slice backwards", Operator::STRIDED_SLICE, {{3, 4}},
           {integers({0, -1}), integers({2, 0}), integers({1, -2})}, {2, 2}, slice(0, 2, 0, 0, 0),
           {-0.25f, -1.75f, -2.375f, 1.25f}),
      make("slice one row", Operator::STRIDED_SLICE, {{3, 4}},
           {integers({-1, 1}), integers({0, 3}), integers({1, 1})}, {2}, slice(0, 0, 0, 0, 1),
           {-0.875f, -0.125f}),
      make("slice with a new dim", Operator::STRIDED_SLICE, {{2, 2, 3}},
           {integers({0, 0, 1}), integers({0, 0, 2}), integers({1, 1, 1})}, {1, 2, 2, 1},
           slice(0, 0, 2, 1, 0), {-1.75f, 0.5f, -2.375f, -0.125f}),
      make("cast bytes", Operator::CAST, {{5}}, {}, {5}, none, {0, 0, 32, 192, 0}, file::Type::UInt8),
      make("cast integers", Operator::CAST, {{5}}, {}, {5}, none,
           {-1071644672, -1075838976, -1082130432, -1098907648, 1056964608}, file::Type::Int32),
  };
}

}  // namespace tflite
