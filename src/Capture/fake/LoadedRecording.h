#pragma once

#include <Eigen/Core>
#include <chrono>
#include <cstdint>
#include <memory>
#include <opencv2/core/mat.hpp>
#include <vector>

#include "Calibration/Calibration.h"
#include "Capture/CaptureDevice.h"
#include "Capture/fake/FakeDeviceSettings.h"
#include "recording/RecordedCamera.h"

namespace vesk::fake {

/// Whether the camera's illumination was on: always, never or in turns. Only the last allows to subtract dark
/// frames.
enum class IlluminationMode { Lit, Unlit, Mixed };

/// A recording of either format, whole and in memory.
struct LoadedRecording {
  struct Frame {
    /// The images of all cameras, one below the other, or the JPEG picture of them.
    cv::Mat image;
    bool illuminated = true;
    /// Since the frame before it.
    std::chrono::duration<double> interval{};
    Eigen::Matrix4f head_pose = Eigen::Matrix4f::Identity();
    /// Where the cameras sat at that moment; empty when the recording doesn't tell.
    std::vector<Matrix4> extrinsics;
  };

  /// Of the first ten frames.
  IlluminationMode illumination_mode() const;
  /// The frame's images, for a reader who may write into them.
  cv::Mat copy_images(const Frame& frame) const;

  std::vector<Frame> frames;
  std::shared_ptr<const void> pixels;  ///< what the images are in
  bool is_compressed = false;          ///< The images are JPEG pictures.
  std::shared_ptr<Calibration> calibration;
  RecordedCamera camera;
  double fps = 0;  ///< as measured; its camera may have been set to another
  uint8_t image_count = 0;
  /// Of all images together.
  ImageResolution frame_size;
};

/// Reads an MP4 file with `LoadMp4Recording`, any other with `LoadRawRecording`. All throw when the files
/// can't be used.
LoadedRecording LoadRecording(const FakeDeviceSettings& settings);
LoadedRecording LoadMp4Recording(const FakeDeviceSettings& settings);
LoadedRecording LoadRawRecording(const FakeDeviceSettings& settings);

}  // namespace vesk::fake
