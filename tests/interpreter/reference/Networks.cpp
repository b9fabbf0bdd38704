/*
 * Builds networks of many layers on top of the helper for single nodes. A layer is passed around
 * as its tensor and its shape; each step adds nodes and works out the resulting shape, from which
 * the next step sizes its weights. A network function wraps the node it is given, adds inputs,
 * chains layers and must end with `finish`. Its choices are drawn from that same node. The list at
 * the end puts these functions behind the families of single operators.
 */
#include <algorithm>

#include "OneNode.h"

/// Whole networks: what converters write for common architectures, and random mixtures.
namespace tflite::reference {
namespace {

using file::Activation;
using file::Operator;
using file::Padding;

/// A value of the network. Its shape is known before anything has run.
struct Layer {
  // What the node calls this value; it goes into the operand lists of later layers.
  int tensor;
  Shape shape;
  bool isLate = false;  ///< Its size comes from another node.

  // Needs at least one dimension, so a scalar made by `constant({})` serves only as an operand of
  // `add` or `mul`, not as the `x` of a convolution.
  int channels() const { return shape.back(); }
};

// Adds layers and predicts their shapes by hand. A prediction has to equal what the operator
// really gives, since weights, pool windows and reshapes further on are sized by it.
class Architect {
 public:
  explicit Architect(OneNode& node) : node_(node) {}

  Layer input(const Shape& shape) { return {node_.input(shape), shape}; }

  // The weights have the outputs in dimension 0, which is the second argument to `weights`; for
  // `depthwise` it is dimension 3.
  Layer conv(const Layer& x, int outputs, int window, int stride, Activation activation,
             Padding padding = Padding::Same, int dilation = 1) {
    file::Conv2DOptionsT options;
    options.padding = padding;
    options.stride_h = options.stride_w = stride;
    options.dilation_h = options.dilation_w = dilation;
    options.activation = activation;
    node_.multiply(x.tensor);
    const int factors = weights({outputs, window, window, x.channels()}, 0);
    const int result = node_.layer(Operator::CONV_2D, {x.tensor, factors, node_.bias(outputs)}, options);
    // A dilated window covers more than it reads: 3 with dilation 2 spans (3 - 1) * 2 + 1 = 5
    // pixels. That matters for `Valid` only, as `Same` does not look at the window.
    return {result, sweep(x.shape, outputs, (window - 1) * dilation + 1, stride, padding)};
  }

  Layer depthwise(const Layer& x, int window, int stride, Activation activation,
                  Padding padding = Padding::Same) {
    file::DepthwiseConv2DOptionsT options;
    options.padding = padding;
    options.stride_h = options.stride_w = stride;
    // One output for each input channel, which is why the bias and the result have as many
    // channels as `x`.
    options.depth_multiplier = 1;
    options.activation = activation;
    node_.multiply(x.tensor);
    const int factors = weights({1, window, window, x.channels()}, 3);
    const int result =
        node_.layer(Operator::DEPTHWISE_CONV_2D, {x.tensor, factors, node_.bias(x.channels())}, options);
    return {result, sweep(x.shape, x.channels(), window, stride, padding)};
  }

  Layer dense(const Layer& x, int outputs, Activation activation, bool keepsDims = false) {
    file::FullyConnectedOptionsT options;
    options.activation = activation;
    options.keep_num_dims = keepsDims;
    node_.multiply(x.tensor);
    const int factors = weights({outputs, x.channels()}, 0);
    // -1 stands for an operand that is left out.
    const int bias = node_.maybe() ? node_.bias(outputs) : -1;
    Shape shape = x.shape;
    shape.back() = outputs;
    // Without kept dimensions, all but the last are folded into one: {1, 16, 24} with 48 outputs
    // becomes {1, 16, 48} and then {768 / 48, 48} = {16, 48}. The division leaves no remainder, as
    // `outputs` is the last dimension by now.
    if (!keepsDims) shape = {static_cast<int>(elementCount(shape)) / outputs, outputs};
    return {node_.layer(Operator::FULLY_CONNECTED, {x.tensor, factors, bias}, options), shape};
  }

