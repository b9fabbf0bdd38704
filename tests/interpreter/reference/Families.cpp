#include "OneNode.h"

/// How a random node of each operator looks.
namespace tflite::reference {
namespace {

using file::Activation;
using file::Operator;
using file::Type;

const std::vector<Numbers> kAll = {Numbers::Floats, Numbers::Int8, Numbers::UInt8};

Activation activation(OneNode& node) {
  return node.oneOf<Activation>(
      {Activation::None, Activation::Relu, Activation::Relu6, Activation::ReluN1To1});
}

template <Operator Code, typename Options = file::OptionsUnion>
void combine(OneNode& node) {
  const Shape result = node.shape(node.any(0, 4));
  Options options;
  if constexpr (!std::is_same_v<Options, file::OptionsUnion>) options.activation = activation(node);
  const bool repeatsFirst = node.maybe();
  const int first = node.input(repeatsFirst ? node.partOf(result) : result);
  const int second = node.inputOrConstant(repeatsFirst ? result : node.partOf(result), {1, 3});
  node.node(Code, {first, second}, options);
}

template <Operator Code>
void computeEach(OneNode& node) {
  node.node(Code, {node.input(node.shape(node.any(1, 4)))});
}

template <Operator Code>
void computeFraction(OneNode& node) {
  node.fixScale({Code == Operator::TANH ? -1.0 : 0.0, 255.0 / 256});
  node.node(Code, {node.input(node.shape(node.any(1, 4)))});
}

void softmax(OneNode& node) {
  file::SoftmaxOptionsT options;
  options.beta = node.oneOf<float>({1, 0.5f, 2});
  node.fixScale({0, 255.0 / 256});
  node.node(Operator::SOFTMAX, {node.input(node.shape(node.any(1, 4)))}, options);
}

void prelu(OneNode& node) {
  const Shape shape = node.shape(4);
  node.node(Operator::PRELU, {node.input(shape), node.constant({1, 1, shape[3]})});
}

template <typename Options>
Options window(OneNode& node) {
  Options options;
  options.padding = node.maybe() ? file::Padding::Same : file::Padding::Valid;
  options.stride_h = node.any(1, 3);
  options.stride_w = node.any(1, 3);
  options.activation = activation(node);
  return options;
}

Shape image(OneNode& node) { return {node.any(1, 2), node.any(5, 9), node.any(5, 9), node.any(1, 9)}; }

void conv2D(OneNode& node) {
  const Shape shape = image(node);
  auto options = window<file::Conv2DOptionsT>(node);
  if (options.stride_h == 1 && options.stride_w == 1)
    options.dilation_h = options.dilation_w = node.any(1, 2);
  const int outputs = node.any(1, 9);
  const int input = node.input(shape);
  const int weights = node.weights({outputs, node.any(1, 3), node.any(1, 3), shape[3]}, 0);
  node.node(Operator::CONV_2D, {input, weights, node.bias(outputs)}, options);
}

void depthwiseConv2D(OneNode& node) {
  const Shape shape = image(node);
  auto options = window<file::DepthwiseConv2DOptionsT>(node);
  options.stride_w = options.stride_h;
  options.depth_multiplier = node.any(1, 2);
  const int outputs = shape[3] * options.depth_multiplier;
  const int input = node.input(shape);
  const int weights = node.weights({1, node.any(1, 3), node.any(1, 5), outputs}, 3);
  node.node(Operator::DEPTHWISE_CONV_2D, {input, weights, node.bias(outputs)}, options);
}

void fullyConnected(OneNode& node) {
  file::FullyConnectedOptionsT options;
  options.activation = activation(node);
  options.keep_num_dims = node.maybe();
  const Shape shape = node.shape(node.any(2, 4), 9);
  const int outputs = node.any(1, 9);
  const int input = node.input(shape);
  const int weights = node.weights({outputs, shape.back()}, 0);
  node.node(Operator::FULLY_CONNECTED, {input, weights, node.maybe() ? node.bias(outputs) : -1}, options);
}

template <Operator Code>
void pool(OneNode& node) {
  auto options = window<file::Pool2DOptionsT>(node);
  options.filter_h = node.any(1, 4);
  options.filter_w = node.any(1, 4);
  node.keepScale();
  node.node(Code, {node.input(image(node))}, options);
}

std::vector<int> axes(OneNode& node, int rank) {
  std::vector<int> axes;
  for (int i = 0; i < rank; ++i)
    if (node.maybe()) axes.push_back(node.maybe() ? i : i - rank);
  if (axes.empty()) axes.push_back(node.any(-rank, rank - 1));
  return axes;
}

template <Operator Code>
void reduce(OneNode& node) {
  const Shape shape = node.shape(node.any(1, 4));
  file::ReducerOptionsT options;
  options.keep_dims = node.maybe();
  const int input = node.input(shape);
  node.node(Code, {input, node.list(axes(node, static_cast<int>(shape.size())))}, options);
}

void resizeBilinear(OneNode& node) {
  file::ResizeBilinearOptionsT options;
  options.half_pixel_centers = node.maybe();
  options.align_corners = !options.half_pixel_centers && node.maybe();
  node.keepScale();
  const int input = node.input(image(node));
  node.node(Operator::RESIZE_BILINEAR, {input, node.list({node.any(1, 12), node.any(1, 12)})}, options);
}

void concatenation(OneNode& node) {
  Shape shape = node.shape(node.any(1, 4));
  const int rank = static_cast<int>(shape.size());
  file::ConcatenationOptionsT options;
  options.axis = node.any(-rank, rank - 1);
  std::vector<int> operands;
  for (int i = node.any(1, 4); i > 0; --i) {
    shape[(options.axis + rank) % rank] = node.any(1, 4);
    operands.push_back(operands.empty() ? node.input(shape) : node.inputOrConstant(shape));
  }
  node.keepScale();
  node.node(Operator::CONCATENATION, operands, options);
}

void pad(OneNode& node) {
  const Shape shape = node.shape(node.any(1, 4));
  const int input = node.input(shape);
  const int padding = node.constant(Type::Int32, {static_cast<int>(shape.size()), 2}, {0, 3});
  node.keepScale();
  node.node(Operator::PAD, {input, padding});
}

void transpose(OneNode& node) {
  const Shape shape = node.shape(node.any(1, 5));
  std::vector<int> order;
  for (int i = 0; i < static_cast<int>(shape.size()); ++i) order.insert(order.begin() + node.any(0, i), i);
  const int input = node.input(shape);
  node.keepScale();
  node.node(Operator::TRANSPOSE, {input, node.list(order)});
}

void reshape(OneNode& node) {
  const Shape shape = node.shape(node.any(1, 4));
  Shape result = shape;
  result.insert(result.begin() + node.any(0, static_cast<int>(shape.size())), 1);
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
  if (node.maybe()) options.squeeze_dims = {axis};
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
    const int first = (begin[i] + shape[i]) % shape[i];
    if ((end[i] - first) * strides[i] <= 0 || end[i] < 0) options.end_mask |= 1 << i;
    if (node.any(0, 3) == 0) options.begin_mask |= 1 << i;
    if (strides[i] == 1 && node.any(0, 4) == 0) options.shrink_axis_mask |= 1 << i;
  }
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
  const double high = options.in_data_type == Type::Bool ? 1 : 200;
  node.node(Operator::CAST, {node.input(options.in_data_type, node.shape(3), {0, high})}, options,
            {options.out_data_type});
}

}  // namespace

