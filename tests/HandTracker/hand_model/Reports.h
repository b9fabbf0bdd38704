#pragma once

#include <vector>

#include "DataStructures/TrackingResult.h"
#include "HandTracker/hand_model/HandRecords.h"
#include "HandTracker/hand_model/TrackedHand.h"

inline vesk::TrackingResult convert(const FakeProtocol::Message::Frame& frame) {
  vesk::TrackingResult result;
  convertFrame(frame, result.event(), vesk::TrackingResult::kMaxHands, false);
  return result;
}

/// The hands as applications get them.
inline vesk::TrackingResult report(std::vector<TrackedHand> hands) {
  FakeProtocol::Message::Frame frame;
  for (TrackedHand& hand : hands) {
    CapsuleHand::toHand(hand, frame.hands.emplace_back());
    for (int f = 0; f < CapsuleHand::kFingers; ++f) CapsuleHand::toDigit(hand, frame, f);
  }
  return convert(frame);
}
