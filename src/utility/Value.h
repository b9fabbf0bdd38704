#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

namespace vesk {

/// The dynamic value of the system: settings files, control messages and every other JSON document.
///
/// Build one from any plain type, reach the members of a hash by key, and read scalars with `as`, `getOr` and
/// their kin, which turn any kind into the type you want: a number held as text reads as a number, a missing
/// member as the fallback. Copies are deep. A value has no lock; whoever shares one guards it.
class Value {
 public:
  using Array = std::vector<Value>;
  using Hash = std::map<std::string, Value, std::less<>>;  ///< keys in ascending byte order
  using Ticks = std::chrono::duration<int64_t, std::ratio<1, 10'000'000>>;
  using TimePoint = std::chrono::time_point<std::chrono::system_clock, Ticks>;  ///< UTC, in 100 ns

  /// The kinds, in their fixed order. No constructor gives a float or a long double.
  using Data = std::variant<std::monostate, Array, Hash, std::string, TimePoint, bool, int32_t, uint32_t,
                            int64_t, uint64_t, float, double, long double>;

  Value() = default;
  Value(const Value&) = default;
  Value(Value&&) noexcept = default;
  /// By value, since what is assigned may be part of this value, or the other way round.
  Value& operator=(Value other) noexcept {
    data_.swap(other.data_);
    return *this;
  }
  Value(const char* text) : data_(std::string(text ? text : "")) {}
  Value(std::string text) : data_(std::move(text)) {}
  Value(Array array) : data_(std::move(array)) {}
  Value(Hash hash) : data_(std::move(hash)) {}
  Value(TimePoint time) : data_(time) {}

  /// Any number or bool. Only exact arithmetic types match, so that a stray pointer doesn't become a bool.
  template <typename T, std::enable_if_t<std::is_arithmetic_v<T>, int> = 0>
  Value(T number) : data_(std::in_place_type<KindOf<T>>, static_cast<KindOf<T>>(number)) {}

  /// The value of a JSON text; null when the text doesn't parse. `ReadValue` tells why.
  static Value parse(std::string_view text);

  bool isNull() const { return is<std::monostate>(); }
  template <typename Kind>
  bool is() const {
    return std::holds_alternative<Kind>(data_);
  }
  const Data& data() const { return data_; }

  /// The value as T: bool, an integer, a floating-point number, text, `Array`, `Hash` or `TimePoint`.
  /// Never fails for bool, numbers and text; the others throw when the value is of another kind.
  template <typename T>
  T as() const;
  /// A string as it is, any other kind as compact text in which strings have no quotes.
  std::string ToString() const;

  // A hash. The readers answer as if the member were missing when the value is no hash.
  /// The member, created as null when missing. Throws "Value is not a hash".
  Value& operator[](std::string_view key);
  /// The member, or a null pointer. Valid while the member exists.
  const Value* find(std::string_view key) const;
  Value get(std::string_view key) const;
  bool contains(std::string_view key) const { return find(key) != nullptr; }
  /// Creates or replaces a member; false when the value is no hash.
  bool set(std::string_view key, Value value);
  Hash& asHash() { return std::get<Hash>(data_); }
  const Hash& asHash() const { return std::get<Hash>(data_); }
  Hash getHash() const;

  /// The member as T, or the fallback when there is none. A member of an unfit kind gives what `as` gives.
  template <typename T>
  T getOr(std::string_view key, T fallback) const;
  template <typename T>
  std::optional<T> getOptional(std::string_view key) const;
  /// Stores the member in `out`; false when there is none.
  template <typename T>
  bool get(std::string_view key, T& out) const;

  std::optional<bool> getOptionalBool(std::string_view key) const { return getOptional<bool>(key); }
  std::optional<uint32_t> getOptionalUnsigned(std::string_view key) const {
    return getOptional<uint32_t>(key);
  }
  bool tryGetBool(std::string_view key, bool& out) const { return get(key, out); }

  // An array.
  /// Throws "Not an array", or an out-of-range error when there is no such element.
  Value& operator[](size_t index);
  const Value& operator[](size_t index) const;
  /// Throws "Type is not array".
  size_t size() const;
  Array& asArray();
  const Array& asArray() const;
  /// The member's array, or the fallback when there is no such member. Throws when the member is no array.
  Array getArray(std::string_view key, Array fallback) const { return getOr(key, std::move(fallback)); }

 private:
  template <typename T>
  static auto kindOf() {
    if constexpr (std::is_same_v<T, bool>) {
      return bool{};
    } else if constexpr (std::is_floating_point_v<T>) {
      return double{};
    } else if constexpr (std::is_signed_v<decltype(+T{})>) {  // + lifts small integers to int
      return std::conditional_t<sizeof(T) <= 4, int32_t, int64_t>{};
    } else {
      return std::conditional_t<sizeof(T) <= 4, uint32_t, uint64_t>{};
    }
  }
  template <typename T>
  using KindOf = decltype(kindOf<T>());

  bool toBool() const;
  /// For uint16_t, the 32 and 64-bit integers, float and double.
  template <typename T>
  T toNumber() const;
  TimePoint toTimePoint() const;

  Data data_;
};

/// An array value from the elements of an array or vector.
template <typename Range>
Value ArrayToValue(const Range& elements) {
  return Value::Array(std::begin(elements), std::end(elements));
}

template <typename T>
T Value::as() const {
  if constexpr (std::is_same_v<T, bool>) {
    return toBool();
  } else if constexpr (std::is_arithmetic_v<T>) {
    return toNumber<T>();
  } else if constexpr (std::is_same_v<T, std::string>) {
    return ToString();
  } else if constexpr (std::is_same_v<T, Array>) {
    return asArray();
  } else if constexpr (std::is_same_v<T, Hash>) {
    return getHash();
  } else if constexpr (std::is_same_v<T, TimePoint>) {
    return toTimePoint();
  } else {
    static_assert(std::is_same_v<T, Value>, "a Value doesn't convert to this type");
    return *this;
  }
}

template <typename T>
T Value::getOr(std::string_view key, T fallback) const {
  const Value* member = find(key);
  return member ? member->as<T>() : std::move(fallback);
}

template <typename T>
std::optional<T> Value::getOptional(std::string_view key) const {
  const Value* member = find(key);
  return member ? std::optional<T>(member->as<T>()) : std::nullopt;
}

template <typename T>
bool Value::get(std::string_view key, T& out) const {
  const Value* member = find(key);
  if (member) out = member->as<T>();
  return member != nullptr;
}

}  // namespace vesk
