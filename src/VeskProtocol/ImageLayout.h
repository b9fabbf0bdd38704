#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

namespace vesk {

/// The first part of an image message: how big the following parts are and where each of them belongs, so
/// that the receiver can allocate the memory of several parts at once. Free functions turn it into bytes and
/// back.
struct ImageLayout {
  /// A block of memory.
  struct Group {
    uint32_t allocator_type = 1;  ///< `eVeskAllocatorType`
    uint32_t size = 0;
  };
  /// The place of a part.
  struct Entry {
    uint32_t group = 0;
    uint32_t offset = 0;
    uint32_t size = 0;
  };

  std::vector<Group> groups;
  std::vector<Entry> entries;  ///< the first is that of the part behind this one
};

std::vector<uint8_t> WriteImageLayout(const ImageLayout& layout);

/// Empty for bytes that are no layout, or one whose parts don't fit their groups.
std::optional<ImageLayout> ReadImageLayout(const uint8_t* bytes, size_t size);

}  // namespace vesk
