#pragma once

#include "interpreter/Graph.h"
#include "interpreter/ModelFile_generated.h"

namespace tflite {

/// The whole content of a constant of which the file stores only the elements that are not zero. Throws when
/// the file contradicts itself.
Buffer expand(const file::Sparsity& sparsity, const Shape& shape, size_t elementSize,
              const flatbuffers::Vector<uint8_t>& stored);

}  // namespace tflite
