/*
 * Gathers the operators of the families listed in the constructor into one table, keyed by
 * operator code. The constructor wraps each entry in a function that hands the node to
 * prepareQuantized, and Find looks that function up.
 */
#include "interpreter/Interpreter.h"
#include "interpreter/ModelFile_generated.h"
#include "interpreter/Operators.h"
#include "interpreter/Quantized.h"

namespace tflite::ops::builtin {
namespace {

/// Which function serves which operator.
Family conversions() {
  return {
      {file::Operator::CAST, prepareCast, Quantized::Itself},
      {file::Operator::DEQUANTIZE, prepareDequantize, Quantized::Itself},
      {file::Operator::QUANTIZE, prepareQuantize, Quantized::Itself},
  };
}

}  // namespace

BuiltinOpResolver::BuiltinOpResolver() {
  for (const Family& family :
       {arrangement(), combining(), constants(), conversions(), elementwise(), gathering(), padding(),
        pooling(), products(), recurrent(), reductions(), resizing(), slicing(), spectra(), suppression(),
        transposedProducts(), volumes()})
    for (const Entry& entry : family)
      operators_[static_cast<int>(entry.code)] = [entry](Node& node) {
        // The entry is captured by copy, because the families are temporaries that end with the
        // loop.
        prepareQuantized(node, entry.quantized, entry.prepare);
      };
}

const BuiltinOpResolver::Prepare* BuiltinOpResolver::Find(int code) const {
  const auto found = operators_.find(code);
  // The pointer leads into operators_, so it is good only while the resolver lives.
  return found == operators_.end() ? nullptr : &found->second;
}

}  // namespace tflite::ops::builtin
