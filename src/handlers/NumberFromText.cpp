#include "handlers/NumberFromText.h"

#include <algorithm>
#include <charconv>
#include <stdexcept>
#include <string>

namespace vesk {
namespace {

template <typename T>
T NumberFromText(std::string_view text, const std::string& conversion) {
  text.remove_prefix(std::min(text.find_first_not_of(" \t\n\v\f\r"), text.size()));
  const bool negative = !text.empty() && text.front() == '-';
  if (negative || (!text.empty() && text.front() == '+')) text.remove_prefix(1);

  // The search excludes a second sign, "nan" and "inf".
  T magnitude = 0;
  const std::errc error = text.find_first_of("0123456789.") == 0
                              ? std::from_chars(text.data(), text.data() + text.size(), magnitude).ec
                              : std::errc::invalid_argument;
  if (error == std::errc::invalid_argument)
    throw std::invalid_argument("invalid " + conversion + " argument");
  if (error == std::errc::result_out_of_range) throw std::out_of_range(conversion + " argument out of range");
  return negative ? 0 - magnitude : magnitude;
}

}  // namespace

uint32_t UnsignedFromText(std::string_view text) { return NumberFromText<uint32_t>(text, "stoul"); }
uint64_t LongUnsignedFromText(std::string_view text) { return NumberFromText<uint64_t>(text, "stoull"); }
double DoubleFromText(std::string_view text) { return NumberFromText<double>(text, "stod"); }

std::string_view TextBehind(std::string_view text, size_t count) {
  if (text.size() < count) throw std::out_of_range("invalid string position");
  return text.substr(count);
}

}  // namespace vesk
