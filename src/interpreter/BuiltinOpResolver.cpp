#include "interpreter/Interpreter.h"
#include "interpreter/ModelFile_generated.h"
#include "interpreter/Operators.h"

namespace tflite::ops::builtin {

BuiltinOpResolver::BuiltinOpResolver() {
  using file::Operator;
  const std::pair<Operator, Prepare> operators[] = {
      {Operator::ADD, prepareAdd},
      {Operator::AVERAGE_POOL_2D, prepareAveragePool2D},
      {Operator::CAST, prepareCast},
      {Operator::CONCATENATION, prepareConcatenation},
      {Operator::CONV_2D, prepareConv2D},
      {Operator::DEPTHWISE_CONV_2D, prepareDepthwiseConv2D},
      {Operator::DEQUANTIZE, prepareDequantize},
      {Operator::DIV, prepareDiv},
      {Operator::FULLY_CONNECTED, prepareFullyConnected},
      {Operator::HARD_SWISH, prepareHardSwish},
      {Operator::LOGISTIC, prepareLogistic},
      {Operator::MAXIMUM, prepareMaximum},
      {Operator::MAX_POOL_2D, prepareMaxPool2D},
      {Operator::MEAN, prepareMean},
      {Operator::MINIMUM, prepareMinimum},
      {Operator::MUL, prepareMul},
      {Operator::PAD, preparePad},
      {Operator::PRELU, preparePrelu},
      {Operator::RELU, prepareRelu},
      {Operator::RELU6, prepareRelu6},
      {Operator::RESHAPE, prepareReshape},
      {Operator::RESIZE_BILINEAR, prepareResizeBilinear},
      {Operator::SOFTMAX, prepareSoftmax},
      {Operator::SQUEEZE, prepareSqueeze},
      {Operator::STRIDED_SLICE, prepareStridedSlice},
      {Operator::SUB, prepareSub},
      {Operator::TANH, prepareTanh},
      {Operator::TRANSPOSE, prepareTranspose},
  };
  for (const auto& [code, prepare] : operators) operators_[static_cast<int>(code)] = prepare;
}

BuiltinOpResolver::Prepare BuiltinOpResolver::Find(int code) const {
  const auto found = operators_.find(code);
  return found == operators_.end() ? nullptr : found->second;
}

}  // namespace tflite::ops::builtin