  /// With a shape computed from the image's, as converters write it.
  Layer enlarge(const Layer& x, int outputs, int window) {
    file::TransposeConvOptionsT options;
    options.padding = Padding::Same;
    options.stride_h = options.stride_w = 2;
    // Stride 2 with `Same` doubles height and width whatever the window. The computed size below
    // has to come to the same numbers: {1, 8, 8, 24} with 16 outputs gives {1, 16, 16, 16}.
    const Shape shape{x.shape[0], 2 * x.shape[1], 2 * x.shape[2], outputs};
    int size = node_.list(shape);
    if (node_.maybe()) {
      const int sizes = node_.integers(Operator::SHAPE, {x.tensor}, {4}, shapeOptions());
      std::vector<int> parts;
      // Takes batch, height and width from the shape of `x` and doubles the last two. The channels
      // are not derived from `x` but added as a constant after the loop.
      for (int i = 0; i < 3; ++i) {
        parts.push_back(pick(sizes, i));
        if (i > 0)
          parts.back() = node_.integers(Operator::MUL, {parts.back(), number(2)}, {}, file::MulOptionsT());
      }
      parts.push_back(node_.constant(file::Type::Int32, {}, {1.0 * outputs, 1.0 * outputs}));
      size = node_.integers(Operator::PACK, parts, {4}, packOptions(4));
    }
    node_.multiply(x.tensor);
    const int factors = weights({outputs, window, window, x.channels()}, 0);
    // In this operator the size comes first and the image last. The bias is an optional fourth
    // operand, left off the list instead of passed as -1.
    std::vector<int> operands{size, factors, x.tensor};
    if (node_.maybe()) operands.push_back(node_.bias(outputs));
    // Counts as late even when the size is a constant, so `finish` treats both forms alike.
    return {node_.layer(Operator::TRANSPOSE_CONV, operands, options), shape, true};
  }

  template <typename Options = file::AddOptionsT>
  Layer combine(Operator code, const Layer& a, const Layer& b, Activation activation = Activation::None) {
    // The result takes the shape with more dimensions or, failing that, more elements. So one
    // operand must already have the full shape and the other broadcast to it: {24} with {1, 8, 8,
    // 24} works in either order, but {1, 8, 8, 1} with {1, 1, 1, 4} would be given a wrong shape.
    Options options;
    options.activation = activation;
    return {
        node_.layer(code, {a.tensor, b.tensor}, options),
        a.shape.size() < b.shape.size() || elementCount(a.shape) < elementCount(b.shape) ? b.shape : a.shape};
  }
  Layer add(const Layer& a, const Layer& b, Activation activation = Activation::None) {
    return combine(Operator::ADD, a, b, activation);
  }
  Layer mul(const Layer& a, const Layer& b) { return combine<file::MulOptionsT>(Operator::MUL, a, b); }
  Layer constant(const Shape& shape, Range range = {-2, 2}) { return {node_.constant(shape, range), shape}; }

  template <typename Options = file::OptionsUnion>
  Layer each(Operator code, const Layer& x, Options options = {}, Range range = {0, 0}) {
    return {node_.layer(code, {x.tensor}, options, -1, range), x.shape};
  }
  // Quantized TFLite fixes the scale of this output at 1/256, so 256 steps from 0 end at 255/256
  // and not at 1. The same holds for `softmax`.
  Layer sigmoid(const Layer& x) {
    return each(Operator::LOGISTIC, x, file::OptionsUnion(), {0, 255.0 / 256});
  }
  Layer softmax(const Layer& x) {
    file::SoftmaxOptionsT options;
    options.beta = 1;
    return each(Operator::SOFTMAX, x, options, {0, 255.0 / 256});
  }
  // One slope for each channel, shared by all pixels through broadcasting.
  Layer prelu(const Layer& x) {
    return {node_.layer(Operator::PRELU, {x.tensor, node_.constant({1, 1, x.channels()}, {-1, 1})}), x.shape};
  }

  Layer pool(Operator code, const Layer& x, int window, int stride, Padding padding) {
    file::Pool2DOptionsT options;
    options.padding = padding;
    options.filter_h = options.filter_w = window;
    options.stride_h = options.stride_w = stride;
    return {node_.layer(code, {x.tensor}, options, x.tensor),
            sweep(x.shape, x.channels(), window, stride, padding)};
  }

