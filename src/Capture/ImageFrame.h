#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <opencv2/core/mat.hpp>
#include <utility>
#include <vector>

namespace vesk {

/// One capture of a camera: the images of all its sensors, stacked in one matrix, and the settings they were
/// taken with.
///
/// Made by a camera's `read` and shared through `std::shared_ptr` until the last holder lets go. A frame has
/// no lock: only the tracking thread changes `matrix`, within the turn that read the frame and before anybody
/// else sees it; afterwards every holder only reads.
class ImageFrame {
 public:
  /// A frame of a camera that reports nothing but pixels.
  explicit ImageFrame(cv::Mat pixels) : matrix(std::move(pixels)) {}

  ImageFrame(cv::Mat pixels, int16_t offset1, int16_t offset2, int16_t offset3, int16_t offset4, bool dark,
             uint8_t image_count, std::vector<uint32_t> exposures, std::vector<uint32_t> gains,
             std::vector<uint32_t> alphas)
      : matrix(std::move(pixels)),
        image_count(image_count),
        exposures(std::move(exposures)),
        gains(std::move(gains)),
        alphas(std::move(alphas)),
        camera_offsets{offset1, offset2, offset3, offset4},
        dark(dark) {}

  virtual ~ImageFrame() = default;

  /// Rows of all stacked images together.
  virtual int32_t height() const { return matrix.rows; }
  virtual int32_t width() const { return matrix.cols; }

  /// The pixels, shared, not copied: writing through the result changes the frame.
  virtual cv::Mat image() const { return matrix; }

  /// The first pixel of each sensor's image; empty when the maker did not say how many there are.
  virtual std::vector<uint8_t*> images() const {
    std::vector<uint8_t*> first_pixels(image_count);
    for (size_t i = 0; i < first_pixels.size(); ++i)
      first_pixels[i] = begin() + i * (matrix.total() / image_count);
    return first_pixels;
  }

  uint8_t* begin() const { return matrix.data; }
  uint8_t* end() const { return matrix.data + matrix.total(); }

  /// 8-bit, one channel, continuous; the first sensor's image on top.
  cv::Mat matrix;
  uint8_t image_count = 0;

  /// Empty, or one value per image, in the camera's own units.
  std::vector<uint32_t> exposures;
  std::vector<uint32_t> gains;
  /// The third value per image that the model input "exposure_gain_alpha" takes.
  std::vector<uint32_t> alphas;

  /// First sensor x and y, second sensor x and y, as the camera reported them with the capture.
  std::array<int16_t, 4> camera_offsets{};

  /// Taken with the illumination off, to be subtracted from lit frames.
  bool dark = false;
};

}  // namespace vesk
