#pragma once

#include <array>
#include <cstddef>
#include <utility>
#include <vector>

#include "VeskC/VeskC.h"

namespace vesk {

/// The hands that one model found in one frame, laid out as applications will receive them.
///
/// A plain value: the tracking thread fills it, events carry it on. The event's hand pointer always points at
/// the records of the same object, in copies too.
struct TrackingResult {
  static constexpr size_t kMaxHands = 2;

  TrackingResult() { aim(); }
  TrackingResult(const TrackingResult& other) : records(other.records), joints(other.joints) { aim(); }
  TrackingResult(TrackingResult&& other) noexcept : records(other.records), joints(std::move(other.joints)) {
    aim();
  }
  TrackingResult& operator=(TrackingResult other) noexcept {
    records = other.records;
    joints = std::move(other.joints);
    aim();
    return *this;
  }

  VESK_TRACKING_EVENT& event() { return records.event; }
  const VESK_TRACKING_EVENT& event() const { return records.event; }
  /// The first `event().hand_count` are valid, the left hand before the right one.
  VESK_HAND* hands() { return records.hands; }
  const VESK_HAND* hands() const { return records.hands; }

#pragma pack(push, 1)
  struct Records {
    VESK_TRACKING_EVENT event;
    VESK_HAND hands[kMaxHands];
  } records{};
#pragma pack(pop)

  /// The joint points (x, y, z) of each hand as the model gave them, in millimetres; empty without that hand.
  std::array<std::vector<float>, kMaxHands> joints;

 private:
  void aim() { records.event.hands = records.hands; }
};

}  // namespace vesk
