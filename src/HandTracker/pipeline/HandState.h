#pragma once

#include <atomic>
#include <cstdint>

#include "HandTracker/hand_model/CapsuleHand.h"
#include "HandTracker/hand_model/HandJoints.h"
#include "HandTracker/hand_model/TrackedHand.h"

namespace vesk {

/// What all hands of a tracker share. Models that run side by side use it at once.
struct HandContext {
  /// The hands' bones lie along the joints that the model sees. Otherwise hands keep a hand's proportions.
  const bool use_squishy_hands = true;
  std::atomic<int32_t> last_hand_id = 0;
};

/// What a model sees of one hand in a frame.
struct SeenHand {
  HandJoints joints;
  float presence = 0;  ///< above 0 when the hand is there
  float confidence = 0;
};

/// One hand of one side over time: found, followed, lost, and found again as another hand.
class HandState {
 public:
  explicit HandState(bool is_left) : is_left_(is_left) {}

  /// Takes the next frame's, `time` in microseconds. Joints that can't be a hand's count as no hand.
  void update(const SeenHand& seen, int64_t time, HandContext& context);

  bool is_tracked() const { return tracked_; }
  /// One that isn't tracked is as it last was.
  const TrackedHand& hand() const { return current_; }

 private:
  void create(int64_t time, HandContext& context);
  void lose(int64_t time);
  bool fit(const HandJoints& joints, const HandContext& context);
  void measure();

  bool is_left_;
  bool tracked_ = false;
  int64_t last_step_ = 0;  ///< microseconds between frames with the hand; a long one counts on for a while
  TrackedHand current_{CapsuleHand(), HandMetrics()};
};

}  // namespace vesk
