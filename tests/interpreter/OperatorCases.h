#pragma once

#include <string>
#include <vector>

#include "Models.h"

namespace tflite {

/// One operator on `pattern(...)`, with what TensorFlow Lite itself answers.
struct OperatorCase {
  std::string name;
  std::vector<uint8_t> model;
  std::vector<int> shape;
  std::vector<float> expected;
};

std::vector<OperatorCase> operatorCases();

}  // namespace tflite
