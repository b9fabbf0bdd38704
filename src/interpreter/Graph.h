#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <vector>

#include "interpreter/Interpreter.h"
#include "interpreter/Memory.h"

/// How a network becomes a list of tasks. Operators add steps to a Graph, in the order in which they run.
/// Steps that read constants only are run at once and leave constants. `compile` gives the others their
/// memory.
namespace tflite {

using Shape = std::vector<int>;

/// Throws for negative dims and for more than 2^31 - 1 elements.
size_t elementCount(const Shape& shape);
size_t elementSize(TfLiteType type);

/// What the integers of a tensor stand for: scale * (integer - zero point), with one of both for the whole
/// tensor or one for each index along a dimension.
struct Quantization {
  std::vector<float> scales;
  std::vector<int> zeroPoints;  ///< As many.
  int dimension = 0;

  friend bool operator==(const Quantization& a, const Quantization& b) {
    return a.scales == b.scales && a.zeroPoints == b.zeroPoints &&
           (a.scales.size() == 1 || a.dimension == b.dimension);
  }
};

struct Value {
  TfLiteType type;
  Shape shape;
  bool known;                      ///< An input, a constant, or written by an earlier step.
  const void* constant = nullptr;  ///< Content that no run changes.
  std::shared_ptr<const Quantization> quantization = nullptr;  ///< Small integers always have one.
  bool remembered =
      false;  ///< Zero at first. Steps that read it also change it, and it lasts from run to run.

  size_t bytes() const { return elementCount(shape) * elementSize(type); }
};

/// The addresses that a step works on.
struct Operands {
  template <typename Element>
  const Element* input(size_t i) const {
    return static_cast<const Element*>(inputs[i]);
  }
  template <typename Element>
  Element* result(size_t i = 0) const {
    return static_cast<Element*>(outputs[i]);
  }

  /// An input that is remembered.
  template <typename Element>
  Element* memory(size_t i) const {
    return static_cast<Element*>(const_cast<void*>(inputs[i]));
  }

  std::vector<const void*> inputs;
  std::vector<void*> outputs;
};

using Task = std::function<void()>;
using Bind = std::function<Task(const Operands&)>;

/// What `Invoke` does: the tasks in order, and the memory they work in.
struct Program {
  std::vector<Task> tasks;
  Buffer arena;
  std::map<int, Buffer> constants;
  std::map<int, Buffer> memories;
};

class Graph {
 public:
  explicit Graph(std::deque<Value> values) : values_(std::move(values)) {}

  /// Throws when no step has written the value yet.
  const Value& value(int index) const;
  const std::deque<Value>& values() const { return values_; }

  /// A value between two steps of one operator.
  int addTemporary(TfLiteType type);

  /// What a step writes.
  struct Result {
    int value;
    TfLiteType type;
    Shape shape;
  };

  /// Computes `results` from `inputs`: the values read while running, not those that `bind` took in already.
  void addStep(const std::vector<int>& inputs, std::vector<Result> results, const Bind& bind);

  /// Binds every step to memory. `buffers` are the caller's, by value; `outputs` must all be among them.
  Program compile(const std::map<int, TfLiteCustomAllocation>& buffers, const std::vector<int>& outputs) &&;

 private:
  struct Step {
    std::vector<int> inputs;
    std::vector<int> outputs;
    Bind bind;
  };

  std::deque<Value> values_;  // keeps its elements in place while it grows
  std::vector<Step> steps_;
  std::map<int, Buffer> folded_;
};

}  // namespace tflite
