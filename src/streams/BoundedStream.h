#pragma once

#include <memory>

#include "streams/InputStream.h"
#include "streams/OutputStream.h"

namespace vesk {

/// Reads the next `limit` bytes of another stream as if it ended behind them.
class BoundedInputStream : public IInputStream {
 public:
  BoundedInputStream(std::unique_ptr<IInputStream> inner, std::uint64_t limit)
      : limit_(limit), inner_(std::move(inner)) {}

  bool IsEof() const override { return consumed_ == limit_ || inner_->IsEof(); }
  std::int64_t Read(void* buffer, std::size_t count) override;
  std::int64_t Skip(std::uint64_t count) override;
  std::int64_t Length() override;

 private:
  std::int64_t Consume(std::int64_t result);

  std::uint64_t limit_;
  std::unique_ptr<IInputStream> inner_;
  std::uint64_t consumed_ = 0;
};

/// Refuses every write that would take more than `limit` bytes to the inner stream.
class BoundedOutputStream : public IOutputStream {
 public:
  BoundedOutputStream(std::unique_ptr<IOutputStream> inner, std::uint64_t limit)
      : limit_(limit), inner_(std::move(inner)) {}

  bool Write(const void* data, std::size_t length) override;
  void Flush() override { inner_->Flush(); }

 private:
  std::uint64_t limit_;
  std::unique_ptr<IOutputStream> inner_;
  std::uint64_t written_ = 0;
};

}  // namespace vesk
