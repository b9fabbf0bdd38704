#pragma once

#include "streams/OutputStream.h"

namespace vesk {

/// Lets a filter, which must own its inner stream, write into a stream that is owned elsewhere.
class ForwardingOutputStream : public IOutputStream {
 public:
  /// The target must outlive this stream.
  explicit ForwardingOutputStream(IOutputStream& target) : target_(target) {}

  TransferResult WriteFrom(IInputStream& source, void* buffer, std::size_t buffer_size,
                           std::int64_t& count) override {
    return target_.WriteFrom(source, buffer, buffer_size, count);
  }
  bool Write(const void* data, std::size_t length) override { return target_.Write(data, length); }
  void Flush() override { target_.Flush(); }

 private:
  IOutputStream& target_;
};

}  // namespace vesk
