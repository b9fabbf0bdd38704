/// The exported functions for recordings.
#include "VeskC/library/Export.h"
#include "VeskC/library/VeskRecording.h"
#include "VeskProtocol/Events.h"

using namespace vesk;

// What a handle points to. VeskRecordingOpen allocates it and VeskRecordingClose frees it.
struct VESK_RECORDING_OBJECT {
  VeskRecording recording;
};

namespace {

// False for a null handle and also for a recording that has ended, since its mode is 0 then. Reads
// and writes after the end are therefore answered with InvalidArgument.
bool Is(VESK_RECORDING handle, eVeskRecordingFlags mode) { return handle && handle->recording.mode() & mode; }

// The bytes a caller's buffer must have: the event and, directly behind it, its hands. For two
// hands that is one VESK_TRACKING_EVENT plus two VESK_HAND.
uint64_t EventSize(const Message::Frame& frame) {
  return sizeof(VESK_TRACKING_EVENT) + sizeof(VESK_HAND) * static_cast<uint64_t>(frame.hands_size());
}

}  // namespace

eVeskRS VeskRecordingOpen(VESK_RECORDING* handle, const char* path, VESK_RECORDING_PARAMETERS parameters) {
  const bool reading = parameters.mode & eVeskRecordingFlags_Reading;
  const bool writing = parameters.mode & eVeskRecordingFlags_Writing;
  // Equal flags mean that both or neither were given; exactly one direction is allowed.
  if (!handle || !path || reading == writing) return eVeskRS_InvalidArgument;
  // The handle is assigned last, so a constructor that throws leaves the caller's variable as it
  // was.
  return Answer([&] { *handle = new VESK_RECORDING_OBJECT{VeskRecording(path, parameters.mode)}; });
}

eVeskRS VeskRecordingClose(VESK_RECORDING* handle) {
  if (!handle || !*handle) return eVeskRS_Success;
  // The caller's handle becomes null before anything can fail, so closing it twice is harmless,
  // and the object is freed even when its last bytes couldn't be written.
  const std::unique_ptr<VESK_RECORDING_OBJECT> recording(std::exchange(*handle, nullptr));
  return Answer([&] { return recording->recording.Close() ? eVeskRS_Success : eVeskRS_UnknownError; });
}

eVeskRS VeskRecordingGetStatus(VESK_RECORDING handle, VESK_RECORDING_STATUS* status) {
  if (!status) return eVeskRS_InvalidArgument;
  status->mode = handle ? handle->recording.mode() : 0;
  return handle ? eVeskRS_Success : eVeskRS_InvalidArgument;
}

eVeskRS VeskRecordingReadSize(VESK_RECORDING handle, uint64_t* size) {
  if (!Is(handle, eVeskRecordingFlags_Reading) || !size) return eVeskRS_InvalidArgument;
  return Answer([&] {
    // This only looks at the next frame. It stays in the recording, so the read that follows gets
    // the same one.
    const Message::Frame* const frame = handle->recording.Next();
    *size = frame ? EventSize(*frame) : 0;
    return frame ? eVeskRS_Success : eVeskRS_UnknownError;
  });
}

eVeskRS VeskRecordingRead(VESK_RECORDING handle, VESK_TRACKING_EVENT* event, uint64_t size) {
  if (!Is(handle, eVeskRecordingFlags_Reading) || !event) return eVeskRS_InvalidArgument;
  return Answer([&] {
    const Message::Frame* const frame = handle->recording.Next();
    if (!frame) return eVeskRS_UnknownError;
    // The frame isn't dropped here, so the caller can try again with a larger buffer.
    if (size < EventSize(*frame)) return eVeskRS_InsufficientBuffer;
    // The hands lie in the caller's own buffer, right after the event, and last as long as it
    // does.
    event->hands = reinterpret_cast<VESK_HAND*>(event + 1);
    event->hand_count = static_cast<uint32_t>(frame->hands_size());
    VeskCProtobuf::TrackingEvent_FromPB(*frame, event, false);
    handle->recording.DropNext();
    return eVeskRS_Success;
  });
}

eVeskRS VeskRecordingWrite(VESK_RECORDING handle, const VESK_TRACKING_EVENT* event, uint64_t* bytes_written) {
  if (!Is(handle, eVeskRecordingFlags_Writing) || !event || (event->hand_count > 0 && !event->hands))
    return eVeskRS_InvalidArgument;
  if (bytes_written) *bytes_written = 0;
  return Answer([&] {
    const auto size = handle->recording.Write(*event);
    if (size && bytes_written) *bytes_written = *size;
    return size ? eVeskRS_Success : eVeskRS_UnknownError;
  });
}
