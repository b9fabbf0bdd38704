#include "fiducial_tracker/MarkerDetector.h"

#include <apriltag/apriltag_pose.h>
#include <apriltag/tag16h5.h>
#include <apriltag/tag25h9.h>
#include <apriltag/tag36h10.h>
#include <apriltag/tag36h11.h>
#include <apriltag/tagCircle21h7.h>
#include <apriltag/tagCircle49h12.h>
#include <apriltag/tagCustom48h12.h>
#include <apriltag/tagStandard41h12.h>
#include <apriltag/tagStandard52h13.h>

#include <Eigen/Geometry>
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <opencv2/calib3d.hpp>
#include <opencv2/imgproc.hpp>
#include <stdexcept>
#include <string>

#include "Metrics/ScopeTimingRegistry.h"
#include "log/Log.h"

namespace qm::fiducial {
namespace {

using vesk::ScopedTiming;
using vesk::Value;

constexpr size_t kWindow = 60;  ///< measurements that a timing remembers

/// Where a pixel has its centre for apriltag; for OpenCV and the calibrations that is 0.
constexpr double kPixelCentre = 0.5;

struct Family {
  const char* name;
  apriltag_family_t* (*create)();
  void (*destroy)(apriltag_family_t*);
  int correctableBits;  ///< 1 where the table of codes for 2 would take gigabytes
};

constexpr Family kFamilies[] = {
    {"Tag16h5", tag16h5_create, tag16h5_destroy, 2},
    {"Tag25h9", tag25h9_create, tag25h9_destroy, 2},
    {"Tag36h10", tag36h10_create, tag36h10_destroy, 2},
    {"Tag36h11", tag36h11_create, tag36h11_destroy, 2},
    {"TagCircle21h7", tagCircle21h7_create, tagCircle21h7_destroy, 2},
    {"TagCircle49h12", tagCircle49h12_create, tagCircle49h12_destroy, 1},
    {"TagCustom48h12", tagCustom48h12_create, tagCustom48h12_destroy, 1},
    {"TagStandard41h12", tagStandard41h12_create, tagStandard41h12_destroy, 2},
    {"TagStandard52h13", tagStandard52h13_create, tagStandard52h13_destroy, 1},
};

const Family& familyNamed(const std::string& name) {
  for (const Family& family : kFamilies)
    if (family.name == name) return family;
  throw std::runtime_error("Unsupported tag family requested");
}

/// The setting, held within its limits.
template <typename T>
T limited(const Value& settings, const char* key, T fallback, T lowest, T highest) {
  return std::min(std::max(lowest, settings.getOr(key, fallback)), highest);
}

/// Other sizes would end the process: the library asserts what it computes from them.
double checkedSize(double size) {
  if (!(size > 0) || std::isinf(size))
    throw std::runtime_error("Fiducial tracker constructor: Tag size must be specified");
  return size;
}

std::unordered_map<int32_t, float> sizeOverrides(const Value& settings) {
  std::unordered_map<int32_t, float> sizes;
  for (const Value& entry : settings.getArray("tag_size_overrides", {})) {
    if (entry.size() != 2) continue;
    const auto id = entry[0].as<int32_t>();
    const auto size = entry[1].as<float>();
    sizes[id] = static_cast<float>(checkedSize(size));
    VESK_LOG_INFO(console, "Overriding Size for Tag ID {} : {}", id, size);
  }
  return sizes;
}

/// A camera that follows the calibration's, but has no lens.
struct Pinhole {
  Pinhole(const KbRad4Intrinsics& lens, double scale)
      : fx(scale * lens.fx), fy(scale * lens.fy), cx(scale * lens.cx), cy(scale * lens.cy) {}

  cv::Matx33d matrix() const { return {fx, 0, cx, 0, fy, cy, 0, 0, 1}; }

