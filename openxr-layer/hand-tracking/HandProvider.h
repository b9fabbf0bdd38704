#pragma once

#include <array>
#include <limits>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <unordered_map>
#include <vector>

#include "common/Config.h"
#include "hand-tracking/HandDataFrame.h"
#include "hand-tracking/HandPoseFilters.h"
#include "hand-tracking/TrackingConsumer.h"

namespace Zorvalith::OpenXR {

/// One hand of a session: turns the tracking frames of a camera into joints, in any base space and at any
/// time, and into the poses of the hand-interaction profiles.
///
/// Lives until its session is destroyed. Any thread may call it.
class HandProvider : public TrackingConsumer {
 public:
  /// Throws ZorvalithTrackingError, or std::runtime_error when the runtime refuses a reference space.
  HandProvider(const LayerInstance& instance, XrSession session, XrHandEXT hand);

  /// Stands still in the room.
  XrSpace localSpace() const { return localSpace_; }

  LocatedHand LocateHandJoints(XrSpace baseSpace, XrTime time);

  /// Fills in a pose of `hand`, which was located for the same time and base space, and its velocity when
  /// that is chained. Neither is valid without a hand. `poseInSpace` is the application's own offset.
  XrResult CopyPose(HandPoseDataType type, XrSpace baseSpace, XrTime time, const LocatedHand& hand,
                    const Pose& poseInSpace, XrSpaceLocation& location);

  /// Where the camera is.
  Location LocateTracker(XrSpace baseSpace, XrTime time);

  /// The handle may now stand for another space.
  void ForgetSpace(XrSpace baseSpace);
  /// After this time, the session's spaces are elsewhere: the user has recentred the view.
  void SpacesMove(XrTime time);

 private:
  using Frames = std::map<XrTime, HandDataFrame>;

  /// What was seen from one base space. Filters must not mix spaces: to them, the hand would jump.
  struct History {
    explicit History(const Config& config);

    XrTime lastUse = 0;
    Frames frames;  ///< of the last 150 ms
    XrTime lastFilterTime = 0;
    std::array<OneEuroFilter, 3> palmFilters;
    std::vector<MovingAverageChain> jointFilters;  ///< empty until they are used
    MovingAverageChain headFilter;
  };

  void OnDeviceChanged(const ZorvalithTrackingDevice& device) override;
  XrSpace CreateSpace(XrReferenceSpaceType type, const Pose& pose, const char* failure) const;
  XrResult Locate(XrSpace space, XrSpace baseSpace, XrTime time, Location& location) const;
  XrResult LocateBody(XrSpace baseSpace, XrTime time, Location& view, Location& shoulder) const;

  History& HistoryOf(XrSpace baseSpace, XrTime now);
  static Frames::iterator AddFrame(History& history, XrTime time, const HandDataFrame& frame);
  static const LocatedHand& WithVelocities(const History& history, Frames::iterator frame);

  std::optional<Joints> TransformHand(History& history, const VESK_HAND& hand, XrSpace baseSpace,
                                      XrTime frameTime, bool isFresh);
  void Filter(History& history, Joints& joints, XrTime now) const;

  const XrSession session_;
  const XrHandEXT hand_;
  const bool filtersHead_;
  const XrSpace viewSpace_;
  const XrSpace localSpace_;

  std::mutex mutex_;                       ///< guards everything below and the base
  XrSpace trackerSpace_ = XR_NULL_HANDLE;  ///< the camera's, from the first device on
  std::unordered_map<XrSpace, History> histories_;
  XrTime lastMove_ = 0;  ///< of the spaces: the first time at which they are where they are now
  XrTime nextMove_ = std::numeric_limits<XrTime>::max();
};

/// The providers of all sessions, which hand trackers and hand interactions share.
class HandProviders {
 public:
  std::shared_ptr<HandProvider> Get(const LayerInstance& instance, XrSession session, XrHandEXT hand);
  void ForgetSession(XrSession session);
  void ForgetSpace(XrSpace baseSpace);
  void SpacesMove(XrTime time);

 private:
  using Providers = std::map<std::pair<XrSession, XrHandEXT>, std::shared_ptr<HandProvider>>;

  Providers All();

  std::mutex mutex_;
  Providers providers_;  // guarded by mutex_
};

}  // namespace Zorvalith::OpenXR
