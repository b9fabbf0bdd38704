/*
 * Turns operators that keep the shape of their input into steps of a graph. The table at the end
 * gives each operator a function that is called with a node while the network is prepared. That
 * function reads shape and options and hands over a binder, which later gets the addresses of the
 * operands and returns the task to run. The helpers differ in who does the arithmetic: a function
 * for each element, XNNPACK, Eigen on whole arrays, or a function for each row. Approximate GELU
 * and a softmax with beta need several steps, linked by temporaries.
 */
#include <Eigen/Core>
#include <algorithm>
#include <cmath>
#include <limits>
#include <stdexcept>
#include <unsupported/Eigen/SpecialFunctions>

#include "interpreter/Loops.h"
#include "interpreter/Node.h"
#include "interpreter/Operators.h"

/// Operators that make each element of one other, and those on rows of a few elements.
namespace tflite {
namespace {

/// Makes each number `function` of one, for operands of the types `Numbers`.
template <typename... Numbers, typename Function>
void computeEach(Node& node, const Function& function) {
  const Shape& shape = node.input(0).shape;
  withNumber<Numbers...>(node.input(0).type, [&](auto number) {
    using Number = decltype(number);
    node.compute({0}, node.input(0).type, shape, bindElements<Number, Number>(function, shape, shape));
  });
}
template <typename... Numbers, typename Function>
Prepare each(const Function& function) {
  return [function](Node& node) { computeEach<Numbers...>(node, function); };
}

/// The same by an operator of XNNPACK's, on floats.
template <typename Create, typename Setup, typename... Arguments>
void computeByXnn(Node& node, Create create, Setup setup, Arguments... arguments) {
  const Shape& shape = node.floats(0);
  // One channel with strides of 1 makes each element a row of its own, so the element count serves
  // as the batch size and the shape does not matter. The trailing 0 means no flags.
  const auto op = createXnn(create, 1, 1, 1, arguments..., 0);
  node.compute(shape, bindRows<float, float>(op, elementCount(shape), setup));
}
template <typename Create, typename Setup>
Prepare byXnn(Create create, Setup setup) {
  return [=](Node& node) { computeByXnn(node, create, setup); };
}

using Floats = Eigen::Map<Eigen::ArrayXf>;
using ConstantFloats = Eigen::Map<const Eigen::ArrayXf>;

/// The same by Eigen, which computes several floats at once: `function` makes an array of one.
template <typename Function>
void computeArray(Node& node, const Function& function) {
  const Shape& shape = node.floats(0);
  const auto count = static_cast<Eigen::Index>(elementCount(shape));
  node.compute(shape, [=](const Operands& at) -> Task {
    return [=] { Floats(at.result<float>(), count) = function(ConstantFloats(at.input<float>(0), count)); };
  });
}
template <typename Function>
Prepare array(const Function& function) {
  return [function](Node& node) { computeArray(node, function); };
}

/// One function for floats, another one for the rest.
Prepare floatsOr(const Prepare& floats, const Prepare& others) {
  // The choice falls when a node is prepared, since only then is the type of its input known.
  return [=](Node& node) { (node.input(0).type == kTfLiteFloat32 ? floats : others)(node); };
}

Prepare clamp(float low, float high) {
  return [=](Node& node) { computeByXnn(node, xnn_create_clamp_nc_f32, xnn_setup_clamp_nc_f32, low, high); };
}

void elu(Node& node) { computeByXnn(node, xnn_create_elu_nc_f32, xnn_setup_elu_nc_f32, 1.0f); }

void leakyRelu(Node& node) {
  computeByXnn(node, xnn_create_leaky_relu_nc_f32, xnn_setup_leaky_relu_nc_f32,
               node.options<file::LeakyReluOptions>().alpha);
}

/// x / 2 * (1 + tanh(z)) is x * sigmoid(2 * z), and XNNPACK is fastest at that.
void approximateGelu(Node& node) {
  const int twiceZ = node.graph().addTemporary(kTfLiteFloat32),
            gate = node.graph().addTemporary(kTfLiteFloat32);
  // Redirected, the copies form a chain: `first` reads x and writes twiceZ, `second` reads twiceZ
  // and writes gate. The steps must be added in this order, as the graph refuses to read a value
  // that no step has written.
  Node first = node, second = node;
  first.writeTo(0, twiceZ);
  // The factor is 2 * sqrt(2 / pi), so the 2 of `2 * z` is already in it. For x = 1 this gives
  // 1.667, whose sigmoid 0.841 is also the result after the multiplication by x.
  computeArray(first, [](const auto& x) { return 1.5957691f * (x + 0.044715f * x * x * x); });
  second.readFrom(0, twiceZ);
  second.writeTo(0, gate);
  computeByXnn(second, xnn_create_sigmoid_nc_f32, xnn_setup_sigmoid_nc_f32);

  const Shape& shape = node.floats(0);
  const auto count = static_cast<Eigen::Index>(elementCount(shape));
  const auto multiply = [count](const Operands& at) -> Task {
    return [=] {
      Floats(at.result<float>(), count) =
          ConstantFloats(at.input<float>(0), count) * ConstantFloats(at.input<float>(1), count);
    };
  };
  node.graph().addStep({node.inputIndex(0), gate}, {{node.outputIndex(), kTfLiteFloat32, shape}}, multiply);
}

void gelu(Node& node) {
  if (node.options<file::GeluOptions>().approximate) return approximateGelu(node);
  // The exact form, x times the normal distribution function of x: 0.70710678 is 1 / sqrt(2).
  computeArray(node, [](const auto& x) { return x / 2 * (1 + (0.70710678f * x).erf()); });
}

void prelu(Node& node) {
  const Shape& shape = node.floats(0);
  const Shape& slopes = node.floats(1);
  if (broadcast(shape, slopes) != shape) throw std::runtime_error("its slopes do not fit the input");
  // XNNPACK takes the slopes when its operator is created, so slopes computed while the network
  // runs need the plain loop over elements.
  if (!node.input(1).constant) {
    const auto bend = [](float x, float slope) { return x < 0 ? slope * x : x; };
    return node.compute({0, 1}, kTfLiteFloat32, shape,
                        bindElements<float, float, float>(bend, shape, shape, slopes));
  }

  // XNNPACK takes a slope for each element of a row: here the last dims, from the first with several slopes.
  const auto first = std::find_if(slopes.begin(), slopes.end(), [](int dim) { return dim != 1; });
  // An input of {1, 8, 4, 16} with slopes {8, 1, 16} gives the row {8, 4, 16}: 512 slopes,
  // repeated from 128. With slopes {1, 1, 16} the row is {16}, and with a single slope it is a
  // scalar of one element.
  const Shape row(shape.end() - (slopes.end() - first), shape.end());
  const float* constant = node.constantFloats(1, elementCount(slopes));
  LargeVector<float> repeated(elementCount(row));
  const auto same = [](float slope) { return slope; };
  // The loop is bound to the two arrays and run at once, while the network is prepared.
  if (!repeated.empty())
    bindElements<float, float>(same, row, Shape(first, slopes.end()))({{constant}, {repeated.data()}})();

  // An empty row counts as one channel, because the count divides below.
  const size_t count = std::max<size_t>(repeated.size(), 1);
  const auto op = createXnn(xnn_create_prelu_nc_f32, count, count, count, repeated.data(), 0);
  node.compute(shape, bindRows<float, float>(op, elementCount(shape) / count, xnn_setup_prelu_nc_f32));
}

/// Rounds to the steps that integers of a few bits could hold, of which one is 0.
void fakeQuant(Node& node) {
  const auto options = node.options<file::FakeQuantOptions>();
  // Written as a negation, the test of the range also refuses a min or max that is NaN. Equal ends
  // would make the step 0.
  if (options.num_bits < 2 || options.num_bits > 16 || !(options.min <= 0 && 0 <= options.max) ||
      options.min == options.max)
    throw std::runtime_error("its range of numbers is impossible");
  const auto lowest = static_cast<float>(options.narrow_range);
  const auto highest = static_cast<float>((1 << options.num_bits) - 1);
  const float step = (options.max - options.min) / (highest - lowest);
  // Moves the range a little so that 0 falls exactly on a step. With 2 bits, min -1 and max 3.5
  // the step is 1.5 and 0 lies at 0.67, rounded to 1. The range becomes -1.5 to 3 and holds -1.5,
  // 0, 1.5 and 3.
  const float zero = std::round(std::clamp(lowest - options.min / step, lowest, highest));
  const float low = (lowest - zero) * step, high = (highest - zero) * step;
  computeEach<float>(node, [=, steps = 1 / step](float x) {
    // In that range x = 1 is 1.67 steps above low, rounds to 2 and gives 1.5. NaN becomes low, as
    // `std::max(low, x)` returns its first argument when the comparison is false.
    return std::round((std::min(std::max(low, x), high) - low) * steps) * step + low;
  });
}

/// The number of boundaries up to each element.
void bucketize(Node& node) {
  const std::vector<float> boundaries = node.options<file::BucketizeOptions>().boundaries;
  const Shape& shape = node.input(0).shape;
  withNumber<float, int32_t, int64_t>(node.input(0).type, [&](auto number) {
    using Number = decltype(number);
    const auto bucket = [boundaries](Number x) {
      // Finds the first boundary above x, so one that equals x is counted: with {0, 10, 100}, -5
      // gives 0, 10 gives 2 and 150 gives 3. The search relies on ascending boundaries.
      const auto above = std::upper_bound(boundaries.begin(), boundaries.end(), static_cast<float>(x));
      return static_cast<int32_t>(above - boundaries.begin());
    };
    node.compute({0}, kTfLiteInt32, shape, bindElements<int32_t, Number>(bucket, shape, shape));
  });
}

void softmax(Node& node) {
  const Shape& shape = node.floats(0);
  const size_t channels = shape.empty() ? 1 : shape.back();
  // Without channels the result is empty. The graph then puts a task that does nothing in place of
  // the binder, so null will do, and the divisions by `channels` below are avoided.
  if (channels == 0) return node.compute(shape, nullptr);
  const float beta = node.options<file::SoftmaxOptions>().beta;

  int from = node.inputIndex(0);
  // XNNPACK's softmax takes no beta, so a step before it multiplies the input. With a beta of 1
  // that step and its temporary are spared.
  if (beta != 1) {
    const int scaled = node.graph().addTemporary(kTfLiteFloat32);
    const auto scale = [beta](float x) { return beta * x; };
    node.graph().addStep({from}, {{scaled, kTfLiteFloat32, shape}},
                         bindElements<float, float>(scale, shape, shape));
    from = scaled;
  }
  const auto op = createXnn(xnn_create_softmax_nc_f32, channels, channels, channels, 0);
  node.graph().addStep({from}, {{node.outputIndex(), kTfLiteFloat32, shape}},
                       bindRows<float, float>(op, elementCount(shape) / channels, xnn_setup_softmax_nc_f32));
}

/// Calls `function(from, to, length)` for each row of the last dimension.
template <typename Function>
void computeRows(Node& node, const Function& function) {
  const Shape& shape = node.floats(0);
  const size_t length = shape.empty() ? 1 : shape.back();
  node.compute(shape, [=, count = elementCount(shape)](const Operands& at) -> Task {
    return [=, from = at.input<float>(0), to = at.result<float>()] {
      // A scalar is one row of one element. If the last dimension is 0, `count` is 0 too, so the
      // loop ends at once and `function` never gets an empty row.
      for (size_t done = 0; done < count; done += length) function(from + done, to + done, length);
    };
  });
}

void logSoftmax(Node& node) {
  computeRows(node, [](const float* from, float* to, size_t length) {
    // Subtracting the largest element keeps the exponents at 0 or below, so no power overflows.
    // For {1000, 1000} the sum is 2, `subtracted` is about 1000.69 and both results are about
    // -0.69.
    const float largest = *std::max_element(from, from + length);
    double sum = 0;
    for (size_t i = 0; i < length; ++i) sum += std::exp(from[i] - largest);
    const float subtracted = largest + static_cast<float>(std::log(sum));
    for (size_t i = 0; i < length; ++i) to[i] = from[i] - subtracted;
  });
}

void l2Normalization(Node& node) {
  if (node.options<file::L2NormOptions>().activation != file::Activation::None)
    throw std::runtime_error("it does not support an activation");
  computeRows(node, [](const float* from, float* to, size_t length) {
    constexpr float kShortest = 1e-6f;
    const auto count = static_cast<Eigen::Index>(length);
    const ConstantFloats row(from, count);
    // Divides by the length of the row, so {3, 4} becomes {0.6, 0.8}. The lower bound keeps a row
    // of zeros at zero instead of dividing 0 by 0.
    Floats(to, count) = row / std::max(row.matrix().norm(), kShortest);
  });
}

/// x / (bias + alpha * s)^beta, where s sums the squares of the channels up to `radius` away.
void localResponseNormalization(Node& node) {
  const auto options = node.options<file::LocalResponseNormalizationOptions>();
  const auto radius = static_cast<size_t>(std::max(options.radius, 0));
  computeRows(node, [=](const float* from, float* to, size_t length) {
    for (size_t i = 0; i < length; ++i) {
      float squares = 0;
      // The window is cut off at both ends of the row, without letting the unsigned index fall
      // below 0. With 5 channels and radius 2, i = 1 sums k from 0 to 3.
      for (size_t k = i - std::min(i, radius); k < std::min(length, i + radius + 1); ++k)
        squares += from[k] * from[k];
      to[i] = from[i] * std::pow(options.bias + options.alpha * squares, -options.beta);
    }
  });
}

}  // namespace

Family elementwise() {
  using file::Operator;
  constexpr float kInfinity = std::numeric_limits<float>::infinity();
  const auto absolute = [](auto x) { return x < 0 ? -wrapping(x) : wrapping(x); };
  // NaN gives 0, as both comparisons are false.
  const auto sign = [](auto x) { return static_cast<decltype(x)>((x > 0) - (x < 0)); };
  // ROUND takes the even neighbour on a tie, so 2.5 becomes 2 and 3.5 becomes 4.
  return {
      {Operator::ABS, floatsOr(byXnn(xnn_create_abs_nc_f32, xnn_setup_abs_nc_f32), each<int32_t>(absolute))},
      {Operator::BUCKETIZE, bucketize},
      {Operator::CEIL, byXnn(xnn_create_ceiling_nc_f32, xnn_setup_ceiling_nc_f32)},
      {Operator::COS, each<float>([](float x) { return std::cos(x); })},
      {Operator::ELU, elu},
      {Operator::EXP, each<float>([](float x) { return std::exp(x); })},
      {Operator::FAKE_QUANT, fakeQuant},
      {Operator::FLOOR, byXnn(xnn_create_floor_nc_f32, xnn_setup_floor_nc_f32)},
      {Operator::GELU, gelu},
      {Operator::HARD_SWISH, byXnn(xnn_create_hardswish_nc_f32, xnn_setup_hardswish_nc_f32)},
      {Operator::L2_NORMALIZATION, l2Normalization},
      {Operator::LEAKY_RELU, leakyRelu},
      {Operator::LOCAL_RESPONSE_NORMALIZATION, localResponseNormalization},
      {Operator::LOG, each<float>([](float x) { return std::log(x); })},
      {Operator::LOGICAL_NOT, each<Truth>([](bool x) { return !x; })},
      {Operator::LOGISTIC, byXnn(xnn_create_sigmoid_nc_f32, xnn_setup_sigmoid_nc_f32)},
      {Operator::LOG_SOFTMAX, logSoftmax},
      {Operator::NEG, floatsOr(byXnn(xnn_create_negate_nc_f32, xnn_setup_negate_nc_f32),
                               each<int32_t, int64_t>([](auto x) { return -wrapping(x); }))},
      {Operator::PRELU, prelu},
      {Operator::RELU, clamp(0, kInfinity)},
      {Operator::RELU6, clamp(0, 6)},
      {Operator::RELU_0_TO_1, clamp(0, 1)},
      {Operator::RELU_N1_TO_1, clamp(-1, 1)},
      {Operator::ROUND, byXnn(xnn_create_bankers_rounding_nc_f32, xnn_setup_bankers_rounding_nc_f32)},
      {Operator::RSQRT, array([](const auto& x) { return 1 / x.sqrt(); })},
      {Operator::SIGN, each<float, int32_t>(sign)},
      {Operator::SIN, each<float>([](float x) { return std::sin(x); })},
      {Operator::SOFTMAX, softmax},
      {Operator::SQRT, byXnn(xnn_create_square_root_nc_f32, xnn_setup_square_root_nc_f32)},
      {Operator::SQUARE, byXnn(xnn_create_square_nc_f32, xnn_setup_square_nc_f32)},
      {Operator::TANH, array([](const auto& x) { return x.tanh(); })},
  };
}

}  // namespace tflite
