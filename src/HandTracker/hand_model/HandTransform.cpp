/*
 * Applies one transform to packed hand records in place, so a second call moves them again. The
 * constructor splits off the rotation once, as a matrix and as a quaternion; points then go
 * through the full matrix and directions through the rotation alone. `transformHands` takes the
 * palm, the arm and the bones of the digits in turn.
 */
#include "HandTracker/hand_model/HandTransform.h"

#include <Eigen/LU>
#include <cmath>

#include "geometry/PackedVectors.h"

namespace {

/// R / k with k^3 = det R: what is left of a rotation with a scale when the scale is taken out.
Eigen::Matrix3f withoutScale(const Eigen::Matrix3f& r) {
  // A scale of 2 gives the determinant 8 and so k = 2.
  const float k = std::cbrt(r.determinant());
  return std::isfinite(k) && k != 0 ? Eigen::Matrix3f(r / k) : r;
}

}  // namespace

// The class must declare its members in this order, since the rotation is computed from
// `transform_` and the quaternion from the rotation.
HandTransform::HandTransform(const Eigen::Matrix4f& transform)
    : isIdentity_(transform == Eigen::Matrix4f::Identity()),
      transform_(transform),
      rotation_(withoutScale(transform_.linear())),
      quaternion_(rotation_) {}

void HandTransform::transformHands(VESK_HAND* hands, int32_t count) const {
  if (isIdentity_ || hands == nullptr) return;
  for (int32_t i = 0; i < count; ++i) {
    transformPalm(hands[i].palm);
    transformBone(hands[i].arm);
    for (VESK_DIGIT& digit : hands[i].digits)
      for (VESK_BONE& bone : digit.bones) transformBone(bone);
  }
}

void HandTransform::transformPose(VESK_VECTOR& position, VESK_QUATERNION& orientation) const {
  position = packed(transform_ * unpacked(position));
  orientation = packed(quaternion_ * unpacked(orientation));
}

void HandTransform::transformPalm(VESK_PALM& palm) const {
  palm.position = packed(transform_ * unpacked(palm.position));
  palm.stabilized_position = packed(transform_ * unpacked(palm.stabilized_position));
  // A velocity is a difference of points, so the translation must stay out.
  palm.velocity = packed(transform_.linear() * unpacked(palm.velocity));

  const Eigen::Vector3f normal = rotation_ * unpacked(palm.normal);
  const Eigen::Vector3f direction = rotation_ * unpacked(palm.direction);
  palm.normal = packed(normal);
  palm.direction = packed(direction);
  // Derived anew from the turned vectors, as `convertHand` does, so that all three agree.
  palm.orientation = packed(palmOrientation(normal, direction));
}

void HandTransform::transformBone(VESK_BONE& bone) const {
  bone.prev_joint = packed(transform_ * unpacked(bone.prev_joint));
  transformPose(bone.next_joint, bone.rotation);
}
