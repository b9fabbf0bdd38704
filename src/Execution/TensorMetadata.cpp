#include "Execution/TensorMetadata.h"

namespace vesk {

std::string make_unique_identifier(const std::string& class_, const std::string& format) {
  return class_ + "|" + format;
}

}  // namespace vesk
