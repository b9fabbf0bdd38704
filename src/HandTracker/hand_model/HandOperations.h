/// Operations on whole hands: as numbers, moved, blended, compared and tested for contact.
///
/// A toolkit for the tracking pipeline and for tools; the road of a frame needs none of it. Lengths are in
/// millimetres, angles in radians. Hands must be placed (see `CapsuleHand::update`).
#pragma once

#include <Eigen/Core>
#include <vector>

#include "HandTracker/hand_model/CapsuleHand.h"

// Hands as numbers

/// The tips, the palm's and the forearm's centre.
Eigen::Matrix<float, 3, 7> tipsAndCenters(const CapsuleHand& hand);
/// The wrist, the forearm's centre and the elbow.
Eigen::Matrix3f armPoints(const CapsuleHand& hand);
/// The palm's centre, the wrist point, the elbow and the wrist.
Eigen::Matrix<float, 3, 4> palmAndArmPoints(const CapsuleHand& hand);

/// Scale, radius factor, position (3), basis (9, by columns), arm angles (4), length divisor.
using PlacementBlock = Eigen::Matrix<double, 19, 1>;
PlacementBlock placementBlock(const CapsuleHand& hand);
void setPlacementBlock(CapsuleHand& hand, const PlacementBlock& block);
/// Places the hand, too.
void setParameters(CapsuleHand& hand, const PlacementBlock& block,
                   const std::array<CapsuleHand::Angles, CapsuleHand::kFingers>& angles);
/// The angles of all fingers in a row.
Eigen::Matrix<double, 20, 1> fingerAngleVector(const CapsuleHand& hand);

// Moves

/// The solids that a move takes along. The position and the basis always go.
enum HandParts : unsigned { kPalm = 1, kFingers = 2, kForearm = 4, kUpperArm = 8, kWholeHand = 15 };

/// Moves the placed hand: x becomes r x + t.
void transformHand(CapsuleHand& hand, const Eigen::Matrix3d& r, const Eigen::Vector3d& t,
                   unsigned parts = kWholeHand);
/// x becomes c + r (x - c) + t.
void transformHandAbout(CapsuleHand& hand, const Eigen::Matrix3d& r, const Eigen::Vector3d& c,
                        const Eigen::Vector3d& t, unsigned parts = kWholeHand);

// Several hands made one

/// A hand between two of the same side, whose placement and finger angles go their own share of the way.
CapsuleHand blendHands(const CapsuleHand& a, const CapsuleHand& b, double placement_share,
                       double angle_share);
/// Hands of both sides have no average: the result is the default hand.
CapsuleHand averageHands(const std::vector<CapsuleHand>& hands);
/// The root mean square distance of corresponding points on fingers and palm, with one on the forearm if
/// asked.
double distanceBetweenHands(const CapsuleHand& a, const CapsuleHand& b, bool with_arm);

// Contact. `factor` widens or narrows the solids.

bool isInsideHand(const CapsuleHand& hand, const Eigen::Vector3d& point, double factor);
/// Whether points all over `hand` lie in the other one.
bool handsIntersect(const CapsuleHand& hand, const CapsuleHand& other, double factor);
bool fingersIntersect(const CapsuleHand& hand);
/// Whether the arm covers one of two cameras that stand this far apart on the x axis, around the origin.
bool armTouchesCamera(const CapsuleHand& hand, double baseline, double factor);
/// Whether the arm comes near the other hand's palm or knuckles. With `only_aligned` the other hand must also
/// point roughly along the forearm, as when one hand was seen twice.
bool armTouchesHand(const CapsuleHand& hand, const CapsuleHand& other, bool only_aligned);

/// Whether the line meets the hand or the forearm.
bool rayHitsHand(const CapsuleHand& hand, const Eigen::Vector3d& origin, const Eigen::Vector3d& direction);
/// The solid that the line meets nearest to its origin: 0 to 9 as in `CapsuleHand::solid`, 10 for the
/// forearm. Only hits nearer than `best_distance` count, and lower it. -1 without any.
int nearestSolidOnRay(const CapsuleHand& hand, const Eigen::Vector3d& origin,
                      const Eigen::Vector3d& direction, double& best_distance,
                      const std::vector<int>& skip = {});

// Poses

double largestFingerCurl(const CapsuleHand& hand);
/// These two give a finger its angles and place it.
void makeFist(CapsuleHand& hand, int finger);
void stretchFinger(CapsuleHand& hand, int finger);
/// Derives the length divisor from the width of the middle and the ring finger.
void setLengthDivisorFromWidths(CapsuleHand& hand);
