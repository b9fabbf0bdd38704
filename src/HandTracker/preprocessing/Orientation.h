/// Two ways to put the images of a camera upright that is mounted upside down. `CaptureDevice::image_turn`
/// tells which.
#pragma once

#include <opencv2/core/mat.hpp>

#include "HandTracker/preprocessing/IPreProcessingOperation.h"

namespace vesk {

/// Turns an image by 180 degrees whose rows follow one another without gaps.
void turnHalf(cv::Mat& image);

/// Turns all images together by 180 degrees, so that they also change places.
class Reorient : public IPreProcessingOperation {
 public:
  using IPreProcessingOperation::IPreProcessingOperation;
  void apply(ImageFrame& frame) override;
};

/// Exchanges the two images and leaves each as it is.
class ImageSwap : public IPreProcessingOperation {
 public:
  using IPreProcessingOperation::IPreProcessingOperation;
  void apply(ImageFrame& frame) override;

 private:
  cv::Mat scratch_;  ///< keeps its memory from frame to frame
};

}  // namespace vesk
