#include "interpreter/Interpreter.h"
#include "interpreter/ModelFile_generated.h"
#include "interpreter/Operators.h"
#include "interpreter/Quantized.h"

namespace tflite::ops::builtin {
namespace {

/// Which function serves which operator.
Family others() {
  return {
      {file::Operator::AVERAGE_POOL_2D, prepareAveragePool2D},
      {file::Operator::CAST, prepareCast, Quantized::Itself},
      {file::Operator::CONV_2D, prepareConv2D},
      {file::Operator::DEPTHWISE_CONV_2D, prepareDepthwiseConv2D},
      {file::Operator::DEQUANTIZE, prepareDequantize, Quantized::Itself},
      {file::Operator::FULLY_CONNECTED, prepareFullyConnected},
      {file::Operator::MAX_POOL_2D, prepareMaxPool2D},
      {file::Operator::QUANTIZE, prepareQuantize, Quantized::Itself},
      {file::Operator::RESIZE_BILINEAR, prepareResizeBilinear},
  };
}

}  // namespace

BuiltinOpResolver::BuiltinOpResolver() {
  for (const Family& family : {others(), arrangement(), combining(), constants(), elementwise(), gathering(),
                               padding(), reductions()})
    for (const Entry& entry : family)
      operators_[static_cast<int>(entry.code)] = [entry](Node& node) {
        prepareQuantized(node, entry.quantized, entry.prepare);
      };
}

const BuiltinOpResolver::Prepare* BuiltinOpResolver::Find(int code) const {
  const auto found = operators_.find(code);
  return found == operators_.end() ? nullptr : &found->second;
}

}  // namespace tflite::ops::builtin
