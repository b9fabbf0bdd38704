/*
 * Prepares the operators that combine operands element by element, stretching smaller shapes by
 * broadcasting where the operator allows it. Each function in the table of combining() checks a
 * node's operands, picks the code for their type and gives node.compute a step that does the
 * arithmetic. Float operands go to XNNPACK where an entry names one of its operators and the rank
 * permits; the rest go through loops. Integer sums, differences and products pass through
 * wrapping, so that an overflow wraps around instead of being undefined.
 */
#include <algorithm>
#include <cmath>
#include <stdexcept>
#include <vector>

#include "interpreter/Loops.h"
#include "interpreter/Node.h"
#include "interpreter/Operators.h"

/// Operators that make each element of one element of each operand.
namespace tflite {
namespace {

/// Makes each `Result` `function` of a pair of numbers, for operands of the types `Numbers`.
template <typename Result, typename... Numbers, typename Function>
void combineInto(Node& node, const Function& function) {
  const TfLiteType type = node.input(0).type;
  // The function takes two arguments of one Number, so mixed operands are turned away before a
  // type is picked.
  if (node.input(1).type != type) throw std::runtime_error("its operands are of different types");
  const Shape &a = node.input(0).shape, &b = node.input(1).shape, result = broadcast(a, b);
  withNumber<Numbers...>(type, [&](auto number) {
    using Number = decltype(number);
    using Output = std::conditional_t<std::is_void_v<Result>, Number, Result>;
    // A void Result stands for the operands' own type, so sums keep it while comparisons give
    // Truth.
    node.compute({0, 1}, typeOf<Output>(), result,
                 bindElements<Output, Number, Number>(function, result, a, b));
  });
}

template <typename... Numbers, typename Function>
Prepare pairs(const Function& function) {
  return [function](Node& node) { combineInto<void, Numbers...>(node, function); };
}

template <typename... Numbers, typename Function>
Prepare comparison(const Function& function) {
  return [function](Node& node) { combineInto<Truth, Numbers...>(node, function); };
}

/// Whether XNNPACK can compute it.
bool suitsXnn(const Node& node) {
  const auto suits = [](const Value& operand) {
    // XNNPACK takes no more than XNN_MAX_TENSOR_DIMS dimensions, so operands of higher rank must
    // use the loops.
    return operand.type == kTfLiteFloat32 && operand.shape.size() <= XNN_MAX_TENSOR_DIMS;
  };
  return suits(node.input(0)) && suits(node.input(1));
}

// Only for nodes that suitsXnn accepts, as both operands are read as floats.
template <typename Setup>
void combineByXnn(Node& node, const XnnOperator& op, Setup setup) {
  const Shape result = broadcast(node.floats(0), node.floats(1));
  // XNNPACK wants dimensions as size_t. The lambda owns copies of both lists, as it may read them
  // after this function has returned.
  const std::vector<size_t> a(node.floats(0).begin(), node.floats(0).end());
  const std::vector<size_t> b(node.floats(1).begin(), node.floats(1).end());
  node.compute({0, 1}, kTfLiteFloat32, result,
               bindXnn(op, [a, b, setup](xnn_operator_t op, const Operands& at) {
                 return setup(op, a.size(), a.data(), b.size(), b.data(), at.input<float>(0),
                              at.input<float>(1), at.result<float>(), nullptr);
               }));
}

/// An operator of XNNPACK's, or `others` where that cannot compute it.
template <typename Create, typename Setup>
Prepare byXnnOr(Create create, Setup setup, const Prepare& others) {
  // This capture also copies `others`, which is only a reference here and may end before the
  // returned function does.
  return [=](Node& node) {
    if (!suitsXnn(node)) return others(node);
    combineByXnn(node, createXnn(create, 0), setup);
  };
}

/// The same with an activation.
template <typename Options, typename Create, typename Setup, typename Function>
Prepare arithmetic(Create create, Setup setup, const Function& function) {
  return [=](Node& node) {
    // XNNPACK gets the activation's range when its operator is created, while the loops below
    // clamp each result.
    const auto [low, high] = limits(node.options<Options>().activation);
    if (suitsXnn(node)) return combineByXnn(node, createXnn(create, low, high, 0), setup);
    // The limits are captured by name because lambdas cannot take structured bindings before
    // C++20.
    combineInto<void, float, int32_t, int64_t>(node, [=, low = low, high = high](auto a, auto b) {
      using Number = decltype(a);
      // The cast brings a wrapped sum back to the operands' type before the comparisons, so that a
      // negative result counts as negative.
      const auto result = static_cast<Number>(function(a, b));
      // With limits of 0 and 6, -2 becomes 0 and 9 becomes 6. A NaN fails both comparisons and
      // stays NaN.
      return result < low ? static_cast<Number>(low) : result > high ? static_cast<Number>(high) : result;
    });
  };
}

/// The quotient of integers, towards zero.
template <typename Number>
Number quotient(Number a, Number b) {
  if constexpr (std::is_integral_v<Number>) {
    // Integer division by zero is undefined in C++, so it throws. Floats skip both checks and give
    // an infinity or NaN.
    if (b == 0) throw std::runtime_error("A network divides an integer by zero");
    // The lowest integer divided by -1 does not fit its type, and the division would trap on x86.
    // Negation that wraps gives the lowest integer back.
    if (b == -1) return static_cast<Number>(-wrapping(a));
  }
  return a / b;
}

// Rounds down. For -7 and 2 the quotient towards zero is -3; the signs differ and -3 * 2 is not
// -7, so one is taken off, which gives -4. For -6 and 2 the division is exact and -3 stays.
template <typename Number>
Number floorQuotient(Number a, Number b) {
  if constexpr (std::is_integral_v<Number>) {
    const Number towardsZero = quotient(a, b);
    return towardsZero - ((a < 0) != (b < 0) && wrapping(towardsZero) * wrapping(b) != wrapping(a));
  } else {
    return std::floor(a / b);
  }
}

/// What remains of `a` has the sign of `b`.
template <typename Number>
Number floorRemainder(Number a, Number b) {
  if constexpr (std::is_integral_v<Number>) {
    // For -7 and 2 the floor quotient is -4, so -7 + 8 leaves 1. For 7 and -2 it is -4 too, and 7
    // - 8 leaves -1.
    return static_cast<Number>(wrapping(a) - wrapping(floorQuotient(a, b)) * wrapping(b));
  } else {
    // The result of std::fmod has the sign of `a`: for -7 and 2 it is -1, so 2 is added and 1
    // remains. A remainder of zero is left alone, or it would become `b`.
    const Number remainder = std::fmod(a, b);
    return remainder != 0 && (remainder < 0) != (b < 0) ? remainder + b : remainder;
  }
}

template <typename Number>
Number power(Number base, Number exponent) {
  if constexpr (std::is_integral_v<Number>) {
    if (exponent < 0) throw std::runtime_error("A network raises an integer to a negative power");
    auto result = wrapping(Number{1});
    // Squares the factor for each binary digit of the exponent and multiplies it in where the
    // digit is 1. For 3 to the power of 5 the factors are 3, 9 and 81, and the result is 3 * 81 =
    // 243. An exponent of 0 leaves 1.
    for (auto factor = wrapping(base); exponent > 0; exponent /= 2, factor *= factor)
      if (exponent % 2 == 1) result *= factor;
    return static_cast<Number>(result);
  } else {
    return std::pow(base, exponent);
  }
}

// Sums a list of operands without broadcasting: each must have the shape and type of the first.
void addAll(Node& node) {
  const Shape& shape = node.input(0).shape;
  std::vector<size_t> operands;
  for (size_t i = 0; i < node.inputs(); ++i) {
    operands.push_back(i);
    if (node.input(i).shape != shape || node.input(i).type != node.input(0).type)
      throw std::runtime_error("its operands differ");
  }
  withNumber<float, int32_t>(node.input(0).type, [&](auto number) {
    using Number = decltype(number);
    node.compute(operands, node.input(0).type, shape,
                 [count = elementCount(shape)](const Operands& at) -> Task {
                   return [=] {
                     auto* to = at.result<Number>();
                     // The first operand is copied and the others are added to it in the result,
                     // so a single operand is just copied.
                     std::copy_n(at.input<Number>(0), count, to);
                     for (size_t operand = 1; operand < at.inputs.size(); ++operand)
                       for (size_t i = 0; i < count; ++i)
                         to[i] = wrapping(to[i]) + wrapping(at.input<Number>(operand)[i]);
                   };
                 });
  });
}

/// Takes each element from the second or the third operand.
void select(Node& node, const Shape& condition) {
  const Value &chosen = node.input(1), &other = node.input(2);
  if (node.input(0).type != kTfLiteBool || chosen.type != other.type)
    throw std::runtime_error("its operands are of the wrong types");
  // Any of the three may be the smaller one, so the result has the broadcast shape of them all.
  const Shape result = broadcast(broadcast(condition, chosen.shape), other.shape);
  withElement(chosen.type, [&](auto element) {
    using Element = decltype(element);
    const auto choose = [](bool first, Element a, Element b) { return first ? a : b; };
    node.compute(
        {0, 1, 2}, chosen.type, result,
        bindElements<Element, Truth, Element, Element>(choose, result, condition, chosen.shape, other.shape));
  });
}

/// A list of conditions chooses whole rows of the first dimension.
void selectRows(Node& node) {
  Shape condition = node.input(0).shape;
  // Broadcasting lines up the last dimensions. For values of shape [3, 4, 5] a condition of shape
  // [3] becomes [3, 1, 1], so each truth covers a row of 4 by 5. The minimum of 1 keeps the
  // dimension when the values are scalars.
  if (condition.size() == 1) condition.resize(std::max<size_t>(node.input(1).shape.size(), 1), 1);
  select(node, condition);
}

}  // namespace

Family combining() {
  using file::Operator;
  const auto larger = [](auto a, auto b) { return std::max(a, b); };
  const auto smaller = [](auto a, auto b) { return std::min(a, b); };
  const auto difference = [](auto a, auto b) { return wrapping(a) - wrapping(b); };
  // The square is right even where the difference wrapped: in 32 bits 3 - 5 is 2^32 - 2, whose
  // square is 4 modulo 2^32.
  const auto squaredDifference = [=](auto a, auto b) { return difference(a, b) * difference(a, b); };
  return {
      {Operator::ADD, arithmetic<file::AddOptions>(xnn_create_add_nd_f32, xnn_setup_add_nd_f32,
                                                   [](auto a, auto b) { return wrapping(a) + wrapping(b); })},
      {Operator::ADD_N, addAll},
      {Operator::ATAN2, pairs<float>([](float y, float x) { return std::atan2(y, x); })},
      {Operator::BITWISE_XOR, pairs<int8_t, uint8_t, int16_t, int32_t>([](auto a, auto b) { return a ^ b; }),
       Quantized::Itself},
      {Operator::DIV, arithmetic<file::DivOptions>(xnn_create_divide_nd_f32, xnn_setup_divide_nd_f32,
                                                   [](auto a, auto b) { return quotient(a, b); })},
      {Operator::EQUAL, comparison<float, int32_t, int64_t, Truth>([](auto a, auto b) { return a == b; })},
      {Operator::FLOOR_DIV, pairs<float, int32_t>([](auto a, auto b) { return floorQuotient(a, b); })},
      {Operator::FLOOR_MOD,
       pairs<float, int32_t, int64_t>([](auto a, auto b) { return floorRemainder(a, b); })},
      {Operator::GREATER, comparison<float, int32_t, int64_t>([](auto a, auto b) { return a > b; })},
      {Operator::GREATER_EQUAL, comparison<float, int32_t, int64_t>([](auto a, auto b) { return a >= b; })},
      {Operator::LESS, comparison<float, int32_t, int64_t>([](auto a, auto b) { return a < b; })},
      {Operator::LESS_EQUAL, comparison<float, int32_t, int64_t>([](auto a, auto b) { return a <= b; })},
      {Operator::LOGICAL_AND, pairs<Truth>([](bool a, bool b) { return a && b; })},
      {Operator::LOGICAL_OR, pairs<Truth>([](bool a, bool b) { return a || b; })},
      {Operator::MAXIMUM,
       byXnnOr(xnn_create_maximum_nd_f32, xnn_setup_maximum_nd_f32, pairs<float, int32_t, int64_t>(larger))},
      {Operator::MINIMUM,
       byXnnOr(xnn_create_minimum_nd_f32, xnn_setup_minimum_nd_f32, pairs<float, int32_t, int64_t>(smaller))},
      {Operator::MUL, arithmetic<file::MulOptions>(xnn_create_multiply_nd_f32, xnn_setup_multiply_nd_f32,
                                                   [](auto a, auto b) { return wrapping(a) * wrapping(b); })},
      {Operator::NOT_EQUAL,
       comparison<float, int32_t, int64_t, Truth>([](auto a, auto b) { return a != b; })},
      {Operator::POW, pairs<float, int32_t>([](auto a, auto b) { return power(a, b); })},
      {Operator::RIGHT_SHIFT, pairs<int8_t, uint8_t, int16_t, int32_t>([](auto a, auto b) {
         // Takes the count modulo the operand's width, as a shift of an int by 32 or by a negative
         // count is undefined. For 8 bits, 9 shifts by 1 and -1 by 7.
         return a >> (b & (8 * sizeof(b) - 1));
       }),
       Quantized::Itself},
      {Operator::SELECT, selectRows, Quantized::Moved},
      {Operator::SELECT_V2, [](Node& node) { select(node, node.input(0).shape); }, Quantized::Moved},
      {Operator::SQUARED_DIFFERENCE,
       byXnnOr(xnn_create_squared_difference_nd_f32, xnn_setup_squared_difference_nd_f32,
               pairs<int32_t, int64_t, float>(squaredDifference))},
      {Operator::SUB,
       arithmetic<file::SubOptions>(xnn_create_subtract_nd_f32, xnn_setup_subtract_nd_f32, difference)},
  };
}

}  // namespace tflite
