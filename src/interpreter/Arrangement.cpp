/*
 * Prepares the operators that reshape, reorder or repeat a tensor. Each function reads shapes and
 * constants from its Node, throws if they don't fit, and mostly ends in arrange(), which gets the
 * result's shape and a View. A View is an offset into the input and a list of loops, each with a
 * count and two steps, first through the result, then through the input. Bitcast and the matrix
 * diagonals bind tasks of their own with node.compute() instead. The table in arrangement() ties
 * the functions to their operators.
 */
#include <algorithm>
#include <cstring>
#include <numeric>
#include <stdexcept>

#include "interpreter/Loops.h"
#include "interpreter/Node.h"
#include "interpreter/Operators.h"
#include "interpreter/Views.h"

/// Operators that give the elements of a tensor another shape or order, whatever their type.
namespace tflite {
namespace {

// Keeps the elements in their order: a single loop advances by one in both the input and the
// result. From {2, 3} to {3, 2} it runs 6 times.
void copy(Node& node, const Shape& shape) {
  const int count = static_cast<int>(elementCount(shape));
  if (elementCount(node.input(0).shape) != elementCount(shape))
    throw std::runtime_error("the new shape has another number of elements");
  arrange(node, shape, {0, {{count, {1, 1}}}});
}

// The shape comes from the second operand if there is one, otherwise from the options. A -1 in it
// stands for whatever size is left over.
void reshape(Node& node) {
  Shape shape = node.has(1) ? node.constantInts(1) : node.options<file::ReshapeOptions>().new_shape;
  const auto open = std::find(shape.begin(), shape.end(), -1);
  if (open != shape.end()) {
    *open = 1;
    // The open dimension counts as 1 here, so this is the product of the others: 12 elements into
    // {3, -1} give 12 / 3 = 4. A remainder is lost in the division, but copy() then finds the
    // counts unequal: 10 elements would become {3, 3}. If another dimension is 0, the open one
    // stays 1 and nothing is divided by zero.
    const size_t others = elementCount(shape);
    if (others != 0) *open = static_cast<int>(elementCount(node.input(0).shape) / others);
  }
  copy(node, shape);
}

void squeeze(Node& node) {
  const Shape& shape = node.input(0).shape;
  const std::vector<int> chosen = node.options<file::SqueezeOptions>().squeeze_dims;
  std::vector<bool> dropped(shape.size());
  // Without chosen dimensions, all of size 1 go: {1, 3, 1} becomes {3}. A chosen one is dropped
  // whatever its size; if {2, 3} loses its 3, copy() refuses because 6 elements don't fit {2}.
  for (size_t i = 0; i < shape.size(); ++i) dropped[i] = chosen.empty() && shape[i] == 1;
  for (const int axis : chosen) dropped[dimensionOf(axis, shape)] = true;

  Shape result;
  for (size_t i = 0; i < shape.size(); ++i)
    if (!dropped[i]) result.push_back(shape[i]);
  copy(node, result);
}

void expandDims(Node& node) { copy(node, expanded(node.input(0).shape, node.constantInt(1))); }

/// Elements of another size share the bytes of the last dimension.
void bitcast(Node& node) {
  const Value& input = node.input(0);
  const TfLiteType type = node.output().type;
  const size_t from = elementSize(input.type), to = elementSize(type);
  if (from == 0 || to == 0) throw std::runtime_error("it does not support the type of its operand");
  Shape shape = input.shape;
  // Smaller elements need a new last dimension: {2, 3} of 4 bytes becomes {2, 3, 4} of 1 byte. The
  // other way, the last dimension must make up exactly one larger element and disappears: {2, 4}
  // of 1 byte becomes {2} of 4 bytes.
  if (from > to) shape.push_back(static_cast<int>(from / to));
  if (from < to) {
    if (shape.empty() || shape.back() * from != to)
      throw std::runtime_error("its types do not fit its shape");
    shape.pop_back();
  }
  node.compute({0}, type, shape, [bytes = input.bytes()](const Operands& at) -> Task {
    return [=] { std::memcpy(at.outputs[0], at.inputs[0], bytes); };
  });
}

void transpose(Node& node) {
  const Shape& shape = node.input(0).shape;
  const std::vector<int> order = node.constantInts(1);
  std::vector<int> every(shape.size());
  std::iota(every.begin(), every.end(), 0);
  // The lengths are compared first because this form of is_permutation takes the second range to
  // be as long as the first. The order must name each dimension exactly once.
  if (order.size() != every.size() || !std::is_permutation(order.begin(), order.end(), every.begin()))
    throw std::runtime_error("its order of dimensions does not fit the input");

  // Dimension i of the result is dimension order[i] of the input: {2, 3, 4} with the order {2, 0,
  // 1} becomes {4, 2, 3}.
  Shape result;
  for (const int axis : order) result.push_back(shape[axis]);
  arrange(node, result, reordered(shape, order));
}

// Starts at the far end of each reversed dimension and walks backwards. For {2, 3} reversed along
// 1, the offset is 2 and the step -1, so the elements are read as 2, 1, 0, 5, 4, 3.
void reverse(Node& node) {
  const Shape& shape = node.input(0).shape;
  std::vector<ptrdiff_t> from = distances(shape);
  ptrdiff_t offset = 0;
  for (const int axis : node.constantInts(1)) {
    const size_t dimension = dimensionOf(axis, shape);
    // A negative step marks a dimension that is already reversed.
    if (from[dimension] < 0) throw std::runtime_error("it names a dimension twice");
    offset += (shape[dimension] - 1) * from[dimension];
    from[dimension] = -from[dimension];
  }
  arrange(node, shape, {offset, loopsOver(shape, from)});
}

void tile(Node& node) {
  const Shape& shape = node.input(0).shape;
  const std::vector<int> times = node.constantInts(1);
  if (times.size() != shape.size() || std::any_of(times.begin(), times.end(), [](int n) { return n < 0; }))
    throw std::runtime_error("its numbers do not fit the input");
  Shape result;
  // Multiplied in 64 bits, so the product can't overflow before dimension() receives it.
  for (size_t i = 0; i < shape.size(); ++i) result.push_back(dimension(int64_t{shape[i]} * times[i]));

  const std::vector<ptrdiff_t> from = distances(shape), to = distances(result);
  View view;
  // Each dimension gets two loops: one over the repeats, which returns to the same input, and one
  // over the input's own elements. For {2} repeated 3 times, the first moves by 2 in the result
  // and by 0 in the input.
  for (size_t i = 0; i < shape.size(); ++i) {
    view.loops.push_back({times[i], {to[i] * shape[i], 0}});
    view.loops.push_back({shape[i], {to[i], from[i]}});
  }
  arrange(node, result, view);
}

/// Repeats operand `from` to fill a shape.
void repeat(Node& node, size_t from, const Shape& result) {
  const Shape& shape = node.input(from).shape;
  // The input may be stretched but must not enlarge the shape: {3} fits {2, 3}, while {2, 3} does
  // not fit {1, 3}.
  if (broadcast(shape, result) != result) throw std::runtime_error("its input does not fit the shape");
  arrange(node, result, {0, loopsOver(result, repeatedDistances(shape, result))}, from);
}

void broadcastTo(Node& node) { repeat(node, 0, node.constantInts(1)); }

void fill(Node& node) {
  // Here the shape is operand 0 and the number operand 1, the reverse of broadcastTo().
  if (elementCount(node.input(1).shape) != 1) throw std::runtime_error("it fills with more than one number");
  repeat(node, 1, node.constantInts(0));
}

/// The shape of an image that can be cut into blocks, and the length of a block's side.
std::pair<Shape, int> blocks(const Node& node, int size) {
  const Shape& shape = node.input(0).shape;
  // Sizes below 1 are refused here because both callers divide by the size.
  if (shape.size() != 4 || size < 1) throw std::runtime_error("it needs an image and a size of blocks");
  return {shape, size};
}

void spaceToDepth(Node& node) {
  const auto [shape, size] = blocks(node, node.options<file::SpaceToDepthOptions>().block_size);
  if (shape[1] % size != 0 || shape[2] % size != 0)
    throw std::runtime_error("its blocks do not fit the image");
  // The image is seen with six dimensions, height and width each split into blocks and places
  // within a block. The order brings both places next to the channels, where they merge into one
  // dimension: {1, 4, 4, 3} with blocks of 2 becomes {1, 2, 2, 12}.
  const int height = shape[1] / size, width = shape[2] / size;
  arrange(node, {shape[0], height, width, dimension(int64_t{size} * size * shape[3])},
          reordered({shape[0], height, size, width, size, shape[3]}, {0, 1, 3, 2, 4, 5}));
}

void depthToSpace(Node& node) {
  const auto [shape, size] = blocks(node, node.options<file::DepthToSpaceOptions>().block_size);
  if (shape[3] % (int64_t{size} * size) != 0) throw std::runtime_error("its blocks do not fit the channels");
  // Undoes spaceToDepth(): {1, 2, 2, 12} with blocks of 2 becomes {1, 4, 4, 3}. The same order
  // serves both ways, since it only swaps dimensions 2 and 3.
  const int channels = shape[3] / size / size;
  arrange(node,
          {shape[0], dimension(int64_t{size} * shape[1]), dimension(int64_t{size} * shape[2]), channels},
          reordered({shape[0], shape[1], shape[2], size, size, channels}, {0, 1, 3, 2, 4, 5}));
}

/// Puts the rows of the last operand on the diagonals of matrices. The first one, if another, has the rest.
void setDiagonals(Node& node, const Shape& shape) {
  // A single operand holds just the diagonals, and the rest of the matrices is filled with zeros.
  const std::vector<size_t> operands = node.inputs() > 1 ? std::vector<size_t>{0, 1} : std::vector<size_t>{0};
  const Value& diagonals = node.input(operands.back());
  const size_t rank = shape.size();
  if (rank < 2) throw std::runtime_error("it needs matrices");
  const size_t rows = shape[rank - 2], columns = shape[rank - 1], length = std::min(rows, columns);
  // One row of diagonals per matrix, as long as its shorter side: matrices {2, 3, 4} need
  // diagonals {2, 3}.
  Shape expected(shape.begin(), shape.end() - 1);
  expected.back() = static_cast<int>(length);
  if (diagonals.shape != expected || diagonals.type != node.input(0).type)
    throw std::runtime_error("its diagonals do not fit the matrices");
  withElement(diagonals.type, [&](auto element) {
    using Element = decltype(element);
    const auto bind = [=, size = elementCount(shape)](const Operands& at) -> Task {
      return [=, to = at.result<Element>()] {
        if (at.inputs.size() > 1)
          std::copy_n(at.input<Element>(0), size, to);
        else
          std::fill_n(to, size, Element{0});
        // The diagonals are read without gaps, matrix after matrix. A step of columns + 1 goes one
        // row down and one column right, so a 3 by 4 matrix is written at 0, 5 and 10.
        const auto* from = at.input<Element>(at.inputs.size() - 1);
        for (size_t matrix = 0; matrix < size; matrix += rows * columns)
          for (size_t i = 0; i < length; ++i) to[matrix + i * (columns + 1)] = *from++;
      };
    };
    node.compute(operands, diagonals.type, shape, bind);
  });
}

void diagonalMatrix(Node& node) {
  Shape shape = node.input(0).shape;
  // The last dimension becomes both sides of a square: {2, 3} gives {2, 3, 3}. A scalar keeps its
  // empty shape, which setDiagonals() refuses.
  if (!shape.empty()) shape.push_back(shape.back());
  setDiagonals(node, shape);
}

}  // namespace

Family arrangement() {
  using file::Operator;
  // DENSIFY is a plain copy in the input's own shape. BITCAST alone is marked Itself, and
  // MATRIX_DIAG leaves the third field to its default.
  return {
      {Operator::BITCAST, bitcast, Quantized::Itself},
      {Operator::BROADCAST_TO, broadcastTo, Quantized::Moved},
      {Operator::DENSIFY, [](Node& node) { copy(node, node.input(0).shape); }, Quantized::Moved},
      {Operator::DEPTH_TO_SPACE, depthToSpace, Quantized::Moved},
      {Operator::EXPAND_DIMS, expandDims, Quantized::Moved},
      {Operator::FILL, fill, Quantized::Moved},
      {Operator::MATRIX_DIAG, diagonalMatrix},
      {Operator::MATRIX_SET_DIAG, [](Node& node) { setDiagonals(node, node.input(0).shape); },
       Quantized::Moved},
      {Operator::RESHAPE, reshape, Quantized::Moved},
      {Operator::REVERSE_V2, reverse, Quantized::Moved},
      {Operator::SPACE_TO_DEPTH, spaceToDepth, Quantized::Moved},
      {Operator::SQUEEZE, squeeze, Quantized::Moved},
      {Operator::TILE, tile, Quantized::Moved},
      {Operator::TRANSPOSE, transpose, Quantized::Moved},
  };
}

}  // namespace tflite
