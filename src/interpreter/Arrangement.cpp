#include <algorithm>
#include <cstring>
#include <numeric>
#include <stdexcept>

#include "interpreter/Loops.h"
#include "interpreter/Node.h"
#include "interpreter/Operators.h"

/// Operators that compute nothing but where each element goes, whatever its type.
namespace tflite {
namespace {

template <typename Element>
void copyRow(const Loop<2>& loop, Element* to, const Element* from) {
  if (loop.steps[0] == 1 && loop.steps[1] == 1)
    std::memcpy(to, from, loop.count * sizeof(Element));
  else
    for (int i = 0; i < loop.count; ++i) to[i * loop.steps[0]] = from[i * loop.steps[1]];
}

/// Where a result begins in the source and the loops that fill it.
struct View {
  ptrdiff_t offset = 0;
  Loops<2> loops;
};

template <typename Element>
Bind bindCopy(const View& view) {
  Loops<2> loops = joined(view.loops);
  std::stable_sort(loops.begin(), loops.end(), [](const Loop<2>& a, const Loop<2>& b) {
    return a.count < b.count;  // the longest inside
  });
  if (loops.empty()) loops.push_back({1, {1, 1}});
  return [offset = view.offset, loops](const Operands& at) -> Task {
    return [from = at.input<Element>(0) + offset, to = at.result<Element>(), loops] {
      forEachRow(loops.data(), &loops.back(), copyRow<Element>, to, from);
    };
  };
}

void arrange(Node& node, const Shape& shape, const View& view) {
  const TfLiteType type = node.input(0).type;
  switch (elementSize(type)) {
    case 1:
      return node.compute({0}, type, shape, bindCopy<uint8_t>(view));
    case 2:
      return node.compute({0}, type, shape, bindCopy<uint16_t>(view));
    case 4:
      return node.compute({0}, type, shape, bindCopy<uint32_t>(view));
    case 8:
      return node.compute({0}, type, shape, bindCopy<uint64_t>(view));
    default:
      throw std::runtime_error("it does not support the type of its operand");
  }
}

void copy(Node& node, const Shape& shape) {
  const int count = static_cast<int>(elementCount(shape));
  if (elementCount(node.input(0).shape) != elementCount(shape))
    throw std::runtime_error("the new shape has another number of elements");
  arrange(node, shape, {0, {{count, {1, 1}}}});
}

}  // namespace

void prepareReshape(Node& node) {
  Shape shape = node.has(1) ? node.constantInts(1) : node.options<file::ReshapeOptions>().new_shape;
  const auto open = std::find(shape.begin(), shape.end(), -1);
  if (open != shape.end()) {
    *open = 1;
    const size_t others = elementCount(shape);
    if (others != 0) *open = static_cast<int>(elementCount(node.input(0).shape) / others);
  }
  copy(node, shape);
}

void prepareSqueeze(Node& node) {
  const Shape& shape = node.input(0).shape;
  const std::vector<int> chosen = node.options<file::SqueezeOptions>().squeeze_dims;
  std::vector<bool> dropped(shape.size());
  for (size_t i = 0; i < shape.size(); ++i) dropped[i] = chosen.empty() && shape[i] == 1;
  for (const int axis : chosen) dropped[dimensionOf(axis, shape)] = true;

  Shape result;
  for (size_t i = 0; i < shape.size(); ++i)
    if (!dropped[i]) result.push_back(shape[i]);
  copy(node, result);
}

void prepareConcatenation(Node& node) {
  const auto options = node.options<file::ConcatenationOptions>();
  if (options.activation != file::Activation::None) throw std::runtime_error("it supports no activation");

  const TfLiteType type = node.input(0).type;
  Shape shape = node.input(0).shape;
  const size_t axis = dimensionOf(options.axis, shape);
  int64_t length = 0;
  std::vector<size_t> operands;
  std::vector<size_t> rows;  // the bytes that each operand adds to a row of the result
  for (size_t i = 0; i < node.inputs(); ++i) {
    const Shape& part = node.input(i).shape;
    if (part.size() != shape.size() || node.input(i).type != type)
      throw std::runtime_error("its operands differ");
    shape[axis] = part[axis];
    if (part != shape) throw std::runtime_error("the shapes of its operands do not fit");
    length += part[axis];
    operands.push_back(i);
    rows.push_back(elementCount({part.begin() + axis, part.end()}) * elementSize(type));
  }
  shape[axis] = dimension(length);
  const size_t count = elementCount({shape.begin(), shape.begin() + axis});
  node.compute(operands, type, shape, [count, rows](const Operands& at) -> Task {
    return [at, count, rows] {
      auto* to = at.result<uint8_t>();
      for (size_t row = 0; row < count; ++row)
        for (size_t i = 0; i < rows.size(); to += rows[i++])
          std::memcpy(to, at.input<uint8_t>(i) + row * rows[i], rows[i]);
    };
  });
}

void preparePad(Node& node) {
  const Shape& shape = node.floats(0);
  const std::vector<int> padding = node.constantInts(1);  // before and after, for each dim
  if (padding.size() != 2 * shape.size() ||
      std::any_of(padding.begin(), padding.end(), [](int count) { return count < 0; }))
    throw std::runtime_error("its padding does not fit the input");

  Shape result;
  std::vector<size_t> before, after;
  for (size_t i = 0; i < shape.size(); ++i) {
    before.push_back(padding[2 * i]);
    after.push_back(padding[2 * i + 1]);
    result.push_back(dimension(int64_t{shape[i]} + padding[2 * i] + padding[2 * i + 1]));
  }
  const float zero = 0;
  const std::vector<size_t> dims(shape.begin(), shape.end());
  node.compute(result, bindXnn(createXnn(xnn_create_constant_pad_nd_x32, &zero, 0),
                               [dims, before, after](xnn_operator_t op, const Operands& at) {
                                 return xnn_setup_constant_pad_nd_x32(
                                     op, dims.size(), dims.data(), before.data(), after.data(), at.inputs[0],
                                     at.result<void>(), nullptr);
                               }));
}

void prepareTranspose(Node& node) {
  const Shape& shape = node.input(0).shape;
  const std::vector<int> order = node.constantInts(1);
  std::vector<int> every(shape.size());
  std::iota(every.begin(), every.end(), 0);
  if (order.size() != every.size() || !std::is_permutation(order.begin(), order.end(), every.begin()))
    throw std::runtime_error("its order of dimensions does not fit the input");

  const std::vector<ptrdiff_t> source = distances(shape);
  Shape result;
  std::vector<ptrdiff_t> from;
  for (const int axis : order) {
    result.push_back(shape[axis]);
    from.push_back(source[axis]);
  }
  arrange(node, result, {0, loopsOver(result, from)});
}

/// Slices as NumPy does. The masks have a bit for each entry of the slice.
void prepareStridedSlice(Node& node) {
  const auto options = node.options<file::StridedSliceOptions>();
  const Shape& shape = node.input(0).shape;
  const std::vector<int> begin = node.constantInts(1), end = node.constantInts(2),
                         strides = node.constantInts(3);
  if (begin.size() != end.size() || begin.size() != strides.size() || begin.size() > 31)
    throw std::runtime_error("its slice has no valid size");

  const std::vector<ptrdiff_t> source = distances(shape);
  Shape result;
  std::vector<ptrdiff_t> from;
  ptrdiff_t offset = 0;
  size_t axis = 0;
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
      for (size_t j = i + 1; j < begin.size(); ++j) later += (options.new_axis_mask >> j & 1) == 0;
      if (later < shape.size()) keepUntil(shape.size() - later);
      continue;
    }
    if (isSet(options.new_axis_mask)) {
      result.push_back(1);
      from.push_back(0);
      continue;
    }
    if (axis == shape.size() || strides[i] == 0) throw std::runtime_error("its slice does not fit the input");

