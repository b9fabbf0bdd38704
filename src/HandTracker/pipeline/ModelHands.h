#pragma once

#include <array>
#include <cstdint>

#include "DataStructures/FrameInfo.h"
#include "DataStructures/TrackingResult.h"
#include "Evaluator/IEvaluator.h"
#include "HandTracker/hand_model/HandRecords.h"
#include "HandTracker/pipeline/HandState.h"
#include "HandTracker/pipeline/HandTracker.h"

namespace vesk {

/// Both hands over time, as one model sees them. They outlive the model: the next one goes on with them.
///
/// A plain value. One thread at a time uses it.
class ModelHands {
 public:
  /// Takes what the model has found in the next frame. It is the surer of a hand, the further the variance
  /// stays below the kill threshold.
  TrackingResult update(const EvaluatorOutput& output, float kill_threshold, const FrameInfo& info,
                        HandContext& context);

  /// Of the last frame.
  const ModelScores& scores() const { return scores_; }

 private:
  std::array<HandState, 2> hands_{HandState(true), HandState(false)};
  ModelScores scores_;
};

/// The result of a frame with these hands. The frame rate is left to the caller.
TrackingResult makeResult(const FrameInfo& info, FakeProtocol::Message::Frame hands);

}  // namespace vesk
