#pragma once

#include <google/protobuf/io/gzip_stream.h>
#include <google/protobuf/io/zero_copy_stream_impl.h>
#include <google/protobuf/message_lite.h>

#include <cstdint>
#include <fstream>
#include <optional>
#include <string>

namespace vesk {

/// A file of wire messages. One that has failed stays failed.
class ProtobufFileIOStream {
 public:
  ProtobufFileIOStream(const ProtobufFileIOStream&) = delete;
  ProtobufFileIOStream& operator=(const ProtobufFileIOStream&) = delete;

  bool failed() const { return failed_; }

 protected:
  explicit ProtobufFileIOStream(bool compressed) : compressed_(compressed) {}
  ~ProtobufFileIOStream() = default;

  /// Stands before each message.
  uint32_t marker() const { return compressed_ ? 2 : 1; }

  const bool compressed_;
  bool failed_ = false;
};

class ProtobufFileInputStream : public ProtobufFileIOStream {
 public:
  ProtobufFileInputStream(const std::string& path, bool compressed);

  /// Reads the next message into an empty one. False at the end, and for a damaged record.
  bool Read(google::protobuf::MessageLite* message);

 private:
  bool ReadRecord(google::protobuf::MessageLite* message);

  std::ifstream file_;
  google::protobuf::io::IstreamInputStream bytes_{&file_};
  std::optional<google::protobuf::io::GzipInputStream> unpacked_;
};

/// The file is complete after every message: each is compressed by itself.
class ProtobufFileOutputStream : public ProtobufFileIOStream {
 public:
  ProtobufFileOutputStream(const std::string& path, bool compressed);

  /// Returns the bytes of the record before compression; nothing when it can't be written.
  std::optional<uint64_t> Write(const google::protobuf::MessageLite& message);
  bool Flush();

 private:
  std::ofstream file_;
};

}  // namespace vesk