    const int64_t size = shape[axis];
    const int64_t step = strides[i];
    const auto place = [&](int64_t index, int64_t low, int64_t high) {
      return std::clamp(index < 0 ? index + size : index, low, high);
    };
    const int64_t lowest = step > 0 ? 0 : -1;  // both sides of a slice lie between these
    const int64_t highest = lowest + size;
    if (isSet(options.shrink_axis_mask)) {
      const int64_t index = isSet(options.begin_mask) ? 0 : place(begin[i], -1, size);
      if (index < 0 || index == size) throw std::runtime_error("its slice lies outside the input");
      offset += index * source[axis++];
      continue;
    }
    const int64_t first =
        isSet(options.begin_mask) ? (step > 0 ? lowest : highest) : place(begin[i], lowest, highest);
    const int64_t last =
        isSet(options.end_mask) ? (step > 0 ? highest : lowest) : place(end[i], lowest, highest);
    const int64_t count = step > 0 ? (last - first + step - 1) / step : (last - first + step + 1) / step;
    result.push_back(static_cast<int>(std::max<int64_t>(count, 0)));
    from.push_back(step * source[axis]);
    offset += first * source[axis++];
  }
  keepUntil(shape.size());
  arrange(node, result, {offset, loopsOver(result, from)});
}

}  // namespace tflite
