#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <unordered_map>

#include "VeskC/VeskC.h"
#include "VeskC/shared/TimestampCorrection.h"

namespace vesk {

namespace Message {
class Frame;
}

/// The last hundred tracking frames of a device, in the library's time.
///
/// The polling thread adds frames; any thread asks for the hands at a time. Always owned by a shared pointer:
/// a query may still run when the device has gone. Failures are thrown as `api_exception`.
class FrameHistory {
 public:
  /// Times up to so many microseconds after the newest frame have an answer.
  explicit FrameHistory(uint32_t future_limit) : future_limit_(future_limit) {}

  /// Returns the event. Its hands lie in the history, and stay at least until the next call.
  VESK_TRACKING_EVENT Add(const Message::Frame& frame, const qm::TimestampCorrection& correction);

  /// The bytes that `InterpolateFrame` needs.
  uint64_t GetFrameSize(int64_t time) const;
  /// Writes the event and, behind it, its hands.
  void InterpolateFrame(int64_t time, VESK_TRACKING_EVENT* event, uint64_t size) const;
  /// The same, but starts from the frame before `source_time`.
  void InterpolateFrameFromTime(int64_t time, int64_t source_time, VESK_TRACKING_EVENT* event,
                                uint64_t size) const;

 private:
  /// A tracking event, the room for its hands and, where the frame has them, the profiling statistics.
  struct FrameSlot {
    void Fill(const Message::Frame& frame);
    void MakeRoom(uint32_t hands, bool extra);
    VESK_TRACKING_EVENT& event() const { return *reinterpret_cast<VESK_TRACKING_EVENT*>(buffer.get()); }

    std::unique_ptr<std::byte[]> buffer;
    uint32_t hand_capacity = 0;
    bool has_extra = false;
  };
  using Frames = std::map<int64_t, FrameSlot>;  // by time
  struct Bracket {
    Frames::const_iterator before;
    Frames::const_iterator after;
  };

  Frames::node_type TakeNode();
  Bracket FindBracketingFrames(int64_t time) const;  // with the mutex held
  Frames::const_iterator MotionStart(Frames::const_iterator given) const;
  void Blend(Bracket frames, int64_t time, VESK_TRACKING_EVENT* event, uint64_t size) const;

  const uint32_t future_limit_;
  mutable std::mutex mutex_;
  Frames frames_;  // guarded by mutex_
};

/// The histories of a session's devices, by device id. Any thread may use it.
class FrameHistories {
 public:
  explicit FrameHistories(uint32_t future_limit) : future_limit_(future_limit) {}

  /// Begins one for a new device.
  std::shared_ptr<FrameHistory> GetFrameHistory(uint32_t device_id);
  /// Throws `eVeskRS_RoutineIsNotSeer` when the device has had no frame.
  std::shared_ptr<const FrameHistory> Find(uint32_t device_id) const;
  void Remove(uint32_t device_id);

 private:
  const uint32_t future_limit_;
  mutable std::mutex mutex_;
  std::unordered_map<uint32_t, std::shared_ptr<FrameHistory>> histories_;  // guarded by mutex_
};

}  // namespace vesk