  /// Over all pixels.
  Layer mean(const Layer& x, bool keepsDims) {
    // Dimensions 1 and 2 are height and width, so `x` must have four dimensions.
    file::ReducerOptionsT options;
    options.keep_dims = keepsDims;
    return {node_.layer(Operator::MEAN, {x.tensor, node_.list({1, 2})}, options),
            keepsDims ? Shape{x.shape[0], 1, 1, x.channels()} : Shape{x.shape[0], x.channels()}};
  }
  // Averages over the last dimension and keeps it as 1, so that the result can be combined with
  // `x` again.
  Layer meanOfRows(const Layer& x) {
    file::ReducerOptionsT options;
    options.keep_dims = true;
    Shape shape = x.shape;
    shape.back() = 1;
    return {node_.layer(Operator::MEAN, {x.tensor, node_.list({-1})}, options), shape};
  }

  // Both shapes must hold the same number of elements. A draw of 0 replaces the constant size by
  // one put together at run time: {1, 4, 4, 24} to {1, 16, 24} reads the 1 from the shape of `x`
  // and packs it with the constants 16 and 24. A first dimension that changes is a constant too.
  Layer reshape(const Layer& x, const Shape& shape) {
    int size = node_.list(shape);
    const bool isLate = node_.any(0, 2) == 0;
    if (isLate) {
      const int sizes =
          node_.integers(Operator::SHAPE, {x.tensor}, {static_cast<int>(x.shape.size())}, shapeOptions());
      std::vector<int> parts{x.shape[0] == shape[0] ? pick(sizes, 0) : number(shape[0])};
      for (size_t i = 1; i < shape.size(); ++i) parts.push_back(number(shape[i]));
      const int count = static_cast<int>(shape.size());
      size = node_.integers(Operator::PACK, parts, {count}, packOptions(count));
    }
    return {node_.layer(Operator::RESHAPE, {x.tensor, size}, file::ReshapeOptionsT(), x.tensor), shape,
            isLate};
  }

  Layer transpose(const Layer& x, const std::vector<int>& order) {
    Shape shape;
    // Dimension i of the result is dimension `order[i]` of `x`: {1, 16, 4, 6} in the order {0, 2,
    // 1, 3} becomes {1, 4, 16, 6}.
    for (const int dim : order) shape.push_back(x.shape[dim]);
    return {node_.layer(Operator::TRANSPOSE, {x.tensor, node_.list(order)}, file::OptionsUnion(), x.tensor),
            shape};
  }

  Layer resize(const Layer& x, int height, int width) {
    const Shape shape{x.shape[0], height, width, x.channels()};
    const int size = node_.list({height, width});
    if (node_.maybe()) {
      file::ResizeBilinearOptionsT options;
      options.half_pixel_centers = node_.maybe();
      return {node_.layer(Operator::RESIZE_BILINEAR, {x.tensor, size}, options, x.tensor), shape};
    }
    file::ResizeNearestNeighborOptionsT options;
    options.half_pixel_centers = node_.maybe();
    return {node_.layer(Operator::RESIZE_NEAREST_NEIGHBOR, {x.tensor, size}, options, x.tensor), shape};
  }

  Layer pad(const Layer& x, int before, int after) {
    // One pair of before and after for each dimension, with nothing added to batch and channels.
    const int size = node_.table({0, 0, before, after, before, after, 0, 0});
    Shape shape = x.shape;
    shape[1] += before + after;
    shape[2] += before + after;
    return {node_.layer(Operator::PAD, {x.tensor, size}, file::OptionsUnion(), x.tensor), shape};
  }

  /// Of the last dimension. Quantized parts are brought to one scale first.
  Layer concat(const std::vector<Layer>& parts, Activation activation = Activation::None) {
    Shape shape = parts[0].shape;
    // Starts at zero because the loop adds the channels of every part, the first included. The
    // other dimensions must be equal in all parts.
    shape.back() = 0;
    std::vector<int> operands;
    for (const Layer& part : parts) {
      shape.back() += part.channels();
      operands.push_back(node_.rescale(part.tensor, part.shape, parts[0].tensor));
    }
    file::ConcatenationOptionsT options;
    // Both name the last dimension, once counted from the end and once from the start.
    options.axis = node_.maybe() ? -1 : static_cast<int>(shape.size()) - 1;
    options.activation = activation;
    return {node_.layer(Operator::CONCATENATION, operands, options, parts[0].tensor), shape};
  }

