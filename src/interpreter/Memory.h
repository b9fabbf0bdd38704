#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

/// The memory that networks take. What grows with a network's tensors is allocated here, by us and by
/// XNNPACK, so that a damaged or hostile file gets an error and not all of the machine's memory.
namespace tflite {

/// How much one network may take and has taken. Belongs to an interpreter, which is used by one thread at a
/// time, and outlives all that was allocated for it.
class MemoryLimit {
 public:
  static constexpr size_t kMost = size_t{1} << 30;

  /// Throws when the network would then have more than it may.
  void take(size_t bytes);
  void giveBack(size_t bytes) { taken_ -= bytes; }

  /// Counts what this thread allocates while it exists. Without one, nothing is limited.
  class Scope {
   public:
    explicit Scope(MemoryLimit& limit);
    ~Scope();
    Scope(const Scope&) = delete;
    Scope& operator=(const Scope&) = delete;

   private:
    MemoryLimit* before_;
  };

 private:
  size_t taken_ = 0;
};

/// Aligned to 64 bytes, with room behind it for vector instructions that read past the end. Throws when there
/// is no memory left.
void* allocate(size_t bytes);
void release(void* memory);

struct Release {
  void operator()(void* memory) const { release(memory); }
};
using Buffer = std::unique_ptr<uint8_t, Release>;
Buffer allocateBuffer(size_t bytes);

template <typename Element>
struct Allocator {
  using value_type = Element;

  Allocator() = default;
  template <typename Other>
  Allocator(const Allocator<Other>&) {}

  Element* allocate(size_t count) { return static_cast<Element*>(tflite::allocate(count * sizeof(Element))); }
  void deallocate(Element* memory, size_t) { release(memory); }

  friend bool operator==(const Allocator&, const Allocator&) { return true; }
  friend bool operator!=(const Allocator&, const Allocator&) { return false; }
};

/// For whatever an operator keeps in proportion to its tensors.
template <typename Element>
using LargeVector = std::vector<Element, Allocator<Element>>;

/// Must come before the first call of XNNPACK, which allocates here from then on.
void initializeXnnpack();

}  // namespace tflite
