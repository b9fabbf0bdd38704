#include <algorithm>
#include <cstring>
#include <stdexcept>

#include "interpreter/Loops.h"
#include "interpreter/Node.h"
#include "interpreter/Operators.h"
#include "interpreter/Views.h"

/// Operators that add elements around a tensor, and the exchange between pixels and images, which does so
/// too.
namespace tflite {
namespace {

/// Two numbers for each dimension: how many elements come before and after it.
std::vector<int> paddingOf(const Node& node, size_t operand, size_t dimensions) {
  const std::vector<int> padding = node.constantInts(operand);
  if (padding.size() != 2 * dimensions ||
      std::any_of(padding.begin(), padding.end(), [](int count) { return count < 0; }))
    throw std::runtime_error("its padding does not fit the input");
  return padding;
}

Shape padded(Shape shape, const std::vector<int>& padding) {
  for (size_t i = 0; i < shape.size(); ++i)
    shape[i] = dimension(int64_t{shape[i]} + padding[2 * i] + padding[2 * i + 1]);
  return shape;
}

/// What a dimension adds, in elements. Inside are `count` of the next dimension, or elements in the last one.
struct Border {
  size_t before;
  size_t count;
  size_t after;
};

template <typename Element>
void surround(const Border* border, const Border* last, const Element*& from, Element*& to, Element value) {
  to = std::fill_n(to, border->before, value);
  if (border == last) {
    to = std::copy_n(from, border->count, to);
    from += border->count;
  } else {
    for (size_t i = 0; i < border->count; ++i) surround(border + 1, last, from, to, value);
  }
  to = std::fill_n(to, border->after, value);
}

/// Adds a step that surrounds `from` with the element `value`.
void surround(Graph& graph, int from, int value, int to, const std::vector<int>& padding) {
  const Shape& shape = graph.value(from).shape;
  const TfLiteType type = graph.value(from).type;
  if (graph.value(value).type != type || elementCount(graph.value(value).shape) != 1)
    throw std::runtime_error("it has no valid element to pad with");

  const Shape result = padded(shape, padding);
  const std::vector<ptrdiff_t> row = distances(result);
  std::vector<Border> borders = {{0, 1, 0}};
  size_t last = 0;
  for (size_t i = 0; i < shape.size(); ++i) {
    borders.push_back({static_cast<size_t>(padding[2 * i] * row[i]), static_cast<size_t>(shape[i]),
                       static_cast<size_t>(padding[2 * i + 1] * row[i])});
    if (padding[2 * i] + padding[2 * i + 1] > 0) last = i + 1;
  }
  borders.resize(last + 1);  // what lies further inside is copied as a whole
  borders.back().count *= last == 0 ? elementCount(shape) : row[last - 1];

  withElement(type, [&](auto element) {
    using Element = decltype(element);
    graph.addStep({from, value}, {{to, type, result}}, [borders](const Operands& at) -> Task {
      return [=] {
        const auto* from = at.input<Element>(0);
        auto* to = at.result<Element>();
        surround(borders.data(), &borders.back(), from, to, *at.input<Element>(1));
      };
    });
  });
}

/// Adds a constant of one element that stands for zero among those of a value.
int addZero(Graph& graph, const Value& value) {
  const int zero = graph.addTemporary(value.type);
  const int stored = isQuantized(value) ? value.quantization->zeroPoints[0] : 0;
  withElement(value.type, [&](auto element) {
    using Element = decltype(element);
    graph.addStep({}, {{zero, value.type, {}}}, [stored](const Operands& at) -> Task {
      return [=] { *at.result<Element>() = static_cast<Element>(stored); };
    });
  });
  return zero;
}

void pad(Node& node) {
  const Value& input = node.input(0);
  const int value = node.has(2) ? node.inputIndex(2) : addZero(node.graph(), input);
  surround(node.graph(), node.inputIndex(0), value, node.outputIndex(),
           paddingOf(node, 1, input.shape.size()));
}

/// Adds a step that takes the elements with the numbers `chosen` along a dimension.
void choose(Graph& graph, int from, int to, size_t dimension, const LargeVector<int>& chosen) {
  const Value& value = graph.value(from);
  const Rows rows = rowsAlong(dimension, value.shape);
  Shape result = value.shape;
  result[dimension] = static_cast<int>(chosen.size());
  const auto bind = [rows, chosen, bytes = rows.inner * elementSize(value.type)](const Operands& at) -> Task {
    return [=] {
      auto* to = at.result<uint8_t>();
      for (size_t outer = 0; outer < rows.outer; ++outer)
        for (const int i : chosen) {
          std::memcpy(to, at.input<uint8_t>(0) + (outer * rows.length + i) * bytes, bytes);
          to += bytes;
        }
    };
  };
  graph.addStep({from}, {{to, value.type, result}}, bind);
}

/// One dimension after the other is continued by its mirror image, with or without the element at the border.
void mirrorPad(Node& node) {
  const Shape& shape = node.input(0).shape;
  const std::vector<int> padding = paddingOf(node, 1, shape.size());
  const bool repeatsBorder = node.options<file::MirrorPadOptions>().mode == file::MirrorPadMode::Symmetric;
  padded(shape, padding);
  int from = node.inputIndex(0);
  for (size_t i = 0; i < shape.size(); ++i) {
    const int size = shape[i], before = padding[2 * i], after = padding[2 * i + 1];
    if (std::max(before, after) > size - !repeatsBorder) throw std::runtime_error("its padding is too large");
    LargeVector<int> chosen;
    for (int k = -before; k < size + after; ++k)
      chosen.push_back(k < 0 ? -k - repeatsBorder : k < size ? k : 2 * (size - 1) - k + repeatsBorder);
    const bool isLast = i + 1 == shape.size();
    const int to = isLast ? node.outputIndex() : node.graph().addTemporary(node.input(0).type);
    choose(node.graph(), from, to, i, chosen);
    from = to;
  }
}

/// The sides of the blocks whose pixels become images of their own: of the dims after the first.
std::vector<int> blocksOf(const Node& node) {
  const std::vector<int> blocks = node.constantInts(1);
  if (blocks.size() >= node.input(0).shape.size() ||
      std::any_of(blocks.begin(), blocks.end(), [](int side) { return side < 1; }))
    throw std::runtime_error("its blocks do not fit the input");
  return blocks;
}

/// Pads images, then makes an image of all pixels with the same place in their block.
void spaceToBatch(Node& node) {
  const std::vector<int> blocks = blocksOf(node);
  std::vector<int> padding = paddingOf(node, 2, blocks.size());
  padding.insert(padding.begin(), 2, 0);
  padding.resize(2 * node.input(0).shape.size());
  Graph& graph = node.graph();
  const int surrounded = graph.addTemporary(node.input(0).type);
  surround(graph, node.inputIndex(0), addZero(graph, node.input(0)), surrounded, padding);

  Shape shape = graph.value(surrounded).shape, split = {shape[0]};
  std::vector<int> order, images = {0};
  int64_t batch = shape[0];
  for (size_t i = 0; i < blocks.size(); ++i) {
    int& dim = shape[i + 1];
    if (dim % blocks[i] != 0) throw std::runtime_error("its blocks do not fit the input");
    dim /= blocks[i];
    batch = dimension(batch * blocks[i]);
    images.push_back(static_cast<int>(split.size()));
    order.push_back(static_cast<int>(split.size()) + 1);
    split.insert(split.end(), {dim, blocks[i]});
  }
  order.insert(order.end(), images.begin(), images.end());
  for (size_t i = blocks.size() + 1; i < shape.size(); ++i) {
    order.push_back(static_cast<int>(split.size()));
    split.push_back(shape[i]);
  }
  shape[0] = static_cast<int>(batch);
  arrange(graph, surrounded, node.outputIndex(), shape, reordered(split, order));
}

/// The reverse: the images become pixels of blocks, and what was padded is cropped.
void batchToSpace(Node& node) {
  const std::vector<int> blocks = blocksOf(node);
  const std::vector<int> crops = paddingOf(node, 2, blocks.size());
  Shape shape = node.input(0).shape, split = blocks;
  std::vector<int> order = {static_cast<int>(blocks.size())};
  for (const int side : blocks) {
    if (shape[0] % side != 0) throw std::runtime_error("its blocks do not fit the input");
    shape[0] /= side;
  }
  split.push_back(shape[0]);
  for (size_t i = 1; i < shape.size(); ++i) {
    order.push_back(static_cast<int>(split.size()));
    split.push_back(shape[i]);
    if (i > blocks.size()) continue;
    order.push_back(static_cast<int>(i) - 1);
    shape[i] = dimension(int64_t{shape[i]} * blocks[i - 1]);
  }
  Graph& graph = node.graph();
  const int whole = graph.addTemporary(node.input(0).type);
  arrange(graph, node.inputIndex(0), whole, shape, reordered(split, order));

  std::vector<int> begin(shape.size());
  Shape size = shape;
  for (size_t i = 0; i < blocks.size(); ++i) {
    begin[i + 1] = crops[2 * i];
    size[i + 1] = dimension(int64_t{shape[i + 1]} - crops[2 * i] - crops[2 * i + 1]);
  }
  arrange(graph, whole, node.outputIndex(), size, part(shape, begin, size));
}

}  // namespace

Family padding() {
  using file::Operator;
  return {
      {Operator::BATCH_TO_SPACE_ND, batchToSpace, Quantized::Moved},
      {Operator::MIRROR_PAD, mirrorPad, Quantized::Moved},
      {Operator::PAD, pad, Quantized::Moved},
      {Operator::PADV2, pad, Quantized::Moved},
      {Operator::SPACE_TO_BATCH_ND, spaceToBatch, Quantized::Moved},
  };
}

}  // namespace tflite