  // `count` must divide the channels without remainder, or the parts would not add up to `x`;
  // callers check that first.
  std::vector<Layer> split(const Layer& x, int count) {
    file::SplitOptionsT options;
    options.num_splits = count;
    Shape shape = x.shape;
    shape.back() /= count;
    std::vector<Layer> parts;
    const int axis = number(static_cast<int>(shape.size()) - 1);
    for (const int part : node_.layers(Operator::SPLIT, {axis, x.tensor}, count, options, x.tensor))
      parts.push_back({part, shape});
    return parts;
  }

  Layer slice(const Layer& x, int first, int count) {
    // A size of -1 takes all that is left of a dimension, so only the last one is cut.
    std::vector<int> begin(x.shape.size()), size(x.shape.size(), -1);
    begin.back() = first;
    size.back() = count;
    Shape shape = x.shape;
    shape.back() = count;
    const int from = node_.list(begin);
    return {node_.layer(Operator::SLICE, {x.tensor, from, node_.list(size)}, file::OptionsUnion(), x.tensor),
            shape};
  }

  Layer matmul(const Layer& a, const Layer& b, bool turnsSecond) {
    file::BatchMatMulOptionsT options;
    options.adj_y = turnsSecond;
    Shape shape = a.shape;
    // The rows come from `a` and the columns from `b`, or from the rows of `b` when it is turned:
    // {1, 4, 16, 6} with another such turned gives {1, 4, 16, 16}.
    shape.back() = b.shape[b.shape.size() - (turnsSecond ? 2 : 1)];
    return {node_.layer(Operator::BATCH_MATMUL, {a.tensor, b.tensor}, options), shape};
  }

  // Moves blocks of 2 by 2 pixels into channels or back: {1, 8, 8, 4} becomes {1, 4, 4, 16}, and
  // the reverse. Height and width must be even for the first, channels a multiple of 4 for the
  // second. Any other code is taken for the second.
  Layer blocks(Operator code, const Layer& x) {
    if (code == Operator::SPACE_TO_DEPTH) {
      file::SpaceToDepthOptionsT options;
      options.block_size = 2;
      return {node_.layer(code, {x.tensor}, options, x.tensor),
              {x.shape[0], x.shape[1] / 2, x.shape[2] / 2, x.channels() * 4}};
    }
    file::DepthToSpaceOptionsT options;
    options.block_size = 2;
    return {node_.layer(code, {x.tensor}, options, x.tensor),
            {x.shape[0], x.shape[1] * 2, x.shape[2] * 2, x.channels() / 4}};
  }

  // Call this last, with all that is to be an output. A late layer gets a RELU behind it, whose
  // result is the output in its place.
  void finish(const std::vector<Layer>& outputs) {
    std::vector<int> tensors;
    for (const Layer& output : outputs)  // the reference loses late ones at the border
      tensors.push_back(output.isLate ? each(Operator::RELU, output).tensor : output.tensor);
    node_.finishNetwork(tensors);
  }

  OneNode& node() { return node_; }

 private:
  static Shape sweep(const Shape& x, int channels, int window, int stride, Padding padding) {
    const auto side = [&](int size) {
      // `Same` rounds up, so 33 pixels at stride 2 give 17. `Valid` counts the windows that fit
      // entirely: 46 pixels, window 7 and stride 2 give (46 - 7) / 2 + 1 = 20. The window must not
      // be larger than the image there.
      return padding == Padding::Same ? (size + stride - 1) / stride : (size - window) / stride + 1;
    };
    return {x[0], side(x[1]), side(x[2]), channels};
  }
  // `channels` is the index of a dimension here, not a number of channels.
  int weights(const Shape& shape, int channels) {
    return node_.layerWeights(shape, channels, node_.any(0, 3) == 0);
  }
  // A scalar. Both ends of the range are equal, so no other value can be drawn.
  int number(int value) { return node_.constant(file::Type::Int32, {}, {1.0 * value, 1.0 * value}); }
  int pick(int sizes, int i) {
    file::StridedSliceOptionsT options;
    // Bit 0 drops the only dimension, so element i comes out as a scalar, which is what PACK needs
    // to join such numbers into a list.
    options.shrink_axis_mask = 1;
    const int begin = node_.list({i});
    const int end = node_.list({i + 1});
    return node_.integers(Operator::STRIDED_SLICE, {sizes, begin, end, node_.list({1})}, {}, options);
  }
  static file::ShapeOptionsT shapeOptions() {
    file::ShapeOptionsT options;
    options.out_type = file::Type::Int32;
    return options;
  }
  // `count` must be the number of operands given to PACK.
  static file::PackOptionsT packOptions(int count) {
    file::PackOptionsT options;
    options.values_count = count;
    return options;
  }

