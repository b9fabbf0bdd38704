#pragma once

#include <algorithm>
#include <locale>
#include <string>

/// Comparisons that take ASCII letters of both cases as the same.
namespace vesk {

inline std::string toLower(std::string text) {
  for (char& letter : text) letter = std::tolower(letter, std::locale::classic());
  return text;
}

inline bool iequals(const std::string& a, const std::string& b) { return toLower(a) == toLower(b); }

inline bool containsIgnoreCase(const std::string& text, const std::string& part) {
  return toLower(text).find(toLower(part)) != std::string::npos;
}

}  // namespace vesk
