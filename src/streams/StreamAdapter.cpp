#include "streams/StreamAdapter.h"

#include <algorithm>
#include <stdexcept>
#include <streambuf>
#include <utility>
#include <vector>

namespace vesk {
namespace {

class InputBuffer : public std::streambuf {
 public:
  explicit InputBuffer(std::unique_ptr<IInputStream> stream) : stream_(std::move(stream)), buffer_(1 << 16) {}

 private:
  int_type underflow() override {
    const std::int64_t count = stream_->Read(buffer_.data(), buffer_.size());
    if (count < 0) throw std::runtime_error("Failed to read chunk from the decompressor.");
    setg(buffer_.data(), buffer_.data(), buffer_.data() + count);
    return count > 0 ? traits_type::to_int_type(buffer_.front()) : traits_type::eof();
  }

  const std::unique_ptr<IInputStream> stream_;
  std::vector<char> buffer_;
};

class StandardStream : public std::istream {
 public:
  explicit StandardStream(std::unique_ptr<IInputStream> stream)
      : std::istream(nullptr), buffer_(std::move(stream)) {
    rdbuf(&buffer_);
    exceptions(std::ios::badbit);  // hands on what the buffer throws
  }

 private:
  InputBuffer buffer_;
};

}  // namespace

std::unique_ptr<std::istream> MakeStandardStream(std::unique_ptr<IInputStream> stream) {
  return std::make_unique<StandardStream>(std::move(stream));
}

std::int64_t InputStreamAdapter::Read(void* buffer, std::size_t count) {
  stream_->read(static_cast<char*>(buffer), static_cast<std::streamsize>(count));
  if (stream_->fail() && !stream_->eof()) return -1;
  return stream_->gcount();
}

std::int64_t InputStreamAdapter::Skip(std::uint64_t count) {
  // A file can be positioned behind its end, so the length decides how much there is to pass over.
  const std::int64_t position = Tell();
  const std::int64_t length = Length();
  if (position < 0 || length < 0) return -1;

  const std::uint64_t available = length > position ? static_cast<std::uint64_t>(length - position) : 0;
  const auto passed = static_cast<std::int64_t>(std::min(count, available));
  if (passed > 0) stream_->seekg(position + passed);
  if (stream_->fail() && !stream_->eof()) return -1;
  if (count > available) stream_->setstate(std::ios::eofbit);
  return passed;
}

std::int64_t InputStreamAdapter::Length() {
  const std::streampos position = Tell();
  if (position == std::streampos(-1)) return -1;
  const std::streampos end = stream_->rdbuf()->pubseekoff(0, std::ios::end, std::ios::in);
  stream_->rdbuf()->pubseekpos(position, std::ios::in);
  return end;
}

std::streampos InputStreamAdapter::Tell() {
  // Asked of the buffer: the stream itself denies its position once it has reached the end.
  return stream_->rdbuf()->pubseekoff(0, std::ios::cur, std::ios::in);
}

bool OutputStreamAdapter::Write(const void* data, std::size_t length) {
  stream_->write(static_cast<const char*>(data), static_cast<std::streamsize>(length));
  return !stream_->fail();
}

}  // namespace vesk
