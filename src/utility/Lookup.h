#pragma once

#include <stdexcept>

namespace vesk {

/// The mapped value of a key that must be there: like `map.at(key)`, with the error text that the system's
/// users know. Works for `Value::Hash` and any other map.
template <typename Map, typename Key>
auto& Lookup(Map& map, const Key& key) {
  const auto found = map.find(key);
  if (found == map.end()) throw std::out_of_range("invalid map<K, T> key");
  return found->second;
}

}  // namespace vesk
