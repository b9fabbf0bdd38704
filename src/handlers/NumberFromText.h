#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

/// Numbers in plain-text commands: the longest one at the start of the text, which white space and a sign may
/// precede and anything may follow. A minus wraps an unsigned number around.
///
/// Clients know the errors: std::invalid_argument "invalid stoul argument" where no number stands (neither is
/// "nan" or "inf" one), std::out_of_range "stoul argument out of range" for one too large; for the other two
/// with "stoull" and "stod".
namespace vesk {

uint32_t UnsignedFromText(std::string_view text);
uint64_t LongUnsignedFromText(std::string_view text);
double DoubleFromText(std::string_view text);

/// What stands behind the first `count` characters. Throws std::out_of_range "invalid string position" when
/// the text is shorter.
std::string_view TextBehind(std::string_view text, size_t count);

}  // namespace vesk
