/*
 * Chooses the loader by the kind of recording, and derives from the loaded frames what playback
 * needs: how the illumination behaves and a separate copy of a frame's pixels, decoded first if
 * they are compressed.
 */
#include "Capture/fake/LoadedRecording.h"

#include <algorithm>
#include <stdexcept>

#include "recording/BigEndian.h"
#include "recording/GrayJpeg.h"

namespace vesk::fake {

IlluminationMode LoadedRecording::illumination_mode() const {
  // Only the first ten frames are judged: four lit ones among them mean Mixed. No frames at all
  // count as Unlit.
  const auto end = frames.begin() + std::min<ptrdiff_t>(10, frames.size());
  const auto lit = std::count_if(frames.begin(), end, [](const Frame& frame) { return frame.illuminated; });
  if (lit == 0) return IlluminationMode::Unlit;
  return lit == end - frames.begin() ? IlluminationMode::Lit : IlluminationMode::Mixed;
}

cv::Mat LoadedRecording::copy_images(const Frame& frame) const {
  // A deep copy, so that writing to the result leaves the recording unchanged for the next loop.
  if (!is_compressed) return frame.image.clone();
  cv::Mat images(static_cast<int>(frame_size.height), static_cast<int>(frame_size.width), CV_8UC1);
  if (!qm::DecompressGrayJpeg(frame.image, images))
    throw std::runtime_error("A picture of the recording can't be decoded");

  // The picture has blurred the camera's word about its light. Raw recordings of these images need it.
  uint8_t* const word = images.ptr(images.rows / image_count - 1) + 4;
  if (images.cols >= 8 && (qm::ReadBigEndian<uint32_t>(word) != 0) != frame.illuminated) {
    std::fill_n(word, 4, uint8_t{0});
    word[0] = frame.illuminated;
  }
  return images;
}

LoadedRecording LoadRecording(const FakeDeviceSettings& settings) {
  return settings.is_mp4() ? LoadMp4Recording(settings) : LoadRawRecording(settings);
}

}  // namespace vesk::fake
