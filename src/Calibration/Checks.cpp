/*
 * Copies numbers from the front of a JSON array; elements past the count are ignored.
 */
#include "Calibration/Checks.h"

#include "utility/Value.h"

namespace vesk {

std::vector<float> ReadFloats(const Value& array, std::size_t count) {
  std::vector<float> numbers;
  for (std::size_t i = 0; i < count; ++i) numbers.push_back(array[i].as<float>());
  return numbers;
}

}  // namespace vesk
