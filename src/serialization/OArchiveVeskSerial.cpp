#include "serialization/OArchiveVeskSerial.h"

#include <stdexcept>

namespace vesk {

void OArchiveVeskSerial::WriteObject(const field_serializer& serializer, const void* root) {
  IdOf(serializer, root);
  while (!pending_.empty()) {
    const Object object = pending_.front();
    pending_.pop();
    WriteVarint(std::uint64_t{ids_[object]} << 3 | 2);
    WriteVarint(object.type->size(object.address));
    object.type->serialize(*this, object.address);
  }
}

void OArchiveVeskSerial::WriteVarint(std::uint64_t value) {
  std::uint8_t bytes[10];
  std::size_t count = 0;
  for (; value >= 0x80; value >>= 7) bytes[count++] = static_cast<std::uint8_t>(value | 0x80);
  bytes[count++] = static_cast<std::uint8_t>(value);
  WriteBytes(bytes, count);
}

void OArchiveVeskSerial::WriteBytes(const void* data, std::size_t count) {
  if (!stream_.Write(data, count)) throw std::runtime_error("The archive could not be written");
}

void OArchiveVeskSerial::WriteString(const std::string& text) {
  WriteCount(static_cast<std::uint32_t>(text.size()));
  WriteBytes(text.data(), text.size());
}

std::uint64_t OArchiveVeskSerial::SizeOfVarint(std::uint64_t value) {
  std::uint64_t size = 1;
  while (value >>= 7) ++size;
  return size;
}

std::uint32_t OArchiveVeskSerial::IdOf(const field_serializer& type, const void* address) {
  const Object object{&type, address};
  const auto [entry, added] = ids_.emplace(object, static_cast<std::uint32_t>(ids_.size() + 1));
  if (added) pending_.push(object);
  return entry->second;
}

}  // namespace vesk
