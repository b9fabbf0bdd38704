#pragma once

#include <array>

#include "Evaluator/BoneLengths.h"

namespace vesk {

/// Both hands as a model sees them in one set of frames: a copy of its output "hand_data". All zeros is no
/// hand.
class PoseData {
 public:
  static constexpr int kSize = 184;

  PoseData() = default;
  /// Copies `kSize` values.
  explicit PoseData(const float* values);

  /// x, y, z and scale.
  const std::array<float, 4>& leftHand() const { return values_.places[0].hand; }
  const std::array<float, 4>& rightHand() const { return values_.places[1].hand; }
  const JointArray& leftJoints() const { return values_.shapes[0].joints; }
  const JointArray& rightJoints() const { return values_.shapes[1].joints; }
  /// The natural logarithm: the lower, the surer is the model of the joints.
  float leftVariance() const { return values_.shapes[0].variance; }
  float rightVariance() const { return values_.shapes[1].variance; }
  /// 0 when there is no such hand, else above 0.
  float leftPresence() const { return values_.presences[0]; }
  float rightPresence() const { return values_.presences[1]; }

  // Known to the model only.
  float leftScalarA() const { return values_.places[0].scalarA; }
  float rightScalarA() const { return values_.places[1].scalarA; }
  float leftScalarB() const { return values_.shapes[0].scalarB; }
  float rightScalarB() const { return values_.shapes[1].scalarB; }

  void applyLeftBoneLengths(const BoneLengths& lengths);
  void applyRightBoneLengths(const BoneLengths& lengths);

 private:
  struct Place {
    std::array<float, 4> hand;
    float scalarA;
  };
  struct Shape {
    JointArray joints;
    float variance;
    float scalarB;
  };
  /// As the model lays them out, left before right.
  struct Values {
    Place places[2];
    Shape shapes[2];
    float presences[2];
  };
  static_assert(sizeof(Values) == kSize * sizeof(float));

  Values values_{};
};

}  // namespace vesk
