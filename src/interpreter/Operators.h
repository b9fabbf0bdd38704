#pragma once

#include <functional>
#include <vector>

#include "interpreter/Quantized.h"

/// The operators of the format. Each family of them has a file, at whose end a table says what prepares a
/// node of each: a new operator is a line there.
namespace tflite {

using Prepare = std::function<void(Node&)>;

struct Entry {
  file::Operator code;
  Prepare prepare;
  Quantized quantized = Quantized::ThroughFloats;
};
using Family = std::vector<Entry>;

Family arrangement();
Family combining();
Family constants();
Family elementwise();
Family gathering();
Family padding();
Family pooling();
Family products();
Family recurrent();
Family reductions();
Family resizing();
Family slicing();
Family spectra();
Family suppression();
Family transposedProducts();
Family volumes();

// Conversions.cpp
void prepareCast(Node& node);

// Quantized.cpp
void prepareDequantize(Node& node);
void prepareQuantize(Node& node);

}  // namespace tflite
