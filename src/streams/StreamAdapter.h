#pragma once

#include <istream>
#include <memory>
#include <ostream>

#include "streams/InputStream.h"
#include "streams/OutputStream.h"

namespace vesk {

/// Reads a standard stream: files are opened as a binary `std::ifstream` and handed over.
class InputStreamAdapter : public IInputStream {
 public:
  /// Borrows the stream, which must outlive the adapter.
  explicit InputStreamAdapter(std::istream& stream) : stream_(&stream) {}
  explicit InputStreamAdapter(std::unique_ptr<std::istream> stream)
      : stream_(stream.get()), owned_(std::move(stream)) {}
  /// Borrows what the other adapter reads.
  InputStreamAdapter(const InputStreamAdapter& other) : stream_(other.stream_) {}
  InputStreamAdapter& operator=(const InputStreamAdapter&) = delete;

  bool IsEof() const override { return stream_->eof(); }
  std::int64_t Read(void* buffer, std::size_t count) override;
  std::int64_t Skip(std::uint64_t count) override;
  /// The whole length, wherever the stream stands.
  std::int64_t Length() override;
  std::streampos Tell() override;
  void ClearEof() override { stream_->clear(); }
  void Seek(std::streampos position) override { stream_->seekg(position); }

 private:
  std::istream* stream_;
  std::unique_ptr<std::istream> owned_;
};

/// The other way round: reads a byte stream as a standard stream, from its start to its end only. Throws
/// std::runtime_error where the data are damaged.
std::unique_ptr<std::istream> MakeStandardStream(std::unique_ptr<IInputStream> stream);

/// Writes to a standard stream.
class OutputStreamAdapter : public IOutputStream {
 public:
  /// Borrows the stream, which must outlive the adapter.
  explicit OutputStreamAdapter(std::ostream& stream) : stream_(&stream) {}
  explicit OutputStreamAdapter(std::unique_ptr<std::ostream> stream)
      : stream_(stream.get()), owned_(std::move(stream)) {}
  /// Borrows what the other adapter writes to.
  OutputStreamAdapter(const OutputStreamAdapter& other) : stream_(other.stream_) {}
  OutputStreamAdapter& operator=(const OutputStreamAdapter&) = delete;

  bool Write(const void* data, std::size_t length) override;

 private:
  std::ostream* stream_;
  std::unique_ptr<std::ostream> owned_;
};

}  // namespace vesk
