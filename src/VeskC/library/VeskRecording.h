#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "VeskC/VeskC.h"
#include "VeskC/library/ProtobufFileStream.h"
#include "VeskCProtobuf/vesk_message.pb.h"

namespace vesk {

/// Tracking events in a file, for an application that writes them or reads them back. One thread at a time
/// uses it. It ends when the file does, and when something fails.
class VeskRecording {
 public:
  /// `mode` are `eVeskRecordingFlags`: either reading or writing, and more. Throws when the file can't be
  /// opened.
  VeskRecording(const char* path, uint32_t mode);

  /// As it was opened; 0 once it has ended.
  uint32_t mode() const { return mode_; }

  /// The next event, which stays the next one until it is dropped. Null at the end.
  const Message::Frame* Next();
  void DropNext() { next_.reset(); }

  /// Returns the bytes of the event before compression.
  std::optional<uint64_t> Write(const VESK_TRACKING_EVENT& event);

  /// False when the last bytes couldn't be written.
  bool Close();

 private:
  uint32_t mode_;
  std::unique_ptr<ProtobufFileInputStream> input_;
  std::unique_ptr<ProtobufFileOutputStream> output_;
  std::unique_ptr<Message::Frame> next_;
};

}  // namespace vesk
