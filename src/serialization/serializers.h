#pragma once

#include <array>
#include <chrono>
#include <cstring>
#include <map>
#include <stdexcept>
#include <string>
#include <type_traits>
#include <vector>

#include "serialization/IArchiveVeskSerial.h"
#include "serialization/OArchiveVeskSerial.h"
#include "serialization/descriptor.h"

namespace vesk {

/// How values of T stand in an archive. Without a specialisation T is a structure with a descriptor.
template <typename T, typename = void>
struct serial_traits {
  static constexpr bool structured = true;
  static constexpr bool dynamic = false;
  static serial_kind kind() { return get_descriptor<T>().kind(); }
  static std::uint64_t size(const T& value) { return get_descriptor<T>().size(&value); }
  static void write(OArchiveVeskSerial& archive, const T& value) {
    get_descriptor<T>().serialize(archive, &value);
  }
  static void read(IArchiveVeskSerial& archive, T& value, std::uint64_t size) {
    get_descriptor<T>().deserialize(archive, &value, size);
  }
};

template <typename T>
class field_serializer_t final : public field_serializer {
 public:
  bool is_structured() const override { return serial_traits<T>::structured; }
  serial_kind kind() const override { return serial_traits<T>::kind(); }
  std::uint64_t size(const void* value) const override {
    return serial_traits<T>::size(*static_cast<const T*>(value));
  }
  void serialize(OArchiveVeskSerial& archive, const void* value) const override {
    serial_traits<T>::write(archive, *static_cast<const T*>(value));
  }
  void deserialize(IArchiveVeskSerial& archive, void* value, std::uint64_t size) const override {
    serial_traits<T>::read(archive, *static_cast<T*>(value), size);
  }
  bool is_dynamic() const override { return serial_traits<T>::dynamic; }
};

template <typename T>
const field_serializer& get_field_serializer() {
  static const field_serializer_t<T> serializer;
  return serializer;
}

struct scalar_traits {
  static constexpr bool structured = false;
  static constexpr bool dynamic = false;
};

template <>
struct serial_traits<bool> : scalar_traits {
  static serial_kind kind() { return serial_kind::boolean; }
  static std::uint64_t size(bool) { return 1; }
  static void write(OArchiveVeskSerial& archive, bool value) { archive.WriteVarint(value); }
  static void read(IArchiveVeskSerial& archive, bool& value, std::uint64_t) {
    std::uint8_t byte = 0;
    archive.ReadBytes(&byte, 1);
    value = byte != 0;
  }
};

/// Integers are varints of their 64-bit form, so -1 takes ten bytes.
template <typename T>
struct serial_traits<T, std::enable_if_t<std::is_integral_v<T>>> : scalar_traits {
  static serial_kind kind() {
    constexpr serial_kind kinds[][2] = {{serial_kind::i8, serial_kind::ui8},
                                        {serial_kind::i16, serial_kind::ui16},
                                        {serial_kind::i32, serial_kind::ui32},
                                        {serial_kind::i64, serial_kind::ui64}};
    constexpr int width = sizeof(T) == 1 ? 0 : sizeof(T) == 2 ? 1 : sizeof(T) == 4 ? 2 : 3;
    return kinds[width][std::is_unsigned_v<T>];
  }
  static std::uint64_t size(T value) {
    return OArchiveVeskSerial::SizeOfVarint(static_cast<std::uint64_t>(value));
  }
  static void write(OArchiveVeskSerial& archive, T value) {
    archive.WriteVarint(static_cast<std::uint64_t>(value));
  }
  static void read(IArchiveVeskSerial& archive, T& value, std::uint64_t) {
    value = static_cast<T>(archive.ReadVarint());
  }
};

/// Enumerations are written as signed numbers but tagged as unsigned ones.
template <typename T>
struct serial_traits<T, std::enable_if_t<std::is_enum_v<T>>> : scalar_traits {
  using Number = serial_traits<std::int32_t>;
  static serial_kind kind() { return serial_kind::ui32; }
  static std::uint64_t size(T value) { return Number::size(static_cast<std::int32_t>(value)); }
  static void write(OArchiveVeskSerial& archive, T value) {
    Number::write(archive, static_cast<std::int32_t>(value));
  }
  static void read(IArchiveVeskSerial& archive, T& value, std::uint64_t size) {
    std::int32_t number = 0;
    Number::read(archive, number, size);
    value = static_cast<T>(number);
  }
};

template <typename T>
struct serial_traits<T, std::enable_if_t<std::is_floating_point_v<T>>> : scalar_traits {
  static_assert(sizeof(T) == 4 || sizeof(T) == 8);
  static serial_kind kind() { return sizeof(T) == 4 ? serial_kind::f32 : serial_kind::f64; }
  static std::uint64_t size(T) { return sizeof(T); }
  static void write(OArchiveVeskSerial& archive, T value) { archive.WriteBytes(&value, sizeof value); }
  static void read(IArchiveVeskSerial& archive, T& value, std::uint64_t) {
    archive.ReadBytes(&value, sizeof value);
  }
};

/// Extended numbers keep the precision of a double.
template <>
struct serial_traits<long double> : scalar_traits {
  static serial_kind kind() { return serial_kind::f80; }
  static std::uint64_t size(long double) { return sizeof(double); }
  static void write(OArchiveVeskSerial& archive, long double value) {
    serial_traits<double>::write(archive, static_cast<double>(value));
  }
  static void read(IArchiveVeskSerial& archive, long double& value, std::uint64_t size) {
    double number = 0;
    serial_traits<double>::read(archive, number, size);
    value = number;
  }
};

template <>
struct serial_traits<std::chrono::duration<double>> : scalar_traits {
  using Duration = std::chrono::duration<double>;
  static serial_kind kind() { return serial_kind::f64; }
  static std::uint64_t size(Duration) { return sizeof(double); }
  static void write(OArchiveVeskSerial& archive, Duration value) {
    serial_traits<double>::write(archive, value.count());
  }
  static void read(IArchiveVeskSerial& archive, Duration& value, std::uint64_t size) {
    double seconds = 0;
    serial_traits<double>::read(archive, seconds, size);
    value = Duration(seconds);
  }
};

template <>
struct serial_traits<std::string> {
  static constexpr bool structured = false;
  static constexpr bool dynamic = true;
  static serial_kind kind() { return serial_kind::string; }
  static std::uint64_t size(const std::string& text) { return OArchiveVeskSerial::SizeOfString(text); }
  static void write(OArchiveVeskSerial& archive, const std::string& text) { archive.WriteString(text); }
  static void read(IArchiveVeskSerial& archive, std::string& text, std::uint64_t) {
    archive.ReadString(text);
  }
};

/// Arrays begin with a count. Its top bit says that every element follows its own length; only numbers have
/// none.
template <typename T>
struct array_traits {
  static constexpr bool structured = true;
  static constexpr std::uint32_t kWithLengths = 0x80000000;
  static constexpr bool with_lengths = !std::is_arithmetic_v<T>;

