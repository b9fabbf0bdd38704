#pragma once

#include <cstdint>
#include <limits>
#include <memory>
#include <string>
#include <vector>

#include "recording/RecordingFormat.h"

struct cbor_item_t;

namespace qm {

/// The named values of one CBOR sample. Everything that isn't as expected throws and names the key.
class CborMap {
 public:
  explicit CborMap(const std::vector<uint8_t>& bytes);

  bool contains(const std::string& key) const { return find(key) != nullptr; }

  /// A whole number, stored in any width, that fits into T.
  template <typename T>
  T number(const std::string& key) const {
    return static_cast<T>(number(key, std::numeric_limits<T>::max()));
  }
  std::string text(const std::string& key) const;
  vesk::RecordedFrame::Transform transform(const std::string& key) const;
  std::vector<vesk::RecordedFrame::Transform> transforms(const std::string& key) const;

 private:
  /// The first value of this name, or a null pointer.
  cbor_item_t* find(const std::string& key) const;
  cbor_item_t* get(const std::string& key) const;
  uint64_t number(const std::string& key, uint64_t highest) const;

  const std::shared_ptr<cbor_item_t> root_;
};

}  // namespace qm
