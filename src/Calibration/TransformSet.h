#pragma once

#include "Calibration/Calibration.h"

namespace vesk {

/// The coordinate frames around a device, as they travel with its results and its description. Results come
/// in the calibration's native frame; the layers above turn them as each client wants.
struct TransformSet {
  Matrix4 toLegacyFrame = Matrix4::Identity();      ///< to the centre between the cameras
  Matrix4 toCameraZeroFrame = Matrix4::Identity();  ///< to the primary camera
  Matrix4 mountCorrection = Matrix4::Identity();
  Matrix4 deviceTransform = Matrix4::Identity();  ///< where the device sits within what it is mounted in

  friend bool operator==(const TransformSet& a, const TransformSet& b) {
    return a.toLegacyFrame == b.toLegacyFrame && a.toCameraZeroFrame == b.toCameraZeroFrame &&
           a.mountCorrection == b.mountCorrection && a.deviceTransform == b.deviceTransform;
  }
  friend bool operator!=(const TransformSet& a, const TransformSet& b) { return !(a == b); }
};

}  // namespace vesk
