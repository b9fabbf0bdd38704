#pragma once

#include <memory>
#include <opencv2/core/mat.hpp>

#include "Calibration/Calibration.h"
#include "DataStructures/MaskConfig.h"
#include "HandTracker/preprocessing/IPreProcessingOperation.h"

namespace vesk {

/// Paints over the borders of every camera image. Does nothing until it gets a mask.
class ImageMask : public IPreProcessingOperation {
 public:
  /// `image_size` is that of one of the images that are stacked in a frame.
  ImageMask(cv::Size image_size, int image_count);

  /// Where the calibration says that a camera's image is turned by a quarter, the mask is turned with it;
  /// this takes square images. Without a calibration the images count as upright.
  void setMask(const MaskConfig& mask, const std::shared_ptr<const Calibration>& calibration);

  /// 255 where the pixels of a frame stay, else 0; empty without a mask.
  const cv::Mat& mask() const { return mask_; }

  /// Throws when the frame isn't of the size that the mask was made for.
  void apply(ImageFrame& frame) override;

 private:
  const cv::Size image_size_;
  const int image_count_;
  cv::Mat mask_;
  cv::Mat grey_fill_;  ///< what replaces the others; empty for black
};

}  // namespace vesk
