/*
 * Computes results that need only shapes or constants, so the steps name no operands to
 * node.compute. Integers pass through setIntegers, which picks the output's integer type, to
 * setNumbers, which copies them into the result.
 */
#include <algorithm>
#include <cmath>
#include <cstring>
#include <stdexcept>

#include "interpreter/Loops.h"
#include "interpreter/Node.h"
#include "interpreter/Operators.h"

/// Operators whose results follow from shapes and other constants, before a network runs.
namespace tflite {
namespace {

template <typename Number>
void setNumbers(Node& node, const Shape& shape, const LargeVector<Number>& numbers) {
  // Both lambdas refer to the caller's vector, which may be a temporary, so the step must run
  // while that vector still lives.
  node.compute({}, typeOf<Number>(), shape, [&numbers](const Operands& at) -> Task {
    return [&numbers, to = at.result<Number>()] { std::copy(numbers.begin(), numbers.end(), to); };
  });
}

/// 32-bit or 64-bit integers, as the output has them.
void setIntegers(Node& node, const Shape& shape, const std::vector<int>& integers) {
  withNumber<int32_t, int64_t>(node.output().type, [&](auto number) {
    setNumbers(node, shape, LargeVector<decltype(number)>(integers.begin(), integers.end()));
  });
}

void setList(Node& node, const std::vector<int>& integers) {
  setIntegers(node, {static_cast<int>(integers.size())}, integers);
}

void shape(Node& node) { setList(node, node.input(0).shape); }
void rank(Node& node) { setIntegers(node, {}, {static_cast<int>(node.input(0).shape.size())}); }
void broadcastArgs(Node& node) { setList(node, broadcast(node.constantInts(0), node.constantInts(1))); }

void zerosLike(Node& node) {
  const Value& input = node.input(0);
  node.compute({}, input.type, input.shape, [bytes = input.bytes()](const Operands& at) -> Task {
    // Zero bytes mean zero for integers and IEEE floats alike.
    return [=] { std::memset(at.outputs[0], 0, bytes); };
  });
}

/// From the first number up or down to the second one, which is not reached, in steps of the third.
void range(Node& node) {
  withNumber<float, int32_t, int64_t>(node.output().type, [&](auto number) {
    using Number = decltype(number);
    const auto operand = [&](size_t i) {
      if (node.output().type == kTfLiteFloat32) return static_cast<double>(*node.constantFloats(i, 1));
      return static_cast<double>(node.constantInt(i));
    };
    const double first = operand(0), step = operand(2);
    // From 0 to 10 by 3 this is ceil(3.33) = 4 numbers: 0, 3, 6, 9. From 5 to 0 by -2 it is 3: 5,
    // 3, 1.
    const double count = std::ceil((operand(1) - first) / step);
    // The negated comparison also catches NaN, which comes of 0 / 0 when both ends are equal and
    // the step is zero.
    if (!(count < std::numeric_limits<int>::max())) throw std::runtime_error("its range has no end");
    // A step that leads away from the end gives a negative count, which becomes an empty list.
    LargeVector<Number> numbers(static_cast<size_t>(std::max(count, 0.0)));
    // Multiplying by the index keeps rounding errors from piling up as they would in a running
    // sum.
    for (size_t i = 0; i < numbers.size(); ++i) numbers[i] = static_cast<Number>(first + i * step);
    setNumbers(node, {static_cast<int>(numbers.size())}, numbers);
  });
}

}  // namespace

Family constants() {
  using file::Operator;
  return {
      {Operator::BROADCAST_ARGS, broadcastArgs}, {Operator::RANGE, range},
      {Operator::RANK, rank, Quantized::Itself}, {Operator::SHAPE, shape, Quantized::Itself},
      {Operator::ZEROS_LIKE, zerosLike},
  };
}

}  // namespace tflite
