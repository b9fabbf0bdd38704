#include "serialization/descriptor.h"

#include <stdexcept>
#include <string>

#include "serialization/IArchiveVeskSerial.h"
#include "serialization/OArchiveVeskSerial.h"

namespace vesk {
namespace {

constexpr unsigned kLengthDelimited = 2;

unsigned WireType(serial_kind kind) {
  switch (kind) {
    case serial_kind::boolean:
    case serial_kind::i8:
    case serial_kind::i16:
    case serial_kind::i32:
    case serial_kind::i64:
      return 0;
    case serial_kind::f64:
    case serial_kind::f80:
      return 1;
    case serial_kind::f32:
      return 5;
    default:
      return kLengthDelimited;  // also unsigned integers
  }
}

std::uint64_t TagOf(const field_record& field) {
  return std::uint64_t{field.identifier} << 3 | WireType(field.serializer->kind());
}

const void* AddressOf(const field_record& field, const void* object) {
  return static_cast<const char*>(object) + field.offset;
}

void* AddressOf(const field_record& field, void* object) { return static_cast<char*>(object) + field.offset; }

const descriptor_entry*& RegistryHead() {
  static const descriptor_entry* head = nullptr;
  return head;
}

}  // namespace

descriptor::descriptor(std::initializer_list<field_record> fields) {
  for (const field_record& field : fields) {
    structured_ = structured_ || field.serializer->is_structured();
    if (field.identifier == 0)
      positional_.push_back(field);
    else
      identified_.emplace(field.identifier, field);
  }
}

serial_kind descriptor::kind() const {
  return identified_.empty() ? serial_kind::positional_structure : serial_kind::identified_structure;
}

std::uint64_t descriptor::size(const void* object) const {
  std::uint64_t total = 0;
  for (const field_record& field : positional_) total += field.serializer->size(AddressOf(field, object));
  for (const auto& [identifier, field] : identified_) {
    const std::uint64_t tag = TagOf(field);
    const std::uint64_t size = field.serializer->size(AddressOf(field, object));
    total += OArchiveVeskSerial::SizeOfVarint(tag) + size;
    if ((tag & 7) == kLengthDelimited) total += OArchiveVeskSerial::SizeOfVarint(size);
  }
  return total;
}

void descriptor::serialize(OArchiveVeskSerial& archive, const void* object) const {
  for (const field_record& field : positional_)
    field.serializer->serialize(archive, AddressOf(field, object));
  for (const auto& [identifier, field] : identified_) {
    const std::uint64_t tag = TagOf(field);
    archive.WriteVarint(tag);
    if ((tag & 7) == kLengthDelimited) archive.WriteVarint(field.serializer->size(AddressOf(field, object)));
    field.serializer->serialize(archive, AddressOf(field, object));
  }
}

void descriptor::deserialize(IArchiveVeskSerial& archive, void* object, std::uint64_t size) const {
  const std::uint64_t start = archive.Position();
  for (const field_record& field : positional_)
    field.serializer->deserialize(archive, AddressOf(field, object), 0);
  if (size == 0) return;

  while (archive.Position() - start < size) {
    const auto [identifier, wire_type, length] = archive.ReadTag();
    const auto found = identified_.find(identifier);
    if (found != identified_.end())
      found->second.serializer->deserialize(archive, AddressOf(found->second, object), length);
    else if (wire_type == 0)
      archive.ReadVarint();
    else
      archive.Skip(length);
  }
  const std::uint64_t read = archive.Position() - start;
  if (read > size)
    throw std::runtime_error("Deserialization error, read " + std::to_string(read) +
                             " bytes and expected to read " + std::to_string(size) + " bytes");
}

descriptor_entry::descriptor_entry(const std::type_info& type, const descriptor& (*get)())
    : next(RegistryHead()), type(type), get(get) {
  RegistryHead() = this;
}

const descriptor_entry* descriptor_entry::first() { return RegistryHead(); }

}  // namespace vesk
