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

}  // namespace

View part(const Shape& shape, const std::vector<int>& begin, const Shape& size) {
  const std::vector<ptrdiff_t> source = distances(shape);
  View view{0, loopsOver(size, source)};
  for (size_t i = 0; i < shape.size(); ++i) {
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
  for (const int axis : order) {
    result.push_back(shape[axis]);
    from.push_back(source[axis]);
  }
  return {0, loopsOver(result, from)};
}

void arrange(Graph& graph, int from, int to, const Shape& shape, const View& view) {
  const TfLiteType type = graph.value(from).type;
  withElement(type, [&](auto element) {
    graph.addStep({from}, {{to, type, shape}}, bindCopy<decltype(element)>(view));
  });
}

void arrange(Node& node, const Shape& shape, const View& view, size_t from) {
  arrange(node.graph(), node.inputIndex(from), node.outputIndex(), shape, view);
}

Shape expanded(Shape shape, int axis) {
  shape.push_back(1);
  const auto at = static_cast<ptrdiff_t>(dimensionOf(axis, shape));
  std::rotate(shape.begin() + at, shape.end() - 1, shape.end());
  return shape;
}

}  // namespace tflite
