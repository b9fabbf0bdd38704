#pragma once

#include <chrono>
#include <filesystem>
#include <memory>

#include "Evaluator/BoneLengths.h"
#include "Evaluator/PoseData.h"
#include "Execution/Tensor.h"

namespace vesk {

/// Keeps the fingers at the length that the user's have: in the poses that the evaluator gives out, and in
/// those from which the model goes on.
///
/// The lengths come from the user's file. Without one they are learnt from the hands that the model is surest
/// of, and anew for hands that have been gone for a while. Used on the evaluator's thread.
class BoneLengthCorrection {
 public:
  using Clock = std::chrono::steady_clock;

  /// The last poses are inputs of the model, 84 floats each. Throws when the user's file exists but can't be
  /// opened; one that doesn't hold the lengths is logged and ignored.
  BoneLengthCorrection(const std::filesystem::path& userFile, std::shared_ptr<OwningTensor> lastPoseLeft,
                       std::shared_ptr<OwningTensor> lastPoseRight);

  bool isLearning() const { return learning_; }
  void learn(const PoseData& pose, float killThreshold, Clock::time_point now);
  void correct(PoseData& pose) const;

 private:
  struct Hand {
    void learn(float presence, float confidence, const JointArray& joints, Clock::time_point now);
    void correctLastPose() const;

    std::shared_ptr<OwningTensor> lastPose;
    BoneLengths lengths{};
    float bestConfidence = 0;
    Clock::time_point lastSeen;
  };

  void loadUserBoneLengths(const std::filesystem::path& file);

  Hand left_;
  Hand right_;
  bool learning_ = true;
};

}  // namespace vesk
