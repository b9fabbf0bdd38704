#pragma once

#include <charconv>
#include <string_view>

#include "VeskC/VeskC.h"

namespace vesk {

/// Reads "6.2.0". What is missing or no number is 0.
inline VESK_VERSION ParseVersion(std::string_view text) {
  int32_t parts[3] = {};
  for (int32_t& part : parts) {
    const size_t dot = text.find('.');
    const std::string_view digits = text.substr(0, dot);
    // On failure `from_chars` leaves `part` at 0, so "5.x.1" gives 5, 0, 1.
    std::from_chars(digits.data(), digits.data() + digits.size(), part);
    if (dot == std::string_view::npos) break;
    text.remove_prefix(dot + 1);
  }
  return {parts[0], parts[1], parts[2]};
}

}  // namespace vesk
