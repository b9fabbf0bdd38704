/*
 * Moves tracking events between the caller's structs and a file of wire messages, in one direction
 * for each recording. Reading holds one frame ahead in next_ until it is dropped; writing converts
 * and appends one event at a time. The end of the file or a failure closes the streams and sets
 * the mode to 0.
 */
#include "VeskC/library/VeskRecording.h"

#include <stdexcept>

#include "VeskProtocol/Events.h"

namespace vesk {

VeskRecording::VeskRecording(const char* path, uint32_t mode) : mode_(mode) {
  const bool compressed = mode & eVeskRecordingFlags_Compressed;
  if (mode & eVeskRecordingFlags_Reading)
    input_ = std::make_unique<ProtobufFileInputStream>(path, compressed);
  else
    output_ = std::make_unique<ProtobufFileOutputStream>(path, compressed);
  if (input_ ? input_->failed() : output_->failed())
    throw std::runtime_error("Can't open the recording " + std::string(path));
}

const Message::Frame* VeskRecording::Next() {
  if (next_ || !input_) return next_.get();
  next_ = std::make_unique<Message::Frame>();
  // Close also discards the empty frame made above, so the caller gets null.
  if (!input_->Read(next_.get())) Close();
  return next_.get();
}

std::optional<uint64_t> VeskRecording::Write(const VESK_TRACKING_EVENT& event) {
  Message::Frame frame;
  VeskCProtobuf::TrackingEvent_ToPB(&frame, event, 0);
  const auto size = output_->Write(frame);
  // Without the Flushing flag, written bytes may wait in the stream until Close.
  const bool written = size && (!(mode_ & eVeskRecordingFlags_Flushing) || output_->Flush());
  if (written) return size;
  Close();
  return {};
}

bool VeskRecording::Close() {
  // The flush comes before the reset, since a destructor couldn't report its failure.
  const bool complete = !output_ || output_->Flush();
  input_.reset();
  output_.reset();
  next_.reset();
  mode_ = 0;
  return complete;
}

}  // namespace vesk
