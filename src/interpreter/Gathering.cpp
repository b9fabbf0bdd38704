/*
 * Copies, adds or reorders elements at places that are known only while the network runs. Each
 * operator checks shapes and lays out its result while it is prepared, then captures what it needs
 * by value in a task that reads the indices anew on each run. Indices may have 32 or 64 bits, so
 * the binders are compiled for both. `Places` turns lists of indices into offsets where an index
 * spans several dimensions, while `rowsAlong` splits a tensor into outer, length and inner sizes
 * for work along one.
 */
#include <algorithm>
#include <cstring>
#include <stdexcept>

#include "interpreter/Loops.h"
#include "interpreter/Node.h"
#include "interpreter/Operators.h"
#include "interpreter/Views.h"

/// Operators whose operands say, while the network runs, where elements come from or go to.
namespace tflite {
namespace {

/// Takes elements along a dimension. The first `batchDims` dims of both operands are the same.
void gather(Node& node, size_t table, size_t numbers, int axis, int batchDims) {
  const Value &from = node.input(table), &indices = node.input(numbers);
  const auto dimension = static_cast<ptrdiff_t>(dimensionOf(axis, from.shape));
  // A negative count is taken from the end of the indices' dims, so -1 with two dims means 1.
  if (batchDims < 0) batchDims += static_cast<int>(indices.shape.size());
  if (batchDims < 0 || batchDims > dimension || batchDims > static_cast<int>(indices.shape.size()) ||
      !std::equal(from.shape.begin(), from.shape.begin() + batchDims, indices.shape.begin()))
    throw std::runtime_error("its indices do not fit the input");

  // The dims of the indices, without the batches, replace the dimension: {2, 3, 4, 5} along 2 with
  // indices {2, 7} and one batch dim gives {2, 3, 7, 5}.
  Shape result(from.shape.begin(), from.shape.begin() + dimension);
  result.insert(result.end(), indices.shape.begin() + batchDims, indices.shape.end());
  result.insert(result.end(), from.shape.begin() + dimension + 1, from.shape.end());
  const size_t count = elementCount({indices.shape.begin() + batchDims, indices.shape.end()});
  const size_t batches = elementCount({from.shape.begin(), from.shape.begin() + batchDims});
  const Rows rows = rowsAlong(dimension, from.shape);
  withNumber<int32_t, int64_t>(indices.type, [&](auto index) {
    using Index = decltype(index);
    const size_t bytes = rows.inner * elementSize(from.type);
    node.compute({table, numbers}, from.type, result, [=](const Operands& at) -> Task {
      return [=, source = at.input<uint8_t>(0)] {
        auto* to = at.result<uint8_t>();
        for (size_t outer = 0; outer < rows.outer; ++outer) {
          // Picks the indices of the batch in which `outer` lies. In the example above there are 6
          // outer rows and 2 batches, so rows 0 to 2 use the first 7 indices and rows 3 to 5 the
          // next 7. Without batches there are no outer rows either, so nothing is divided by 0.
          const Index* indices = at.input<Index>(1) + outer / (rows.outer / batches) * count;
          for (size_t i = 0; i < count; ++i, to += bytes)
            std::memcpy(to, source + (outer * rows.length + checked(indices[i], rows.length)) * bytes, bytes);
        }
      };
    });
  });
}

void gatherAlong(Node& node) {
  const auto options = node.options<file::GatherOptions>();
  gather(node, 0, 1, options.axis, options.batch_dims);
}

// Here the indices are the first operand and the table is the second.
void embeddingLookup(Node& node) { gather(node, 1, 0, 0, 0); }

/// Lists of indices into the first dims of a tensor, and the size of what each names.
struct Places {
  Places(const Value& indices, const Shape& shape) : dims(shape) {
    const size_t depth = indices.shape.empty() ? 0 : indices.shape.back();
    // At least one dim is needed, as the last one gives the length of a list. It may be 0: each
    // list is then empty and names the whole tensor.
    if (indices.shape.empty() || depth > shape.size())
      throw std::runtime_error("its indices do not fit the tensor");
    dims.resize(depth);
    rest.assign(shape.begin() + static_cast<ptrdiff_t>(depth), shape.end());
    length = elementCount(rest);
    count = elementCount({indices.shape.begin(), indices.shape.end() - 1});
  }

  /// Where the elements begin that a list names.
  template <typename Index>
  size_t offset(const Index* list) const {
    size_t place = 0;
    // Each index is checked against its own dim, since a wrong one could still lead to a place
    // inside the tensor. With dims {3, 4} and 5 elements in the rest, the list {2, 1} gives (2 * 4
    // + 1) * 5 = 45.
    for (size_t i = 0; i < dims.size(); ++i) place = place * dims[i] + checked(list[i], dims[i]);
    return place * length;
  }

