#include "Evaluator/BoneLengths.h"

#include <Eigen/Core>

namespace vesk {
namespace {

using Points = Eigen::Matrix<float, 3, 28>;

struct Finger {
  int base;  ///< its joint nearest to the palm
  int tip;
};
constexpr Finger kFingers[] = {{0, 3}, {4, 8}, {9, 13}, {14, 18}, {19, 23}};

}  // namespace

BoneLengths boneLengthsFromJoints(const float* joints) {
  const Eigen::Map<const Points> points(joints);
  BoneLengths lengths{};
  for (const auto& [base, tip] : kFingers)
    for (int bone = base; bone < tip; ++bone)
      lengths[bone] = (points.col(bone + 1) - points.col(bone)).norm();
  return lengths;
}

void applyBoneLengths(float* joints, const BoneLengths& lengths) {
  Eigen::Map<Points> points(joints);
  for (const auto& [base, tip] : kFingers) {
    for (int bone = base; bone < tip; ++bone) {
      const Eigen::Vector3f old = points.col(bone + 1) - points.col(bone);
      const float length = old.norm();
      if (!(lengths[bone] > 0) || length == 0) continue;

      const Eigen::Vector3f shift = old * (lengths[bone] / length) - old;
      for (int joint = bone + 1; joint <= tip; ++joint) points.col(joint) += shift;
    }
  }
}

}  // namespace vesk
