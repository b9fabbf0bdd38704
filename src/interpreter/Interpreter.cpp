/*
 * Turns a .tflite file into tensors, then into a list of tasks, and runs that list. The
 * constructor of `Interpreter` reads the first subgraph and rejects what cannot run;
 * `AllocateTensors` has `prepare` build a `Graph` for the current shapes and compiles it into
 * `program_`, whose tasks `Invoke` calls. Tasks hold the addresses of buffers, so a new buffer or
 * shape drops `program_`, and `Invoke` fails until tensors are allocated again. Inside, failures
 * are exceptions; `report` makes a message and a status of them at the public calls.
 */
#include "interpreter/Interpreter.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <exception>
#include <limits>
#include <set>
#include <stdexcept>
#include <string>

#include "interpreter/Graph.h"
#include "interpreter/ModelFile_generated.h"
#include "interpreter/Node.h"
#include "interpreter/Sparsity.h"

namespace tflite {
namespace {

// The message about a wrong version spells this number out, so the two change together.
constexpr uint32_t kSchemaVersion = 3;
constexpr size_t kBufferAlignment = 64;

class StderrReporter : public ErrorReporter {
  int Report(const char* format, va_list arguments) override {
    std::fputs("ERROR: ", stderr);
    // The count leaves out the prefix and the line break.
    const int written = std::vfprintf(stderr, format, arguments);
    std::fputc('\n', stderr);
    return written;
  }
};

// The attribute lets the compiler check the values, which start at parameter 3, against the format
// in parameter 2.
[[gnu::format(printf, 2, 3)]] void tell(ErrorReporter* reporter, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  reporter->Report(format, arguments);
  va_end(arguments);
}

/// Runs `action` and turns an exception into a message and a status.
template <typename Action>
TfLiteStatus report(ErrorReporter* reporter, Action action) {
  // Catches what derives from std::exception, std::bad_alloc included. Anything else passes
  // through to the caller.
  try {
    action();
    return kTfLiteOk;
  } catch (const std::exception& error) {
    // The text is an argument and not the format, because it can contain names from the model, and
    // those may have percent signs.
    tell(reporter, "%s", error.what());
    return kTfLiteError;
  }
}

// Matches the types by name, so the two enumerations need not number them alike.
TfLiteType runtimeType(file::Type type) {
  switch (type) {
    case file::Type::Float32:
      return kTfLiteFloat32;
    case file::Type::Float16:
      return kTfLiteFloat16;
    case file::Type::Int32:
      return kTfLiteInt32;
    case file::Type::UInt8:
      return kTfLiteUInt8;
    case file::Type::Int64:
      return kTfLiteInt64;
    case file::Type::String:
      return kTfLiteString;
    case file::Type::Bool:
      return kTfLiteBool;
    case file::Type::Int16:
      return kTfLiteInt16;
    case file::Type::Complex64:
      return kTfLiteComplex64;
    case file::Type::Int8:
      return kTfLiteInt8;
    case file::Type::Float64:
      return kTfLiteFloat64;
    case file::Type::Complex128:
      return kTfLiteComplex128;
    default:
      break;
  }
  throw std::runtime_error("A tensor has the unknown type " + std::to_string(static_cast<int>(type)));
}

// Nodes name their operator by its place in a table of the model, which several nodes can share.
const file::OperatorCode& operatorOf(const file::Model& model, const file::Node& node) {
  const auto* codes = model.operator_codes();
  if (!codes || node.opcode_index() >= codes->size()) throw std::runtime_error("A node has no operator");
  return *codes->Get(node.opcode_index());
}

// The operator's number can be in either field, and the larger one counts: 3 and 0 give 3, while
// 127 and 150 give 150.
int codeOf(const file::OperatorCode& code) {
  return std::max(static_cast<int>(code.old_code()), static_cast<int>(code.code()));
}

/// A node as the user can find it in a viewer: "node 3, CONV_2D of Int8, Int8, Int32".
std::string describe(const file::Model& model, size_t index) {
  // Relies on checks made by the constructor of `Interpreter`: there is a first subgraph with
  // tensors, and `operatorOf` has already accepted the node. The index must be that of a node.
  const file::Subgraph& graph = *model.subgraphs()->Get(0);
  const file::Node& node = *graph.nodes()->Get(static_cast<uint32_t>(index));
  const file::OperatorCode& code = operatorOf(model, node);
  const std::string name = code.custom_code()
                               ? code.custom_code()->str()
                               : file::EnumNameOperator(static_cast<file::Operator>(codeOf(code)));
  std::string text = "node " + std::to_string(index) + ", " +
                     (name.empty() ? "operator " + std::to_string(codeOf(code)) : name);
  const char* separator = " of ";
  for (const int input : toVector(node.inputs())) {
    // An optional input that is left out has the index -1. As this text goes into error messages,
    // bad indices are skipped instead of raising another error.
    if (input < 0 || static_cast<size_t>(input) >= graph.tensors()->size()) continue;
    text += separator + std::string(file::EnumNameType(graph.tensors()->Get(input)->type()));
    separator = ", ";
  }
  return text;
}

/// For the buffers that the caller gives a network.
void checkSize(size_t bytes) {
  if (bytes > MemoryLimit::kMost)
    throw std::runtime_error("The inputs and outputs of the model are too large");
}

// Null for a tensor without scales, unless its type is a small integer. Otherwise the result has
// as many zero points as scales, and each scale is a positive normal float.
std::shared_ptr<const Quantization> quantizationOf(const file::Tensor& tensor) {
  const file::Quantization* written = tensor.quantization();
  if (!written || !written->scale() || written->scale()->size() == 0) {
    // Operators know small integers as real numbers only, and any float holds them.
    const bool isSmall = tensor.type() == file::Type::Int8 || tensor.type() == file::Type::UInt8 ||
                         tensor.type() == file::Type::Int16;
    // With scale 1 and zero point 0, the integer 5 stands for 5.0.
    return isSmall ? std::make_shared<const Quantization>(Quantization{{1}, {0}}) : nullptr;
  }
  Quantization quantization{
      {written->scale()->begin(), written->scale()->end()}, {}, written->quantized_dimension()};
  // Zero points that the file leaves out are 0.
  quantization.zeroPoints.resize(quantization.scales.size());
  if (const auto* zeros = written->zero_point()) {
    if (zeros->size() > 1 && zeros->size() != quantization.scales.size())
      throw std::runtime_error("A tensor has not one zero point for each scale");
    // A single zero point goes for all scales: scales {0.5, 0.25} with zero point {3} end up with
    // {3, 3}.
    for (size_t i = 0; i < quantization.scales.size() && zeros->size() > 0; ++i) {
      const int64_t zero = zeros->Get(zeros->size() == 1 ? 0 : static_cast<uint32_t>(i));
      // The file has 64 bits for each zero point. After this check the cast to int loses nothing.
      if (zero < std::numeric_limits<int16_t>::min() || zero > std::numeric_limits<int16_t>::max())
        throw std::runtime_error("A tensor has an impossible zero point");
      quantization.zeroPoints[i] = static_cast<int>(zero);
    }
  }
  for (float& scale : quantization.scales) {
    // Converters write 0 for channels whose weights all are. The least scale makes them nothing as well.
    if (scale == 0) scale = std::numeric_limits<float>::min();
    // Not normal are infinities, NaN and subnormal numbers. The replacement for 0 is the smallest
    // normal float, so it passes.
    if (!std::isnormal(scale) || scale < 0) throw std::runtime_error("A tensor has an impossible scale");
  }
  return std::make_shared<const Quantization>(std::move(quantization));
}

}  // namespace

// The reporter is made at the first call, only once even if several threads call. It stays owned
// by this function, so callers must not delete it.
ErrorReporter* DefaultErrorReporter() {
  static StderrReporter reporter;
  return &reporter;
}

std::unique_ptr<FlatBufferModel> FlatBufferModel::BuildFromBuffer(const char* bytes, size_t size,
                                                                  ErrorReporter* reporter) {
  // FlatBuffers accessors follow the offsets in the bytes without checking them, so this has to
  // come before the first access to the model.
  flatbuffers::Verifier verifier(reinterpret_cast<const uint8_t*>(bytes), size);
  if (!file::VerifyModelBuffer(verifier)) {
    tell(reporter, "The bytes are no intact .tflite model");
    return nullptr;
  }
  // std::make_unique cannot reach the private constructor.
  return std::unique_ptr<FlatBufferModel>(new FlatBufferModel(*file::GetModel(bytes), reporter));
}

void Interpreter::Tensor::reshape(const std::vector<int>& newShape) {
  // Comes first because `elementCount` can throw, and then the tensor keeps its old shape. Floats
  // of shape {1, 224, 224, 3} take 150528 * 4 = 602112 bytes.
  view.bytes = elementCount(newShape) * elementSize(view.type);
  shape = newShape;
  // The assignment above can move the numbers to other memory, so the pointer is taken anew.
  dims = {static_cast<int>(shape.size()), shape.data()};
}

Interpreter::Interpreter(const FlatBufferModel& model, const ops::builtin::BuiltinOpResolver& resolver)
    : model_(model), resolver_(resolver), memory_(std::make_unique<MemoryLimit>()) {
  const file::Model& file = model.file();
  if (file.version() != kSchemaVersion)
    throw std::runtime_error("The model has the format version " + std::to_string(file.version()) +
                             ", not 3");
  if (!file.subgraphs() || file.subgraphs()->size() == 0 || !file.subgraphs()->Get(0)->tensors())
    throw std::runtime_error("The model has no graph");

  const MemoryLimit::Scope scope(*memory_);
  const file::Subgraph& graph = *file.subgraphs()->Get(0);
  tensors_ = std::vector<Tensor>(graph.tensors()->size());  // never grows: their views point into them
  for (size_t i = 0; i < tensors_.size(); ++i) read(*graph.tensors()->Get(i), tensors_[i]);
  inputs_ = toVector(graph.inputs());
  outputs_ = toVector(graph.outputs());
  // Called for the check alone: from here on, these indices are used on `tensors_` directly.
  for (const auto* indices : {&inputs_, &outputs_})
    for (const int index : *indices) at(index);
  // Content that the file has for an input gives way to the caller's buffer. Without this,
  // `ResizeInputTensor` would refuse the input and steps that read it could be run ahead as
  // constants.
  for (const int input : inputs_) tensors_[input].constant = nullptr;
  for (const auto* indices : {&inputs_, &outputs_})
    for (const int index : *indices) tensors_[index].remembered = false;  // it is the caller's

  // A set, so that a tensor that is both input and output counts once.
  std::set<int> borders(inputs_.begin(), inputs_.end());
  borders.insert(outputs_.begin(), outputs_.end());
  size_t bytes = 0;
  // The limit is for the sum, which is checked after each addition.
  for (const int border : borders) checkSize(bytes += tensors_[border].view.bytes);

  // Collects all missing operators before it throws, so that one message names them all. Each code
  // is described by the first node that has it.
  std::set<int> missing;
  std::string nodes;
  // `prepare` rests on this loop: it uses the result of `Find` without a check for null.
  for (size_t i = 0; graph.nodes() && i < graph.nodes()->size(); ++i) {
    const int code = codeOf(operatorOf(file, *graph.nodes()->Get(static_cast<uint32_t>(i))));
    if (!resolver.Find(code) && missing.insert(code).second) nodes += "; " + describe(file, i);
  }
  if (!missing.empty()) throw std::runtime_error("The model needs operators that are not supported" + nodes);
}

// Defined here because the header only declares `Program` and `MemoryLimit`, and std::unique_ptr
// needs the whole types to delete them.
Interpreter::~Interpreter() = default;

void Interpreter::read(const file::Tensor& record, Tensor& tensor) const {
  tensor.view.type = runtimeType(record.type());
  // Points into the bytes of the model, which must therefore outlive the tensor.
  tensor.view.name = record.name() ? record.name()->c_str() : "";
  tensor.view.allocation_type = kTfLiteArenaRw;
  tensor.reshape(toVector(record.shape()));
  tensor.quantization = quantizationOf(record);

  const auto* buffers = model_.file().buffers();
  if (!buffers || record.buffer() >= buffers->size()) throw std::runtime_error("A tensor has no buffer");
  const auto* data = buffers->Get(record.buffer())->data();
  // No content means that the tensor is an input, is written by a node, is a variable or is empty.
  // Its `constant` stays null.
  if (!data || data->size() == 0) {
    tensor.remembered = record.is_variable();
    return;
  }

  tensor.view.allocation_type = kTfLiteMmapRo;
  if (record.sparsity()) {
    // The dense copy belongs to the tensor; `constant` only points to it.
    tensor.expanded = expand(*record.sparsity(), tensor.shape, elementSize(tensor.view.type), *data);
    tensor.constant = tensor.expanded.get();
    return;
  }
  // Keeps the remainder below defined if a type has the element size 0.
  const size_t element = std::max<size_t>(elementSize(tensor.view.type), 1);
  // More bytes than needed are accepted. The address must suit the element type, because the
  // content is used in place.
  if (data->size() < tensor.view.bytes || reinterpret_cast<uintptr_t>(data->data()) % element != 0)
    throw std::runtime_error(std::string("The content of the tensor ") + tensor.view.name +
                             " does not fit it");
  tensor.constant = data->data();
}

Interpreter::Tensor& Interpreter::at(int index) {
  if (!tensor(index)) throw std::runtime_error("There is no tensor " + std::to_string(index));
  return tensors_[index];
}

TfLiteTensor* Interpreter::tensor(int index) {
  return index >= 0 && static_cast<size_t>(index) < tensors_.size() ? &tensors_[index].view : nullptr;
}

TfLiteStatus Interpreter::SetCustomAllocationForTensor(int index, const TfLiteCustomAllocation& allocation,
                                                       int64_t) {
  return report(model_.error_reporter(), [&] {
    Tensor& tensor = at(index);
    if (!allocation.data || reinterpret_cast<uintptr_t>(allocation.data) % kBufferAlignment != 0)
      throw std::runtime_error(std::string("The buffer for ") + tensor.view.name +
                               " is not aligned to 64 bytes");
    // Compares with the present shape only. `AllocateTensors` compares again, as the shape can
    // change until then.
    if (allocation.bytes < tensor.view.bytes)
      throw std::runtime_error(std::string("The buffer for ") + tensor.view.name + " is too small");
    tensor.buffer = allocation;
    tensor.view.allocation_type = kTfLiteCustom;
    program_.reset();
  });
}

TfLiteStatus Interpreter::ResizeInputTensor(int index, const std::vector<int>& dims) {
  return report(model_.error_reporter(), [&] {
    Tensor& tensor = at(index);
    if (tensor.constant)
      throw std::runtime_error(std::string("The constant ") + tensor.view.name + " has one shape");
    // Comes before `reshape`, so a refused size leaves the tensor and the program as they were.
    checkSize(elementCount(dims) * elementSize(tensor.view.type));
    tensor.reshape(dims);
    program_.reset();
  });
}

TfLiteStatus Interpreter::AllocateTensors() {
  // Frees the old program before the new one needs memory. If preparing fails, no program for
  // earlier shapes is left to run.
  program_.reset();
  return report(model_.error_reporter(), [&] {
    const MemoryLimit::Scope scope(*memory_);
    Graph graph = prepare();
    std::map<int, TfLiteCustomAllocation> buffers;
    // The first values of the graph are the tensors in the same order; temporaries follow them.
    for (size_t i = 0; i < tensors_.size(); ++i) {
      Tensor& tensor = tensors_[i];
      // Preparing the nodes can give tensors new shapes, and from here the caller sees them in
      // `tensor`.
      tensor.reshape(graph.values()[i].shape);
      if (!tensor.buffer.data) continue;
      // An output grows with its input: if a batch goes from 1 to 4, a buffer that just held 4000
      // bytes of results now lacks 12000.
      if (tensor.buffer.bytes < tensor.view.bytes)
        throw std::runtime_error(std::string("The buffer of ") + tensor.view.name +
                                 " is too small for its new shape");
      buffers[static_cast<int>(i)] = tensor.buffer;
    }
    for (const auto* indices : {&inputs_, &outputs_})
      for (const int index : *indices)
        if (!buffers.count(index))
          throw std::runtime_error(std::string(at(index).view.name) + " has no buffer");
    // `compile` uses up the graph. `program_` is set only when it succeeds.
    program_ = std::make_unique<Program>(std::move(graph).compile(buffers, outputs_));
  });
}

Graph Interpreter::prepare() const {
  std::deque<Value> values;
  for (const Tensor& tensor : tensors_)
    values.push_back(
        {tensor.view.type, tensor.shape, tensor.constant != nullptr, tensor.constant, tensor.quantization});
  // Inputs have no constant but count as written, since the caller fills them before a run.
  for (const int input : inputs_) values[input].known = true;
  for (size_t i = 0; i < tensors_.size(); ++i)
    if (tensors_[i].remembered)  // in floats, as quantized operators are computed
      values[i] = {kTfLiteFloat32, tensors_[i].shape, true, nullptr, nullptr, true};

  // The file has no content for an empty constant.
  static constexpr std::max_align_t kNothing{};
  const auto* nodes = model_.file().subgraphs()->Get(0)->nodes();
  // Marks what nodes write. An empty tensor among these becomes known through its step and must
  // not be taken for a constant.
  std::vector<bool> written(values.size());
  for (size_t i = 0; nodes && i < nodes->size(); ++i)
    for (const int output : toVector(nodes->Get(static_cast<uint32_t>(i))->outputs()))
      if (output >= 0 && static_cast<size_t>(output) < values.size()) written[output] = true;
  // A tensor of shape {0} that nobody writes gets an address that is not null and from which no
  // byte is needed. One that should have content stays unknown, and a step that asks for it
  // throws.
  for (size_t i = 0; i < values.size(); ++i)
    if (!values[i].known && !written[i] && values[i].bytes() == 0) {
      values[i].known = true;
      values[i].constant = &kNothing;
    }

  Graph graph(std::move(values));
  // Nodes are prepared in the file's order, which is also the order of running. One that reads
  // what only a later node writes fails here.
  for (size_t i = 0; nodes && i < nodes->size(); ++i) {
    const file::Node& record = *nodes->Get(static_cast<uint32_t>(i));
    try {
      Node node(graph, record);
      (*resolver_.Find(codeOf(operatorOf(model_.file(), record))))(node);
    } catch (const std::exception& error) {
      // Adds which node failed; `report` passes the whole text on.
      throw std::runtime_error("Cannot prepare " + describe(model_.file(), i) + ": " + error.what());
    }
  }
  // An output that is also an input or a constant is known without any node writing it.
  for (const int output : outputs_)
    if (!graph.values()[output].known)
      throw std::runtime_error(std::string("Nothing writes the output ") + tensors_[output].view.name);
  return graph;
}

TfLiteStatus Interpreter::Invoke() {
  return report(model_.error_reporter(), [&] {
    if (!program_) throw std::runtime_error("Tensors must be allocated before a run");
    const MemoryLimit::Scope scope(*memory_);
    // A task that throws ends the run: later tasks are skipped, and outputs may hold a mixture of
    // old and new content.
    for (const Task& task : program_->tasks) task();
  });
}

TfLiteStatus InterpreterBuilder::operator()(std::unique_ptr<Interpreter>* interpreter) {
  // Deletes any earlier interpreter first, and the pointer stays null if a step below throws.
  interpreter->reset();
  return report(model_.error_reporter(), [&] {
    // XNNPACK must be initialized before any of its operators is created.
    initializeXnnpack();
    interpreter->reset(new Interpreter(model_, resolver_));
  });
}

}  // namespace tflite
