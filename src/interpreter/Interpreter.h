#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <unordered_map>
#include <vector>

/// Runs networks in the .tflite format on XNNPACK.
///
/// The names and the behaviour are those of the TensorFlow Lite library, as far as this system uses it. What
/// goes wrong is told to the model's error reporter, and the call returns a status or a null pointer.

enum TfLiteStatus { kTfLiteOk = 0, kTfLiteError = 1 };

enum TfLiteType {
  kTfLiteNoType = 0,
  kTfLiteFloat32 = 1,
  kTfLiteInt32 = 2,
  kTfLiteUInt8 = 3,
  kTfLiteInt64 = 4,
  kTfLiteString = 5,
  kTfLiteBool = 6,
  kTfLiteInt16 = 7,
  kTfLiteComplex64 = 8,
  kTfLiteInt8 = 9,
  kTfLiteFloat16 = 10,
  kTfLiteFloat64 = 11,
  kTfLiteComplex128 = 12,
};

enum TfLiteAllocationType {
  kTfLiteMmapRo = 1,   ///< A constant in the model file.
  kTfLiteArenaRw = 2,  ///< Memory of the interpreter.
  kTfLiteCustom = 6,   ///< A buffer of the caller.
};

struct TfLiteIntArray {
  int size;
  const int* data;
};

struct TfLiteTensor {
  TfLiteType type;
  const TfLiteIntArray* dims;
  size_t bytes;
  const char* name;  ///< Empty when the model gives none.
  TfLiteAllocationType allocation_type;
};

struct TfLiteCustomAllocation {
  void* data;
  size_t bytes;
};

namespace tflite {

namespace file {
struct Model;
struct Tensor;
}  // namespace file
class Graph;
class MemoryLimit;
class Node;
struct Program;
struct Quantization;

/// Takes the messages about a model that cannot be used, in printf's form.
class ErrorReporter {
 public:
  virtual ~ErrorReporter() = default;
  virtual int Report(const char* format, va_list arguments) = 0;
};

/// Writes to the standard error stream.
ErrorReporter* DefaultErrorReporter();

/// A verified model file.
class FlatBufferModel {
 public:
  /// Null when the bytes are no intact .tflite file. They are not copied: they must outlive the model and, as
  /// vector instructions read past the end, be followed by 16 readable ones. So must the reporter, which also
  /// serves the model's interpreters.
  static std::unique_ptr<FlatBufferModel> BuildFromBuffer(const char* bytes, size_t size,
                                                          ErrorReporter* reporter = DefaultErrorReporter());

  const file::Model& file() const { return file_; }
  ErrorReporter* error_reporter() const { return reporter_; }

 private:
  FlatBufferModel(const file::Model& file, ErrorReporter* reporter) : file_(file), reporter_(reporter) {}

  const file::Model& file_;
  ErrorReporter* reporter_;
};

namespace ops::builtin {

/// The operators that the interpreter can run. One serves the whole process and all its threads.
class BuiltinOpResolver {
 public:
  using Prepare = std::function<void(Node&)>;

  BuiltinOpResolver();

  /// What prepares nodes of the operator with that code; null when there is none.
  const Prepare* Find(int code) const;

 private:
  std::unordered_map<int, Prepare> operators_;
};

}  // namespace ops::builtin

/// Runs the first subgraph of a model. Used by one thread at a time; model and resolver must outlive it.
///
/// Every input and output is bound to a buffer of the caller's, then `AllocateTensors` prepares the graph for
/// the shapes of its inputs, and `Invoke` runs it on whatever the buffers hold, as often as wanted. An input
/// and an output may share a buffer: a run then reads the old content and leaves the new one. What recurrent
/// operators remember lasts from run to run, until tensors are allocated again.
class Interpreter {
 public:
  ~Interpreter();

  const std::vector<int>& inputs() const { return inputs_; }
  const std::vector<int>& outputs() const { return outputs_; }

  /// Null for an index without a tensor. Until tensors are allocated, shapes are the file's.
  TfLiteTensor* tensor(int index);

  /// The buffer must be aligned to 64 bytes, hold at least the tensor's bytes and be followed by 16 readable
  /// ones: vector instructions read past the end.
  TfLiteStatus SetCustomAllocationForTensor(int index, const TfLiteCustomAllocation& allocation,
                                            int64_t flags = 0);
  TfLiteStatus ResizeInputTensor(int index, const std::vector<int>& dims);

  /// Needed before the first run and after any of the two above.
  TfLiteStatus AllocateTensors();
  TfLiteStatus Invoke();

 private:
  friend class InterpreterBuilder;

  struct Tensor {
    Tensor() { view.dims = &dims; }
    void reshape(const std::vector<int>& newShape);

    TfLiteTensor view{};
    TfLiteIntArray dims{};
    std::vector<int> shape;
    TfLiteCustomAllocation buffer{};  ///< The caller's.
    bool remembered = false;          ///< A variable of a recurrent operator.
    const void* constant = nullptr;   ///< Its content, in the model file unless that is sparse.
    std::shared_ptr<const void> expanded;
    std::shared_ptr<const Quantization> quantization;
  };

  Interpreter(const FlatBufferModel& model, const ops::builtin::BuiltinOpResolver& resolver);
  void read(const file::Tensor& record, Tensor& tensor) const;
  Tensor& at(int index);
  /// The graph for the current shapes of the inputs.
  Graph prepare() const;

  const FlatBufferModel& model_;
  const ops::builtin::BuiltinOpResolver& resolver_;
  std::unique_ptr<MemoryLimit> memory_;  ///< Outlives what tensors and program allocated.
  std::vector<Tensor> tensors_;
  std::vector<int> inputs_;
  std::vector<int> outputs_;
  std::unique_ptr<Program> program_;  ///< Null until tensors are allocated.
};

class InterpreterBuilder {
 public:
  InterpreterBuilder(const FlatBufferModel& model, const ops::builtin::BuiltinOpResolver& resolver)
      : model_(model), resolver_(resolver) {}

  /// Leaves `interpreter` null when it fails, for example for an operator that the resolver lacks.
  TfLiteStatus operator()(std::unique_ptr<Interpreter>* interpreter);

 private:
  const FlatBufferModel& model_;
  const ops::builtin::BuiltinOpResolver& resolver_;
};

}  // namespace tflite
