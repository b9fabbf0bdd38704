// How the cameras on an OV580 bridge get, turn and replace their calibration.
#include <opencv2/imgproc.hpp>
#include <stdexcept>
#include <utility>

#include "Calibration/VeskCalibration.h"
#include "Capture/uvc/OV580CaptureDevice.h"
#include "log/Log.h"

namespace vesk::uvc {
namespace {

constexpr int kLegacyImageSize = 384;
constexpr std::array<float, 2> kLegacyScale{2, 2};

/// From the pixels of images of this size to the plane in which the cameras were calibrated.
ImageOffsets LegacyOffsets(const FrameMetadata& metadata, const ImageResolution& size) {
  const auto& [x0, x1, y0, y1] = metadata.offsets;
  const float width = static_cast<float>(size.width) - 0.5F;
  const float height = static_cast<float>(size.height) - 0.5F;
  return {x0 - width, y0 - height, x1 - width, y1 - height};
}

std::shared_ptr<Calibration> MakeRadialCalibration(const ImageResolution& size,
                                                   const SerializedCalibration& record,
                                                   bool half_horizontal) {
  if (record.signature != SerializedCalibration{}.signature) {
    VESK_LOG_INFO(console, "Camera calibration has invalid signature: {}{}", char(record.signature[0]),
                  char(record.signature[1]));
  }
  if (!verifyCalibrationChecksum(record)) VESK_LOG_INFO(console, "Camera calibration has invalid checksum");

  const qm::KbRad4 full(static_cast<float>(size.width), static_cast<float>(size.height), record);
  if (!half_horizontal) return std::make_shared<qm::KbRad4>(full);

  std::vector<qm::KbRad4Camera> cameras = full.cameras();
  for (qm::KbRad4Camera& camera : cameras) {
    camera.intrinsics.fx *= 0.5F;
    // Pixel centres lie at whole numbers: 0 and 1 become 0.
    camera.intrinsics.cx = camera.intrinsics.cx * 0.5F - 0.25F;
  }
  return std::make_shared<qm::KbRad4>(std::move(cameras));
}

}  // namespace

std::shared_ptr<Calibration> OV580CaptureDevice::calculate_calibration(const SerializedCalibration& record,
                                                                       bool half_horizontal) {
  const ImageResolution size = get_image_size();
  if (size.width == 0 || size.height == 0)
    throw std::runtime_error("The camera doesn't tell the size of its images");
  switch (record.version) {
    case 0:
    case 2:
      return std::make_shared<VeskCalibration>(static_cast<float>(size.width),
                                               static_cast<float>(size.height), record,
                                               LegacyOffsets(frame_metadata(), size), kLegacyScale);
    case 3:
      return MakeRadialCalibration(size, record, half_horizontal);
    default:
      VESK_LOG_ERROR(console, "Could not compute calibration, unknown calibration version number: {}",
                     record.version);
      throw std::runtime_error("Bad calibration");
  }
}

std::shared_ptr<Calibration> OV580CaptureDevice::get_calibration() const {
  const std::lock_guard lock(mutex_);
  return calibration_;
}

void OV580CaptureDevice::install_calibration(std::shared_ptr<Calibration> calibration) {
  const std::lock_guard turning(orientation_mutex_);
  upright_calibration_ = std::move(calibration);
  turn_calibration();
}

void OV580CaptureDevice::set_camera_orientation(CameraOrientation orientation) {
  if (orientation == CameraOrientation::Automatic) return;
  const bool inverted = orientation == CameraOrientation::FixedInverted;

  const std::lock_guard turning(orientation_mutex_);
  if (inverted == inverted_) return;
  inverted_ = inverted;
  turn_calibration();
}

void OV580CaptureDevice::turn_calibration() {
  std::shared_ptr<Calibration> calibration = upright_calibration_;
  if (inverted_ && calibration) {
    calibration = calibration->clone();
    calibration->Rotate180();
  }
  const std::lock_guard lock(mutex_);
  calibration_ = std::move(calibration);
}

void OV580CaptureDevice::install_stereographic_maps(const qm::StereographicMap& camera0,
                                                    const qm::StereographicMap& camera1) {
  const double last_column = usb_speed_ == 2 ? 255 : 511;
  const double last_row = 511;
  const auto install = [&](const qm::StereographicMap& map, cv::Mat& table) {
    // Copies, since the calibration shares its maps.
    const std::array<cv::Mat, 2> inside{cv::min(cv::max(map[0], 0), last_column),
                                        cv::min(cv::max(map[1], 0), last_row)};
    cv::Mat points;
    cv::merge(inside, points);
    points.convertTo(table, CV_16U);
  };
  install(camera0, remap_tables_[0]);
  install(camera1, remap_tables_[1]);
}

/// Takes half the time of `cv::remap`, which checks every place.
void OV580CaptureDevice::remap_image(const cv::Mat& source, cv::Mat target, const cv::Mat& table) {
  const uint8_t* first = source.data;
  const size_t step = source.step;
  for (int row = 0; row < target.rows; ++row) {
    const auto* place = table.ptr<cv::Vec2w>(row);
    uint8_t* pixels = target.ptr(row);
    for (int column = 0; column < target.cols; ++column)
      pixels[column] = first[place[column][1] * step + place[column][0]];
  }
}

std::shared_ptr<Calibration> OV580CaptureDevice::fit_legacy_calibration(float baseline) {
  LegacyCamera camera;
  camera.f = camera.extrinsicF = kLegacyImageSize / 2;
  constexpr float kCentre = 0.5F - kLegacyImageSize;
  return std::make_shared<VeskCalibration>(kLegacyImageSize, kLegacyImageSize, baseline, 0.0F, camera, camera,
                                           ImageOffsets{kCentre, kCentre, kCentre, kCentre}, kLegacyScale,
                                           true);
}

}  // namespace vesk::uvc
