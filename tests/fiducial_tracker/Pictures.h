/*
 * Draws a marker as a given fisheye camera would see it, so that a detector can be tested against
 * a known pose. placed() builds that pose, and picture() moves it into the camera's frame,
 * projects the marker cell by cell onto an enlarged canvas and averages this down to the camera's
 * size.
 */
#pragma once

#include <apriltag/tagStandard41h12.h>
#include <stdlib.h>

#include <Eigen/Geometry>
#include <opencv2/calib3d.hpp>
#include <opencv2/imgproc.hpp>
#include <utility>
#include <vector>

#include "Calibration/KbRad4.h"

/// Pictures of a marker, made by AprilTag and OpenCV.
namespace qm::fiducial {

inline constexpr int kId = 7;
inline constexpr float kSize = 0.06f;

// Lengths are in metres and angles in radians. Both turns are about the marker's own centre, so
// they leave the position alone.
inline Eigen::Isometry3d placed(const Eigen::Vector3d& position, double pitch, double yaw) {
  Eigen::Isometry3d pose(Eigen::Translation3d{position});
  pose.rotate(Eigen::AngleAxisd(pitch, Eigen::Vector3d::UnitX()));
  pose.rotate(Eigen::AngleAxisd(yaw, Eigen::Vector3d::UnitY()));
  return pose;
}

/// What the camera sees of a marker: each of its cells, projected by OpenCV.
inline cv::Mat picture(const KbRad4Camera& camera, const Eigen::Isometry3d& marker) {
  static apriltag_family_t* const family = tagStandard41h12_create();
  cv::setNumThreads(1);  // the thread sanitizer can't see into OpenCV's own
  constexpr int kFiner = 8;
  constexpr int kShift = 4;
  const Eigen::Isometry3d pose = Eigen::Isometry3d(camera.transform().cast<double>()) * marker;
  // OpenCV takes a rotation as one vector: the axis, with the angle as its length.
  const Eigen::AngleAxisd turn(pose.linear());
  const Eigen::Vector3d rotation = turn.angle() * turn.axis();
  const auto& [fx, fy, cx, cy, skew, k] = camera.intrinsics;

  const cv::Size size(static_cast<int>(camera.width), static_cast<int>(camera.height));
  cv::Mat fine(size * kFiner, CV_8U, cv::Scalar(180));
  image_u8_t* cells = apriltag_to_image(family, kId);
  // The size is that of the tag's border, so cells outside the border reach beyond it.
  const double cell = kSize / family->width_at_border;
  for (int y = 0; y < cells->height; ++y) {
    for (int x = 0; x < cells->width; ++x) {
      std::vector<cv::Point3d> outline;
      // The lens bends straight edges, so the midpoints are projected along with the corners.
      for (const auto& [right, down] : {std::pair(0.0, 0.0),
                                        {0.5, 0.0},
                                        {1.0, 0.0},
                                        {1.0, 0.5},
                                        {1.0, 1.0},
                                        {0.5, 1.0},
                                        {0.0, 1.0},
                                        {0.0, 0.5}})
        outline.emplace_back(cell * (x + right - cells->width / 2.0), cell * (y + down - cells->height / 2.0),
                             0);

      std::vector<cv::Point2d> pixels;
      cv::fisheye::projectPoints(
          outline, pixels, cv::Vec3d(rotation.data()), cv::Vec3d(pose.translation().data()),
          cv::Matx33d(fx, 0, cx, 0, fy, cy, 0, 0, 1), cv::Vec4d(k[0], k[1], k[2], k[3]));
      std::vector<cv::Point> corners;
      // Whole numbers are pixel centres on both scales, hence the halves: pixel 0 goes to 0.5 * 8
      // - 0.5 = 3.5, the middle of fine pixels 0 to 7. The last factor, 16, keeps four fractional
      // bits, which fillConvexPoly is told of through kShift.
      for (const cv::Point2d& pixel : pixels)
        corners.emplace_back(((pixel + cv::Point2d(0.5, 0.5)) * kFiner - cv::Point2d(0.5, 0.5)) *
                             (1 << kShift));
      cv::fillConvexPoly(fine, corners, cells->buf[y * cells->stride + x] ? 220 : 30, cv::LINE_8, kShift);
    }
  }
  // The library allocates the pixels and the header separately, and the caller owns both.
  free(cells->buf);
  free(cells);
  cv::Mat image;
  // Averages each block of 8 by 8, which gives the edges intermediate greys.
  cv::resize(fine, image, size, 0, 0, cv::INTER_AREA);
  return image;
}

}  // namespace qm::fiducial
