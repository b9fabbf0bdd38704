#include "interpreter/Interpreter.h"
#include "interpreter/ModelFile_generated.h"
#include "interpreter/Operators.h"
#include "interpreter/Quantized.h"

namespace tflite::ops::builtin {
namespace {

struct Entry {
  file::Operator code;
  void (*prepare)(Node&);
  Quantized quantized = Quantized::ThroughFloats;
};

/// Which function serves which operator.
constexpr Entry kOperators[] = {
    {file::Operator::ADD, prepareAdd},
    {file::Operator::AVERAGE_POOL_2D, prepareAveragePool2D},
    {file::Operator::CAST, prepareCast, Quantized::Itself},
    {file::Operator::CONCATENATION, prepareConcatenation, Quantized::Moved},
    {file::Operator::CONV_2D, prepareConv2D},
    {file::Operator::DEPTHWISE_CONV_2D, prepareDepthwiseConv2D},
    {file::Operator::DEQUANTIZE, prepareDequantize, Quantized::Itself},
    {file::Operator::DIV, prepareDiv},
    {file::Operator::FULLY_CONNECTED, prepareFullyConnected},
    {file::Operator::HARD_SWISH, prepareHardSwish},
    {file::Operator::LOGISTIC, prepareLogistic},
    {file::Operator::MAXIMUM, prepareMaximum},
    {file::Operator::MAX_POOL_2D, prepareMaxPool2D},
    {file::Operator::MEAN, prepareMean},
    {file::Operator::MINIMUM, prepareMinimum},
    {file::Operator::MUL, prepareMul},
    {file::Operator::PAD, preparePad},
    {file::Operator::PRELU, preparePrelu},
    {file::Operator::QUANTIZE, prepareQuantize, Quantized::Itself},
    {file::Operator::RELU, prepareRelu},
    {file::Operator::RELU6, prepareRelu6},
    {file::Operator::RESHAPE, prepareReshape, Quantized::Moved},
    {file::Operator::RESIZE_BILINEAR, prepareResizeBilinear},
    {file::Operator::SOFTMAX, prepareSoftmax},
    {file::Operator::SQUEEZE, prepareSqueeze, Quantized::Moved},
    {file::Operator::STRIDED_SLICE, prepareStridedSlice, Quantized::Moved},
    {file::Operator::SUB, prepareSub},
    {file::Operator::TANH, prepareTanh},
    {file::Operator::TRANSPOSE, prepareTranspose, Quantized::Moved},
};

}  // namespace

BuiltinOpResolver::BuiltinOpResolver() {
  for (const auto& [code, prepare, quantized] : kOperators)
    operators_[static_cast<int>(code)] = [prepare = prepare, quantized = quantized](Node& node) {
      prepareQuantized(node, quantized, prepare);
    };
}

const BuiltinOpResolver::Prepare* BuiltinOpResolver::Find(int code) const {
  const auto found = operators_.find(code);
  return found == operators_.end() ? nullptr : &found->second;
}

}  // namespace tflite::ops::builtin
