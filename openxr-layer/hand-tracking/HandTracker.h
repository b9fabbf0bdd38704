#pragma once

#include <memory>
#include <mutex>

#include "hand-tracking/HandProvider.h"

namespace Zorvalith::OpenXR {

/// What stands behind an application's XrHandTrackerEXT: one hand with the joint set that was asked for, and
/// the gestures of XR_FB_hand_tracking_aim. Any thread may call it.
class HandTracker {
 public:
  /// On success `tracker` is set.
  static XrResult Create(const LayerInstance& instance, HandProviders& providers, XrSession session,
                         const XrHandTrackerCreateInfoEXT& info, std::shared_ptr<HandTracker>& tracker);

  HandTracker(const LayerInstance& instance, std::shared_ptr<HandProvider> provider,
              const XrHandTrackerCreateInfoEXT& info, bool hasDataSources);

  uint32_t jointCount() const { return jointCount_; }
  /// `locations` has room for as many joints, and so have the velocities when they are chained.
  XrResult LocateHandJoints(const XrHandJointsLocateInfoEXT& info, XrHandJointLocationsEXT& locations);

 private:
  void UpdateAim(const LocatedHand& hand, const XrHandJointsLocateInfoEXT& info,
                 XrHandTrackingAimStateFB& aim);
  bool FacesHead(const LocatedHand& hand, const XrHandJointsLocateInfoEXT& info) const;
  XrHandTrackingAimFlagsFB MenuGesture(XrHandTrackingAimFlagsFB status, XrTime time);

  const LayerInstance& instance_;
  const std::shared_ptr<HandProvider> provider_;
  const XrHandEXT hand_;
  const uint32_t jointCount_;
  const bool hasDataSources_;

  std::mutex mutex_;
  XrTime lastPinch_ = 0;     // guarded by mutex_; these tell a new pinch from one that is held
  XrTime lastOpenPalm_ = 0;  // guarded by mutex_
};

/// Says that there is no hand.
void ClearLocations(XrHandJointLocationsEXT& locations);

}  // namespace Zorvalith::OpenXR
