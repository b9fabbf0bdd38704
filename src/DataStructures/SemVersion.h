#pragma once

#include <cstdint>
#include <ostream>
#include <string>

namespace vesk {

/// The version of a firmware image, model or other resource. The build number never takes part in
/// comparisons.
struct SemVersion {
  std::int32_t major = 0;
  std::int32_t minor = 0;
  std::int32_t patch = 0;
  std::string prerelease;
  std::int32_t build = 0;

  SemVersion() = default;
  SemVersion(std::int32_t major, std::int32_t minor, std::int32_t patch, std::string prerelease = {},
             std::int32_t build = 0);
  /// Reads "1.2.3", "1.2.3.build", "1.2.3-prerelease+build" and the like. Never fails: what cannot be read is
  /// 0.
  explicit SemVersion(const std::string& text);
  explicit SemVersion(const char* text) : SemVersion(std::string(text)) {}

  /// A version that `ToBCD` can hold; throws when a number is too high.
  static SemVersion ForBCD(std::int32_t major, std::int32_t minor, std::int32_t patch,
                           std::string prerelease = {}, std::int32_t build = 0);

  /// The version in a camera's binary-coded word: 0x1234 is 12.3.4; 0.0.0 when a digit is above 9.
  static SemVersion FromBCD(std::uint16_t word);
  std::uint16_t ToBCD() const;

  /// "1.2.3-prerelease+build", or "Unknown" when all numbers are 0.
  std::string ToString() const;

  /// Whether this version can stand in where `required` is asked for.
  bool IsCompatibleWith(const SemVersion& required) const;
};

bool operator==(const SemVersion& a, const SemVersion& b);
bool operator>(const SemVersion& a, const SemVersion& b);
inline bool operator!=(const SemVersion& a, const SemVersion& b) { return !(a == b); }
inline bool operator>=(const SemVersion& a, const SemVersion& b) { return a == b || a > b; }
inline bool operator<(const SemVersion& a, const SemVersion& b) { return !(a >= b); }
inline bool operator<=(const SemVersion& a, const SemVersion& b) { return !(a > b); }

/// Writes "1.2.3", followed by ".build" when there is a build number.
std::ostream& operator<<(std::ostream& stream, const SemVersion& version);

}  // namespace vesk
