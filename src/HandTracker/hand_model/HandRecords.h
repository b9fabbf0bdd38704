/// The hands of one frame between the hand model and the packed records that applications read.
///
/// The tracking pipeline makes a `Frame`, adds its hands and gives it to `convertFrame`. All of it happens on
/// the pipeline's thread. Lengths are in millimetres.
#pragma once

#include <Eigen/Core>
#include <Eigen/Geometry>
#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "VeskC/VeskC.h"

class CapsuleHand;
struct TrackedHand;

namespace FakeProtocol::Message {

struct Hand {
  std::uint32_t id = 0;
  Eigen::Vector3f palmPosition = Eigen::Vector3f::Zero();
  Eigen::Vector3f palmDirection = Eigen::Vector3f::Zero();  ///< towards the fingers
  Eigen::Vector3f palmVelocity = Eigen::Vector3f::Zero();
  Eigen::Vector3f palmNormal = Eigen::Vector3f::Zero();  ///< out of the palm
  Eigen::Vector3f sphereCenter = Eigen::Vector3f::Zero();
  float sphereRadius = 0;
  std::int32_t sphereTag = 0;
  float visibleTime = 0;                                         ///< seconds
  Eigen::Vector3f stabilizedPosition = Eigen::Vector3f::Zero();  ///< nobody fills it: applications get zero
  bool isLeft = false;
  std::optional<float> pinchStrength;
  std::optional<float> grabStrength;
  std::optional<float> confidence;
  float palmWidth = 0;
  Eigen::Vector3f elbow = Eigen::Vector3f::Zero();
  float armWidth = 0;
  Eigen::Vector3f wrist = Eigen::Vector3f::Zero();
  Eigen::Matrix3d armBasis = Eigen::Matrix3d::Zero();
  std::optional<float> curl;
  std::optional<float> pinchDistance;
};

struct Digit {
  Digit() { boneBases.fill(Eigen::Matrix3d::Zero()); }

  std::int32_t id = 0;  ///< finger + 10 hand id
  std::uint32_t handId = 0;
  Eigen::Vector3f tipDirection = Eigen::Vector3f::Zero();
  float width = 0;
  float length = 0;
  float skip = 0;         ///< a digit with any other value is left out
  float visibleTime = 0;  ///< seconds
  bool extended = false;
  /// Carpal point, base, two joints, tip: four bones lie between them.
  Eigen::Matrix<float, 3, 5> joints = Eigen::Matrix<float, 3, 5>::Zero();
  std::array<Eigen::Matrix3d, 4> boneBases;
};

struct Frame {
  std::int64_t trackingFrameId = 0;
  std::int64_t timestamp = 0;  ///< microseconds
  std::int64_t frameId = 0;
  float frameRate = 0;
  std::vector<Hand> hands;
  std::vector<Digit> extendedDigits;
  std::vector<Digit> otherDigits;
};

}  // namespace FakeProtocol::Message

/// Adds a hand and its five digits.
void addHand(const TrackedHand& tracked, FakeProtocol::Message::Frame& frame);

/// Writes a frame into the event and the hand records that it points at. Of more hands than `capacity` the
/// first are written. Digits of other hands are left out. The reserved pointer is cleared unless it is to be
/// kept.
void convertFrame(const FakeProtocol::Message::Frame& frame, VESK_TRACKING_EVENT& event,
                  std::uint32_t capacity, bool keep_reserved);

struct HandSphere {
  Eigen::Vector3d center;
  double radius;
};
/// The ball that the hand could hold, with the bones along its surface.
HandSphere handSphere(const CapsuleHand& hand);

/// The axes of a finger's metacarpal and of its three bones: each looks back along its bone with z and out of
/// the back of the hand with y. A left hand's are mirrored.
std::array<Eigen::Matrix3d, 4> boneBases(const CapsuleHand& hand, int finger);

/// The rotation of a basis; of a mirrored one after its x axis is turned round.
Eigen::Quaternionf basisToQuaternion(const Eigen::Matrix3d& basis);
