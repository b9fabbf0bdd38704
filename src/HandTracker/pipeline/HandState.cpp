#include "HandTracker/pipeline/HandState.h"

#include "Metrics/StatsCounterSet.h"
#include "log/Log.h"

namespace vesk {
namespace {

struct HandSize {
  double scale;           ///< 1 for the built-in hand
  double length_divisor;  ///< how much shorter the finger bones are than this scale makes them
};

/// The scale is that of the metacarpal bones.
HandSize estimateHandSize(const HandJoints& joints) {
  double scale = 0, expected = 0, measured = 0;
  for (int f = 0; f < CapsuleHand::kFingers; ++f) {
    const FingerShape<double>& shape = CapsuleHand::defaultFinger(f);
    const int base = HandJoints::base(f);
    if (f > 0)
      scale += (joints[base] - joints[HandJoints::carpalPoint(f)]).norm() / shape.metacarpalLength / 4;
    expected += shape.boneLengths.sum();
    for (int b = 0; b < 3; ++b) measured += (joints[base + b + 1] - joints[base + b]).norm();
  }
  return {scale, expected * scale / measured};
}

}  // namespace

void HandState::update(const SeenHand& seen, int64_t time, HandContext& context) {
  const Eigen::Vector3d last_position = hand_.position;
  if (!(seen.presence > 0) || !fit(seen.joints, context)) return lose(time);

  metrics_.confidence = seen.confidence;
  if (!tracked_) {
    create(time, context);
    VESK_LOG_DEBUG(console, "Process hand {} hand tracked state {}", is_left_ ? "left " : "right ",
                   seen.presence);
    return;
  }
  const int64_t elapsed = time - hand_.lastSeen;
  hand_.lastSeen = time;
  if (elapsed == 0) return;  // the same frame again: what was measured stands

  measure();
  if (elapsed > 0)
    metrics_.palmVelocity = (hand_.position - last_position) / (static_cast<double>(elapsed) / 1e6);
}

void HandState::create(int64_t time, HandContext& context) {
  tracked_ = true;
  hand_.handId = ++context.last_hand_id;
  hand_.firstSeen = hand_.lastSeen = time;
  measure();
  metrics_.palmVelocity.setZero();  // it was elsewhere before, or another hand
  StatsCounterSet::instance().counter(is_left_ ? "tracking::hand_created::left"
                                               : "tracking::hand_created::right") = time;
}

void HandState::lose(int64_t time) {
  if (!tracked_) return;
  tracked_ = false;
  StatsCounterSet::instance().counter(is_left_ ? "tracking::hand_lost::left" : "tracking::hand_lost::right") =
      time;
}

bool HandState::fit(const HandJoints& joints, const HandContext& context) {
  const auto [scale, length_divisor] = estimateHandSize(joints);
  return context.use_squishy_hands ? joints.updateCapsuleHand(hand_, is_left_, scale, false)
                                   : joints.fitCapsuleHand(hand_, is_left_, scale, length_divisor);
}

void HandState::measure() {
  metrics_.grabStrength = hand_.grabStrength();
  metrics_.pinchStrength = hand_.pinchStrength();
  metrics_.curlSum = hand_.curlSum();
  metrics_.pinchDistance = hand_.pinchDistance();
}

}  // namespace vesk
