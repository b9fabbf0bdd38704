/// Decodes the output of networks that describe a hand by a compact pose instead of by its joints. No program
/// runs it: the service takes networks that give joints.
///
/// Free functions without state, in single precision like the networks. Any finite number decodes into a
/// bounded range.
#pragma once

#include <Eigen/Core>
#include <array>
#include <optional>

#include "HandTracker/hand_model/FingerShape.h"
#include "HandTracker/hand_model/HandJoints.h"

/// Four numbers for each finger (in the order of `FingerAngle`), two for the arm, two vectors that span the
/// palm, the palm's position, the hand's scale and its length factor.
using RawHandPose = std::array<float, 33>;

struct DecodedHand {
  HandJoints joints;  ///< in hand widths, not in millimetres
  float scale;
  float lengthFactor;            ///< what the finger bones are divided by
  Eigen::Vector3f palmPosition;  ///< millimetres
  Eigen::Matrix3f palmRotation;
};

/// With the length factor of the frame before, the joints follow the sizes only slowly; the reported sizes
/// are always the raw ones.
DecodedHand decodeHand(const RawHandPose& raw, std::optional<float> previous_length_factor);

/// The finger as these networks know it: the thumb's base has wider limits than the hand model's.
FingerShape<float> decoderFinger(int finger);
