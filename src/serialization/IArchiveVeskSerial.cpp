#include "serialization/IArchiveVeskSerial.h"

#include <algorithm>
#include <stdexcept>

#include "streams/StreamAdapter.h"

namespace vesk {

IArchiveVeskSerial::IArchiveVeskSerial(std::istream& stream)
    : owned_stream_(std::make_unique<InputStreamAdapter>(stream)), stream_(owned_stream_.get()) {}

void IArchiveVeskSerial::ReadObject(const field_serializer& serializer, void* root,
                                    Allocations* allocations) {
  constexpr std::uint32_t kRootId = 1;
  pending_.push(&(objects_[kRootId] = {&serializer, root, nullptr}));
  while (!pending_.empty()) {
    const std::uint64_t length = ReadTag().length;  // records come in the order of the references
    const Entry& entry = *pending_.front();
    entry.type->deserialize(*this, entry.object, length);
    pending_.pop();
  }

  for (const auto& [id, entry] : objects_) {
    if (!entry.owner || entry.pointed) continue;
    if (!allocations)
      throw std::runtime_error(
          "Attempted to perform an allocator-free deserialization on a stream whose types are not completely "
          "responsible for their own cleanup");
    allocations->push_back(entry.owner);
  }
  objects_ = {{0, {}}};
}

IArchiveVeskSerial::Tag IArchiveVeskSerial::ReadTag() {
  const std::uint64_t tag = ReadVarint();
  const unsigned wire_type = tag & 7;
  switch (wire_type) {
    case 0:
      return {tag >> 3, wire_type, 0};
    case 1:
      return {tag >> 3, wire_type, 8};
    case 2:
      return {tag >> 3, wire_type, ReadVarint()};
    case 5:
      return {tag >> 3, wire_type, 4};
    default:
      throw std::runtime_error("Unexpected type field encountered");
  }
}

std::uint64_t IArchiveVeskSerial::ReadVarint() {
  std::uint64_t value = 0;
  for (int shift = 0; shift < 70; shift += 7) {
    std::uint8_t byte = 0;
    ReadBytes(&byte, 1);
    value |= std::uint64_t{byte & 0x7Fu} << shift;
    if (byte < 0x80) return value;
  }
  throw std::runtime_error("Integer with more than 64 bits encountered");
}

std::uint32_t IArchiveVeskSerial::ReadCount() {
  std::uint32_t count = 0;
  ReadBytes(&count, sizeof count);
  return count;
}

void IArchiveVeskSerial::ReadBytes(void* buffer, std::size_t count) {
  if (stream_->Read(buffer, count) != static_cast<std::int64_t>(count))
    throw std::runtime_error("End of file reached prematurely");
  position_ += count;
}

void IArchiveVeskSerial::ReadString(std::string& text) {
  // The text grows with the data that really arrives, whatever length the archive claims.
  constexpr std::size_t kPiece = 64 * 1024;
  text.clear();
  for (std::size_t remaining = ReadCount(); remaining > 0;) {
    const std::size_t piece = std::min(remaining, kPiece);
    text.resize(text.size() + piece);
    ReadBytes(text.data() + text.size() - piece, piece);
    remaining -= piece;
  }
}

void IArchiveVeskSerial::Skip(std::uint64_t count) {
  const std::int64_t skipped = std::max<std::int64_t>(stream_->Skip(count), 0);
  position_ += static_cast<std::uint64_t>(skipped);

  // Filter streams pass over nothing, so the rest is read.
  char buffer[1024];
  for (std::uint64_t remaining = count - static_cast<std::uint64_t>(skipped); remaining > 0;) {
    const std::size_t piece = std::min<std::uint64_t>(remaining, sizeof buffer);
    ReadBytes(buffer, piece);
    remaining -= piece;
  }
}

IArchiveVeskSerial::Entry* IArchiveVeskSerial::Find(std::uint32_t id, const field_serializer& type) {
  const auto found = objects_.find(id);
  if (found == objects_.end()) return nullptr;
  if (id != 0 && found->second.type != &type)
    throw std::runtime_error("Attempted to refer to one object as two different types");
  return &found->second;
}

IArchiveVeskSerial::Entry& IArchiveVeskSerial::Add(std::uint32_t id, const field_serializer& type,
                                                   std::shared_ptr<void> object) {
  Entry& entry = objects_[id];
  entry = {&type, object.get(), std::move(object)};
  pending_.push(&entry);
  return entry;
}

std::shared_ptr<void> IArchiveVeskSerial::Own(Entry& entry, bool unique) {
  if (entry.object && (!entry.owner || (unique && entry.pointed)))
    throw std::runtime_error("Attempted to map the same object into two distinct unique pointers");
  entry.pointed = true;
  return entry.owner;
}

}  // namespace vesk
