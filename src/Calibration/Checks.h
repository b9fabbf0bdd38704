#pragma once

#include <cstddef>
#include <cstdint>
#include <limits>
#include <stdexcept>
#include <vector>

namespace vesk {

class Value;

/// Camera `camera` of a model's list; throws std::out_of_range when there is none.
template <class Camera>
const Camera& CameraAt(const std::vector<Camera>& cameras, int camera) {
  if (camera < 0 || static_cast<std::size_t>(camera) >= cameras.size())
    throw std::out_of_range("invalid vector subscript");
  return cameras[static_cast<std::size_t>(camera)];
}

/// The first `count` elements of a JSON array as floats; throws when it isn't an array or holds fewer.
std::vector<float> ReadFloats(const Value& array, std::size_t count);

/// Truncates toward zero. NaN and what `Integer` can't hold give its lowest value.
template <class Integer>
Integer ToInteger(double value) {
  static_assert(std::numeric_limits<Integer>::is_signed);
  constexpr Integer lowest = std::numeric_limits<Integer>::lowest();
  const bool fits = value >= static_cast<double>(lowest) && value < -static_cast<double>(lowest);
  return fits ? static_cast<Integer>(value) : lowest;
}

}  // namespace vesk