  static serial_kind kind() { return serial_kind::array; }

  template <typename Elements>
  static std::uint64_t size(const Elements& elements) {
    std::uint64_t total = sizeof(std::uint32_t);
    for (const T& element : elements) {
      const std::uint64_t size = serial_traits<T>::size(element);
      total += size;
      if (with_lengths) total += OArchiveVeskSerial::SizeOfVarint(size);
    }
    return total;
  }

  template <typename Elements>
  static void write(OArchiveVeskSerial& archive, const Elements& elements) {
    const std::size_t count = std::size(elements);
    if (count >= kWithLengths)
      throw std::runtime_error("Cannot serialize fixed arrays of more than 0x7FFFFFFF bytes");
    archive.WriteCount(static_cast<std::uint32_t>(count) | (with_lengths ? kWithLengths : 0));
    for (const T& element : elements) {
      if (with_lengths) archive.WriteVarint(serial_traits<T>::size(element));
      serial_traits<T>::write(archive, element);
    }
  }

 protected:
  static void read_element(IArchiveVeskSerial& archive, std::uint32_t count_word, T& element) {
    const std::uint64_t size = count_word & kWithLengths ? archive.ReadVarint() : 0;
    serial_traits<T>::read(archive, element, size);
  }
};

template <typename T, std::size_t N>
struct serial_traits<std::array<T, N>> : array_traits<T> {
  static constexpr bool dynamic = false;
  static void read(IArchiveVeskSerial& archive, std::array<T, N>& elements, std::uint64_t) {
    const std::uint32_t word = archive.ReadCount();
    if ((word & ~array_traits<T>::kWithLengths) != N)
      throw std::runtime_error("Incorrect deserialization attempt into a non-fixed-size space");
    for (T& element : elements) array_traits<T>::read_element(archive, word, element);
  }
};

template <typename T>
struct serial_traits<std::vector<T>> : array_traits<T> {
  static constexpr bool dynamic = true;
  static void read(IArchiveVeskSerial& archive, std::vector<T>& elements, std::uint64_t) {
    const std::uint32_t word = archive.ReadCount();
    elements.clear();  // and grows with the data that really arrives
    for (std::uint32_t count = word & ~array_traits<T>::kWithLengths; count > 0; --count)
      array_traits<T>::read_element(archive, word, elements.emplace_back());
  }
};

template <typename Key, typename Value>
struct serial_traits<std::map<Key, Value>> {
  using Map = std::map<Key, Value>;
  static constexpr bool structured = false;
  static constexpr bool dynamic = true;
  static serial_kind kind() { return serial_kind::map; }
  static std::uint64_t size(const Map& map) {
    std::uint64_t total = sizeof(std::uint32_t);
    for (const auto& [key, value] : map)
      total += serial_traits<Key>::size(key) + serial_traits<Value>::size(value);
    return total;
  }
  static void write(OArchiveVeskSerial& archive, const Map& map) {
    archive.WriteCount(static_cast<std::uint32_t>(map.size()));
    for (const auto& [key, value] : map) {
      serial_traits<Key>::write(archive, key);
      serial_traits<Value>::write(archive, value);
    }
  }
  static void read(IArchiveVeskSerial& archive, Map& map, std::uint64_t) {
    map.clear();
    for (std::uint32_t count = archive.ReadCount(); count > 0; --count) {
      Key key;
      serial_traits<Key>::read(archive, key, 0);
      serial_traits<Value>::read(archive, map[std::move(key)], 0);
    }
  }
};

/// The record of a data member, for example `field(&SemVersion::major)`.
template <typename Owner, typename Member>
field_record field(Member Owner::*member, std::uint32_t identifier = 0, const char* name = nullptr) {
  std::ptrdiff_t offset;
  static_assert(sizeof offset == sizeof member, "a pointer to a data member is the member's offset");
  std::memcpy(&offset, &member, sizeof offset);
  return {&get_field_serializer<Member>(), name, identifier, offset};
}

/// Calls a member function when the structure is read, and leaves no trace in the archive.
template <auto Function>
class hook_serializer;

template <typename Owner, void (Owner::*Function)()>
class hook_serializer<Function> final : public field_serializer {
 public:
  bool is_structured() const override { return false; }
  serial_kind kind() const override { return serial_kind::unknown; }
  std::uint64_t size(const void*) const override { return 0; }
  void serialize(OArchiveVeskSerial&, const void*) const override {}
  void deserialize(IArchiveVeskSerial&, void* object, std::uint64_t) const override {
    (static_cast<Owner*>(object)->*Function)();
  }
  bool is_dynamic() const override { return true; }
};

/// The record of a member function that derives state from the fields listed before it, for example
/// `hook<&CapsuleHand::update>()`.
template <auto Function>
field_record hook() {
  static const hook_serializer<Function> serializer;
  return {&serializer, nullptr, 0, 0};
}

}  // namespace vesk