  // Not owned; it must outlive the architect.
  OneNode& node_;
};

// Averages each channel over all pixels, sends the averages through two convolutions of window 1
// and multiplies `x` by the resulting factor for each channel.
Layer squeezeAndExcite(Architect& net, const Layer& x, bool hard) {
  const Layer mean = net.mean(x, true);
  // With fewer than 4 channels the quarter would be 0, hence the lower limit of 1.
  const Layer less = net.conv(mean, std::max(1, x.channels() / 4), 1, 1, Activation::Relu);
  const Layer more = net.conv(less, x.channels(), 1, 1, Activation::None);
  if (!hard) return net.mul(x, net.sigmoid(more));
  // The hard form is min(max(x + 3, 0), 6) / 6: -3 and below give 0, 0 gives 0.5, and 3 and above
  // give 1.
  const Layer gate = net.add(more, net.constant({}, {3, 3}), Activation::Relu6);
  return net.mul(x, net.mul(gate, net.constant({}, {1.0 / 6, 1.0 / 6})));
}

void mobileNet1(OneNode& node) {
  Architect net(node);
  Layer x = net.input({1, 32, 32, node.oneOf<int>({1, 3})});
  x = net.conv(x, 8, 3, 2, Activation::Relu6);
  for (int i = node.any(2, 6); i > 0; --i) {
    x = net.depthwise(x, 3, node.any(1, 2), Activation::Relu6);
    x = net.conv(x, x.channels() * node.any(1, 2), 1, 1, Activation::Relu6);
  }
  // The window is the whole height left over, which leaves one pixel because the image stays
  // square. The first convolution makes 32 into 16, and even six halvings stop at 1, as `Same`
  // rounds up. The reshape to {1, 10} relies on that.
  x = net.pool(Operator::AVERAGE_POOL_2D, x, x.shape[1], 1, Padding::Valid);
  x = net.conv(x, 10, 1, 1, Activation::None);
  net.finish({net.softmax(net.reshape(x, {1, 10}))});
}

void mobileNet2(OneNode& node) {
  Architect net(node);
  Layer x = net.input({1, 32, 32, 3});
  x = net.conv(x, 8, 3, 2, Activation::Relu6);
  for (int i = node.any(2, 6); i > 0; --i) {
    const Layer before = x;
    x = net.conv(x, x.channels() * 6, 1, 1, Activation::Relu6);
    // Below 4 pixels no further halving is allowed. Otherwise one pixel is added behind and the
    // window goes without padding: 16 becomes 17 and then (17 - 3) / 2 + 1 = 8.
    const bool shrinks = node.any(0, 2) == 0 && x.shape[1] > 3;
    if (shrinks) {
      x = net.depthwise(net.pad(x, 0, 1), 3, 2, Activation::Relu6, Padding::Valid);
      x = net.conv(x, before.channels() + 4, 1, 1, Activation::None);
    } else {
      x = net.depthwise(x, 3, 1, Activation::Relu6);
      // The last convolution returns to the channels from before the block, without which the sum
      // would not fit. The shrinking branch changes the size and has no sum.
      x = net.add(before, net.conv(x, before.channels(), 1, 1, Activation::None));
    }
  }
  x = net.dense(net.mean(x, false), 63, Activation::None);
  // The first output is also read by the second, so a tensor is tested that is both a result and
  // an operand.
  net.finish({x, net.sigmoid(net.dense(net.reshape(x, {1, 63}), 1, Activation::None))});
}

void mobileNet3(OneNode& node) {
  Architect net(node);
  Layer x = net.input({1, 32, 32, 3});
  x = net.each(Operator::HARD_SWISH, net.conv(x, 8, 3, 2, Activation::None));
  // Strides stay at 1, so the image keeps its 16 by 16 pixels, and each block goes from 8 channels
  // to 24 and back to 8 for the sum.
  for (int i = node.any(2, 4); i > 0; --i) {
    const Layer before = x;
    x = net.each(Operator::HARD_SWISH, net.conv(x, x.channels() * 3, 1, 1, Activation::None));
    x = net.each(Operator::HARD_SWISH, net.depthwise(x, node.oneOf<int>({3, 5}), 1, Activation::None));
    x = squeezeAndExcite(net, x, node.maybe());
    x = net.add(net.conv(x, before.channels(), 1, 1, Activation::None), before);
  }
  net.finish({net.softmax(net.dense(net.mean(x, false), 10, Activation::None))});
}

void resNet(OneNode& node) {
  Architect net(node);
  Layer x = net.conv(net.pad(net.input({1, 40, 40, 1}), 3, 3), 8, 7, 2, Activation::Relu, Padding::Valid);
  // The sides go from 40 to 46, 20, 22 and 10: padding, convolution, padding, pool.
  x = net.pool(Operator::MAX_POOL_2D, net.pad(x, 1, 1), 3, 2, Padding::Valid);
  for (int i = node.any(2, 5); i > 0; --i) {
    const int stride = node.any(1, 2);
    // Stride 2 halves the image and doubles the channels at once.
    const int outputs = stride * x.channels();
    Layer side = net.conv(x, outputs, 3, stride, Activation::Relu);
    side = net.conv(side, outputs, 3, 1, Activation::None);
    // With stride 1, `x` already has the shape of `side`. Otherwise this brings it to the same
    // size and channels so that the sum fits.
    if (stride == 2) x = net.conv(x, outputs, 1, 2, Activation::None);
    x = net.add(side, x, Activation::Relu);
  }
  // Both forms of the mean end as {1, 84}, since `dense` folds the leading dimensions.
  net.finish({net.dense(net.mean(x, node.maybe()), 84, Activation::None)});
}

void uNet(OneNode& node) {
  Architect net(node);
  Layer x = net.input({1, 32, 32, 1});
  std::vector<Layer> levels;
  for (int i = 0; i < 3; ++i) {
    // 4, 8 and 16 channels, at sides of 32, 16 and 8 pixels; the last pool leaves 4.
    x = net.conv(x, 4 << i, 3, 1, Activation::Relu);
    levels.push_back(x);
    x = net.pool(Operator::MAX_POOL_2D, x, 2, 2, Padding::Valid);
  }
  x = net.conv(x, 24, 3, 1, Activation::Relu, Padding::Same, 2);
  for (; !levels.empty(); levels.pop_back()) {
    // A reference into the list, valid through the body because `pop_back` runs only after it.
    const Layer& level = levels.back();
    // Doubling works only because each level is exactly twice as large as the one below: 4 to 8,
    // 16 and 32. `enlarge` also takes over the channels of the level, while `resize` leaves them
    // as they are.
    x = node.maybe() ? net.enlarge(x, level.channels(), node.any(2, 3))
                     : net.resize(x, level.shape[1], level.shape[2]);
    x = net.conv(net.concat({level, x}), level.channels(), 3, 1, Activation::Relu);
  }
  net.finish({net.sigmoid(net.conv(x, 21, 1, 1, Activation::None))});
}

Layer normalized(Architect& net, const Layer& x) {
  const Layer centred = net.combine<file::SubOptionsT>(Operator::SUB, x, net.meanOfRows(x));
  const Layer variance = net.meanOfRows(net.mul(centred, centred));
  // The 0.01 keeps the root away from zero: a row of equal values has variance 0 and gets the
  // factor 1 / sqrt(0.01) = 10.
  const Layer factor = net.each(Operator::RSQRT, net.add(variance, net.constant({}, {0.01, 0.01})));
  const Layer scaled = net.mul(net.mul(centred, factor), net.constant({x.channels()}, {0.5, 1.5}));
  return net.add(scaled, net.constant({x.channels()}, {-1, 1}));
}

void transformer(OneNode& node) {
  Architect net(node);
  const int channels = 24, heads = node.oneOf<int>({1, 2, 4});
  // Windows of 4 at stride 4 do not overlap and turn 16 by 16 pixels into 4 by 4, the 16 rows of
  // the next reshape. The 24 channels can be divided by each number of heads.
  Layer x = net.conv(net.input({1, 16, 16, 1}), channels, 4, 4, Activation::None, Padding::Valid);
  x = net.add(net.reshape(x, {1, 16, channels}), net.constant({1, 16, channels}));
  for (int i = node.any(1, 3); i > 0; --i) {
    const Layer norm = normalized(net, x);
    // Each call adds its own weights, so queries, keys and values differ although all come from
    // `norm`. With 4 heads the shape goes from {1, 16, 24} over {1, 16, 4, 6} to {1, 4, 16, 6}.
    const auto project = [&] {
      const Layer all = net.dense(norm, channels, Activation::None, true);
      return net.transpose(net.reshape(all, {1, 16, heads, channels / heads}), {0, 2, 1, 3});
    };
    const Layer queries = net.mul(project(), net.constant({}, {0.3, 0.3}));
    const Layer keys = project();
    // One row for each query and one column for each key, and the softmax makes each row sum to
    // about 1.
    const Layer scores = net.softmax(net.matmul(queries, keys, true));
    // Turning rows and heads back puts the heads of one row next to each other, so the reshape
    // below joins them instead of mixing rows.
    const Layer seen = net.transpose(net.matmul(scores, project(), false), {0, 2, 1, 3});
    x = net.add(x, net.dense(net.reshape(seen, {1, 16, channels}), channels, Activation::None, true));
    file::GeluOptionsT options;
    options.approximate = node.maybe();
    const Layer wide = net.dense(normalized(net, x), 2 * channels, Activation::None, true);
    x = net.add(x, net.dense(net.each(Operator::GELU, wide, options), channels, Activation::None, true));
  }
  net.finish({x});
}

/// Anything that fits anything before it. The reference multiplies no matrices of unsigned integers.
template <bool MultipliesMatrices>
void mixture(OneNode& node) {
  Architect net(node);
  // Every entry has the four dimensions batch, height, width and channels, which the cases below
  // rely on. One that works in another shape must return to this one before it adds its result.
  std::vector<Layer> all;
  for (int i = node.any(1, 3); i > 0; --i)
    all.push_back(net.input({1, 4 * node.any(2, 4), 4 * node.any(2, 4), node.any(1, 8)}));
  const std::vector<Activation> activations{Activation::None, Activation::Relu, Activation::Relu6,
                                            Activation::ReluN1To1};
  for (int i = node.any(5, 40); i > 0; --i) {
    // Half the choices continue the last layer and make the network deep, the others start
    // branches. Both `x` and `like` are copies, as adding to `all` may move its elements.
    const Layer x = node.maybe() ? all.back() : node.oneOf(all);
    const Activation activation = node.oneOf(activations);
    // Windows reach 5 at most, so `Valid` is allowed from 6 pixels on.
    const Padding padding =
        node.maybe() && std::min(x.shape[1], x.shape[2]) > 5 ? Padding::Valid : Padding::Same;
    // Resizing, enlarging and padding are skipped for such layers, which keeps the image from
    // growing without end.
    const bool isLarge = elementCount(x.shape) > 20000;
    std::vector<Layer> likes;
    // `x` is itself in `all`, so there is at least one to draw from.
    for (const Layer& other : all)
      if (other.shape[1] == x.shape[1] && other.shape[2] == x.shape[2]) likes.push_back(other);
    const Layer like = node.oneOf(likes);
    // A case whose condition fails adds nothing, so there can be fewer layers than rounds.
    // Operators with two labels come up twice as often.
    switch (node.any(0, 23)) {
      case 0:
      case 1:
        all.push_back(net.conv(x, node.any(1, 20), node.any(1, 3), node.any(1, 2), activation, padding));
        break;
      case 2:
        all.push_back(net.depthwise(x, node.any(1, 5), node.any(1, 2), activation, padding));
        break;
      case 3:
      case 4:
        // When the channels differ, `x` is added to itself.
        all.push_back(net.add(x, like.channels() == x.channels() ? like : x, activation));
        break;
      case 5:
        if (like.channels() == x.channels()) all.push_back(net.mul(x, net.sigmoid(like)));
        break;
      case 6:
        all.push_back(
            net.combine<file::SubOptionsT>(Operator::SUB, net.constant({x.channels()}), x, activation));
        break;
      case 7:
        all.push_back(net.pool(Operator::MAX_POOL_2D, x, node.any(1, 3), node.any(1, 2), padding));
        break;
      case 8:
        all.push_back(net.pool(Operator::AVERAGE_POOL_2D, x, node.any(1, 3), node.any(1, 2), padding));
        break;
      case 9:
        if (!isLarge) all.push_back(net.resize(x, node.any(4, 20), node.any(4, 20)));
        break;
      case 10:
        if (!isLarge) all.push_back(net.enlarge(x, node.any(1, 9), node.any(1, 4)));
        break;
      case 11:
      case 12:
        if (x.channels() + like.channels() < 64) all.push_back(net.concat({x, like}));
        break;
      case 13:
        if (x.channels() % 2 == 0)
          for (const Layer& part : net.split(x, 2)) all.push_back(part);
        break;
      case 14:
        // Leaves out the first and the last channel, so at least three are needed.
        if (x.channels() > 2) all.push_back(net.slice(x, 1, x.channels() - 2));
        break;
      case 15:
        if (!isLarge) all.push_back(net.pad(x, node.any(0, 2), node.any(0, 2)));
        break;
      case 16:
        if (x.shape[1] % 2 == 0 && x.shape[2] % 2 == 0 && x.channels() < 16)
          all.push_back(net.blocks(Operator::SPACE_TO_DEPTH, x));
        break;
      case 17:
        if (x.channels() % 4 == 0) all.push_back(net.blocks(Operator::DEPTH_TO_SPACE, x));
        break;
      case 18:
        all.push_back(net.transpose(x, {0, 2, 1, 3}));
        break;
      case 19:
        all.push_back(net.softmax(x));
        break;
      case 20:
        all.push_back(net.prelu(x));
        break;
      case 21:
        all.push_back(squeezeAndExcite(net, x, node.maybe()));
        break;
      case 22:
        if (!MultipliesMatrices) break;
        // Pixels become rows: {1, h * w, c} times {1, c, 5} gives {1, h * w, 5}, and the outer
        // reshape restores height and width.
        all.push_back(net.reshape(net.matmul(net.reshape(x, {1, x.shape[1] * x.shape[2], x.channels()}),
                                             net.constant({1, x.channels(), 5}), false),
                                  {1, x.shape[1], x.shape[2], 5}));
        break;
      default: {
        file::LeakyReluOptionsT options;
        options.alpha = 0.1f;
        const std::vector<Operator> codes{Operator::HARD_SWISH, Operator::RELU, Operator::RELU6,
                                          Operator::ELU};
        all.push_back(node.maybe() ? net.each(Operator::LEAKY_RELU, x, options)
                                   : net.each(node.oneOf(codes), x));
      }
    }
  }
  // All that nothing reads would be lost, and some of what others read.
  std::vector<Layer> outputs{all.back()};
  const auto first = all.size() / 2;
  // Every third layer of the later half, without the last, which is already there: 10 layers give
  // 9, then 5 and 8.
  for (size_t i = first; i + 1 < all.size(); i += 3) outputs.push_back(all[i]);
  net.finish(outputs);
}

}  // namespace

// Names of networks must start with `NETWORK_`, by which the program tells them from single
// operators. Those that multiply matrices are not offered in unsigned integers.
const std::vector<Family>& families() {
  const std::vector<Numbers> kAll = {Numbers::Floats, Numbers::Int8, Numbers::UInt8, Numbers::Int8Weights};
  const std::vector<Numbers> kSigned = {Numbers::Floats, Numbers::Int8, Numbers::Int8Weights};
  // Built once, on the first call; the reference returned stays valid until the program ends.
  static const std::vector<Family> families = [&] {
    std::vector<Family> families = operators();
    families.insert(families.end(), {{"NETWORK_MIXTURE", mixture<true>, kSigned},
                                     {"NETWORK_MIXTURE_UNSIGNED", mixture<false>, {Numbers::UInt8}},
                                     {"NETWORK_MOBILENET_1", mobileNet1, kAll},
                                     {"NETWORK_MOBILENET_2", mobileNet2, kAll},
                                     {"NETWORK_MOBILENET_3", mobileNet3, kAll},
                                     {"NETWORK_RESNET", resNet, kAll},
                                     {"NETWORK_TRANSFORMER", transformer, kSigned},
                                     {"NETWORK_UNET", uNet, kAll}});
    return families;
  }();
  return families;
}

}  // namespace tflite::reference