  double fx, fy, cx, cy;
};

using Corners = std::array<cv::Vec2d, 4>;

/// Moves the corners to where the pinhole camera sees them. False when no ray leads to one of them: OpenCV
/// answers some point or other then.
bool undistort(Corners& corners, const Pinhole& pinhole, const cv::Vec4d& distortion) {
  Corners rays;
  Corners check;
  cv::fisheye::undistortPoints(corners, rays, pinhole.matrix(), distortion);
  cv::fisheye::distortPoints(rays, check, pinhole.matrix(), distortion);
  for (size_t i = 0; i < corners.size(); ++i) {
    if (!(cv::norm(check[i] - corners[i]) < 0.1)) return false;
    corners[i] = {pinhole.fx * rays[i][0] + pinhole.cx, pinhole.fy * rays[i][1] + pinhole.cy};
  }
  return true;
}

/// Gives a detection other corners, and the matrix that takes the corners of a square to them.
void moveCorners(apriltag_detection_t& detection, const Corners& corners) {
  const std::array<cv::Point2f, 4> square{{{-1, 1}, {1, 1}, {1, -1}, {-1, -1}}};
  std::array<cv::Point2f, 4> moved;
  for (size_t i = 0; i < corners.size(); ++i) {
    std::copy_n(corners[i].val, 2, detection.p[i]);
    moved[i] = cv::Vec2f(corners[i]);
  }
  const cv::Matx33d homography = cv::getPerspectiveTransform(square.data(), moved.data());
  std::copy_n(homography.val, 9, detection.H->data);
}

struct MarkerPose {
  double error;
  Eigen::Isometry3d pose;  ///< from the marker to the camera
};

/// Empty for a reflection, which the library may take for the best answer to a poor image.
std::optional<MarkerPose> estimatePose(apriltag_detection_t& detection, double size, const Pinhole& camera) {
  const ScopedTiming timing("pose", kWindow);
  apriltag_detection_info_t info{&detection, size, camera.fx, camera.fy, camera.cx, camera.cy};
  apriltag_pose_t found{};
  MarkerPose marker{estimate_tag_pose(&info, &found), Eigen::Isometry3d::Identity()};
  // A matrix is one block of memory; the library keeps its own function for that to itself.
  const std::unique_ptr<matd_t, decltype(&std::free)> rotation(found.R, std::free);
  const std::unique_ptr<matd_t, decltype(&std::free)> translation(found.t, std::free);
  if (!rotation || !translation) return {};

  marker.pose.linear() = Eigen::Map<const Eigen::Matrix<double, 3, 3, Eigen::RowMajor>>(rotation->data);
  marker.pose.translation() = Eigen::Map<const Eigen::Vector3d>(translation->data);
  if (!(marker.pose.linear().determinant() > 0)) return {};
  return marker;
}

/// Camera axes (x right, y down, z along the optical axis; metres) become those of the reports.
Data report(int32_t id, const MarkerPose& marker, const KbRad4Camera& camera) {
  Eigen::Matrix3d axes;
  axes << -1, 0, 0,  //
      0, 0, 1,       //
      0, 1, 0;
  const Eigen::Isometry3d toCamera(camera.transform().cast<double>());
  const Eigen::Isometry3d pose = toCamera.inverse() * marker.pose;

  Data data;
  data.id = id;
  data.error = marker.error;
  Eigen::Map<Eigen::Vector3f>(data.translation.data()) = (1000 * axes * pose.translation()).cast<float>();
  const Eigen::Matrix3f rotation = (axes * pose.linear()).cast<float>();
  Eigen::Map<Eigen::Vector4f>(data.rotation.data()) = Eigen::Quaternionf(rotation).normalized().coeffs();
  return data;
}

}  // namespace

cv::Rect makeRoi(const cv::Point2d& centre, const cv::Size& image, float scale) {
  const int width = static_cast<int>(image.width * scale);
  const int height = static_cast<int>(image.height * scale);
  const int x = static_cast<int>(centre.x) - width / 2;
  const int y = static_cast<int>(centre.y) - height / 2;
  return {std::clamp(x, 0, image.width - width), std::clamp(y, 0, image.height - height), width, height};
}

MarkerDetector::MarkerDetector(const Value& settings)
    : size_(checkedSize(settings.getOr("size", 0.0))),
      sizeOverrides_(sizeOverrides(settings)),
      errorFilteringDepth_(limited(settings, "error_filtering_depth", 0.5f, 0.0f, 1.0f)),
      followMarkers_(settings.getOr("roi_optimisation", false)),
      roiScale_(limited(settings, "roi_scale", 0.2f, 0.0f, 1.0f)),
      defaultRoiEnabled_(settings.getOr("default_roi_enabled", true)),
      defaultRoiScale_(limited(settings, "default_roi_scale", 0.75f, 0.0f, 1.0f)),
      family_(nullptr, nullptr),
      detector_(apriltag_detector_create(), apriltag_detector_destroy) {
  if (followMarkers_)
    VESK_LOG_INFO(console, "Fiducial ROI optimisation enabled with scale factor: {}", roiScale_);
  const Family family = familyNamed(settings.getOr<std::string>("family", "TagStandard41h12"));
  family_ = {family.create(), family.destroy};
  apriltag_detector_add_family_bits(detector_.get(), family_.get(), family.correctableBits);

  detector_->nthreads = limited(settings, "threads", 1, 1, 16);
  detector_->quad_decimate = limited(settings, "decimate", 2.0f, 0.0f, 8.0f);
  detector_->quad_sigma = limited(settings, "sigma", 0.0f, 0.0f, 1.0f);
  detector_->decode_sharpening = limited(settings, "sharpening", 0.25, 0.0, 1.0);
  detector_->refine_edges = true;
  detector_->debug = false;
}

MarkerDetector::Detections MarkerDetector::search(const cv::Mat& image) const {
  const ScopedTiming timing("detection", kWindow);
  // The library divides the image into tiles of 4 x 4 pixels and fails without a single one.
  if (std::min(image.cols, image.rows) < 4 * std::max(1.0f, detector_->quad_decimate))
    return {zarray_create(sizeof(apriltag_detection_t*)), apriltag_detections_destroy};
  // It also reads, and may blur, whole rows of memory: of a part of an image it gets a copy.
  const cv::Mat part = image.isContinuous() ? image : image.clone();
  image_u8_t pixels{part.cols, part.rows, part.cols, part.data};
  return {apriltag_detector_detect(detector_.get(), &pixels), apriltag_detections_destroy};
}

std::vector<Data> MarkerDetector::detect(const cv::Mat& image, const KbRad4Camera& camera) {
  const cv::Rect whole({}, image.size());
  const cv::Rect region = roi_ ? *roi_ & whole : whole;
  const Pinhole pinhole(camera.intrinsics, camera.height > 0 ? image.rows / camera.height : 1);
  const cv::Vec4d distortion(camera.intrinsics.k[0], camera.intrinsics.k[1], camera.intrinsics.k[2],
                             camera.intrinsics.k[3]);

  std::vector<Data> markers;
  const Detections detections = search(image(region));
  for (int i = 0; i < zarray_size(detections.get()); ++i) {
    apriltag_detection_t* detection = nullptr;
    zarray_get(detections.get(), i, &detection);
    if (errorFilteringDepth_ * 40 > detection->decision_margin) continue;

    Corners corners;
    for (size_t c = 0; c < corners.size(); ++c)
      corners[c] = {detection->p[c][0] + region.x - kPixelCentre,
                    detection->p[c][1] + region.y - kPixelCentre};
    if (!undistort(corners, pinhole, distortion)) continue;
    moveCorners(*detection, corners);

    const auto ownSize = sizeOverrides_.find(detection->id);
    const auto marker =
        estimatePose(*detection, ownSize == sizeOverrides_.end() ? size_ : ownSize->second, pinhole);
    if (!marker || (marker->error > 1e-5 && errorFilteringDepth_ > 0)) continue;
    markers.push_back(report(detection->id, *marker, camera));

    if (followMarkers_ && trackedId_.value_or(detection->id) == detection->id) {
      trackedId_ = detection->id;
      roi_ = makeRoi({detection->c[0] + region.x, detection->c[1] + region.y}, image.size(), roiScale_);
    }
  }
  if (markers.empty()) {
    trackedId_.reset();
    roi_.reset();
    if (defaultRoiEnabled_)
      roi_ = makeRoi({image.cols * 0.5, image.rows * 0.5}, image.size(), defaultRoiScale_);
  }
  return markers;
}

}  // namespace qm::fiducial
