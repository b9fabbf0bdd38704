/*
 * Reads, writes and compares versions, and packs them into a camera's binary-coded word. Text that
 * can't be read leaves zeros, whereas numbers too high for the packed form make `ForBCD` throw.
 * Equality and `operator>` look at the same four fields, and the header derives the other
 * comparisons from these two, so they must change together.
 */
#include "DataStructures/SemVersion.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <locale>
#include <sstream>
#include <stdexcept>
#include <tuple>

namespace vesk {
namespace {

/// The number that a text starts with, 0 when it starts with none.
std::int32_t LeadingInteger(const std::string& text) {
  using Limits = std::numeric_limits<std::int32_t>;
  // `strtol` stops at the first character that isn't part of the number, so "3.4" gives 3. Where
  // `long` has 64 bits, 3000000000 is clamped to 2147483647.
  return static_cast<std::int32_t>(
      std::clamp<long>(std::strtol(text.c_str(), nullptr, 10), Limits::min(), Limits::max()));
}

/// The number that a text consists of, 0 when it is more or less than a number.
std::int32_t WholeInteger(const std::string& text) {
  std::istringstream stream(text);
  stream.imbue(std::locale::classic());
  std::int32_t number = 0;
  // The end must have been reached while reading the digits: "12" gives 12, but "12.5" stops at
  // the dot and gives 0. A number too large for 32 bits fails to read and gives 0 as well.
  return stream >> number && stream.eof() ? number : 0;
}

}  // namespace

SemVersion::SemVersion(std::int32_t major, std::int32_t minor, std::int32_t patch, std::string prerelease,
                       std::int32_t build)
    : major(major), minor(minor), patch(patch), prerelease(std::move(prerelease)), build(build) {}

SemVersion::SemVersion(const std::string& text) {
  constexpr auto none = std::string::npos;
  const std::size_t first_dot = text.find('.');
  const std::size_t second_dot = first_dot == none ? none : text.find('.', first_dot + 1);
  // With fewer than two dots the text counts as a bare build number: "1234" sets only `build`, and
  // "1.2" leaves everything 0.
  if (second_dot == none) {
    build = WholeInteger(text);
    return;
  }

  const std::size_t start = second_dot + 1;
  const std::size_t dash = text.find('-', start);
  std::size_t plus = text.find('+', start);
  if (dash == none && plus == none) plus = text.find('.', start);  // a fourth dotted number is a build number
  // A '+' ahead of the '-' makes the text unreadable, as in "1.2.3+4-5". An absent '+' is `npos`,
  // the largest value, and so never comes before a dash.
  if (dash != none && plus < dash) return;

  major = LeadingInteger(text.substr(0, first_dot));
  // This passes on "2.3" from "1.2.3"; the reading stops at the second dot.
  minor = LeadingInteger(text.substr(first_dot + 1));
  patch = LeadingInteger(text.substr(start, std::min(dash, plus) - start));
  if (dash == none) {
    if (plus != none) build = LeadingInteger(text.substr(plus + 1));
    return;
  }
  // In "1.2.3-beta+7" the dash is at 5 and the plus at 10, which leaves 4 letters, "beta".
  prerelease = text.substr(dash + 1, plus == none ? none : plus - dash - 1);
  if (plus != none) build = LeadingInteger(text.substr(plus));  // the '+' is read as the number's sign
}

SemVersion SemVersion::ForBCD(std::int32_t major, std::int32_t minor, std::int32_t patch,
                              std::string prerelease, std::int32_t build) {
  // The word has two decimal digits for the major number and one each for the others, hence the
  // limits 99, 9 and 9.
  if (major >= 100) throw std::runtime_error("sem major version number is to high to be used for BCD");
  if (minor > 9) throw std::runtime_error("sem minor version number is to high to be used for BCD");
  if (patch > 9) throw std::runtime_error("sem patch version number is to high to be used for BCD");
  return SemVersion(major, minor, patch, std::move(prerelease), build);
}

SemVersion SemVersion::FromBCD(std::uint16_t word) {
  const int digits[] = {word >> 12, word >> 8 & 0xF, word >> 4 & 0xF, word & 0xF};
  // One hexadecimal digit above 9 spoils the whole word: 0x1A00 gives 0.0.0.
  if (std::any_of(std::begin(digits), std::end(digits), [](int digit) { return digit > 9; })) return {};
  return SemVersion(10 * digits[0] + digits[1], digits[2], digits[3]);
}

std::uint16_t SemVersion::ToBCD() const {
  // 10.0.3 becomes 0x1003. Prerelease and build have no place in the word and are dropped.
  return static_cast<std::uint16_t>((major / 10 & 0xF) << 12 | major % 10 << 8 | (minor & 0xF) << 4 |
                                    (patch & 0xF));
}

std::string SemVersion::ToString() const {
  // A build number alone is enough to be known: 1234 gives "0.0.0+1234". A prerelease alone is
  // not.
  if (major == 0 && minor == 0 && patch == 0 && build == 0) return "Unknown";

  std::string text = std::to_string(major) + "." + std::to_string(minor) + "." + std::to_string(patch);
  if (!prerelease.empty()) text += "-" + prerelease;
  if (build > 0) text += "+" + std::to_string(build);
  return text;
}

bool SemVersion::IsCompatibleWith(const SemVersion& required) const {
  // Below 1.0.0 only an equal version will do, prerelease included. From there on patch and
  // prerelease don't matter: 1.2.0 satisfies a required 1.2.9, but 2.0.0 doesn't.
  if (required.major == 0) return *this == required;
  return major == required.major && minor >= required.minor;
}

bool operator==(const SemVersion& a, const SemVersion& b) {
  return std::tie(a.major, a.minor, a.patch, a.prerelease) ==
         std::tie(b.major, b.minor, b.patch, b.prerelease);
}

bool operator>(const SemVersion& a, const SemVersion& b) {
  const auto numbers = std::tie(a.major, a.minor, a.patch);
  const auto other_numbers = std::tie(b.major, b.minor, b.patch);
  // Numbers decide first, from major to patch, so 1.10.0 is above 1.9.9.
  if (numbers != other_numbers) return numbers > other_numbers;
  if (a.prerelease.empty() != b.prerelease.empty())
    return a.prerelease.empty();  // a release beats its previews
  // Compared as text, letter by letter: "beta9" is above "beta10".
  return a.prerelease > b.prerelease;
}

std::ostream& operator<<(std::ostream& stream, const SemVersion& version) {
  // As text, because the stream's locale may put marks between the digits of a number.
  stream << std::to_string(version.major) << '.' << std::to_string(version.minor) << '.'
         << std::to_string(version.patch);
  // Unlike `ToString`, this leaves out the prerelease: 1.2.3-beta+7 is written as 1.2.3.7.
  if (version.build != 0) stream << '.' << std::to_string(version.build);
  return stream;
}

}  // namespace vesk
