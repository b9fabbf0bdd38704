#pragma once

#include <cstddef>
#include <istream>
#include <map>
#include <memory>
#include <queue>
#include <string>
#include <vector>

#include "serialization/field_serializer.h"
#include "streams/InputStream.h"

namespace vesk {

/// Keeps the objects alive that an archive's root refers to with plain pointers.
using Allocations = std::vector<std::shared_ptr<void>>;

/// Reads one archive: a root object and every object that it refers to.
///
/// An archive is a sequence of records, each a tag, a length and the fields of one object. The root comes
/// first, the others follow in the order in which they were first referred to. All integers are varints:
/// groups of seven bits, the lowest first, with the top bit set on all bytes but the last.
///
/// Every failure is a runtime error; the root may then be partly filled.
class IArchiveVeskSerial {
 public:
  /// Borrows the stream.
  explicit IArchiveVeskSerial(IInputStream& stream) : stream_(&stream) {}
  explicit IArchiveVeskSerial(std::istream& stream);

  /// Reads the root. Without `allocations` the archive may hold no plain references.
  void ReadObject(const field_serializer& serializer, void* root, Allocations* allocations = nullptr);

  /// The number of bytes read and skipped so far.
  std::uint64_t Position() const { return position_; }

  // What serializers are made of.

  struct Tag {
    std::uint64_t number;  ///< an object's id or a field's identifier
    unsigned wire_type;
    std::uint64_t length;  ///< bytes of the value behind the tag, 0 for a varint
  };
  Tag ReadTag();
  std::uint64_t ReadVarint();
  std::uint32_t ReadCount();
  void ReadBytes(void* buffer, std::size_t count);
  void ReadString(std::string& text);
  void Skip(std::uint64_t count);

  /// A plain reference to another object of the archive, which `allocations` will own.
  template <typename T>
  T* ReadReference() {
    return static_cast<T*>(ReadEntry(get_field_serializer<T>(), std::make_shared<T>).object);
  }

  /// An owning reference; with `unique` set it must be the object's only one.
  template <typename T>
  std::shared_ptr<T> ReadPointer(bool unique) {
    return std::static_pointer_cast<T>(
        Own(ReadEntry(get_field_serializer<T>(), std::make_shared<T>), unique));
  }

 private:
  struct Entry {
    const field_serializer* type;
    void* object;
    std::shared_ptr<void> owner;  ///< none for the root
    bool pointed = false;         ///< whether an owning reference has been handed out
  };

  template <typename Create>
  Entry& ReadEntry(const field_serializer& type, Create create) {
    const std::uint32_t id = ReadCount();
    Entry* known = Find(id, type);
    return known ? *known : Add(id, type, create());
  }
  Entry* Find(std::uint32_t id, const field_serializer& type);
  Entry& Add(std::uint32_t id, const field_serializer& type, std::shared_ptr<void> object);
  static std::shared_ptr<void> Own(Entry& entry, bool unique);

  std::unique_ptr<IInputStream> owned_stream_;
  IInputStream* stream_;
  std::uint64_t position_ = 0;
  std::map<std::uint32_t, Entry> objects_{{0, {}}};  ///< by id; 0 is the null reference
  std::queue<const Entry*> pending_;                 ///< objects whose records are still to come
};

}  // namespace vesk
