#include "Evaluator/BoneLengths.h"

#include <Eigen/Core>

namespace vesk {
namespace {

constexpr int kJoints = 28;
constexpr int kFingerBones[] = {0, 1, 2, 4, 5, 6, 7, 9, 10, 11, 12, 14, 15, 16, 17, 19, 20, 21, 22};

using Points = Eigen::Matrix<float, 3, kJoints>;

}  // namespace

BoneLengths boneLengthsFromJoints(const float* joints) {
  const Eigen::Map<const Points> points(joints);
  BoneLengths lengths{};
  for (const int bone : kFingerBones) lengths[bone] = (points.col(bone + 1) - points.col(bone)).norm();
  return lengths;
}

void applyBoneLengths(float* joints, const BoneLengths& lengths) {
  Eigen::Map<Points> points(joints);
  for (int bone = 0; bone + 1 < kJoints; ++bone) {
    const Eigen::Vector3f old = points.col(bone + 1) - points.col(bone);
    const float length = old.norm();
    if (!(lengths[bone] > 0) || length == 0) continue;

    const Eigen::Vector3f shift = old * (lengths[bone] / length) - old;
    for (int joint = bone + 1; joint < kJoints && lengths[joint - 1] > 0; ++joint) points.col(joint) += shift;
  }
}

}  // namespace vesk
