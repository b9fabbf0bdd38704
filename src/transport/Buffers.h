#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

namespace ykt::net {

/// Bytes that leave the transport: the payload of a reply.
using DataBuffer = std::vector<std::uint8_t>;

/// Bytes that someone else owns.
class ByteView {
 public:
  ByteView() = default;
  ByteView(const void* data, std::size_t size) : data_(static_cast<const std::uint8_t*>(data)), size_(size) {}
  /// The contents of a string, vector or array of bytes.
  template <class Bytes, class = decltype(std::declval<const Bytes&>().data())>
  ByteView(const Bytes& bytes) : ByteView(bytes.data(), bytes.size()) {
    static_assert(sizeof(*bytes.data()) == 1);
  }

  const std::uint8_t* data() const { return data_; }
  std::size_t size() const { return size_; }
  bool empty() const { return size_ == 0; }
  const std::uint8_t* begin() const { return data_; }
  const std::uint8_t* end() const { return data_ + size_; }

 private:
  const std::uint8_t* data_ = nullptr;
  std::size_t size_ = 0;
};

/// What stands before every payload on the wire, little-endian.
#pragma pack(push, 1)
struct FrameHeader {
  std::uint8_t version = 1;  // frames of any other version are skipped
  std::uint16_t type = 0;
  std::uint8_t requestId = 0;  // 0: plain message, 1 to 127: request, with the top bit set: the reply to it
  std::uint32_t length = 0;    // of the payload that follows
};
#pragma pack(pop)
static_assert(sizeof(FrameHeader) == 8 && offsetof(FrameHeader, type) == 1 &&
              offsetof(FrameHeader, requestId) == 3 && offsetof(FrameHeader, length) == 4);

/// Bytes in flight: a frame for a worker, or what has been read so far. Grows only when it is told to.
class FrameBuffer {
 public:
  explicit FrameBuffer(std::size_t capacity = 0)
      : block_(new std::uint8_t[capacity]), capacity_(capacity) {}  // not cleared, unlike a vector

  const std::uint8_t* data() const { return block_.get(); }
  std::size_t size() const { return size_; }

  /// The part behind the bytes in use. Whoever has written to it says how far with `grow`.
  std::uint8_t* free() { return block_.get() + size_; }
  void grow(std::size_t written) { size_ += written; }
  /// Copies bytes behind those in use, for which there must be room.
  void append(ByteView bytes);
  /// Keeps only the last bytes in use, and makes room for so many in all. Gives back a large block when a
  /// small one will do.
  void keepLast(std::size_t size, std::size_t capacity);

 private:
  std::unique_ptr<std::uint8_t[]> block_;
  std::size_t size_ = 0;
  std::size_t capacity_ = 0;
};

}  // namespace ykt::net
