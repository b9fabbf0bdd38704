/// Poses of OpenXR as Eigen's vectors and quaternions: metres, +Z backwards, +Y up.
#pragma once

#include <fmt/format.h>

#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>

#include "common/OpenXr.h"

namespace Zorvalith::OpenXR {

struct Pose {
  Eigen::Quaternionf orientation = Eigen::Quaternionf::Identity();
  Eigen::Vector3f position = Eigen::Vector3f::Zero();

  /// A point given in this pose's own frame.
  Eigen::Vector3f operator*(const Eigen::Vector3f& point) const { return position + orientation * point; }
  Pose operator*(const Pose& inner) const {
    return {orientation * inner.orientation, *this * inner.position};
  }
};

inline Eigen::Vector3f FromXr(const XrVector3f& v) { return {v.x, v.y, v.z}; }
inline Eigen::Quaternionf FromXr(const XrQuaternionf& q) { return {q.w, q.x, q.y, q.z}; }
inline Pose FromXr(const XrPosef& pose) { return {FromXr(pose.orientation), FromXr(pose.position)}; }
inline XrVector3f ToXr(const Eigen::Vector3f& v) { return {v.x(), v.y(), v.z()}; }
inline XrQuaternionf ToXr(const Eigen::Quaternionf& q) { return {q.x(), q.y(), q.z(), q.w()}; }
inline XrPosef ToXr(const Pose& pose) { return {ToXr(pose.orientation), ToXr(pose.position)}; }

/// A pose that OpenXR has located, and how much of it can be trusted.
struct Location {
  XrSpaceLocationFlags flags = 0;
  Pose pose;

  static constexpr XrSpaceLocationFlags kValid =
      XR_SPACE_LOCATION_ORIENTATION_VALID_BIT | XR_SPACE_LOCATION_POSITION_VALID_BIT;
  static constexpr XrSpaceLocationFlags kTracked =
      XR_SPACE_LOCATION_ORIENTATION_TRACKED_BIT | XR_SPACE_LOCATION_POSITION_TRACKED_BIT;

  bool IsValid() const { return (flags & kValid) == kValid; }
  bool HasPosition() const { return flags & XR_SPACE_LOCATION_POSITION_VALID_BIT; }
};

struct Velocity {
  XrSpaceVelocityFlags flags = 0;
  Eigen::Vector3f linear = Eigen::Vector3f::Zero();
  Eigen::Vector3f angular = Eigen::Vector3f::Zero();
};

constexpr float Seconds(XrDuration nanoseconds) { return static_cast<float>(nanoseconds * 1e-9); }

template <typename T>
T Lerp(const T& a, const T& b, float t) {
  return a + (b - a) * t;
}

/// q and -q are the same rotation; this is the one on the side of `reference`.
inline Eigen::Quaternionf OnSideOf(const Eigen::Quaternionf& reference, const Eigen::Quaternionf& q) {
  return reference.dot(q) < 0 ? Eigen::Quaternionf(-q.coeffs()) : q;
}

/// (1 - t) a + t b, normalised.
inline Eigen::Quaternionf Nlerp(const Eigen::Quaternionf& a, const Eigen::Quaternionf& b, float t) {
  const Eigen::Vector4f blend = a.coeffs() * (1 - t) + OnSideOf(a, b).coeffs() * t;
  return Eigen::Quaternionf(blend).normalized();
}

/// Turns +Z to `forward`, and +Y as near to `up` as that allows.
inline Eigen::Quaternionf LookRotation(const Eigen::Vector3f& forward, const Eigen::Vector3f& up) {
  const Eigen::Vector3f z = forward.normalized();
  const Eigen::Vector3f x = up.normalized().cross(z).normalized();
  Eigen::Matrix3f axes;
  axes << x, z.cross(x), z;
  return Eigen::Quaternionf(axes).normalized();
}

/// The turn that leads from one orientation to another in `seconds`, in radians per second. `from` and `to`
/// are seen in the same space, and so is the result.
inline Eigen::Vector3f AngularVelocity(const Eigen::Quaternionf& from, const Eigen::Quaternionf& to,
                                       float seconds) {
  const Eigen::Quaternionf turn = from.conjugate() * OnSideOf(from, to);
  const float sine = turn.vec().norm();
  const float angle = 2 * std::atan2(sine, turn.w());
  const float scale = sine < 1e-6f ? 2 : angle / sine;
  return to * (turn.vec() * scale) / seconds;
}

inline Velocity VelocityBetween(const Pose& from, const Pose& to, float seconds) {
  return {XR_SPACE_VELOCITY_LINEAR_VALID_BIT | XR_SPACE_VELOCITY_ANGULAR_VALID_BIT,
          (to.position - from.position) / seconds,
          AngularVelocity(from.orientation, to.orientation, seconds)};
}

}  // namespace Zorvalith::OpenXR

template <>
struct fmt::formatter<Zorvalith::OpenXR::Pose> : fmt::formatter<std::string_view> {
  template <typename Context>
  auto format(const Zorvalith::OpenXR::Pose& pose, Context& context) const {
    const auto& p = pose.position;
    const auto& q = pose.orientation;
    return fmt::format_to(
        context.out(),
        "Position: [ {:.4f}, {:.4f}, {:.4f} ], Orientation: [ {:.4f}, {:.4f}, {:.4f}, {:.4f} ]", p.x(), p.y(),
        p.z(), q.x(), q.y(), q.z(), q.w());
  }
};
