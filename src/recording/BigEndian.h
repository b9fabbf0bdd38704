#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace qm {

/// Numbers as both recording formats store them: the highest byte first.
template <typename T>
void AppendBigEndian(std::vector<uint8_t>& bytes, T value) {
  for (size_t i = sizeof(T); i-- > 0;) bytes.push_back(static_cast<uint8_t>(value >> (8 * i)));
}

template <typename T>
T ReadBigEndian(const uint8_t* bytes) {
  T value = 0;
  for (size_t i = 0; i < sizeof(T); ++i) value = static_cast<T>(value << 8 | bytes[i]);
  return value;
}

}  // namespace qm
