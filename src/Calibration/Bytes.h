#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>
#include <vector>

namespace vesk {

/// Appends `count` items as they lie in memory: the binary forms of the calibrations are little-endian and
/// packed.
template <class T>
void AppendBytes(std::vector<std::uint8_t>& bytes, const T* items, std::size_t count) {
  static_assert(std::is_trivially_copyable_v<T>);
  const auto* begin = reinterpret_cast<const std::uint8_t*>(items);
  bytes.insert(bytes.end(), begin, begin + count * sizeof(T));
}

/// The same bytes as another type.
template <class To, class From>
To BitCast(const From& from) {
  static_assert(sizeof(To) == sizeof(From));
  static_assert(std::is_trivially_copyable_v<To> && std::is_trivially_copyable_v<From>);
  To to;
  std::memcpy(static_cast<void*>(&to), &from, sizeof(to));
  return to;
}

}  // namespace vesk
