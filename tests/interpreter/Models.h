#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <vector>

#include "interpreter/Interpreter.h"
#include "interpreter/ModelWriter.h"

namespace tflite {

/// Memory as the interpreter asks for it: aligned, with room behind it.
class TestBuffer {
 public:
  explicit TestBuffer(size_t bytes) : bytes_(bytes), memory_(new Block[bytes / sizeof(Block) + 2]()) {}

  void* data() const { return memory_.get(); }
  size_t size() const { return bytes_; }
  template <typename Element>
  Element* as() const {
    return reinterpret_cast<Element*>(memory_.get());
  }
  std::vector<float> floats() const { return {as<float>(), as<float>() + bytes_ / sizeof(float)}; }
  TfLiteCustomAllocation allocation() const { return {data(), bytes_}; }

 private:
  struct alignas(64) Block {
    uint8_t bytes[64];
  };
  size_t bytes_;
  std::unique_ptr<Block[]> memory_;
};

/// A model with its own copy of the file, its interpreter, and a buffer for every input and output.
struct Network {
  explicit Network(const std::vector<uint8_t>& model, ErrorReporter* reporter = DefaultErrorReporter())
      : file(model.size()) {
    std::copy(model.begin(), model.end(), file.as<uint8_t>());
    this->model = FlatBufferModel::BuildFromBuffer(file.as<char>(), file.size(), reporter);
    if (this->model) InterpreterBuilder(*this->model, resolver)(&interpreter);
  }

  /// Gives each input and output a buffer of its size, or of `least` bytes, and allocates.
  TfLiteStatus allocate(size_t least = 0) {
    buffers.clear();
    for (const auto* indices : {&interpreter->inputs(), &interpreter->outputs()})
      for (const int index : *indices) {
        buffers.push_back(std::make_unique<TestBuffer>(std::max(interpreter->tensor(index)->bytes, least)));
        if (interpreter->SetCustomAllocationForTensor(index, buffers.back()->allocation()) != kTfLiteOk)
          return kTfLiteError;
      }
    return interpreter->AllocateTensors();
  }

  TestBuffer& input(size_t i) { return *buffers.at(i); }
  TestBuffer& output(size_t i) { return *buffers.at(interpreter->inputs().size() + i); }

  inline static const ops::builtin::BuiltinOpResolver resolver;
  TestBuffer file;
  std::unique_ptr<FlatBufferModel> model;
  std::unique_ptr<Interpreter> interpreter;
  std::vector<std::unique_ptr<TestBuffer>> buffers;
};

/// Numbers between -2.5 and 2.5 that floats of 16 bits hold exactly.
inline std::vector<float> pattern(size_t count, size_t seed = 0) {
  std::vector<float> numbers(count);
  for (size_t i = 0; i < count; ++i) numbers[i] = (static_cast<float>((i + seed) * 7919 % 41) - 20) / 8;
  return numbers;
}

}  // namespace tflite
