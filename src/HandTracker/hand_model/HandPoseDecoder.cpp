/*
 * Turns 33 unbounded network outputs into joint positions, squeezing each angle, size and
 * coordinate into a fixed range with a logistic curve. `decodeHand` first settles the palm's
 * rotation, position and sizes, from which `decodeFinger` and `decodeArm` then place their points
 * in millimetres, independently of each other. Only after both have run are the joints divided by
 * the hand's width. Nothing is kept between calls: smoothing rests on the length factor that the
 * caller passes in.
 */
#include "HandTracker/hand_model/HandPoseDecoder.h"

#include <Eigen/Geometry>
#include <cmath>
#include <stdexcept>

#include "HandTracker/hand_model/CapsuleHand.h"
#include "log/Log.h"

using Eigen::Matrix3f;
using Eigen::Vector3f;

namespace {

constexpr float kPi = 3.14159265f;

/// Falls from 1 to 0.
float fall(float x) { return 1 / (std::exp(x) + 1); }

/// Falls from a quarter turn to minus a quarter turn.
float angle(float x) { return kPi * fall(x) - kPi / 2; }

struct Palm {
  Matrix3f rotation;
  Vector3f position;
  float scale;
  float lengthFactor;

  Vector3f toWorld(const Vector3f& p) const { return position + scale * (rotation * p); }
};

/// Writes the finger's base, two joints and tip, and the carpal point of all but the thumb.
void decodeFinger(const float* raw, const Palm& palm, int finger, HandJoints& joints) {
  const FingerShape<float> shape = decoderFinger(finger);
  const float middle = angle(raw[kMiddleJoint]);
  const float base = angle(raw[kBaseJoint]);
  const float spread = angle(raw[kSpread]);
  float end = angle(raw[kEndJoint]);
  if (finger == 0) {
    // The thumb's end joint follows the other two and strays only a little.
    constexpr float kStray = 0.2f;
    const float coupled = (0.8f - 0.26f * base) * middle;
    // With base 0 and middle 0.5 the coupled angle is 0.4, and the end stays within 0.2 * pi / 2,
    // about 0.31, of it.
    end = kStray * angle((raw[kEndJoint] - coupled) / kStray) + coupled;
  }

  const Vector3f direction = palm.rotation * shape.direction;
  const Vector3f normal = palm.rotation * shape.normal;
  const Vector3f sideways = std::cos(spread) * direction + std::sin(spread) * direction.cross(normal);
  // Bending turns from `sideways` against the normal. `along` and `out` stay perpendicular, so
  // `bent(x)` points where a total bend of base + x would, and the joints' angles simply add up.
  const Vector3f along = std::cos(base) * sideways - std::sin(base) * normal;
  const Vector3f out = std::sin(base) * sideways + std::cos(base) * normal;
  const auto bent = [&](float bend) -> Vector3f { return std::cos(bend) * along - std::sin(bend) * out; };

  Vector3f lengths = shape.boneLengths * palm.scale / palm.lengthFactor;
  if (finger == 0) lengths[0] = shape.boneLengths[0] * palm.scale;

  auto points = joints.points.middleCols<4>(HandJoints::base(finger));
  points.col(0) = palm.toWorld(shape.base);
  points.col(1) = points.col(0) + lengths[0] * along;
  points.col(2) = points.col(1) + lengths[1] * bent(middle);
  points.col(3) = points.col(2) + lengths[2] * bent(middle + end);
  // Uses the direction before the spread, so moving the finger leaves its carpal point in place.
  if (finger > 0)
    joints.points.col(HandJoints::carpalPoint(finger)) =
        points.col(0) - palm.scale * shape.metacarpalLength * direction;
}

void decodeArm(float up, float sideways, const Palm& palm, HandJoints& joints) {
  const Vector3f direction(std::sin(sideways), -std::sin(up) * std::cos(sideways),
                           -std::cos(up) * std::cos(sideways));
  // What is left of the x axis once its part along the arm is removed, so the width stays
  // perpendicular to the arm.
  const Vector3f across = direction.cross(Vector3f::UnitX()).cross(direction).normalized();
  const Vector3f half_width = palm.rotation * (9 * palm.scale * across);
  const Vector3f half_length = palm.rotation * (125 * palm.scale * direction);
  const Vector3f wrist = palm.toWorld({-7.0581f, 4, 50});
  // At scale 1 the two pairs lie 18.75 and 37.5 mm behind the wrist, each point 9 mm to one side.
  for (int i = 0; i < 4; ++i)
    joints.points.col(HandJoints::armPoint(i)) =
        wrist - (i < 2 ? 0.15f : 0.3f) * half_length + (i % 2 == 0 ? 1 : -1) * half_width;
}

}  // namespace

DecodedHand decodeHand(const RawHandPose& raw, std::optional<float> previous_length_factor) {
  DecodedHand hand;
  hand.scale = fall(raw[31]) + 0.5f;
  hand.lengthFactor = fall(raw[32]) + 0.9f;
  for (int i = 0; i < 3; ++i) hand.palmPosition[i] = 200 * fall(raw[28 + i]) - 100;

  const Vector3f a(raw[22], raw[23], raw[24]);
  const Vector3f b(raw[25], raw[26], raw[27]);
  const Vector3f c = a.cross(b);
  // a fixes the x axis and b only the plane, so they needn't be perpendicular or of unit length,
  // but mustn't be parallel. The third column is the first cross the second, which makes this a
  // rotation without reflection.
  hand.palmRotation << a.normalized(), c.normalized(), a.cross(c).normalized();

  Palm palm{hand.palmRotation, hand.palmPosition, hand.scale, hand.lengthFactor};
  if (previous_length_factor) {
    // A previous factor of 1 and a new one of 1.4 give 1.12. The scale has no memory: it is drawn
    // towards 1, so 1.5 becomes 1.15.
    palm.lengthFactor = 0.7f * *previous_length_factor + 0.3f * hand.lengthFactor;
    palm.scale = 0.3f * hand.scale + 0.7f;
  }
  for (int f = 0; f < CapsuleHand::kFingers; ++f) decodeFinger(&raw[4 * f], palm, f, hand.joints);
  decodeArm(angle(raw[20]), angle(raw[21]), palm, hand.joints);
  hand.joints.points /= CapsuleHand::kWidth;
  return hand;
}

FingerShape<float> decoderFinger(int finger) {
  if (finger < 0 || finger >= CapsuleHand::kFingers) {
    VESK_LOG_ERROR(console, "finger index: {} is not a valid finger index.", finger);
    throw std::runtime_error("Invalid finger index");
  }
  const FingerShape<double>& shape = CapsuleHand::defaultFinger(finger);
  // The values must follow the order of the fields in `FingerShape`. This is a copy, so the limits
  // set below don't reach the hand model's own shape.
  FingerShape<float> single{shape.base.cast<float>(),
                            shape.direction.cast<float>(),
                            shape.normal.cast<float>(),
                            shape.boneLengths.cast<float>(),
                            static_cast<float>(shape.radius),
                            shape.angles.cast<float>(),
                            shape.lowerLimits.cast<float>(),
                            shape.upperLimits.cast<float>(),
                            static_cast<float>(shape.metacarpalLength)};
  if (finger == 0) {
    single.lowerLimits[kBaseJoint] = -0.8f;
    single.upperLimits[kBaseJoint] = 0.9f;
  }
  return single;
}
