#pragma once

#include <opencv2/core/mat.hpp>

#include "HandTracker/preprocessing/IPreProcessingOperation.h"

namespace vesk {

/// Stills the flicker of pixels whose brightness hardly changes from frame to frame.
class NoiseCorrection : public IPreProcessingOperation {
 public:
  using IPreProcessingOperation::IPreProcessingOperation;

  /// The first frame, and the first of another size, is filtered as if the one before had been black.
  void apply(ImageFrame& frame) override;

 private:
  cv::Mat previous_;  ///< the last frame as it left the filter
};

}  // namespace vesk
