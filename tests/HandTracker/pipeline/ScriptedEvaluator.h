/*
 * Replaces the model behind IEvaluator with a callback, so that a test decides what the tracker is
 * told. poseOf builds the numbers of a model's output by posing a CapsuleHand and writing its
 * joints into a flat array. ScriptedEvaluator answers getOutput with what its script returns,
 * without looking at the images, and keeps the calibration and thresholds it receives in public
 * fields for the test to read.
 */
#pragma once

#include <algorithm>
#include <functional>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "Evaluator/IEvaluator.h"
#include "HandTracker/hand_model/CapsuleHand.h"

namespace vesk {

/// What a model may say of one hand.
struct ScriptedHand {
  float presence = 1;
  float variance = -3;
  Eigen::Vector3d position = Eigen::Vector3d::Zero();  ///< millimetres
  double index_bend = 0;                               ///< of the finger's middle joint, in radians
};

/// The output of a model that sees these hands at rest.
inline PoseData poseOf(const std::optional<ScriptedHand>& left, const std::optional<ScriptedHand>& right) {
  // Ten floats come before the two blocks of 86, so the left hand starts at 10, the right at 96,
  // and the presences follow at 182 and 183.
  constexpr size_t kShapes = 10, kShape = 86, kPresences = 182;
  std::array<float, PoseData::kSize> values{};
  for (const bool is_left : {true, false}) {
    const std::optional<ScriptedHand>& seen = is_left ? left : right;
    // A hand that is not given keeps its zeros, so its presence is 0 too.
    if (!seen) continue;
    CapsuleHand hand;
    // Flipping one axis of the basis mirrors the hand, which makes a right hand out of the left
    // one.
    if (!is_left) hand.basis.col(0) = -hand.basis.col(0);
    hand.position = seen->position;
    if (seen->index_bend != 0) hand.fingerAngles[1][0] = seen->index_bend;
    hand.update();
    // From millimetres to metres. Eigen stores columns one after the other, so the copy below
    // writes x, y, z of one joint and then of the next.
    const Eigen::Matrix<float, 3, HandJoints::kCount> joints = hand.getJointPositions().points / 1000;
    float* const shape = &values[kShapes + (is_left ? 0 : kShape)];
    std::copy_n(joints.data(), joints.size(), shape);
    shape[84] = seen->variance;
    values[kPresences + !is_left] = seen->presence;
  }
  return PoseData(values.data());
}

/// A model that sees what a test tells it, and remembers what it was told.
class ScriptedEvaluator : public IEvaluator {
 public:
  using Script = std::function<EvaluatorOutput()>;

  explicit ScriptedEvaluator(Script script, bool uses_frame_subtraction = false)
      : script_(std::move(script)), uses_frame_subtraction_(uses_frame_subtraction) {}

  EvaluatorOutput getOutput(const std::vector<std::shared_ptr<ImageFrame>>&,
                            const std::shared_ptr<const Calibration>& new_calibration) override {
    // A null calibration keeps the last one here, whereas setCameraCalibration stores null as
    // well.
    if (new_calibration) calibration = new_calibration;
    return script_();
  }
  void setCameraCalibration(const std::shared_ptr<const Calibration>& new_calibration) override {
    calibration = new_calibration;
  }
  void setInitThreshold(float threshold) override { init_threshold = threshold; }
  void setKillThreshold(float threshold) override { kill_threshold = threshold; }
  float getInitThreshold() const override { return init_threshold; }
  float getKillThreshold() const override { return kill_threshold; }
  const ModelInfo& getModel() const override { return model_; }
  bool usesFrameSubtraction() const override { return uses_frame_subtraction_; }

  std::shared_ptr<const Calibration> calibration;
  float init_threshold = 0;
  float kill_threshold = 0;

 private:
  const Script script_;
  const bool uses_frame_subtraction_;
  // Reads uses_frame_subtraction_ while being initialised, so it must stay declared after that
  // field.
  const ModelInfo model_{"scripted", 1, "scripted", 2, {}, "", uses_frame_subtraction_, {}, false, {}};
};

}  // namespace vesk
