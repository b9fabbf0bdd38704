/*
 * Reads and changes the variant that a dynamic value holds. Access by key or index first checks
 * the kind: a mere lookup or set answers a wrong kind with nothing or false, while the operators
 * and typed readers throw. Conversions to bool and numbers visit the variant instead and have an
 * answer for each kind, with text going through the parser and floating-point numbers through a
 * range check.
 */
#include "utility/Value.h"

#include <algorithm>
#include <charconv>
#include <stdexcept>

namespace vesk {
namespace {

/// The longest number at the start of a text, as a classic-locale stream extracts it; 0 when there is none.
template <typename T>
T ParseNumber(std::string_view text) {
  text.remove_prefix(std::min(text.find_first_not_of(" \t\n\v\f\r"), text.size()));
  const bool negative = !text.empty() && text.front() == '-';
  if (negative || (!text.empty() && text.front() == '+')) text.remove_prefix(1);
  if (text.empty() || text.find_first_of("0123456789.") != 0) return 0;  // nor "inf" nor a second sign

  // Integers of every width are read as 64-bit magnitudes and cut afterwards, so "70000" as
  // uint16_t is 70000 - 65536 = 4464. When the number doesn't fit or no digits follow, from_chars
  // leaves the 0 in place.
  std::conditional_t<std::is_floating_point_v<T>, T, uint64_t> magnitude = 0;
  std::from_chars(text.data(), text.data() + text.size(), magnitude);
  // Unsigned subtraction wraps by definition: "-5" becomes 2^64 - 5, whose low bits are -5 in
  // int32_t and 4294967291 in uint32_t.
  return static_cast<T>(negative ? 0 - magnitude : magnitude);
}

/// Truncates toward zero and keeps the low bits; 0 for what 64 bits can't hold.
template <typename T>
T Truncate(long double number) {
  // The upper half of the unsigned range needs its own cast, as converting it to int64_t would be
  // undefined. NaN fails both comparisons and gives 0; -1.5 as uint32_t goes through -1 to
  // 4294967295.
  if (number >= 0x1p63L && number < 0x1p64L) return static_cast<T>(static_cast<uint64_t>(number));
  if (number >= -0x1p63L && number < 0x1p63L) return static_cast<T>(static_cast<int64_t>(number));
  return 0;
}

}  // namespace

Value& Value::operator[](std::string_view key) {
  Hash* hash = std::get_if<Hash>(&data_);
  if (!hash) throw std::runtime_error("Value is not a hash");
  const auto found = hash->find(key);
  return found != hash->end() ? found->second : (*hash)[std::string(key)];
}

const Value* Value::find(std::string_view key) const {
  const Hash* hash = std::get_if<Hash>(&data_);
  if (!hash) return nullptr;
  const auto found = hash->find(key);
  return found != hash->end() ? &found->second : nullptr;
}

Value Value::get(std::string_view key) const {
  const Value* member = find(key);
  return member ? *member : Value();
}

bool Value::set(std::string_view key, Value value) {
  if (!is<Hash>()) return false;
  (*this)[key] = std::move(value);
  return true;
}

Value::Hash Value::getHash() const {
  if (!is<Hash>()) throw std::runtime_error("Value is not a hash");
  return asHash();
}

const Value& Value::operator[](size_t index) const {
  const Array* array = std::get_if<Array>(&data_);
  if (!array) throw std::runtime_error("Not an array");
  return array->at(index);
}

// as_const picks the const overload, without which this would call itself. Casting const away is
// allowed because this object isn't const.
Value& Value::operator[](size_t index) { return const_cast<Value&>(std::as_const(*this)[index]); }

size_t Value::size() const {
  if (!is<Array>()) throw std::runtime_error("Type is not array");
  return asArray().size();
}

const Value::Array& Value::asArray() const {
  const Array* array = std::get_if<Array>(&data_);
  if (!array) throw std::runtime_error("Value is not an array");
  return *array;
}

Value::Array& Value::asArray() { return const_cast<Array&>(std::as_const(*this).asArray()); }

Value::TimePoint Value::toTimePoint() const {
  const TimePoint* time = std::get_if<TimePoint>(&data_);
  if (!time) throw std::runtime_error("Value is not a time point");
  return *time;
}

bool Value::toBool() const {
  return std::visit(
      [](const auto& held) {
        using Held = std::decay_t<decltype(held)>;
        // The comparison is exact, so "False", "0.0" and a blank count as true.
        if constexpr (std::is_same_v<Held, std::string>) {
          return !held.empty() && held != "0" && held != "false";
        } else if constexpr (std::is_arithmetic_v<Held>) {
          return held != 0;
        } else {
          return !std::is_same_v<Held, std::monostate>;
        }
      },
      data_);
}

template <typename T>
T Value::toNumber() const {
  return std::visit(
      [](const auto& held) -> T {
        using Held = std::decay_t<decltype(held)>;
        if constexpr (std::is_same_v<Held, std::string>) {
          return ParseNumber<T>(held);
        } else if constexpr (std::is_floating_point_v<Held> && std::is_integral_v<T>) {
          return Truncate<T>(held);
        } else if constexpr (std::is_arithmetic_v<Held>) {
          return static_cast<T>(held);
        } else {
          return 0;
        }
      },
      data_);
}

// The template's body is known in this file alone, so `as` with another arithmetic type compiles
// elsewhere but doesn't link until it gets a line here.
template uint16_t Value::toNumber() const;
template int32_t Value::toNumber() const;
template uint32_t Value::toNumber() const;
template int64_t Value::toNumber() const;
template uint64_t Value::toNumber() const;
template float Value::toNumber() const;
template double Value::toNumber() const;

}  // namespace vesk
