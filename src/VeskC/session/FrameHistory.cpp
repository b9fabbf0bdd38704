#include "VeskC/session/FrameHistory.h"

#include <algorithm>
#include <iterator>

#include "VeskC/shared/InterpolateTrackingEvent.h"
#include "VeskC/shared/Times.h"
#include "VeskC/shared/api_exception.h"
#include "VeskCProtobuf/vesk_message.pb.h"
#include "VeskProtocol/Events.h"

namespace vesk {
namespace {

constexpr size_t kCapacity = 100;
constexpr int kMaxHands = 100;           // far more than the service tracks
constexpr int64_t kShortestStep = 4000;  // microseconds: half of what the fastest camera takes for a frame
constexpr int kMostLate = 15;            // frames in a row; more come from a playback that is faster
constexpr size_t kExtraSize = 3 * sizeof(float);

uint64_t EventSize(uint32_t hand_count) {
  return sizeof(VESK_TRACKING_EVENT) + sizeof(VESK_HAND) * uint64_t{hand_count};
}

/// The hands lie behind their event, here as well as in the memory of applications.
VESK_HAND* HandsBehind(VESK_TRACKING_EVENT* event) { return reinterpret_cast<VESK_HAND*>(event + 1); }

}  // namespace

// ---- One slot ----

/// Keeps memory that is large enough.
void FrameHistory::FrameSlot::MakeRoom(uint32_t hands, bool extra) {
  if (buffer && hands <= hand_capacity && (has_extra || !extra)) return;
  hand_capacity = std::max(hand_capacity, hands);
  has_extra = has_extra || extra;
  buffer.reset(new std::byte[EventSize(hand_capacity) + (has_extra ? kExtraSize : 0)]);
}

void FrameHistory::FrameSlot::Fill(const Message::Frame& frame) {
  MakeRoom(static_cast<uint32_t>(frame.hands_size()), frame.has_profiling_statistics());
  event().hand_count = static_cast<uint32_t>(frame.hands_size());
  event().hands = HandsBehind(&event());
  event().info.reserved = has_extra ? event().hands + hand_capacity : nullptr;
  VeskCProtobuf::TrackingEvent_FromPB(frame, &event(), frame.has_profiling_statistics());
}

// ---- Adding frames ----

VESK_TRACKING_EVENT FrameHistory::Add(const Message::Frame& frame,
                                      const qm::TimestampCorrection& correction) {
  if (frame.hands_size() > kMaxHands) throw api_exception(eVeskRS_ProtocolError);

  Frames::node_type node = TakeNode();  // filled outside the lock
  node.mapped().Fill(frame);
  VESK_TRACKING_EVENT& stored = node.mapped().event();
  stored.info.timestamp = correction.Apply(stored.info.timestamp);
  node.key() = stored.info.timestamp;
  const VESK_TRACKING_EVENT event = stored;

  const std::lock_guard lock(mutex_);
  const auto inserted = frames_.insert(std::move(node));
  if (!inserted.inserted) std::swap(inserted.position->second, inserted.node.mapped());
  return event;
}

/// The oldest of a full history, to use it again, or a new one.
FrameHistory::Frames::node_type FrameHistory::TakeNode() {
  {
    const std::lock_guard lock(mutex_);
    if (frames_.size() >= kCapacity) return frames_.extract(frames_.begin());
  }
  Frames fresh;
  fresh.try_emplace(0);
  return fresh.extract(fresh.begin());
}

// ---- Answering ----

/// The frames on either side of a time. The ends have only one side: there it is the two nearest frames.
FrameHistory::Bracket FrameHistory::FindBracketingFrames(int64_t time) const {
  if (frames_.empty()) throw api_exception(eVeskRS_RoutineIsNotSeer);
  const auto oldest = frames_.begin();
  const auto newest = std::prev(frames_.end());
  if (time < oldest->first) throw api_exception(eVeskRS_TimestampTooEarly);
  if (time > newest->first && static_cast<uint64_t>(SubtractTimes(time, newest->first)) > future_limit_)
    throw api_exception(eVeskRS_RoutineIsNotSeer);
  if (oldest == newest) return {oldest, oldest};

  const auto later = frames_.upper_bound(time);
  auto after = frames_.lower_bound(time);
  if (after == frames_.end()) after = newest;
  if (after == oldest) ++after;
  return {std::prev(later == frames_.end() ? newest : later), after};
}

uint64_t FrameHistory::GetFrameSize(int64_t time) const {
  const std::lock_guard lock(mutex_);
  return EventSize(FindBracketingFrames(time).after->second.event().hand_count);
}

void FrameHistory::InterpolateFrame(int64_t time, VESK_TRACKING_EVENT* event, uint64_t size) const {
  const std::lock_guard lock(mutex_);
  Blend(FindBracketingFrames(time), time, event, size);
}

void FrameHistory::InterpolateFrameFromTime(int64_t time, int64_t source_time, VESK_TRACKING_EVENT* event,
                                            uint64_t size) const {
  const std::lock_guard lock(mutex_);
  const auto after = FindBracketingFrames(time).after;
  Blend({FindBracketingFrames(source_time).before, after}, time, event, size);
}

/// The frame that tells, with the newest one, how the hands move: this one, unless it was held up and nobody
/// knows when it was taken. Then the next one follows it much sooner than usual.
FrameHistory::Frames::const_iterator FrameHistory::MotionStart(Frames::const_iterator given) const {
  auto frame = given;
  for (int late = 0; late < kMostLate; ++late) {
    if (frame == frames_.begin()) return frame;
    const auto previous = std::prev(frame);
    const auto first = previous == frames_.begin() ? previous : std::prev(previous);
    const int64_t two_steps = SubtractTimes(frame->first, first->first);
    const int64_t next_step = SubtractTimes(std::next(frame)->first, frame->first);
    if (next_step >= std::max(kShortestStep, two_steps / 3)) return frame;
    frame = previous;
  }
  return given;
}

void FrameHistory::Blend(Bracket frames, int64_t time, VESK_TRACKING_EVENT* event, uint64_t size) const {
  if (time > frames.after->first) frames.before = MotionStart(frames.before);
  const auto& [from, before] = *frames.before;
  const auto& [to, after] = *frames.after;
  if (size < EventSize(after.event().hand_count)) throw api_exception(eVeskRS_InsufficientBuffer);

  const float x = from == to ? 0
                             : static_cast<float>(SubtractTimes(time, from)) /
                                   static_cast<float>(SubtractTimes(to, from));
  event->hands = HandsBehind(event);
  InterpolateTrackingEvent(before.event(), after.event(), x, event);
}

// ---- All devices ----

std::shared_ptr<FrameHistory> FrameHistories::GetFrameHistory(uint32_t device_id) {
  const std::lock_guard lock(mutex_);
  std::shared_ptr<FrameHistory>& history = histories_[device_id];
  if (!history) history = std::make_shared<FrameHistory>(future_limit_);
  return history;
}

std::shared_ptr<const FrameHistory> FrameHistories::Find(uint32_t device_id) const {
  const std::lock_guard lock(mutex_);
  const auto history = histories_.find(device_id);
  if (history == histories_.end()) throw api_exception(eVeskRS_RoutineIsNotSeer);
  return history->second;
}

void FrameHistories::Remove(uint32_t device_id) {
  const std::lock_guard lock(mutex_);
  histories_.erase(device_id);
}

}  // namespace vesk
