#pragma once

#include <cstdint>
#include <memory>
#include <opencv2/core/mat.hpp>
#include <vector>

#include "Capture/ImageFrame.h"
#include "Evaluator/ModelStageEvaluator.h"

namespace vesk {

/// Brings the images of a camera to a model's first stage: into its image tensor or, where a native model
/// reads them in place, by their addresses. A model with frame subtraction also learns how they were taken.
class ImageInput {
 public:
  using Frames = std::vector<std::shared_ptr<ImageFrame>>;

  /// Gives the image tensor the size of the model's images where it is variable. Throws when the model has no
  /// image input of a known layout.
  ImageInput(const ModelInfo& model, ModelStageEvaluator& stage);

  /// The frames have to live until the model has run. Throws unless they hold exactly the images that the
  /// model takes.
  void write(const Frames& frames);

 private:
  std::vector<cv::Mat> splitFrames(const Frames& frames) const;
  void passImagePointers(std::vector<cv::Mat> images, size_t frames);
  void write_image_to_tensor(const std::vector<cv::Mat>& images);
  void setExposureGainAlphaTensor(const Frames& frames) const;

  const cv::Size size_;  ///< of one image; empty when the manifest doesn't tell
  const int32_t count_;  ///< of all images of a run
  ExecutionEngine& engine_;
  const bool readsInPlace_;
  bool interleaved_ = false;  ///< whether the tensor goes pixel by pixel, not image by image
  std::shared_ptr<OwningTensor> imageTensor_;
  std::shared_ptr<OwningTensor> exposureGainAlphaTensor_;  ///< null without frame subtraction
  cv::Mat buffer_;
};

}  // namespace vesk
