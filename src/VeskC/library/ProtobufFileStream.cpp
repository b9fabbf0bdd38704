#include "VeskC/library/ProtobufFileStream.h"

#include <google/protobuf/io/coded_stream.h>

namespace vesk {
namespace {

using google::protobuf::MessageLite;
using google::protobuf::io::CodedInputStream;
using google::protobuf::io::CodedOutputStream;
using google::protobuf::io::GzipOutputStream;
using google::protobuf::io::OstreamOutputStream;
using google::protobuf::io::ZeroCopyInputStream;
using google::protobuf::io::ZeroCopyOutputStream;

/// Two hands take six thousand bytes. Without a limit, a small compressed file could fill the memory.
constexpr int kMaxRecord = 1 << 20;

/// Ends each message: no field has this tag.
constexpr uint32_t kEnd = 0;

/// The marker, the message and its end, which doesn't count.
uint64_t WriteRecord(const MessageLite& message, uint32_t marker, ZeroCopyOutputStream* stream) {
  CodedOutputStream coded(stream);
  coded.WriteVarint32(marker);
  message.SerializePartialToCodedStream(&coded);
  const auto size = static_cast<uint64_t>(coded.ByteCount());
  coded.WriteTag(kEnd);
  return size;
}

}  // namespace

ProtobufFileInputStream::ProtobufFileInputStream(const std::string& path, bool compressed)
    : ProtobufFileIOStream(compressed), file_(path, std::ios::binary) {
  if (compressed) unpacked_.emplace(&bytes_);
  failed_ = !file_;
}

bool ProtobufFileInputStream::Read(MessageLite* message) {
  failed_ = failed_ || !ReadRecord(message);
  return !failed_;
}

bool ProtobufFileInputStream::ReadRecord(MessageLite* message) {
  CodedInputStream coded(unpacked_ ? static_cast<ZeroCopyInputStream*>(&*unpacked_) : &bytes_);
  coded.SetTotalBytesLimit(kMaxRecord);
  uint32_t start = 0;
  if (!coded.ReadVarint32(&start)) return false;

  // After a marker, the message has an end. That of the file reads alike, but comes too early.
  if (start <= 2)
    return start == marker() && message->MergePartialFromCodedStream(&coded) && coded.LastTagWas(kEnd) &&
           !coded.ConsumedEntireMessage();
  if (start > kMaxRecord) return false;  // or else a length
  const CodedInputStream::Limit limit = coded.PushLimit(static_cast<int>(start));
  const bool whole = message->MergePartialFromCodedStream(&coded) && coded.BytesUntilLimit() == 0;
  coded.PopLimit(limit);
  return whole;
}

ProtobufFileOutputStream::ProtobufFileOutputStream(const std::string& path, bool compressed)
    : ProtobufFileIOStream(compressed), file_(path, std::ios::binary) {
  failed_ = !file_;
}

std::optional<uint64_t> ProtobufFileOutputStream::Write(const MessageLite& message) {
  if (failed_) return {};
  uint64_t size = 0;
  {
    OstreamOutputStream file(&file_);  // hands over its last bytes when it ends
    if (compressed_) {
      GzipOutputStream packed(&file);
      size = WriteRecord(message, marker(), &packed);
      failed_ = !packed.Close();
    } else {
      size = WriteRecord(message, marker(), &file);
    }
  }
  failed_ = failed_ || !file_;
  return failed_ ? std::nullopt : std::optional(size);
}

bool ProtobufFileOutputStream::Flush() {
  failed_ = failed_ || !file_.flush();
  return !failed_;
}

}  // namespace vesk
