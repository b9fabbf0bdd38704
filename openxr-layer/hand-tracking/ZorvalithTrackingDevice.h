#pragma once

#include <atomic>
#include <deque>
#include <memory>
#include <optional>
#include <shared_mutex>
#include <string>
#include <vector>

#include "common/PoseMath.h"
#include "hand-tracking/ClientLibrary.h"

namespace Zorvalith::OpenXR {

/// The hands that a camera saw at one moment.
struct TrackingFrame {
  XrTime time = 0;
  int64_t id = 0;  ///< of the camera frame
  std::vector<VESK_HAND> hands;

  /// The first record of a hand, or null.
  const VESK_HAND* Find(XrHandEXT hand) const;
};

/// Shared by all who read a frame, so that it is copied only once.
using TrackingFramePtr = std::shared_ptr<const TrackingFrame>;

/// A tracking camera: its latest frames and where it sits.
///
/// The connection's message thread makes it, fills it and lets it go; the application's threads read it.
class ZorvalithTrackingDevice {
 public:
  /// Opens the device and subscribes to its frames. Throws ZorvalithTrackingError.
  ZorvalithTrackingDevice(const std::shared_ptr<ClientConnection>& connection, VESK_DEVICE_REF reference);
  ~ZorvalithTrackingDevice();
  ZorvalithTrackingDevice(const ZorvalithTrackingDevice&) = delete;
  ZorvalithTrackingDevice& operator=(const ZorvalithTrackingDevice&) = delete;

  uint32_t id() const { return id_; }

  /// Where the service says that the device sits, seen from the view. Nothing when it doesn't know. Throws
  /// ZorvalithTrackingError when its version can't be read.
  std::optional<Pose> GetPose() const;
  /// Counts how often that has changed.
  uint32_t transformGeneration() const { return transformGeneration_; }
  void TransformChanged() { ++transformGeneration_; }

  void SetHeadMountedMode();
  /// Tells the service, unless these hints are the last ones. One thread at a time.
  void SetTrackingHints(const std::vector<std::string>& hints);

  /// `age` is how long ago the frame was taken.
  void AddFrame(const TrackingFramePtr& frame, XrDuration age);

  /// The frames around a time: the last one before it and the first one after it. At the ends, and beyond
  /// them, the two frames there, but none that was late; both are the same when there is only one, and null
  /// when there is none.
  std::pair<TrackingFramePtr, TrackingFramePtr> GetBracketingFrames(XrTime time, XrHandEXT hand) const;
  /// The kept frames with this hand, the oldest first.
  std::vector<TrackingFramePtr> GetFrames(XrHandEXT hand) const;

  /// How far the newest frame usually lies behind: its latency and the time until the next one.
  XrDuration typicalDelay() const { return latency_ + frameInterval_; }

 private:
  using Frames = std::deque<TrackingFramePtr>;

  void ReadInfo();
  const Frames& FramesOf(XrHandEXT hand) const { return hand == XR_HAND_LEFT_EXT ? left_ : right_; }

  const std::weak_ptr<ClientConnection> connection_;
  const uint32_t id_;
  VESK_DEVICE device_ = nullptr;
  std::atomic<uint32_t> transformGeneration_ = 0;
  std::vector<std::string> lastHints_;

  mutable std::shared_mutex mutex_;
  Frames left_;                                         // guarded by mutex_, in the order of time
  Frames right_;                                        // guarded by mutex_, in the order of time
  XrTime lastFrameTime_ = 0;                            // of the message thread
  std::atomic<XrDuration> frameInterval_ = 11'111'111;  // smoothed, at first that of 90 frames a second
  std::atomic<XrDuration> latency_ = 0;                 // smoothed
};

}  // namespace Zorvalith::OpenXR