  Shape dims;
  Shape rest;
  size_t length;
  size_t count;
};

void gatherNd(Node& node) {
  const Value &from = node.input(0), &indices = node.input(1);
  const Places places(indices, from.shape);
  Shape result(indices.shape.begin(), indices.shape.end() - 1);
  result.insert(result.end(), places.rest.begin(), places.rest.end());
  const size_t size = elementSize(from.type);
  withNumber<int32_t, int64_t>(indices.type, [&](auto index) {
    node.compute({0, 1}, from.type, result, [=](const Operands& at) -> Task {
      return [=, list = at.input<decltype(index)>(1)] {
        for (size_t i = 0; i < places.count; ++i)
          std::memcpy(at.result<uint8_t>() + i * places.length * size,
                      at.input<uint8_t>(0) + places.offset(list + i * places.dims.size()) * size,
                      places.length * size);
      };
    });
  });
}

/// Adds each update to the elements that its list names, where all begin as zero.
void scatterNd(Node& node) {
  const Value &indices = node.input(0), &updates = node.input(1);
  // The shape must be constant, since the memory for the result is laid out before the network
  // runs.
  const Shape shape = node.constantInts(2);
  const Places places(indices, shape);
  if (elementCount(updates.shape) != places.count * places.length)
    throw std::runtime_error("its updates do not fit the indices");
  withNumber<float, int32_t, int64_t>(updates.type, [&](auto number) {
    using Number = decltype(number);
    withNumber<int32_t, int64_t>(indices.type, [&](auto index) {
      node.compute({0, 1}, updates.type, shape, [=, size = elementCount(shape)](const Operands& at) -> Task {
        return [=, list = at.input<decltype(index)>(0), to = at.result<Number>()] {
          // Zeroed on each run, as the memory may still hold values of other steps or of the last
          // run.
          std::fill_n(to, size, Number{0});
          const auto* from = at.input<Number>(1);
          for (size_t i = 0; i < places.count; ++i) {
            Number* place = to + places.offset(list + i * places.dims.size());
            // Updates are read in order, one block of `length` for each list. A list that occurs
            // twice adds both of its blocks.
            for (size_t k = 0; k < places.length; ++k) place[k] = wrapping(place[k]) + wrapping(*from++);
          }
        };
      });
    });
  });
}

/// Sets single elements among others that are the same. A list of single indices is one into the first dim.
void sparseToDense(Node& node) {
  Value indices = node.input(0);
  const Shape shape = node.constantInts(1);
  const Value& values = node.input(2);
  // Indices {4} become {4, 1}, which is four lists of one index, and a scalar becomes {1, 1}. This
  // changes only the local copy of the value.
  if (indices.shape.size() < 2) indices.shape = {static_cast<int>(elementCount(indices.shape)), 1};
  const Places places(indices, shape);
  const size_t given = elementCount(values.shape);
  // Nothing may be left in `rest`, so that each list names a single element. There is one value
  // for each list or one for all.
  if (!places.rest.empty() || (given != 1 && given != places.count) || node.input(3).type != values.type ||
      elementCount(node.input(3).shape) != 1)
    throw std::runtime_error("its elements do not fit the indices");
  withElement(values.type, [&](auto element) {
    using Element = decltype(element);
    withNumber<int32_t, int64_t>(indices.type, [&](auto index) {
      node.compute(
          {0, 2, 3}, values.type, shape, [=, size = elementCount(shape)](const Operands& at) -> Task {
            return [=, list = at.input<decltype(index)>(0), to = at.result<Element>()] {
              // Operand 2 of the step is operand 3 of the node, the default, since the step leaves
              // out the constant shape. If a list occurs twice, the later value stays.
              std::fill_n(to, size, *at.input<Element>(2));
              for (size_t i = 0; i < places.count; ++i)
                to[places.offset(list + i * places.dims.size())] = at.input<Element>(1)[given == 1 ? 0 : i];
            };
          });
    });
  });
}

/// A new dimension has one element `on` where the index says, and all others `off`. Other indices have none.
void oneHot(Node& node) {
  const Value &indices = node.input(0), &on = node.input(2), &off = node.input(3);
  if (on.type != off.type || elementCount(on.shape) != 1 || elementCount(off.shape) != 1)
    throw std::runtime_error("it needs two elements of the same type");
  Shape shape = indices.shape;
  shape.push_back(node.constantInt(1));
  // The axis counts in the shape that has the new dimension. The depth is added at the end, then
  // rotated into place: indices {2, 3} with depth 4 and axis 0 give {4, 2, 3}.
  const size_t dimension = dimensionOf(node.options<file::OneHotOptions>().axis, shape);
  std::rotate(shape.begin() + static_cast<ptrdiff_t>(dimension), shape.end() - 1, shape.end());
  // Called only for its check: it throws if the depth is negative or makes the result too large.
  elementCount(shape);
  const Rows rows = rowsAlong(dimension, shape);
  withElement(on.type, [&](auto element) {
    using Element = decltype(element);
    withNumber<int32_t, int64_t>(indices.type, [&](auto number) {
      using Index = decltype(number);
      node.compute({0, 2, 3}, on.type, shape, [=](const Operands& at) -> Task {
        return [=, index = at.input<Index>(0), to = at.result<Element>()] {
          std::fill_n(to, rows.outer * rows.length * rows.inner, *at.input<Element>(2));
          // `i` counts through the indices, and the new dimension goes between its outer and inner
          // part. For a result of {2, 4, 3} with axis 1, i = 4 and index 2 set element (1 * 4 + 2)
          // * 3 + 1 = 19.
          for (size_t i = 0; i < rows.outer * rows.inner; ++i)
            if (index[i] >= 0 && index[i] < static_cast<Index>(rows.length))
              to[(i / rows.inner * rows.length + index[i]) * rows.inner + i % rows.inner] =
                  *at.input<Element>(1);
        };
      });
    });
  });
}

/// Turns the beginning of each sequence around: as many elements as the second operand says.
void reverseSequence(Node& node) {
  const auto options = node.options<file::ReverseSequenceOptions>();
  const Value &input = node.input(0), &lengths = node.input(1);
  const size_t batch = dimensionOf(options.batch_dim, input.shape);
  const size_t dimension = dimensionOf(options.seq_dim, input.shape);
  if (batch == dimension || elementCount(lengths.shape) != static_cast<size_t>(input.shape[batch]))
    throw std::runtime_error("its lengths do not fit the input");
  const Rows rows = rowsAlong(dimension, input.shape);
  const Rows batches = rowsAlong(batch, input.shape);
  withElement(input.type, [&](auto element) {
    using Element = decltype(element);
    withNumber<int32_t, int64_t>(lengths.type, [&](auto number) {
      using Length = decltype(number);
      node.compute({0, 1}, input.type, input.shape, [=](const Operands& at) -> Task {
        return [=, from = at.input<Element>(0), to = at.result<Element>()] {
          for (size_t i = 0; i < rows.outer * rows.length * rows.inner; ++i) {
            const Length length = at.input<Length>(1)[i / batches.inner % batches.length];
            // Tested before the conversion to size_t, which would turn a negative length into a
            // huge one.
            if (length < 0 || length > static_cast<Length>(rows.length))
              throw std::runtime_error("A network has computed a sequence longer than its tensor");
            const size_t place = i / rows.inner % rows.length, end = static_cast<size_t>(length);
            // Place p reads from end - 1 - p. The factor may wrap below 0, but unsigned arithmetic
            // brings the sum back into range: with length 3 and inner size 2, i = 5 is place 2 and
            // reads from 5 - 4 = 1.
            to[i] = from[place < end ? i + (end - 1 - 2 * place) * rows.inner : i];
          }
        };
      });
    });
  });
}

/// Writes the second operand over a part of the first. It begins where the third says, or earlier to lie
/// inside.
void updateSlice(Node& node) {
  const Value &input = node.input(0), &update = node.input(1), &begin = node.input(2);
  const Shape &shape = input.shape, &size = update.shape;
  if (update.type != input.type || size.size() != shape.size() || elementCount(begin.shape) != shape.size())
    throw std::runtime_error("its operands do not fit each other");
  // This also keeps the upper limit of the clamp below at 0 or more.
  for (size_t i = 0; i < shape.size(); ++i)
    if (size[i] > shape[i]) throw std::runtime_error("its update is larger than its input");
  const std::vector<ptrdiff_t> to = distances(shape), from = distances(size);
  Loops<2> loops;
  for (size_t i = 0; i < shape.size(); ++i) loops.push_back({size[i], {to[i], from[i]}});
  // Keeps `loops` from being empty for a scalar, so that `loops.back()` exists, and suits `copy`,
  // which moves one element per call.
  loops.push_back({1, {1, 1}});
  withElement(input.type, [&](auto element) {
    using Element = decltype(element);
    withNumber<int32_t, int64_t>(begin.type, [&](auto number) {
      using Index = decltype(number);
      node.compute(
          {0, 1, 2}, input.type, shape, [=, count = elementCount(shape)](const Operands& at) -> Task {
            return [=, result = at.result<Element>()] {
              std::copy_n(at.input<Element>(0), count, result);
              ptrdiff_t offset = 0;
              // The start is clamped in each dim so that the update fits: 4 elements into 10 begin
              // at 6 if the operand says 8, and at 0 if it says -2.
              for (size_t i = 0; i < shape.size(); ++i)
                offset += std::clamp<Index>(at.input<Index>(2)[i], 0, shape[i] - size[i]) * to[i];
              const auto copy = [](const Loop<2>&, Element* to, const Element* from) { *to = *from; };
              forEachRow(loops.data(), &loops.back(), copy, result + offset, at.input<Element>(1));
            };
          });
    });
  });
}

}  // namespace

Family gathering() {
  using file::Operator;
  return {
      {Operator::DYNAMIC_UPDATE_SLICE, updateSlice, Quantized::Moved},
      {Operator::EMBEDDING_LOOKUP, embeddingLookup},
      {Operator::GATHER, gatherAlong, Quantized::Moved},
      {Operator::GATHER_ND, gatherNd, Quantized::Moved},
      {Operator::ONE_HOT, oneHot, Quantized::Moved},
      {Operator::REVERSE_SEQUENCE, reverseSequence, Quantized::Moved},
      {Operator::SCATTER_ND, scatterNd},
      {Operator::SPARSE_TO_DENSE, sparseToDense, Quantized::Moved},
  };
}

}  // namespace tflite
