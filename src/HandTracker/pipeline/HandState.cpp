#include "HandTracker/pipeline/HandState.h"

#include <algorithm>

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
  const Eigen::Vector3d last_position = current_.hand.position;
  if (!(seen.presence > 0) || !fit(seen.joints, context)) return lose(time);

  current_.metrics.confidence = seen.confidence;
  if (!tracked_) {
    create(time, context);
    VESK_LOG_DEBUG(console, "Process hand {} hand tracked state {}", is_left_ ? "left " : "right ",
                   seen.presence);
    return;
  }
  const int64_t elapsed = time - current_.hand.lastSeen;
  current_.hand.lastSeen = time;
  if (elapsed == 0) return;  // the same frame again: what was measured stands

  measure();
  // A frame that was held up has a time that is too late. The next ones follow it much sooner than usual,
  // with all that the hand has moved: that doesn't tell how fast it is.
  last_step_ /= 3;
  if (elapsed > last_step_)
    current_.metrics.palmVelocity =
        (current_.hand.position - last_position) / (static_cast<double>(elapsed) / 1e6);
  last_step_ = std::max(elapsed, last_step_);
}

void HandState::create(int64_t time, HandContext& context) {
  tracked_ = true;
  current_ = TrackedHand(current_.hand, current_.metrics);  // its fingers have no past
  current_.hand.handId = ++context.last_hand_id;
  current_.hand.firstSeen = current_.hand.lastSeen = time;
  last_step_ = 0;
  measure();
  current_.metrics.palmVelocity.setZero();  // it was elsewhere before, or another hand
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
  return context.use_squishy_hands ? joints.updateCapsuleHand(current_.hand, is_left_, scale, false)
                                   : joints.fitCapsuleHand(current_.hand, is_left_, scale, length_divisor);
}

void HandState::measure() {
  current_.metrics.grabStrength = current_.hand.grabStrength();
  current_.metrics.pinchStrength = current_.hand.pinchStrength();
  current_.metrics.curlSum = current_.hand.curlSum();
  current_.metrics.pinchDistance = current_.hand.pinchDistance();
  current_.updateExtended();
}

}  // namespace vesk
