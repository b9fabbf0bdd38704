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

/// A shape with one more dim, of one element. The axis counts the new dims.
Shape expanded(Shape shape, int axis);

}  // namespace tflite
