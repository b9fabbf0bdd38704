/*
 * Copies elements from one tensor to another through views: `part` and `reordered` turn shapes
 * into an offset and loops, and `arrange` adds a step that runs them. The loops are put in order
 * once, when the step is made. Pointers are taken when operands are bound, and an offset that the
 * network computes is read again at each run.
 */
#include "interpreter/Views.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>

namespace tflite {
namespace {

template <typename Element>
void copyRow(const Loop<2>& loop, Element* to, const Element* from) {
  if (loop.steps[0] == 1 && loop.steps[1] == 1)
    std::memcpy(to, from, loop.count * sizeof(Element));
  else
    for (int i = 0; i < loop.count; ++i) to[i * loop.steps[0]] = from[i * loop.steps[1]];
}

/// `moved` tells, at each run, how far the view is moved on.
template <typename Element, typename Moved>
Bind bindCopy(const View& view, const Moved& moved) {
  Loops<2> loops = joined(view.loops);
  // The last loop is run as a row, so there must be one, even for a single element.
  if (loops.empty()) loops.push_back({1, {1, 1}});
  // Inside runs what can be copied as a whole, unless another loop is much longer.
  const auto worth = [](const Loop<2>& loop) {
    const bool isWhole = loop.steps[0] == 1 && loop.steps[1] == 1;
    // A whole loop of 100 counts as 1600: it goes inside a scattered one of 1000, but not inside
    // one of 2000.
    return int64_t{loop.count} * (isWhole ? 16 : 1);
  };
  const auto inner = std::max_element(
      loops.begin(), loops.end(), [&](const Loop<2>& a, const Loop<2>& b) { return worth(a) < worth(b); });
  // Each loop carries its own steps in both tensors, so their order can change and every element
  // still lands in the same place.
  std::rotate(inner, inner + 1, loops.end());
  return [offset = view.offset, loops, moved](const Operands& at) -> Task {
    return [=, from = at.input<Element>(0) + offset, to = at.result<Element>()] {
      forEachRow(loops.data(), &loops.back(), copyRow<Element>, to, from + moved(at));
    };
  };
}

}  // namespace

View part(const Shape& shape, const std::vector<int>& begin, const Shape& size) {
  const std::vector<ptrdiff_t> source = distances(shape);
  View view{0, loopsOver(size, source)};
  for (size_t i = 0; i < shape.size(); ++i) {
    // The sum is made in 64 bits, where two ints cannot overflow. An empty part may begin right at
    // the end.
    if (begin[i] < 0 || size[i] < 0 || int64_t{begin[i]} + size[i] > shape[i])
      throw std::runtime_error("it reads beyond its input");
    view.offset += begin[i] * source[i];
  }
  return view;
}

View reordered(const Shape& shape, const std::vector<int>& order) {
  const std::vector<ptrdiff_t> source = distances(shape);
  Shape result;
  std::vector<ptrdiff_t> from;
  // The shape {2, 3, 4} in the order {2, 0, 1} becomes {4, 2, 3}, and each dim keeps the distance
  // it had in the source.
  for (const int axis : order) {
    result.push_back(shape[axis]);
    from.push_back(source[axis]);
  }
  return {0, loopsOver(result, from)};
}

void arrange(Graph& graph, int from, int to, const Shape& shape, const View& view) {
  const TfLiteType type = graph.value(from).type;
  withElement(type, [&](auto element) {
    const auto staysThere = [](const Operands&) { return 0; };
    graph.addStep({from}, {{to, type, shape}}, bindCopy<decltype(element)>(view, staysThere));
  });
}

void arrange(Node& node, const Shape& shape, const View& view, size_t from) {
  arrange(node.graph(), node.inputIndex(from), node.outputIndex(), shape, view);
}

void arrange(Node& node, const Shape& shape, const View& view, size_t list,
             const std::vector<Start>& starts) {
  const TfLiteType type = node.input(0).type;
  withNumber<int32_t, int64_t>(node.input(list).type, [&](auto number) {
    const auto moved = [starts](const Operands& at) {
      ptrdiff_t offset = 0;
      for (const Start& start : starts) {
        // Operand 1 is `list` here, because the step is given the operands {0, list}.
        int64_t index = at.input<decltype(number)>(1)[start.place];
        // With an end of 5, -1 becomes 4, while -6 becomes -1, which `checked` refuses.
        if (start.mayBeNegative && index < 0) index += start.end;
        offset += static_cast<ptrdiff_t>(checked(index, start.end)) * start.distance;
      }
      return offset;
    };
    withElement(type, [&](auto element) {
      node.compute({0, list}, type, shape, bindCopy<decltype(element)>(view, moved));
    });
  });
}

Shape expanded(Shape shape, int axis) {
  // The new dim is appended, then turned into place: {2, 3} with axis 1 becomes {2, 3, 1} and then
  // {2, 1, 3}.
  shape.push_back(1);
  const auto at = static_cast<ptrdiff_t>(dimensionOf(axis, shape));
  std::rotate(shape.begin() + at, shape.end() - 1, shape.end());
  return shape;
}

}  // namespace tflite
