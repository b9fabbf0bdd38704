/*
 * Turns a sparse tensor from a model file into a dense buffer. levelsOf translates the file's
 * description into one Level for each stored dimension, in the order of storage, and Expansion
 * descends through these levels recursively until it reaches single elements, which it copies to
 * their places. expand() zeroes the buffer beforehand, as elements that are not stored are zero.
 * Contradictions in the description end in an exception from check().
 */
#include "interpreter/Sparsity.h"

#include <cstring>
#include <stdexcept>
#include <vector>

#include "interpreter/Loops.h"
#include "interpreter/Node.h"

namespace tflite {
namespace {

void check(bool condition) {
  if (!condition) throw std::runtime_error("a sparse tensor contradicts itself");
}

template <typename Values>
std::vector<size_t> copy(const Values* values) {
  check(values && values->values());
  // A negative number turns into a huge size_t here, so that the tests against upper bounds refuse
  // it too.
  return {values->values()->begin(), values->values()->end()};
}

std::vector<size_t> numbers(file::SparseIndexVector type, const void* values) {
  switch (type) {
    case file::SparseIndexVector::Int32Vector:
      return copy(static_cast<const file::Int32Vector*>(values));
    case file::SparseIndexVector::Uint16Vector:
      return copy(static_cast<const file::Uint16Vector*>(values));
    case file::SparseIndexVector::Uint8Vector:
      return copy(static_cast<const file::Uint8Vector*>(values));
    case file::SparseIndexVector::NONE:
      break;
  }
  check(false);
  return {};
}

/// One dimension as it is stored: with all its indices, or with a list of them for each entry of the one
/// before.
struct Level {
  // For a divided dim this is the number of blocks, not of elements.
  size_t size;  ///< Indices are below it.
  size_t step;  ///< Between neighbours in the whole content.
  bool isDense;
  std::vector<size_t> segments = {};  ///< Where the lists begin in `indices`, and the end of the last.
  std::vector<size_t> indices = {};
};

class Expansion {
 public:
  Expansion(std::vector<Level> levels, size_t elementSize, const flatbuffers::Vector<uint8_t>& stored,
            uint8_t* to)
      : levels_(std::move(levels)), elementSize_(elementSize), stored_(stored), to_(to) {}

  /// Copies what belongs to an entry of the level before, whose elements begin at `place`.
  void copy(size_t level, size_t entry, size_t place) const {
    // Past the last level, `entry` is the position of an element in the stored data and `place`
    // its position in the result. Take 2 by 3 elements with dense rows, and columns with segments
    // {0, 1, 3} and indices {2, 0, 1}: stored {7, 8, 9} expands to {0, 0, 7} and {8, 9, 0}.
    if (level == levels_.size()) {
      check(entry < stored_.size() / elementSize_);
      std::memcpy(to_ + place * elementSize_, stored_.data() + entry * elementSize_, elementSize_);
      return;
    }
    const auto& [size, step, isDense, segments, indices] = levels_[level];
    if (isDense) {
      // A dense level stores nothing of its own: its entries are numbered through, `size` for each
      // entry of the level before.
      for (size_t i = 0; i < size; ++i) copy(level + 1, entry * size + i, place + i * step);
      return;
    }
    // The list of an entry ends where the next begins, so there must be one more segment than
    // entries.
    check(entry + 1 < segments.size() && segments[entry + 1] <= indices.size());
    for (size_t i = segments[entry]; i < segments[entry + 1]; ++i) {
      // Keeps the place inside the result, since an index beyond the size would reach into other
      // rows or past the buffer.
      check(indices[i] < size);
      copy(level + 1, i, place + indices[i] * step);
    }
  }

 private:
  std::vector<Level> levels_;
  size_t elementSize_;
  // Not owned, and neither is `to_`: both must outlive the calls of copy().
  const flatbuffers::Vector<uint8_t>& stored_;
  uint8_t* to_;
};

/// The levels of the file. Behind the tensor's own dims come those of blocks, into which some are divided.
std::vector<Level> levelsOf(const file::Sparsity& sparsity, const Shape& shape) {
  const std::vector<int> order = toVector(sparsity.traversal_order()),
                         blocks = toVector(sparsity.block_map());
  const auto* metadata = sparsity.dim_metadata();
  const size_t rank = shape.size();
  check(metadata && metadata->size() == order.size() && order.size() == rank + blocks.size());

  std::vector<size_t> sizes(shape.begin(), shape.end()), steps;
  for (const ptrdiff_t distance : distances(shape)) steps.push_back(distance);
  std::vector<bool> isKnown(order.size());
  for (size_t i = 0; i < order.size(); ++i) {
    // With the lengths checked above, this makes the order a permutation, so the search for a
    // block's level below finds one.
    check(order[i] >= 0 && static_cast<size_t>(order[i]) < order.size() && !isKnown[order[i]]);
    isKnown[order[i]] = true;
  }
  for (size_t block = 0; block < blocks.size(); ++block) {
    const auto level = std::find(order.begin(), order.end(), rank + block) - order.begin();
    const int size = metadata->Get(static_cast<uint32_t>(level))->dense_size();
    const int divided = blocks[block];
    check(divided >= 0 && static_cast<size_t>(divided) < rank && size > 0 && sizes[divided] % size == 0);
    // The block's dim takes the old step before the divided dim gets the larger one. For {4, 4} in
    // blocks of 2 by 2, the sizes become {2, 2, 2, 2} and the steps go from {4, 1} to {8, 2, 4,
    // 1}.
    sizes.push_back(size);
    steps.push_back(steps[divided]);
    sizes[divided] /= size;
    steps[divided] *= size;
  }

  std::vector<Level> levels;
  for (size_t i = 0; i < order.size(); ++i) {
    const file::DimensionMetadata& dimension = *metadata->Get(static_cast<uint32_t>(i));
    levels.push_back({sizes[order[i]], steps[order[i]], dimension.format() == file::DimensionFormat::Dense});
    if (levels.back().isDense) continue;
    levels.back().segments = numbers(dimension.array_segments_type(), dimension.array_segments());
    levels.back().indices = numbers(dimension.array_indices_type(), dimension.array_indices());
    // In sorted segments the lists follow one another without overlap, so an index belongs to at
    // most one entry.
    check(std::is_sorted(levels.back().segments.begin(), levels.back().segments.end()));
  }
  return levels;
}

}  // namespace

Buffer expand(const file::Sparsity& sparsity, const Shape& shape, size_t elementSize,
              const flatbuffers::Vector<uint8_t>& stored) {
  const size_t bytes = elementCount(shape) * elementSize;
  check(bytes > 0);
  // Comes before the allocation, so that a contradictory description throws before memory is
  // taken.
  std::vector<Level> levels = levelsOf(sparsity, shape);
  Buffer whole = allocateBuffer(bytes);
  std::memset(whole.get(), 0, bytes);
  Expansion(std::move(levels), elementSize, stored, whole.get()).copy(0, 0, 0);
  return whole;
}

}  // namespace tflite
