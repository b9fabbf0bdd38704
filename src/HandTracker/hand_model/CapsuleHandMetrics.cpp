/*
 * Boils a hand's pose down to a few numbers and yes-or-no answers. Grab, curl and extension come
 * from the finger angles, the pinch values from the placed finger bones. New angles therefore show
 * in the pinch values only once the fingers are placed again.
 */
#include <algorithm>
#include <cmath>
#include <limits>

#include "HandTracker/hand_model/CapsuleHand.h"

double CapsuleHand::grabStrength() const {
  double least = std::numeric_limits<double>::max();  // the straightest finger decides
  for (int f = 1; f < kFingers; ++f)
    least = std::min(least, std::max(fingerAngles[f][kMiddleJoint], fingerAngles[f][kBaseJoint]));
  // The straightest finger counts as open up to 0.4 rad and as a fist from 1.0; 0.7 gives 0.5.
  return std::clamp((least - 0.4) / 0.6, 0.0, 1.0);
}

double CapsuleHand::curlSum() const {
  double sum = 0;
  for (int f = 1; f < kFingers; ++f)
    sum += fingerAngles[f][kMiddleJoint] + fingerAngles[f][kBaseJoint] + fingerAngles[f][kEndJoint];
  return std::clamp(0.25 * sum, 0.0, M_PI);
}

double CapsuleHand::pinchStrength() const {
  const Vector3 thumb_tip = fingers[0].bones[2].end();
  double least = std::numeric_limits<double>::max();
  for (int f = 1; f < kFingers; ++f) least = std::min(least, (fingers[f].bones[2].end() - thumb_tip).norm());
  const double none = 60 * scale, full = 22 * scale;
  // Both differences are negative, so the result grows as the tips approach: at scale 1, 41 mm
  // gives -19 / -38 = 0.5.
  return std::clamp((least - none) / (full - none), 0.0, 1.0);
}

double CapsuleHand::pinchDistance() const {
  double least = std::numeric_limits<double>::max();
  for (int thumb_bone : {1, 2})
    for (int index_bone : {1, 2})
      least =
          std::min(least, squaredAxisDistance(fingers[0].bones[thumb_bone], fingers[1].bones[index_bone]));
  return std::sqrt(least);
}

bool CapsuleHand::isFingerExtended(int finger, double threshold) const {
  const double middle = fingerAngles[finger][kMiddleJoint];
  const double base = fingerAngles[finger][kBaseJoint];
  // The two flexions must lie outside a circle. At threshold 1 a straight thumb has 4.07 against
  // 3.16 and passes.
  if (finger == 0) return std::pow(middle - 1.48, 2) + std::pow(base - 1.37, 2) > 4.16 - threshold;
  return 1.25 * middle + 0.91 * base <= threshold;
}

bool CapsuleHand::areAllFingersExtended() const {
  for (int f = 0; f < kFingers; ++f)
    if (!isFingerExtended(f, 1)) return false;
  return true;
}
