#pragma once

#include "interpreter/Loops.h"
#include "interpreter/Node.h"

/// Tensors whose elements lie elsewhere, in another order.
namespace tflite {

/// Where a result begins in its source, and the loops that fill it.
struct View {
  ptrdiff_t offset = 0;
  Loops<2> loops;
};

/// What lies between `begin` and `begin + size` along each dimension.
View part(const Shape& shape, const std::vector<int>& begin, const Shape& size);

/// The dims of `shape` in another order.
View reordered(const Shape& shape, const std::vector<int>& order);

/// Adds a step that makes the value `to` of elements of `from`, as they are.
void arrange(Graph& graph, int from, int to, const Shape& shape, const View& view);
/// The same for the first output of a node, made of its operand `from`.
void arrange(Node& node, const Shape& shape, const View& view, size_t from = 0);

/// A number of a list that the network computes: how far a view begins along one dimension.
struct Start {
  size_t place;        ///< In the list.
  ptrdiff_t distance;  ///< Between neighbours there.
  int64_t end;         ///< What the number must be less than.
  bool mayBeNegative;  ///< Then it counts from the end.
};
/// The same with a view whose offset is to be moved on by the numbers of the operand `list`.
void arrange(Node& node, const Shape& shape, const View& view, size_t list, const std::vector<Start>& starts);

/// An index that a network computed, which must be less than `end`.
template <typename Index>
size_t checked(Index index, size_t end) {
  if (index < 0 || static_cast<uint64_t>(index) >= end)
    throw std::runtime_error("A network has computed the index " + std::to_string(index) + " of " +
                             std::to_string(end) + " elements");
  return static_cast<size_t>(index);
}

/// A shape with one more dim, of one element. The axis counts the new dims.
Shape expanded(Shape shape, int axis);

}  // namespace tflite
