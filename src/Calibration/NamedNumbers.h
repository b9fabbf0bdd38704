#pragma once

#include <array>
#include <cstddef>

#include "utility/Lookup.h"
#include "utility/Value.h"

/// Coefficients that stand in JSON as a hash with a key of its own for each.
namespace vesk {

template <std::size_t N>
Value NamedNumbers(const std::array<const char*, N>& keys, const std::array<float, N>& numbers) {
  Value::Hash hash;
  for (std::size_t i = 0; i < N; ++i) hash[keys[i]] = numbers[i];
  return hash;
}

/// Whatever is missing reads as 0.
template <std::size_t N>
std::array<float, N> ReadNamedNumbers(const std::array<const char*, N>& keys, const Value& hash) {
  std::array<float, N> numbers;
  for (std::size_t i = 0; i < N; ++i) numbers[i] = hash.getOr(keys[i], 0.0F);
  return numbers;
}

/// Throws when the value isn't a hash or a key is missing.
template <std::size_t N>
std::array<float, N> RequireNamedNumbers(const std::array<const char*, N>& keys, const Value& value) {
  const Value::Hash hash = value.getHash();
  std::array<float, N> numbers;
  for (std::size_t i = 0; i < N; ++i) numbers[i] = Lookup(hash, keys[i]).template as<float>();
  return numbers;
}

}  // namespace vesk
