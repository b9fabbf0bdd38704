#pragma once

#include <apriltag/apriltag.h>

#include <cstdint>
#include <memory>
#include <opencv2/core/mat.hpp>
#include <optional>
#include <unordered_map>
#include <vector>

#include "Calibration/KbRad4.h"
#include "fiducial_tracker/Tracker.h"
#include "utility/Value.h"

namespace qm::fiducial {

/// The part of an image around a centre, moved to lie within the image. `scale` is its share of the image's
/// width and height.
cv::Rect makeRoi(const cv::Point2d& centre, const cv::Size& image, float scale);

/// Searches images for markers and works out where they are. Remembers where it last found one. Used by one
/// thread.
class MarkerDetector {
 public:
  /// Throws when "size" or the family is missing or unknown.
  explicit MarkerDetector(const vesk::Value& settings);

  /// The markers of an image of that camera, without a timestamp. The image may be larger than the one that
  /// the calibration is for.
  std::vector<Data> detect(const cv::Mat& image, const KbRad4Camera& camera);

 private:
  using Detections = std::unique_ptr<zarray_t, decltype(&apriltag_detections_destroy)>;

  Detections search(const cv::Mat& image) const;

  const double size_;  ///< of a marker's edge, metres
  const std::unordered_map<int32_t, float> sizeOverrides_;
  const float errorFilteringDepth_;
  const bool followMarkers_;
  const float roiScale_;
  const bool defaultRoiEnabled_;
  const float defaultRoiScale_;

  // Where to look next; everywhere when empty.
  std::optional<cv::Rect> roi_;
  std::optional<int32_t> trackedId_;

  std::unique_ptr<apriltag_family_t, void (*)(apriltag_family_t*)> family_;
  std::unique_ptr<apriltag_detector_t, decltype(&apriltag_detector_destroy)> detector_;  ///< Uses the family.
};

}  // namespace qm::fiducial
