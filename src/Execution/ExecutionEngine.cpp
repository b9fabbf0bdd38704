#include "Execution/ExecutionEngine.h"

#include <stdexcept>

namespace vesk {

void ExecutionEngine::set_image_pointers(std::vector<const uint8_t*>) {
  throw std::runtime_error("Image Pointer Passthrough not supported with current Model Execution Engine.");
}

}  // namespace vesk
