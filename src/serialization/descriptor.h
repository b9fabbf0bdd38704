#pragma once

#include <cstddef>
#include <initializer_list>
#include <map>
#include <typeinfo>
#include <vector>

#include "serialization/field_serializer.h"

namespace vesk {

/// One field of a structure. Without an identifier it is written at its place in the list; with one it is
/// tagged, and readers that don't know it pass over it.
struct field_record {
  const field_serializer* serializer;
  const char* name;
  std::uint32_t identifier;
  std::ptrdiff_t offset;
};

/// Lists the fields of a structure, and writes and reads it field by field.
///
/// Fields with identifiers are read only where the archive gives the structure's length: at the root, as an
/// element of an array, or as a field with an identifier. A structure that has them can be no positional
/// field itself.
class descriptor : public field_serializer {
 public:
  descriptor(std::initializer_list<field_record> fields);

  bool is_structured() const override { return structured_; }
  serial_kind kind() const override;
  std::uint64_t size(const void* object) const override;
  void serialize(OArchiveVeskSerial& archive, const void* object) const override;
  void deserialize(IArchiveVeskSerial& archive, void* object, std::uint64_t size) const override;
  bool is_dynamic() const override { return false; }

 private:
  bool structured_ = false;
  std::vector<field_record> positional_;
  std::map<std::uint64_t, field_record> identified_;
};

/// The descriptor of T. The owner of a structure specialises it and returns a static descriptor, made of the
/// records that `field` and `hook` of serializers.h give.
template <typename T>
const descriptor& get_descriptor();

/// A node in the process's list of described types. Made by static initialisers, never removed.
struct descriptor_entry {
  descriptor_entry(const std::type_info& type, const descriptor& (*get)());

  /// The entry that was added last.
  static const descriptor_entry* first();

  const descriptor_entry* const next;
  const std::type_info& type;
  const descriptor& (*const get)();
};

}  // namespace vesk
