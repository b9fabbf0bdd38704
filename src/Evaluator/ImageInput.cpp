/*
 * Checks and hands over the pictures of one model run. The constructor reads the layout of the
 * "input_image" tensor, sizes it where it is variable and tells the model its dims. After that,
 * each write cuts the frames into single images without copying, then either passes their
 * addresses to the engine or converts the pixels into the tensor. With frame subtraction, the
 * exposures, gains and alphas follow. Since the engine may read through raw pointers, the frames
 * and buffer_ must stay untouched until the stage has run.
 */
#include "Evaluator/ImageInput.h"

#include <algorithm>
#include <opencv2/core.hpp>
#include <stdexcept>
#include <string>

#include "Metrics/ScopeTimingRegistry.h"
#include "log/Log.h"

namespace vesk {
namespace {

constexpr size_t kTimingWindow = 60;

/// The input through which a model learns the dims of its images; null when it doesn't ask.
std::shared_ptr<OwningTensor> findImageInputShape(const ModelStageEvaluator& stage) {
  // The class is tried first and the fixed name only as a fallback, so a model that has both is
  // served by its class. Null is a normal result here, and the caller then skips the dims.
  if (auto tensor = stage.getInputTensorByClass("image_input_shape")) return tensor;
  auto tensor = stage.getInputTensorByName("image_input_shape_2");
  if (tensor) {
    VESK_LOG_WARN(console, "Using an out-of-date model, got image input tensor by name");
  } else {
    VESK_LOG_DEBUG(console, "Model doesn't have a input shape tensor");
  }
  return tensor;
}

// getInputTensor reports a missing class by throwing, so the second class is tried from the catch
// block. If that one is missing too, its exception leaves the constructor, as a model with frame
// subtraction can't do without this tensor.
std::shared_ptr<OwningTensor> findExposureGainAlpha(const ModelStageEvaluator& stage) {
  try {
    return stage.getInputTensor("exposure_gain_alpha");
  } catch (const std::exception& error) {
    VESK_LOG_DEBUG(console, "Failed to get input class metadata with {}, trying legacy type {}. Error: {}",
                   "exposure_gain_alpha", "ega", error.what());
    return stage.getInputTensor("ega");
  }
}

}  // namespace

// With 2 cameras and frame subtraction count_ is 6: one image per camera for each of the three
// frames. Even a model that reads in place needs an "input_image" tensor, because the layout comes
// from its format.
ImageInput::ImageInput(const ModelInfo& model, ModelStageEvaluator& stage)
    : size_(static_cast<int>(model.getImageResolution().width),
            static_cast<int>(model.getImageResolution().height)),
      count_(model.getCameraCount() * (model.getFrameSubtraction() ? 3u : 1u)),
      engine_(stage.getEngine()),
      readsInPlace_((stage.isNative() && model.getStages().size() == 1) ||
                    engine_.image_pointer_count() > 1) {
  VESK_LOG_DEBUG(console, "Configured image shape to {}x{}x{}", size_.width, size_.height, count_);
  const auto inputs = stage.GetInputTensorInfo("input_image");
  // front() is valid because GetInputTensorInfo throws rather than return an empty list. One
  // format has to hold for all inputs, since the layout and the identifier are taken from the
  // first alone.
  const std::string& format = inputs.front().format;
  for (const TensorInfo& input : inputs)
    if (input.format != format) throw std::runtime_error("Mismatch between format of input image tensors");
  VESK_LOG_DEBUG(console, "Input format is: {}", format);

  const auto formatHas = [&](const char* word) { return format.find(word) != std::string::npos; };
  interleaved_ = formatHas("nhwc");
  if (!interleaved_ && !formatHas("nchw"))
    throw std::runtime_error("Unsupported image tensor format: " + format);

  // Two images of 640 x 480 give 1, 2, 480, 640 when planar and 1, 480, 640, 2 when interleaved.
  std::vector<int32_t> dims{1, count_, size_.height, size_.width};
  if (interleaved_) dims = {1, size_.height, size_.width, count_};
  const std::string identifier = make_unique_identifier(inputs.front().class_, format);
  if (formatHas("var")) stage.reshapeTensor(identifier, dims);
  // Fetched only after the reshape, which is handed the whole tensor map, so that this is the
  // tensor as it stands afterwards.
  imageTensor_ = stage.getTensor(identifier);
  const TensorType type = imageTensor_->tensor().type;
  // Matters only where pixels are copied: write_image_to_tensor treats whatever isn't UInt8 as
  // 32-bit float.
  if (!readsInPlace_ && type != TensorType::UInt8 && type != TensorType::Float32)
    throw std::runtime_error(std::string("Could not write image to tensor, invalid input tensor type: ") +
                             to_string(type));

  // The dims go in the same order as those of the image tensor, so the model sees its own layout.
  if (const auto shape = findImageInputShape(stage))
    for (size_t i = 0; i < dims.size(); ++i) shape->tensor().setValue(i, dims[i]);
  if (!model.getFrameSubtraction()) return;
  exposureGainAlphaTensor_ = findExposureGainAlpha(stage);
  setExposureGainAlphaTensor({});  // the first run has no frames, and the model may divide by its exposures
}

void ImageInput::write(const Frames& frames) {
  const ScopedTiming timing("inputPreProcessedImage", kTimingWindow);
  // Splitting comes first because it also checks the frames: on a mismatch it throws before the
  // engine or a tensor has changed.
  std::vector<cv::Mat> images = splitFrames(frames);
  if (readsInPlace_) {
    passImagePointers(std::move(images), frames.size());
  } else {
    write_image_to_tensor(images);
  }
  if (exposureGainAlphaTensor_) setExposureGainAlphaTensor(frames);
}

/// The images of all frames, without a copy.
std::vector<cv::Mat> ImageInput::splitFrames(const Frames& frames) const {
  if (frames.empty()) throw std::out_of_range("invalid vector subscript");

  // Some cameras don't say how many images a frame holds, some models don't say how large they are.
  const ImageFrame& first = *frames.front();
  // A matrix of 640 x 960 with an image_count of 2 yields 640 x 480. An image_count of 0 counts as
  // 1, which avoids a division by zero.
  const cv::Size size =
      size_.empty() ? cv::Size(first.matrix.cols, first.matrix.rows / std::max<int>(first.image_count, 1))
                    : size_;
  std::vector<cv::Mat> images;
  // Starts false for an empty size, and the && below then skips the remainder, which would
  // otherwise divide by zero.
  bool fits = !size.empty();
  for (const auto& frame : frames) {
    const cv::Mat& pixels = frame->matrix;
    fits = fits && pixels.cols == size.width && pixels.rows % size.height == 0;
    // Images lie one below the other: 1440 rows at a height of 480 give images from rows 0, 480
    // and 960. With 1000 rows a remainder of 40 is left and the whole set is refused.
    for (int row = 0; fits && row < pixels.rows; row += size.height)
      images.push_back(pixels.rowRange(row, row + size.height));
  }
  // The number of images is compared with count_ only when the manifest gives a size.
  if (!fits || images.empty() || (!size_.empty() && static_cast<int>(images.size()) != count_))
    throw std::runtime_error(
        fmt::format("The model takes {} images of {} x {} pixels and got {} frames of {} x {}", count_,
                    size.width, size.height, frames.size(), first.matrix.cols, first.matrix.rows));
  return images;
}

void ImageInput::passImagePointers(std::vector<cv::Mat> images, size_t frames) {
  // A single frame already holds its images one after the other, so the address of the first
  // serves for all. Several frames are joined in buffer_, a member because the engine reads from
  // it after this method has returned.
  if (engine_.image_pointer_count() <= 1) {
    // All images in one piece, which the first one begins. Those of several frames lie apart.
    if (frames > 1) cv::vconcat(images, buffer_);
    images = {frames > 1 ? buffer_ : images.front()};
  }
  std::vector<const uint8_t*> pointers;
  for (const cv::Mat& image : images) pointers.push_back(image.data);
  engine_.set_image_pointers(std::move(pointers));
}

/// Pixels keep their values from 0 to 255, whatever the tensor's type.
void ImageInput::write_image_to_tensor(const std::vector<cv::Mat>& images) {
  const ScopedTiming timing("write_image_to_tensor", kTimingWindow);
  const Tensor& tensor = imageTensor_->tensor();
  const size_t pixels = images.front().total();
  // Counted in elements, not bytes: two images of 640 x 480 need 614400. The matrices below are
  // laid over the tensor's memory without a bound of their own, so this check is what keeps the
  // writes inside it.
  if (images.size() * pixels > static_cast<uint64_t>(tensor.count))
    throw std::runtime_error("The images are larger than the model's image tensor");

  const int depth = tensor.type == TensorType::UInt8 ? CV_8U : CV_32F;
  const cv::Size size = images.front().size();
  if (interleaved_) {
    // Merging turns each image into one channel, so the first pixels of all images come first,
    // then the second ones. The target matrix already has the right size and type, so convertTo
    // fills the tensor's memory instead of allocating.
    cv::merge(images, buffer_);
    buffer_.convertTo(cv::Mat(size, CV_MAKETYPE(depth, buffer_.channels()), tensor.data), depth);
    return;
  }
  auto* plane = static_cast<uint8_t*>(tensor.data);
  for (const cv::Mat& image : images) {
    image.convertTo(cv::Mat(size, depth, plane), depth);
    // The pointer counts bytes: 307200 pixels of 4 bytes move it by 1228800 to the next image.
    plane += pixels * tensor.element_size;
  }
}

/// The exposures of all images, their gains, then their alphas. What the frames don't tell keeps a default: 1
/// in the first two thirds of a list three times as long, 0 in the last.
void ImageInput::setExposureGainAlphaTensor(const Frames& frames) const {
  std::vector<uint32_t> values;
  for (const auto list : {&ImageFrame::exposures, &ImageFrame::gains, &ImageFrame::alphas})
    for (const auto& frame : frames)
      values.insert(values.end(), ((*frame).*list).begin(), ((*frame).*list).end());

  const Tensor& tensor = exposureGainAlphaTensor_->tensor();
  // Checked before the first setValue, so a list that is too long leaves the tensor as it was.
  if (values.size() > static_cast<uint64_t>(tensor.count)) {
    VESK_LOG_ERROR(console,
                   "cannot set exposure, gain and alpha tensor {}, configured data is too large for tensor "
                   "ega_bytes {} ega_tensor.bytes {}!",
                   "exposure_gain_alpha", values.size() * sizeof(float), tensor.byteSize());
    throw std::runtime_error("Exposure, gain and alpha data too large for the tensor");
  }
  // For a count_ of 6 this is 36. If the frames bring 18 values, those fill 0 to 17, 18 to 35
  // become 1 and the rest 0. Every element is rewritten each time, so nothing remains from earlier
  // frames.
  const size_t ones = size_t{2 * 3} * static_cast<uint32_t>(count_);
  for (size_t i = 0; i < static_cast<size_t>(tensor.count); ++i)
    tensor.setValue(i, i < values.size() ? static_cast<float>(values[i]) : i < ones ? 1.0f : 0.0f);
}

}  // namespace vesk
