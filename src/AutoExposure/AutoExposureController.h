#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "Capture/CaptureDevice.h"
#include "Capture/ImageFrame.h"
#include "Execution/Tensor.h"
#include "utility/Value.h"

namespace vesk {

/// Keeps the brightest hand, or the brightest part of the image, near a goal.
///
/// The hand tracker has one for its camera and shows it the frames that it has tracked, on the same thread.
/// It measures every frame afresh. The camera may go before it does.
class AutoExposureController {
 public:
  /// `exposure_step` is asked to make the images brighter by that share of their brightness, or darker.
  /// `settings` are those under "auto_exposure_config".
  AutoExposureController(const std::shared_ptr<const CaptureDevice>& device,
                         std::function<void(float)> exposure_step, const Value& settings, bool is_hmd);

  /// On a head, more of the image counts.
  void setHmd(bool is_hmd) { is_hmd_ = is_hmd; }

  /// Looks at every third frame, or as set. The mask is 0 where the frame was painted over, and empty when it
  /// wasn't. The patches are what the model cut out around the hands.
  void update(const ImageFrame& frame, const cv::Mat& mask, const std::vector<Tensor>& patches,
              int64_t frame_index) const;

 private:
  float exposureStep(int brightest) const;
  float gammaCorrected(float intensity) const;

  const std::weak_ptr<const CaptureDevice> device_;
  const std::function<void(float)> exposure_step_;

  const int64_t run_interval_;  ///< frames
  const float goal_;            ///< of `gammaCorrected`
  // The share of the pixels that may be darker than the one that counts.
  const float patch_percentile_;
  const float image_percentile_;
  const float hmd_image_percentile_;
  bool is_hmd_;
};

}  // namespace vesk
