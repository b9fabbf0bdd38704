/*
 * Derives the poses of the hand-interaction profiles from the joints of one located hand, afresh
 * at each request. Grip builds on Palm, and Aim on Pinch and the shoulder. Grip, Poke and Pinch
 * come back empty, with no flags set, when a joint whose flags they check isn't valid, and Aim
 * follows Pinch in this. Both hands share the same formulas, written for the left one; the sign of
 * side() and the mirrored quaternions adapt them to the right.
 */
#include "hand-tracking/HandDataFrame.h"

#include <stdexcept>

#include "common/Logging.h"

namespace Zorvalith::OpenXR {

Location HandDataFrame::GetPose(HandPoseDataType type) const {
  switch (type) {
    case HandPoseDataType::View:
      return view;
    case HandPoseDataType::Shoulder:
      return shoulder;
    case HandPoseDataType::Aim:
      return Aim();
    case HandPoseDataType::Grip:
      return Grip();
    case HandPoseDataType::Pinch:
      return Pinch();
    case HandPoseDataType::Poke:
      return Poke();
    case HandPoseDataType::Palm:
      return Palm();
  }
  // Each enumerator returns above, so only a value cast from outside the enum gets here.
  LAYER_LOG_CRITICAL("Invalid HandPoseDataType requested.");
  throw std::runtime_error("Invalid HandPoseDataType requested.");
}

Eigen::Quaternionf HandDataFrame::MirroredForRight(const Eigen::Quaternionf& left) const {
  // Mirroring left to right negates x. A rotation then keeps the x part of its axis and turns
  // round y and z.
  return hand == XR_HAND_LEFT_EXT ? left : Eigen::Quaternionf(left.w(), left.x(), -left.y(), -left.z());
}

/// On the skin of the palm.
Location HandDataFrame::Palm() const {
  const Joint& palm = joint(XR_HAND_JOINT_PALM_EXT);
  const float radius = joint(XR_HAND_JOINT_MIDDLE_PROXIMAL_EXT).radius;
  // A quarter turn about z, which lays the pose's x axis along the normal of the palm. The radius
  // at the middle knuckle stands in for half the thickness of the hand, and the joint's -Y leads
  // out of the palm.
  const Eigen::Quaternionf turn = MirroredForRight({0.70710677f, 0, 0, -0.70710677f});
  return {palm.flags,
          {(palm.pose.orientation * turn).normalized(), palm.pose * Eigen::Vector3f(0, -radius, 0)}};
}

/// Where a controller would be held.
Location HandDataFrame::Grip() const {
  const Joint& palm = joint(XR_HAND_JOINT_PALM_EXT);
  Location grip = Palm();
  // Palm takes its radius from this knuckle without looking at its flags, so they are checked
  // here.
  grip.flags &= joint(XR_HAND_JOINT_MIDDLE_PROXIMAL_EXT).flags;
  if (!grip.IsValid()) return {};
  // Palm's quarter turn followed by 75 degrees about the new x axis: 0.7071 * cos 37.5° = 0.561
  // and 0.7071 * sin 37.5° = 0.430.
  const Eigen::Quaternionf turn = MirroredForRight({0.56098551f, 0.43045929f, -0.43045929f, -0.56098551f});
  grip.pose.orientation = (palm.pose.orientation * turn).normalized();
  return grip;
}

/// The very tip of the index finger.
Location HandDataFrame::Poke() const {
  const Joint& tip = joint(XR_HAND_JOINT_INDEX_TIP_EXT);
  if (!tip.IsValid()) return {};
  // A joint's -Z points towards the fingertip, so one radius further lies the skin.
  return {tip.flags, {tip.pose.orientation, tip.pose * Eigen::Vector3f(0, 0, -tip.radius)}};
}

/// Where thumb and index finger meet, or would meet: steadier than either of them.
Location HandDataFrame::Pinch() const {
  const auto at = [&](int index) -> const Eigen::Vector3f& { return joint(index).pose.position; };
  // A flag survives only if the palm and the six joints below have it: one joint that is merely
  // valid makes the whole pinch untracked.
  XrSpaceLocationFlags flags = joint(XR_HAND_JOINT_PALM_EXT).flags;
  for (const int index :
       {XR_HAND_JOINT_INDEX_TIP_EXT, XR_HAND_JOINT_INDEX_DISTAL_EXT, XR_HAND_JOINT_INDEX_INTERMEDIATE_EXT,
        XR_HAND_JOINT_INDEX_PROXIMAL_EXT, XR_HAND_JOINT_THUMB_TIP_EXT, XR_HAND_JOINT_THUMB_PROXIMAL_EXT})
    flags &= joint(index).flags;
  if ((flags & Location::kValid) != Location::kValid) return {};

  const Eigen::Vector3f& knuckle = at(XR_HAND_JOINT_INDEX_PROXIMAL_EXT);
  const Eigen::Vector3f& bend = at(XR_HAND_JOINT_INDEX_INTERMEDIATE_EXT);
  const Eigen::Vector3f& distal = at(XR_HAND_JOINT_INDEX_DISTAL_EXT);
  const Eigen::Vector3f& tip = at(XR_HAND_JOINT_INDEX_TIP_EXT);
  const Eigen::Vector3f& thumbTip = at(XR_HAND_JOINT_THUMB_TIP_EXT);
  const Eigen::Vector3f& thumb = at(XR_HAND_JOINT_THUMB_PROXIMAL_EXT);
  const Eigen::Quaternionf& palm = joint(XR_HAND_JOINT_PALM_EXT).pose.orientation;

  // A point before the knuckle, as far out as the finger is long, is drawn to the thumb by how far that
  // reaches across the hand, and then a little to the finger.
  const float length = (bend - knuckle).norm() + (distal - bend).norm() + (tip - distal).norm();
  // For a finger 0.1 m long, this is 2 cm to the thumb's side, 8.5 cm out of the palm and 2 cm
  // ahead.
  const Eigen::Vector3f before =
      knuckle + palm * Eigen::Vector3f(0.2f * side() * length, -0.85f * length, -0.2f * length);
  // The cosine between the thumb's direction and the thumb's side of the hand. At 1 the point
  // stays where it is, at 0 it goes halfway to the thumb tip, and at -1 all the way.
  const float across = (palm * Eigen::Vector3f(side(), 0, 0)).dot((thumbTip - knuckle).normalized());
  const Eigen::Vector3f position =
      Lerp<Eigen::Vector3f>(Lerp<Eigen::Vector3f>(before, thumbTip, 0.5f - 0.5f * across), tip, 0.15f);

  const Eigen::Vector3f middle = at(XR_HAND_JOINT_MIDDLE_PROXIMAL_EXT);
  // A cross product changes sign when its inputs are mirrored; side() makes up for that, so both
  // hands get matching axes.
  const Eigen::Vector3f up = -side() * (bend - knuckle).cross(thumb - middle);
  // This becomes +Z and leads back into the hand, so that -Z, the way an OpenXR pose points, leads
  // out of it.
  const Eigen::Vector3f forward = (thumb + knuckle) / 2 - position;
  return {flags, {LookRotation(forward, up), position}};
}

/// A ray from the shoulder through the pinch. It rolls with the index finger.
Location HandDataFrame::Aim() const {
  const Location pinch = Pinch();
  if (!pinch.HasPosition()) return {};

  const Joint& palm = joint(XR_HAND_JOINT_PALM_EXT);
  const Eigen::Quaternionf& finger = joint(XR_HAND_JOINT_INDEX_PROXIMAL_EXT).pose.orientation;
  const Eigen::Vector3f palmUp = palm.pose.orientation * Eigen::Vector3f::UnitY();
  const Eigen::Vector3f shoulderUp = shoulder.pose.orientation * Eigen::Vector3f::UnitY();
  const Eigen::Vector3f fingerUp = finger * Eigen::Vector3f::UnitY();
  const Eigen::Vector3f fingerAhead = finger * -Eigen::Vector3f::UnitZ();

  // The sine of the finger's elevation. For a level finger its own up axis sets the roll; as it
  // rises, that axis tips over and the finger's direction takes its place. Below 0, Lerp runs on
  // past its start.
  const float rise = fingerAhead.dot(shoulderUp);
  const float facing = palmUp.dot(shoulderUp) >= 0 ? 1.f : -1.f;
  const Eigen::Vector3f up = Lerp<Eigen::Vector3f>(fingerUp, facing * fingerAhead, rise);
  const Eigen::Vector3f middle = (shoulder.pose.position + pinch.pose.position) / 2;
  // LookRotation gets the way back to the shoulder as +Z, so the ray leaves along -Z. Halving the
  // distance doesn't matter, since it normalises.
  return {shoulder.flags & palm.flags, {LookRotation(middle - pinch.pose.position, up), pinch.pose.position}};
}

}  // namespace Zorvalith::OpenXR
