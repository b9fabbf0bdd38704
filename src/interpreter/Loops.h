#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <stdexcept>
#include <type_traits>
#include <utility>
#include <vector>

#include "interpreter/Graph.h"

/// Nested loops over the elements of several tensors at once: what most operators are that XNNPACK lacks.
namespace tflite {

/// One loop: how often it runs, and how far apart neighbours lie in each tensor. The first is the result.
template <size_t Tensors>
struct Loop {
  int count;
  std::array<ptrdiff_t, Tensors> steps;
};
/// Outermost first.
template <size_t Tensors>
using Loops = std::vector<Loop<Tensors>>;

/// How far apart neighbours lie along each dim. Throws for shapes that are too large, as `elementCount` does.
std::vector<ptrdiff_t> distances(const Shape& shape);

/// The same for a tensor that is repeated to fill `result`: 0 along the dims where it has one element.
std::vector<ptrdiff_t> repeatedDistances(const Shape& shape, const Shape& result);

/// The shape of a result whose operands are repeated along dims where they have one element.
Shape broadcast(const Shape& a, const Shape& b);

/// The loops that fill a dense result of that shape, with its neighbours that far apart in each operand.
template <typename... Distances>
Loops<1 + sizeof...(Distances)> loopsOver(const Shape& result, const Distances&... operands) {
  const std::vector<ptrdiff_t> to = distances(result);
  Loops<1 + sizeof...(Distances)> loops;
  for (size_t i = 0; i < result.size(); ++i) loops.push_back({result[i], {to[i], operands[i]...}});
  return loops;
}

/// Drops loops that run once and joins those that run on where the one inside them ends.
template <size_t Tensors>
Loops<Tensors> joined(const Loops<Tensors>& loops) {
  Loops<Tensors> joined;
  for (const Loop<Tensors>& loop : loops) {
    if (loop.count == 1) continue;
    const auto runsOn = [&](const Loop<Tensors>& outer) {
      for (size_t i = 0; i < Tensors; ++i)
        if (outer.steps[i] != loop.count * loop.steps[i]) return false;
      return true;
    };
    if (!joined.empty() && runsOn(joined.back()))
      joined.back() = {joined.back().count * loop.count, loop.steps};
    else
      joined.push_back(loop);
  }
  return joined;
}

/// Calls `row(innermost loop, pointers...)` for each run of the innermost loop.
template <size_t Tensors, typename Row, typename... Elements>
void forEachRow(const Loop<Tensors>* loop, const Loop<Tensors>* innermost, const Row& row,
                Elements*... elements) {
  if (loop == innermost) return row(*loop, elements...);
  for (int i = 0; i < loop->count; ++i) {
    forEachRow(loop + 1, innermost, row, elements...);
    size_t tensor = 0;
    ((elements += loop->steps[tensor++]), ...);
  }
}

template <typename Output, typename... Inputs, typename Function, size_t... I>
void computeElements(const Function& function, const Loops<1 + sizeof...(Inputs)>& loops, const Operands& at,
                     std::index_sequence<I...>) {
  const auto row = [&](const Loop<1 + sizeof...(Inputs)>& loop, Output* to, const Inputs*... from) {
    if (((loop.steps[1 + I] == 1) && ...))
      for (int i = 0; i < loop.count; ++i) to[i] = function(from[i]...);
    else
      for (int i = 0; i < loop.count; ++i) to[i] = function(from[i * loop.steps[1 + I]]...);
  };
  forEachRow(loops.data(), &loops.back(), row, at.result<Output>(), at.input<Inputs>(I)...);
}

/// Each element of the result is `function` of one element of each operand, which are repeated to fill it.
template <typename Output, typename... Inputs, typename Function, typename... Shapes>
Bind bindElements(const Function& function, const Shape& result, const Shapes&... operands) {
  static_assert(sizeof...(Inputs) == sizeof...(Shapes));
  auto loops = joined(loopsOver(result, repeatedDistances(operands, result)...));
  if (loops.empty()) loops.push_back({1, {}});
  return [function, loops](const Operands& at) -> Task {
    return [function, loops, at] {
      computeElements<Output, Inputs...>(function, loops, at, std::index_sequence_for<Inputs...>());
    };
  };
}

/// A bool of a tensor. In a damaged one, it can be another byte than 0 or 1.
struct Truth {
  Truth(bool value = false) : byte(value) {}
  operator bool() const { return byte != 0; }
  uint8_t byte;
};

template <typename Number>
constexpr TfLiteType typeOf() {
  if (std::is_same_v<Number, Truth>) return kTfLiteBool;
  if (std::is_same_v<Number, float>) return kTfLiteFloat32;
  if (std::is_same_v<Number, int32_t>) return kTfLiteInt32;
  if (std::is_same_v<Number, int64_t>) return kTfLiteInt64;
  if (std::is_same_v<Number, int16_t>) return kTfLiteInt16;
  if (std::is_same_v<Number, int8_t>) return kTfLiteInt8;
  if (std::is_same_v<Number, uint8_t>) return kTfLiteUInt8;
  return kTfLiteNoType;
}

/// The number itself, or an integer without a sign: what a network adds up may wrap around.
template <typename Number>
auto wrapping(Number number) {
  if constexpr (std::is_same_v<Number, int32_t> || std::is_same_v<Number, int64_t>)
    return static_cast<std::make_unsigned_t<Number>>(number);
  else
    return number;
}

/// Calls `action` with a number of the type, which must be one of `Numbers`.
template <typename... Numbers, typename Action>
void withNumber(TfLiteType type, const Action& action) {
  if (!((typeOf<Numbers>() == type && (action(Numbers()), true)) || ...))
    throw std::runtime_error("it does not support the type of its operand");
}

/// Calls `action` with an integer as large as an element of the type, for what moves elements as they are.
template <typename Action>
void withElement(TfLiteType type, const Action& action) {
  switch (elementSize(type)) {
    case 1:
      return action(uint8_t());
    case 2:
      return action(uint16_t());
    case 4:
      return action(uint32_t());
    case 8:
      return action(uint64_t());
    default:
      throw std::runtime_error("it does not support the type of its operand");
  }
}

/// A tensor as rows along one dimension: neighbours there are `inner` elements apart.
struct Rows {
  size_t outer;
  size_t length;
  size_t inner;
};
Rows rowsAlong(size_t dimension, const Shape& shape);

}  // namespace tflite