const std::vector<Family>& families() {
  static const std::vector<Family> families = {
      {"ADD", combine<Operator::ADD, file::AddOptionsT>, kAll},
      {"AVERAGE_POOL_2D", pool<Operator::AVERAGE_POOL_2D>, kAll},
      {"CAST", cast},
      {"CONCATENATION", concatenation, kAll},
      {"CONV_2D", conv2D, kAll},
      {"DEPTHWISE_CONV_2D", depthwiseConv2D, kAll},
      {"DIV", combine<Operator::DIV, file::DivOptionsT>},
      {"FULLY_CONNECTED", fullyConnected, kAll},
      {"HARD_SWISH", computeEach<Operator::HARD_SWISH>, kAll},
      {"LOGISTIC", computeFraction<Operator::LOGISTIC>, kAll},
      {"MAXIMUM", combine<Operator::MAXIMUM>},
      {"MAX_POOL_2D", pool<Operator::MAX_POOL_2D>, kAll},
      {"MEAN", reduce<Operator::MEAN>, kAll},
      {"MINIMUM", combine<Operator::MINIMUM>},
      {"MUL", combine<Operator::MUL, file::MulOptionsT>, kAll},
      {"PAD", pad, kAll},
      {"PRELU", prelu, kAll},
      {"RELU", computeEach<Operator::RELU>, kAll},
      {"RELU6", computeEach<Operator::RELU6>, kAll},
      {"RESHAPE", reshape, kAll},
      {"RESIZE_BILINEAR", resizeBilinear, kAll},
      {"SOFTMAX", softmax, kAll},
      {"SQUEEZE", squeeze, kAll},
      {"STRIDED_SLICE", stridedSlice, kAll},
      {"SUB", combine<Operator::SUB, file::SubOptionsT>, kAll},
      {"TANH", computeFraction<Operator::TANH>, kAll},
      {"TRANSPOSE", transpose, kAll},
  };
  return families;
}

}  // namespace tflite::reference
