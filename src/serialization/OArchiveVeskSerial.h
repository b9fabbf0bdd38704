#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <queue>
#include <string>

#include "serialization/field_serializer.h"
#include "streams/OutputStream.h"

namespace vesk {

/// Writes one archive in the format that `IArchiveVeskSerial` reads. A stream that refuses the data is a
/// runtime error.
class OArchiveVeskSerial {
 public:
  /// Borrows the stream.
  explicit OArchiveVeskSerial(IOutputStream& stream) : stream_(stream) {}

  /// Writes the root and every object that it refers to.
  void WriteObject(const field_serializer& serializer, const void* root);

  // What serializers are made of.

  void WriteVarint(std::uint64_t value);
  void WriteCount(std::uint32_t count) { WriteBytes(&count, sizeof count); }
  void WriteBytes(const void* data, std::size_t count);
  void WriteString(const std::string& text);

  static std::uint64_t SizeOfVarint(std::uint64_t value);
  static std::uint64_t SizeOfString(const std::string& text) { return sizeof(std::uint32_t) + text.size(); }

  /// Refers to another object, which follows in a record of its own. Null is allowed.
  template <typename T>
  void WriteReference(const T* object) {
    WriteCount(object ? IdOf(get_field_serializer<T>(), object) : 0);
  }

  IOutputStream& stream() { return stream_; }

 private:
  struct Object {
    const field_serializer* type;
    const void* address;

    /// A structure and its first member share their address, so the type tells them apart.
    bool operator<(const Object& other) const {
      return address != other.address ? std::less<>()(address, other.address)
                                      : std::less<>()(type, other.type);
    }
  };

  std::uint32_t IdOf(const field_serializer& type, const void* address);

  IOutputStream& stream_;
  std::map<Object, std::uint32_t> ids_;
  std::queue<Object> pending_;  ///< objects whose records are still to be written
};

}  // namespace vesk
