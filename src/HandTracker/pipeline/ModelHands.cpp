/*
 * Turns the raw output of a model into a tracking result. `ModelHands::update` derives a
 * confidence from each variance, scales the joints and lets the two `HandState`s follow their
 * hands over time. Only the hands they count as tracked go into the frame that `makeResult`
 * converts; raw joints and gestures are added to that result afterwards. The left hand comes
 * before the right one throughout.
 */
#include "HandTracker/pipeline/ModelHands.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "log/Log.h"

namespace vesk {
namespace {

using FakeProtocol::Message::Frame;

/// 1 - e^v / k with the variance v and the kill threshold k. Without a threshold the model is always sure.
float confidence(float variance, float kill_threshold) {
  if (kill_threshold <= 0) return 1;
  // With a threshold of 2, a variance of 0 gives 1 - 1 / 2 = 0.5. The 0 has to be the first
  // argument, since `std::max` returns that one when a comparison with no number fails.
  return std::max(0.0f, 1 - std::exp(variance) / kill_threshold);  // also 0 when the variance is no number
}

HandJoints inMillimetres(const JointArray& joints) {
  HandJoints result;
  result.points = 1000 * Eigen::Map<const decltype(result.points)>(joints.data());
  return result;
}

void keepRawJoints(const std::array<SeenHand, 2>& seen, TrackingResult& result) {
  auto next = result.joints.begin();
  for (const SeenHand& hand : seen)
    if (hand.presence != 0) {
      // Present hands close up: a right hand alone takes the first place. Whether the hand is
      // tracked doesn't matter here.
      const auto& points = hand.joints.points;
      (next++)->assign(points.data(), points.data() + points.size());
    }
}

/// `gestures` are the left and the right hand's.
void addGestures(const std::pair<int32_t, int32_t>& gestures, TrackingResult& result) {
  // Indices 0 and 1 set just the lowest bit; 2, 3 and 4 add one more, as in 5 = 1 | 4. Others
  // leave the flags alone.
  constexpr std::array<uint32_t, 5> kFlags{1, 1, 3, 5, 9};
  for (uint32_t i = 0; i < result.event().hand_count; ++i) {
    VESK_HAND& hand = result.hands()[i];
    // The type decides, not the place: a right hand that is tracked alone is at index 0.
    const int32_t gesture = hand.type == eVeskHandType_Left ? gestures.first : gestures.second;
    VESK_LOG_TRACE(console, "gesture index: {}", gesture);
    if (gesture >= 0 && gesture < static_cast<int32_t>(kFlags.size())) hand.flags |= kFlags[gesture];
  }
}

void logHands(const PoseData& pose, const Frame& frame) {
  VESK_LOG_TRACE(console, "variance: left {}, right {}", std::exp(pose.leftVariance()),
                 std::exp(pose.rightVariance()));
  const auto& [lx, ly, lz, left_scale] = pose.leftHand();
  const auto& [rx, ry, rz, right_scale] = pose.rightHand();
  VESK_LOG_TRACE(console, "lhand: {}, {}, {}, scale {}", lx, ly, lz, left_scale);
  VESK_LOG_TRACE(console, "rhand: {}, {}, {}, scale {}", rx, ry, rz, right_scale);
  if (frame.hands.empty()) return;
  const Eigen::Vector3f& palm = frame.hands.front().palmPosition;
  VESK_LOG_TRACE(console, "PALM: {}, {}, {}", palm.x(), palm.y(), palm.z());
}

}  // namespace

TrackingResult ModelHands::update(const EvaluatorOutput& output, float kill_threshold, const FrameInfo& info,
                                  HandContext& context) {
  const PoseData& pose = output.pose;
  scores_ = {confidence(pose.leftVariance(), kill_threshold),
             confidence(pose.rightVariance(), kill_threshold)};
  const std::array<SeenHand, 2> seen{
      SeenHand{inMillimetres(pose.leftJoints()), pose.leftPresence(), scores_.left},
      SeenHand{inMillimetres(pose.rightJoints()), pose.rightPresence(), scores_.right}};

  Frame frame;
  for (size_t i = 0; i < hands_.size(); ++i) {
    // Also called for a hand that isn't there, as the state learns of a loss only this way.
    hands_[i].update(seen[i], info.timestamp, context);
    if (hands_[i].is_tracked()) addHand(hands_[i].hand(), frame);
  }
  // Has to come before the frame is moved into the result.
  logHands(pose, frame);

  TrackingResult result = makeResult(info, std::move(frame));
  keepRawJoints(seen, result);
  if (output.gestures) addGestures(*output.gestures, result);
  return result;
}

TrackingResult makeResult(const FrameInfo& info, Frame hands) {
  // Set even without hands, so that the empty result of a failing model still belongs to its
  // frame.
  hands.frameId = hands.trackingFrameId = info.frame_index;
  hands.timestamp = info.timestamp;
  TrackingResult result;
  convertFrame(hands, result.event(), TrackingResult::kMaxHands, false);
  return result;
}

}  // namespace vesk
