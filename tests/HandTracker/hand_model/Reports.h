/*
 * Turns tracked hands into the records applications read: they are added to a message frame in the
 * order given, which is then converted with room for kMaxHands hands.
 */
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
inline vesk::TrackingResult report(const std::vector<TrackedHand>& hands) {
  FakeProtocol::Message::Frame frame;
  for (const TrackedHand& hand : hands) addHand(hand, frame);
  return convert(frame);
}
