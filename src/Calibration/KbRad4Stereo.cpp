// What lies midway between the two cameras of a head: the direction into which both images are undistorted,
// and the legacy device frame.
#include <Eigen/Geometry>
#include <Eigen/LU>
#include <mutex>
#include <opencv2/calib3d.hpp>
#include <stdexcept>

#include "Calibration/KbRad4.h"
#include "log/Log.h"

namespace qm {
namespace {

using vesk::Matrix4;

/// The pose midway between two cameras, the first of which stands at the origin.
Eigen::Matrix4d Midway(const Eigen::Matrix3d& first, const Eigen::Matrix3d& second,
                       const Eigen::Vector3d& second_position) {
  const Eigen::Quaterniond turn =
      Eigen::Quaterniond(first).slerp(0.5, Eigen::Quaterniond(second)).normalized();
  Eigen::Matrix4d pose = Eigen::Matrix4d::Identity();
  pose.topLeftCorner<3, 3>() = turn.toRotationMatrix();
  pose.topRightCorner<3, 1>() = second_position / 2;
  return pose;
}

/// Element (row j, column i) is the raw pixel of the ray whose stereographic projection is (x, y) in [-1, 1):
/// (2x, 2y, 1 - x^2 - y^2) / (1 + x^2 + y^2).
StereographicMap build_stereographic_map(const KbRad4Camera& camera, int size) {
  std::vector<cv::Vec3f> rays;
  rays.reserve(static_cast<std::size_t>(size) * size);
  for (int j = 0; j < size; ++j) {
    for (int i = 0; i < size; ++i) {
      const double x = static_cast<float>(i) / size * 2.0 - 1;
      const double y = static_cast<float>(j) / size * 2.0 - 1;
      const double b = 1 / (1 + x * x + y * y);
      rays.emplace_back(2 * x * b, 2 * y * b, (1 - x * x - y * y) * b);
    }
  }

  const KbRad4Intrinsics& in = camera.intrinsics;
  const cv::Matx33d matrix(in.fx, 0, in.cx, 0, in.fy, in.cy, 0, 0, 1);
  cv::Vec3d rotation;
  cv::Rodrigues(cv::Matx33d(cv::Matx33f(camera.rotation.data())), rotation);
  std::vector<cv::Vec2f> pixels;
  cv::fisheye::projectPoints(rays, pixels, rotation, cv::Vec3d(), matrix, cv::Vec4d(cv::Vec4f(in.k.data())));

  StereographicMap map;
  cv::split(cv::Mat(size, size, CV_32FC2, pixels.data()), map.data());
  return map;
}

}  // namespace

/// Computed on first use: most calibrations are never asked for them. Copies of a calibration share them.
struct KbRad4::StereographicMaps {
  std::once_flag built;
  std::array<StereographicMap, 2> maps;
};

std::array<KbRad4Camera, 2> KbRad4::calculate_centred_calibrations() const {
  const Eigen::Matrix4d first = camera_records_[0].transform().inverse().cast<double>();
  const Eigen::Matrix4d second = camera_records_[1].transform().inverse().cast<double>();
  Eigen::Matrix4d centre =
      Midway(first.topLeftCorner<3, 3>(), second.topLeftCorner<3, 3>(), second.topRightCorner<3, 1>());
  if (centre(1, 0) < 0) {
    VESK_LOG_INFO(console, "Centred calibration is pointing down, rotating 180 in Z");
    centre.leftCols<2>() *= -1;
  }

  std::array<KbRad4Camera, 2> centred{camera_records_[0], camera_records_[1]};
  for (KbRad4Camera& camera : centred)
    camera.set_transform((camera.transform().cast<double>() * centre).cast<float>());
  return centred;
}

void KbRad4::update_stereographic_maps() { stereographic_maps_ = std::make_shared<StereographicMaps>(); }

StereographicMap KbRad4::get_stereographic_map(int camera) const {
  constexpr int kSize = 384;
  if (camera_records_.size() != 2 || camera < 0 || camera > 1)
    throw std::runtime_error("Out of bounds access to KbRad4 stereographic maps");

  StereographicMaps& shared = *stereographic_maps_;
  std::call_once(shared.built, [&] {
    const std::array<KbRad4Camera, 2> centred = calculate_centred_calibrations();
    for (std::size_t i = 0; i < 2; ++i) shared.maps[i] = build_stereographic_map(centred[i], kSize);
  });
  return shared.maps[static_cast<std::size_t>(camera)];
}

std::optional<Matrix4> KbRad4::GetTransformToVeskLegacy() const {
  if (legacy_transform_) return legacy_transform_;
  if (camera_records_.size() != 2) {
    VESK_LOG_WARN(console,
                  "Could not calculate Transform to Vesk Legacy. VeskC output will likely be in Vesk Space "
                  "(Origin at camera 0)");
    return {};
  }

  const auto upright = [this](int camera) -> Eigen::Matrix3d {
    const Matrix4 turn = vesk::cameraRotationMatrix(get_camera_rotation(camera)).inverse();
    return (turn * get_camera_transform(camera).inverse()).topLeftCorner<3, 3>().cast<double>();
  };
  const Matrix4 second = get_camera_transform(1).inverse();
  return Midway(upright(0), upright(1), second.topRightCorner<3, 1>().cast<double>()).inverse().cast<float>();
}

}  // namespace qm
