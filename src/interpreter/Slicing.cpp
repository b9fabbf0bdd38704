/*
 * Cuts tensors into parts and joins them without changing an element. Slices and splits are
 * described as views, that is an offset and a distance for each dim of the result, and handed to
 * arrange; where the network computes the begin, a list of starts goes along. The split operators
 * differ in how they find their sizes and share cut(). Concatenation and packing work out a shape
 * and share join(), which copies rows of bytes.
 */
#include <algorithm>
#include <cstring>
#include <numeric>
#include <stdexcept>

#include "interpreter/Loops.h"
#include "interpreter/Node.h"
#include "interpreter/Operators.h"
#include "interpreter/Views.h"

/// Operators that cut tensors into parts, and those that join them.
namespace tflite {
namespace {

/// A slice of a constant size that begins where the network says.
void sliceAnywhere(Node& node, const Shape& size) {
  const Shape& shape = node.input(0).shape;
  // The view begins at zero in all dims, since the real begin is known only when the network runs.
  const View view = part(shape, std::vector<int>(shape.size()), size);
  const std::vector<ptrdiff_t> source = distances(shape);
  std::vector<Start> starts;
  // The third entry counts the begins at which the slice still fits: 4 of 10 elements can begin at
  // 0 to 6, which are 10 - 4 + 1 = 7 places.
  for (size_t i = 0; i < shape.size(); ++i)
    starts.push_back({i, source[i], int64_t{shape[i]} - size[i] + 1, false});
  arrange(node, size, view, 1, starts);
}

void slice(Node& node) {
  const Shape& shape = node.input(0).shape;
  Shape size = node.constantInts(2);
  // A size of -1 reaches to the end of the dim and so depends on the begin. Such a slice needs a
  // constant begin, as the shape of the result must be known here.
  const bool isWhole = std::find(size.begin(), size.end(), -1) == size.end();
  if (elementCount(node.input(1).shape) != shape.size() || size.size() != shape.size())
    throw std::runtime_error("its slice does not fit the input");
  if (!node.input(1).constant && isWhole) return sliceAnywhere(node, size);
  const std::vector<int> begin = node.constantInts(1);
  // With a dim of 10 and a begin of 3, -1 becomes 7. The clamp keeps the size between 0 and the
  // dim.
  for (size_t i = 0; i < shape.size(); ++i)
    if (size[i] == -1) size[i] = shape[i] - std::clamp(begin[i], 0, shape[i]);
  arrange(node, size, part(shape, begin, size));
}

/// Slices as NumPy does. The masks have a bit for each entry of the slice. The network may compute which
/// single elements are taken, but not how many.
void stridedSlice(Node& node) {
  const auto options = node.options<file::StridedSliceOptions>();
  const Shape& shape = node.input(0).shape;
  const std::vector<int> strides = node.constantInts(3);
  const bool isKnown = node.input(1).constant && node.input(2).constant;
  // If the values are not known yet, zeros take their place. They give the lists their length, and
  // the loop below does not use them as positions.
  const auto sides = [&](size_t operand) {
    return isKnown ? node.constantInts(operand) : std::vector<int>(elementCount(node.input(operand).shape));
  };
  const std::vector<int> begin = sides(1), end = sides(2);
  // The masks are ints, so the limit of 31 entries keeps the shifts below off the sign bit.
  if (begin.size() != end.size() || begin.size() != strides.size() || begin.size() > 31)
    throw std::runtime_error("its slice has no valid size");

  const std::vector<ptrdiff_t> source = distances(shape);
  Shape result;
  std::vector<ptrdiff_t> from;
  std::vector<Start> starts;
  ptrdiff_t offset = 0;
  size_t axis = 0;
  // Takes dims of the input whole, from `axis` up to `last`. `axis` is the next dim of the input
  // that no entry has used, and it does not go back.
  const auto keepUntil = [&](size_t last) {
    for (; axis < last; ++axis) {
      result.push_back(shape[axis]);
      from.push_back(source[axis]);
    }
  };
  for (size_t i = 0; i < begin.size(); ++i) {
    const auto isSet = [i](int mask) { return (mask >> i & 1) != 0; };
    if (isSet(options.ellipsis_mask)) {
      size_t later = 0;
      // Counts the later entries that use up a dim of the input; new axes do not. With 4 dims and
      // one such entry behind the ellipsis, dims up to the third are kept whole.
      for (size_t j = i + 1; j < begin.size(); ++j) later += (options.new_axis_mask >> j & 1) == 0;
      // Without this test the unsigned subtraction would wrap around when more entries follow than
      // there are dims.
      if (later < shape.size()) keepUntil(shape.size() - later);
      continue;
    }
    if (isSet(options.new_axis_mask)) {
      result.push_back(1);
      // A new axis has one element, so its distance does not matter, and it uses no dim of the
      // input.
      from.push_back(0);
      continue;
    }
    if (axis == shape.size() || strides[i] == 0) throw std::runtime_error("its slice does not fit the input");

    const int64_t size = shape[axis];
    // A single element leaves no dim in the result, so its place may come later without changing
    // the shape. It adds nothing to `offset` here.
    if (!isKnown && isSet(options.shrink_axis_mask) && !isSet(options.begin_mask)) {
      starts.push_back({i, source[axis++], size, true});
      continue;
    }
    // Other entries must take their dim whole, with both sides masked, because the shape would
    // otherwise depend on computed values.
    if (!isKnown && !(isSet(options.begin_mask) && isSet(options.end_mask)))
      throw std::runtime_error("the network computes the size of its slice");
    const int64_t step = strides[i];
    const auto place = [&](int64_t index, int64_t low, int64_t high) {
      return std::clamp(index < 0 ? index + size : index, low, high);
    };
    // With 5 elements the sides lie between 0 and 5 when going forwards, and between -1 and 4 when
    // going backwards, where -1 is the end behind element 0.
    const int64_t lowest = step > 0 ? 0 : -1;  // both sides of a slice lie between these
    const int64_t highest = lowest + size;
    if (isSet(options.shrink_axis_mask)) {
      // The clamp goes one beyond the dim on both sides, so that a wrong index stays recognizable.
      // With 5 elements, -1 becomes 4, while -6 becomes -1 and 5 stays 5, and both of these are
      // refused.
      const int64_t index = isSet(options.begin_mask) ? 0 : place(begin[i], -1, size);
      if (index < 0 || index == size) throw std::runtime_error("its slice lies outside the input");
      offset += index * source[axis++];
      continue;
    }
    const int64_t first =
        isSet(options.begin_mask) ? (step > 0 ? lowest : highest) : place(begin[i], lowest, highest);
    const int64_t last = isSet(options.end_mask)
                             ? (step > 0 ? highest : lowest)
                             : place(options.offset ? first + end[i] : end[i], lowest, highest);
    // Rounds up, as a partial step still takes an element. From 1 to 6 by 2 it is (5 + 1) / 2 = 3
    // elements, and from 4 to -1 by -2 it is -6 / -2 = 3. If the end lies before the begin, the
    // count can be negative and becomes 0 below.
    const int64_t count = step > 0 ? (last - first + step - 1) / step : (last - first + step + 1) / step;
    result.push_back(static_cast<int>(std::max<int64_t>(count, 0)));
    from.push_back(step * source[axis]);
    offset += first * source[axis++];
  }
  // Dims behind the last entry are kept whole, as if an ellipsis stood there.
  keepUntil(shape.size());
  const View view{offset, loopsOver(result, from)};
  if (starts.empty())
    arrange(node, result, view);
  else
    arrange(node, result, view, 1, starts);
}

/// Cuts an operand into one part for each output. `shapeOf` makes the output's shape of that of the part.
template <typename ShapeOf>
void cut(Node& node, size_t operand, int axis, const std::vector<int>& sizes, const ShapeOf& shapeOf) {
  const Shape& shape = node.input(operand).shape;
  const size_t dimension = dimensionOf(axis, shape);
  if (sizes.size() != node.outputs() ||
      std::accumulate(sizes.begin(), sizes.end(), int64_t{0}) != shape[dimension])
    throw std::runtime_error("its outputs do not fit the input");
  std::vector<int> begin(shape.size());
  // `begin` moves on by the size of the part just made, so the parts follow each other without
  // gaps.
  for (size_t i = 0; i < sizes.size(); begin[dimension] += sizes[i++]) {
    Shape size = shape;
    size[dimension] = sizes[i];
    arrange(node.graph(), node.inputIndex(operand), node.outputIndex(i), shapeOf(size),
            part(shape, begin, size));
  }
}

const Shape& asItIs(const Shape& shape) { return shape; }

void split(Node& node) {
  const Shape& shape = node.input(1).shape;
  const int axis = node.constantInt(0);
  const int parts = static_cast<int>(node.outputs());
  // The division drops a remainder, which cut() then notices: 10 elements in 3 parts give 3 * 3 =
  // 9, and it throws.
  cut(node, 1, axis, std::vector<int>(parts, shape[dimensionOf(axis, shape)] / parts), asItIs);
}

void splitV(Node& node) {
  const Shape& shape = node.input(0).shape;
  const int axis = node.constantInt(2);
  std::vector<int> sizes = node.constantInts(1);
  const auto open = std::find(sizes.begin(), sizes.end(), -1);
  // The sum starts at 1 to cancel the -1 that is still in the list. For {2, -1, 3} and a dim of 10
  // it is 5, which leaves 5 for the open part.
  if (open != sizes.end())
    *open = static_cast<int>(shape[dimensionOf(axis, shape)] -
                             std::accumulate(sizes.begin(), sizes.end(), int64_t{1}));
  cut(node, 0, axis, sizes, asItIs);
}

void unpack(Node& node) {
  const int axis = node.options<file::UnpackOptions>().axis;
  const auto dimension = static_cast<ptrdiff_t>(dimensionOf(axis, node.input(0).shape));
  // The parts have a length of 1 along the dimension, so it can be dropped without changing the
  // number of elements. cut() also ensures that there are as many outputs as entries.
  cut(node, 0, axis, std::vector<int>(node.outputs(), 1), [dimension](Shape shape) {
    shape.erase(shape.begin() + dimension);
    return shape;
  });
}

/// Makes `shape` of all operands: of a row of each in turn, with the dims from `axis` on.
void join(Node& node, const Shape& shape, size_t axis) {
  std::vector<size_t> operands, rows;
  const size_t count = elementCount({shape.begin(), shape.begin() + static_cast<ptrdiff_t>(axis)});
  for (size_t i = 0; i < node.inputs(); ++i) {
    if (node.input(i).type != node.input(0).type) throw std::runtime_error("its operands differ");
    operands.push_back(i);
    // Bytes that an operand adds to each row of the result: floats of {2, 3} and {2, 5} joined
    // along axis 1 give 2 rows of 12 and 20 bytes. The maximum avoids dividing by zero if a dim
    // before the axis is 0; nothing is copied then.
    rows.push_back(node.input(i).bytes() / std::max<size_t>(count, 1));
  }
  node.compute(operands, node.input(0).type, shape, [count, rows](const Operands& at) -> Task {
    return [at, count, rows] {
      auto* to = at.result<uint8_t>();
      for (size_t row = 0; row < count; ++row)
        for (size_t i = 0; i < rows.size(); to += rows[i++])
          std::memcpy(to, at.input<uint8_t>(i) + row * rows[i], rows[i]);
    };
  });
}

void concatenation(Node& node) {
  const auto options = node.options<file::ConcatenationOptions>();
  if (options.activation != file::Activation::None) throw std::runtime_error("it supports no activation");
  Shape shape = node.input(0).shape;
  const size_t axis = dimensionOf(options.axis, shape);
  int64_t length = 0;
  for (size_t i = 0; i < node.inputs(); ++i) {
    const Shape& part = node.input(i).shape;
    // Takes over the operand's own length along the axis, so that the comparison below covers just
    // the rank and the other dims.
    if (part.size() == shape.size()) shape[axis] = part[axis];
    if (part != shape) throw std::runtime_error("the shapes of its operands do not fit");
    length += part[axis];
  }
  shape[axis] = dimension(length);
  join(node, shape, axis);
}

void pack(Node& node) {
  const int axis = node.options<file::PackOptions>().axis;
  Shape shape = expanded(node.input(0).shape, axis);
  for (size_t i = 0; i < node.inputs(); ++i)
    if (node.input(i).shape != node.input(0).shape) throw std::runtime_error("its operands differ");
  // The axis counts the dims of the result, hence the lookup in the expanded shape. Two operands
  // of {3, 4} packed along axis 1 give {3, 2, 4}.
  const size_t dimension = dimensionOf(axis, shape);
  shape[dimension] = static_cast<int>(node.inputs());
  join(node, shape, dimension);
}

}  // namespace

Family slicing() {
  using file::Operator;
  return {
      {Operator::CONCATENATION, concatenation, Quantized::Moved},
      {Operator::PACK, pack, Quantized::Moved},
      {Operator::SLICE, slice, Quantized::Moved},
      {Operator::SPLIT, split, Quantized::Moved},
      {Operator::SPLIT_V, splitV, Quantized::Moved},
      {Operator::STRIDED_SLICE, stridedSlice, Quantized::Moved},
      {Operator::UNPACK, unpack, Quantized::Moved},
  };
}

}  // namespace tflite
