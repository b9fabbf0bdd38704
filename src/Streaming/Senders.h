#pragma once

#include <cstddef>
#include <cstdint>
#include <opencv2/core/mat.hpp>
#include <string>

namespace vesk {

struct TrackingResult;

// What the service pushes to the clients of its control channel. Producers get these interfaces from
// `BroadcastServerHost` and call them on their own threads: the tracking loop, the model evaluator, the
// device layer. No call waits for the network or throws because a send failed. Ask for subscribers before
// preparing data that only they would see.

/// Camera images, for viewers.
class IImageStreaming {
 public:
  virtual ~IImageStreaming() = default;
  virtual bool HasImageSubscribers() const = 0;
  /// An 8-bit image of one channel, scaled down when the viewers asked for that.
  virtual void SendTrackingImage(const cv::Mat& image) = 0;
  /// Width x height pixels, sent as they are.
  virtual void SendTrackingImage(uint32_t width, uint32_t height, const uint8_t* pixels) = 0;
};

/// The image patches that a network worked on.
class IPatchStreaming {
 public:
  virtual ~IPatchStreaming() = default;
  virtual bool HasPatchSubscribers() const = 0;
  /// a x b x c values; `tag` tells viewers which patch it is.
  virtual void SendPatchImage(uint32_t a, uint32_t b, uint32_t c, const float* values, size_t count,
                              uint8_t tag) = 0;
};

/// The hand values of a network as they come.
class IHandPoseStreaming {
 public:
  virtual ~IHandPoseStreaming() = default;
  virtual void SendHandPoseData(const float* values, size_t count) = 0;
};

/// Short texts for the user, such as the progress of a firmware update.
class INotificationSender {
 public:
  virtual ~INotificationSender() = default;
  virtual void SendNotification(const std::string& text, bool error) = 0;
};

/// How tracking performs, frame by frame.
class IFrameMetricsSender {
 public:
  virtual ~IFrameMetricsSender() = default;
  virtual void SendFrameMetrics(const TrackingResult& result) = 0;
};

}  // namespace vesk
