/*
 * Turns an image layout into bytes and back: a header, the groups, the number of entries, and the
 * entries. The structs are copied as they lie in memory. Reading checks sizes and counts before it
 * allocates or copies, and finally that each entry lies within its group.
 */
#include "VeskProtocol/ImageLayout.h"

#include <algorithm>
#include <cstring>

#include "Calibration/Bytes.h"

namespace vesk {
namespace {

/// Stands before the groups. The entries have their number alone before them. All little-endian.
struct Header {
  uint32_t magic = 0x73A94127;
  uint16_t length = 0;  // of what follows the first 8 bytes
  uint16_t part = 1;    // which part of its message this is
  uint32_t group_count = 0;
};
// Padding in these structs would end up in the message, so their sizes are pinned.
static_assert(sizeof(Header) == 12);
static_assert(sizeof(ImageLayout::Group) == 8 && sizeof(ImageLayout::Entry) == 12);

constexpr size_t kUncountedSize = offsetof(Header, group_count);
// The limits work together: 2 groups and 19 entries take 12 + 16 + 4 + 228 = 260 bytes, while 12
// groups leave room for 12 entries. ReadImageLayout() accepts only layouts within all three.
constexpr size_t kMaxSize = 260;
constexpr uint32_t kMaxGroups = 12;
constexpr uint32_t kMaxEntries = 19;

// The order matters: the index is checked before its use, and the offset before the subtraction,
// which then can't wrap. In a group of 100 bytes, an entry at 60 may have 40 bytes but not 41.
bool FitsItsGroup(const ImageLayout::Entry& entry, const std::vector<ImageLayout::Group>& groups) {
  return entry.group < groups.size() && entry.offset < groups[entry.group].size &&
         entry.size <= groups[entry.group].size - entry.offset;
}

}  // namespace

std::vector<uint8_t> WriteImageLayout(const ImageLayout& layout) {
  const auto group_count = static_cast<uint32_t>(layout.groups.size());
  const auto entry_count = static_cast<uint32_t>(layout.entries.size());
  const size_t size = sizeof(Header) + group_count * sizeof(ImageLayout::Group) + sizeof(entry_count) +
                      entry_count * sizeof(ImageLayout::Entry);
  Header header;
  // One group and two entries make 12 + 8 + 4 + 24 = 48 bytes, so the length is 40.
  header.length = static_cast<uint16_t>(size - kUncountedSize);
  header.group_count = group_count;

  std::vector<uint8_t> bytes;
  bytes.reserve(size);
  AppendBytes(bytes, &header, 1);
  AppendBytes(bytes, layout.groups.data(), group_count);
  AppendBytes(bytes, &entry_count, 1);
  AppendBytes(bytes, layout.entries.data(), entry_count);
  return bytes;
}

std::optional<ImageLayout> ReadImageLayout(const uint8_t* bytes, size_t size) {
  Header header;
  if (size < sizeof(header) || size > kMaxSize) return std::nullopt;
  std::memcpy(&header, bytes, sizeof(header));
  if (header.magic != Header{}.magic || header.length + kUncountedSize != size ||
      header.part != Header{}.part || header.group_count < 1 || header.group_count > kMaxGroups)
    return std::nullopt;

  uint32_t entry_count = 0;
  const size_t groups_end = sizeof(header) + header.group_count * sizeof(ImageLayout::Group);
  const size_t entries_begin = groups_end + sizeof(entry_count);
  // The entry count lies behind a variable number of groups, so its own bytes need this check
  // before they are read.
  if (size < entries_begin) return std::nullopt;
  std::memcpy(&entry_count, bytes + groups_end, sizeof(entry_count));
  if (entry_count < 1 || entry_count > kMaxEntries ||
      size != entries_begin + entry_count * sizeof(ImageLayout::Entry))
    return std::nullopt;

  ImageLayout layout{std::vector<ImageLayout::Group>(header.group_count),
                     std::vector<ImageLayout::Entry>(entry_count)};
  std::memcpy(layout.groups.data(), bytes + sizeof(header), groups_end - sizeof(header));
  std::memcpy(layout.entries.data(), bytes + entries_begin, size - entries_begin);
  // The offsets are used for memory later, so a single entry that doesn't fit rejects the whole
  // layout.
  const bool fits = std::all_of(layout.entries.begin(), layout.entries.end(),
                                [&](const auto& entry) { return FitsItsGroup(entry, layout.groups); });
  return fits ? std::optional(std::move(layout)) : std::nullopt;
}

}  // namespace vesk
