#pragma once

#include <array>

/// The lengths of a hand's finger bones, taken from its joints and given to them.
namespace vesk {

/// 28 points x, y, z in metres: the thumb's 4, then 5 for each other finger, all from the palm outwards, then
/// 4 of the arm.
using JointArray = std::array<float, 84>;

/// Element j is the bone from joint j to joint j + 1; 0 where there is none or its length isn't known.
using BoneLengths = std::array<float, 28>;

/// `joints` points to a JointArray, here and below.
BoneLengths boneLengthsFromJoints(const float* joints);

/// Stretches the bones from the palm outwards. Each keeps its direction and takes the joints behind it along;
/// bones of length 0 stay as they are.
void applyBoneLengths(float* joints, const BoneLengths& lengths);

}  // namespace vesk
