/*
 * Records the steps of a network as they are added, then turns them into tasks that work on fixed
 * addresses. A step whose inputs are all constant runs at once and its results become constants,
 * so later steps may fold as well. Compiling uses up the graph: it finds how long values are
 * needed, arranges them in one arena, then binds the steps in the order in which they were added.
 * Copies to output buffers that could not be written directly come last.
 */
#include "interpreter/Graph.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <set>
#include <stdexcept>
#include <utility>

namespace tflite {
namespace {

constexpr size_t kAlignment = 64;
constexpr size_t kReadAhead = 16;

// Adds room behind the content for code that reads ahead, then rounds up: 48 bytes take 64, 49
// take 128. Since slots begin at 0 or at the end of another, their offsets are multiples of
// kAlignment too.
size_t aligned(size_t bytes) { return (bytes + kReadAhead + kAlignment - 1) / kAlignment * kAlignment; }

/// The place of a value in the arena, shared with values that are needed at other times.
struct Slot {
  size_t bytes;
  size_t firstStep;
  size_t lastStep;
  size_t offset;

  size_t end() const { return offset + bytes; }
  // Both ends count, so a value last read by a step and one written by it never share memory in
  // the arena. Tasks may thus write results while they still read inputs.
  bool meets(const Slot& other) const { return firstStep <= other.lastStep && other.firstStep <= lastStep; }
};

/// Gives each slot the lowest free place, the largest first, and returns the size of the arena.
size_t arrange(std::map<int, Slot>& slots) {
  std::vector<Slot*> bySize;
  for (auto& [value, slot] : slots) bySize.push_back(&slot);
  std::stable_sort(bySize.begin(), bySize.end(),
                   [](const Slot* a, const Slot* b) { return a->bytes > b->bytes; });

  size_t size = 0;
  std::vector<const Slot*> placed;  // by offset
  for (Slot* slot : bySize) {
    slot->offset = 0;
    // Walks upwards through the placed slots and stops at the first gap that is large enough. With
    // 128 bytes in steps 0 to 1, 64 in 1 to 2 and 64 in 2 to 3, the offsets are 0, 128 and 0, and
    // the arena takes 192.
    for (const Slot* other : placed) {
      if (!slot->meets(*other)) continue;
      if (slot->end() <= other->offset) break;
      // The maximum matters: a slot that begins later may end before one already passed.
      slot->offset = std::max(slot->offset, other->end());
    }
    size = std::max(size, slot->end());
    placed.insert(std::upper_bound(placed.begin(), placed.end(), slot,
                                   [](const Slot* a, const Slot* b) { return a->offset < b->offset; }),
                  slot);
  }
  return size;
}

bool overlap(const TfLiteCustomAllocation& a, const TfLiteCustomAllocation& b) {
  const auto* from = static_cast<const uint8_t*>(a.data);
  const auto* other = static_cast<const uint8_t*>(b.data);
  return from < other + b.bytes && other < from + a.bytes;
}

/// Whether a value shares its buffer with another one. Steps may not write there while others still read.
bool isShared(int value, const std::map<int, TfLiteCustomAllocation>& buffers) {
  return std::any_of(buffers.begin(), buffers.end(), [&](const auto& other) {
    return other.first != value && overlap(other.second, buffers.at(value));
  });
}

/// What takes the place of a step with empty tensors. A network for images of every size may be stored with
/// the smallest: it can then be prepared, but not run.
Task computeNothing(const Operands&) {
  return [] {};
}
Task computeFromNothing(const Operands&) {
  return [] { throw std::runtime_error("The inputs are too small for the network"); };
}

}  // namespace

size_t elementCount(const Shape& shape) {
  size_t count = 1;
  for (const int dim : shape) {
    if (dim < 0) throw std::runtime_error("a tensor has a negative dimension");
    count *= static_cast<size_t>(dim);
    // Checked after each factor, so that the product cannot overflow 64 bits before the test. An
    // empty shape gives 1, and a 0 that follows too large a product does not prevent the error.
    if (count > std::numeric_limits<int32_t>::max()) throw std::runtime_error("a tensor is too large");
  }
  return count;
}

size_t elementSize(TfLiteType type) {
  switch (type) {
    case kTfLiteBool:
    case kTfLiteInt8:
    case kTfLiteUInt8:
      return 1;
    case kTfLiteInt16:
    case kTfLiteFloat16:
      return 2;
    case kTfLiteInt32:
    case kTfLiteFloat32:
      return 4;
    case kTfLiteInt64:
    case kTfLiteFloat64:
    case kTfLiteComplex64:
      return 8;
    case kTfLiteComplex128:
      return 16;
    case kTfLiteNoType:
    case kTfLiteString:
      break;
  }
  return 0;
}

const Value& Graph::value(int index) const {
  const Value& value = values_.at(index);
  if (!value.known) throw std::runtime_error("it reads a tensor before anything has written it");
  return value;
}

int Graph::addTemporary(TfLiteType type) {
  values_.push_back({type, {}, false});
  return static_cast<int>(values_.size()) - 1;
}

void Graph::addStep(const std::vector<int>& inputs, std::vector<Result> results, const Bind& bind) {
  size_t bytes = 0;
  std::vector<int> outputs;
  for (Result& result : results) {
    Value& value = values_.at(result.value);
    if (value.known) throw std::runtime_error("it writes a tensor that has its content already");
    if (value.type != result.type)
      throw std::runtime_error("its output is of another type than its input leads to");
    value.shape = std::move(result.shape);
    bytes += value.bytes();
    outputs.push_back(result.value);
  }
  const auto all = [&](auto condition) {
    return std::all_of(inputs.begin(), inputs.end(), [&](int input) { return condition(value(input)); });
  };
  // `all` is true without inputs, hence the first test: a step that reads nothing can still
  // compute something.
  const bool isFromNothing = !inputs.empty() && all([](const Value& input) { return input.bytes() == 0; });
  // An empty result needs no work, so `bind` is not called then and may be null.
  const Bind& step = bytes == 0 ? computeNothing : isFromNothing ? computeFromNothing : bind;
  const bool isConstant = all([](const Value& input) { return input.constant != nullptr; });
  for (const int output : outputs) values_[output].known = true;
  if (!isConstant) {
    steps_.push_back({inputs, std::move(outputs), step});
    return;
  }
  Operands operands;
  for (const int input : inputs) operands.inputs.push_back(value(input).constant);
  for (const int output : outputs) {
    Buffer& memory = folded_[output] = allocateBuffer(values_[output].bytes());
    values_[output].constant = memory.get();
    operands.outputs.push_back(memory.get());
  }
  step(operands)();
}

Program Graph::compile(const std::map<int, TfLiteCustomAllocation>& buffers,
                       const std::vector<int>& outputs) && {
  std::map<int, Slot> slots;
  std::set<int> read(outputs.begin(), outputs.end());
  for (size_t i = 0; i < steps_.size(); ++i) {
    for (const int output : steps_[i].outputs) {
      const bool bound = buffers.count(output) != 0;
      // A bound output with a buffer of its own is written there directly. One that shares its
      // buffer goes to the arena and stays there until after the last step, when it is copied.
      if (!bound || isShared(output, buffers))
        slots[output] = {aligned(values_[output].bytes()), i, bound ? steps_.size() : i, 0};
    }
    for (const int input : steps_[i].inputs) {
      read.insert(input);
      const auto slot = slots.find(input);
      if (slot != slots.end()) slot->second.lastStep = std::max(slot->second.lastStep, i);
    }
  }

  Program program;
  program.arena = allocateBuffer(arrange(slots));
  for (auto& [value, memory] : folded_)
    if (read.count(value)) program.constants[value] = std::move(memory);

  for (const int value : read) {
    if (!values_[value].remembered) continue;
    // Kept outside the arena, where other values would overwrite it between runs.
    Buffer& memory = program.memories[value] = allocateBuffer(values_[value].bytes());
    std::memset(memory.get(), 0, values_[value].bytes());
  }

  const auto address = [&](int value) -> void* {
    if (values_[value].constant) return const_cast<void*>(values_[value].constant);
    if (values_[value].remembered) return program.memories.at(value).get();
    // Slots come before buffers, so that an output with a shared buffer is found in the arena.
    const auto slot = slots.find(value);
    return slot == slots.end() ? buffers.at(value).data : program.arena.get() + slot->second.offset;
  };
  for (const Step& step : steps_) {
    Operands operands;
    for (const int input : step.inputs) operands.inputs.push_back(address(input));
    for (const int output : step.outputs) operands.outputs.push_back(address(output));
    // Tasks keep plain addresses, so the memory held by `program` and the caller's buffers must
    // live as long as they do.
    program.tasks.push_back(step.bind(operands));
  }
  for (const int output : outputs) {
    const void* from = address(output);
    void* to = buffers.at(output).data;
    // Holds for outputs that are constant, remembered or in the arena.
    if (from != to)
      program.tasks.push_back([from, to, bytes = values_[output].bytes()] { std::memcpy(to, from, bytes); });
  }
  return program;
}

}  // namespace tflite
