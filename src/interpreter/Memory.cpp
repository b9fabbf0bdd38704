/*
 * Hands out aligned memory and charges it to the limit that the calling thread's innermost scope
 * has set. A header in front of each block holds its size and its limit, so releasing takes
 * nothing but the pointer and credits the account that was charged, even after the scope has
 * ended. XNNPACK allocates through the same functions by way of callbacks.
 */
#include "interpreter/Memory.h"

#include <xnnpack.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>
#include <stdexcept>
#include <string>

namespace tflite {
namespace {

constexpr size_t kAlignment = 64;
constexpr size_t kReadAhead = 16;

thread_local MemoryLimit* currentLimit = nullptr;

/// Stands before each piece of memory.
struct alignas(kAlignment) Header {
  size_t bytes;
  MemoryLimit* limit;
};

// Works because the alignment pads the header to 64 bytes, which keeps the memory behind it
// aligned as well.
Header* headerOf(void* memory) { return static_cast<Header*>(memory) - 1; }

void* allocateForXnnpack(void*, size_t bytes) {
  try {
    return allocate(bytes);
  } catch (const std::exception&) {
    return nullptr;  // which it turns into a status
  }
}

void* reallocateForXnnpack(void* context, void* memory, size_t bytes) {
  void* moved = allocateForXnnpack(context, bytes);
  // Without a new block the old one stays valid, as with realloc; without an old one there is
  // nothing to copy.
  if (!moved || !memory) return moved;
  std::memcpy(moved, memory, std::min(bytes, headerOf(memory)->bytes));
  release(memory);
  return moved;
}

void releaseForXnnpack(void*, void* memory) { release(memory); }

void* allocateAlignedForXnnpack(void* context, size_t alignment, size_t bytes) {
  return alignment <= kAlignment ? allocateForXnnpack(context, bytes) : nullptr;
}

}  // namespace

void MemoryLimit::take(size_t bytes) {
  // Compares with what is left, as adding first could overflow for huge sizes.
  if (bytes > kMost - taken_)
    throw std::runtime_error("the network needs more than " + std::to_string(kMost >> 20) + " MB of memory");
  taken_ += bytes;
}

MemoryLimit::Scope::Scope(MemoryLimit& limit) : before_(currentLimit) { currentLimit = &limit; }
MemoryLimit::Scope::~Scope() { currentLimit = before_; }

void* allocate(size_t bytes) {
  if (currentLimit) currentLimit->take(bytes);
  // Rounds up with the read-ahead included, as the size should be a multiple of the alignment: 48
  // bytes fit one block of 64, 49 take two.
  const size_t blocks = (bytes + kReadAhead + kAlignment - 1) / kAlignment;
  void* block = std::aligned_alloc(kAlignment, sizeof(Header) + blocks * kAlignment);
  if (!block) {
    if (currentLimit) currentLimit->giveBack(bytes);
    throw std::bad_alloc();
  }
  return new (block) Header{bytes, currentLimit} + 1;
}

void release(void* memory) {
  if (!memory) return;
  Header* header = headerOf(memory);
  if (header->limit) header->limit->giveBack(header->bytes);
  std::free(header);
}

Buffer allocateBuffer(size_t bytes) { return Buffer(static_cast<uint8_t*>(allocate(bytes))); }

void initializeXnnpack() {
  static const xnn_allocator allocator{nullptr,           allocateForXnnpack,        reallocateForXnnpack,
                                       releaseForXnnpack, allocateAlignedForXnnpack, releaseForXnnpack};
  if (xnn_initialize(&allocator) != xnn_status_success)
    throw std::runtime_error("XNNPACK does not support this processor");
}

}  // namespace tflite
