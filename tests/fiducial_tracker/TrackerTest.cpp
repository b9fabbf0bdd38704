#include <apriltag/tagStandard41h12.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <stdlib.h>

#include <Eigen/Geometry>
#include <filesystem>
#include <fstream>
#include <future>
#include <opencv2/calib3d.hpp>
#include <opencv2/imgproc.hpp>

#include "Calibration/FlatCalibration.h"
#include "Calibration/KbRad4.h"
#include "fiducial_tracker/MarkerDetector.h"
#include "fiducial_tracker/Tracker.h"
#include "support/UserFolder.h"

namespace qm::fiducial {
namespace {

using namespace std::chrono_literals;
using testing::IsEmpty;
using testing::SizeIs;
using vesk::Value;

constexpr int kId = 7;
constexpr float kSize = 0.06f;

/// Two cameras, built in upside down to one another.
std::vector<KbRad4Camera> cameras() {
  KbRad4Camera first;
  first.intrinsics = {412.5f, 410.25f, 318.5f, 241.75f, 0, {0.21f, -0.13f, 0.042f, -0.0061f}};
  first.width = 640;
  first.height = 480;

  KbRad4Camera second = first;
  second.intrinsics.cx = 325;
  Eigen::Isometry3f transform(Eigen::Translation3f(0.064f, 0.002f, 0.001f));
  transform.rotate(Eigen::AngleAxisf(3.1f, Eigen::Vector3f(0.02f, 0.01f, 1).normalized()));
  second.set_transform(transform.matrix());
  return {first, second};
}

Eigen::Isometry3d placed(const Eigen::Vector3d& position, double pitch, double yaw) {
  Eigen::Isometry3d pose(Eigen::Translation3d{position});
  pose.rotate(Eigen::AngleAxisd(pitch, Eigen::Vector3d::UnitX()));
  pose.rotate(Eigen::AngleAxisd(yaw, Eigen::Vector3d::UnitY()));
  return pose;
}

/// What the camera sees of a marker: each of its cells, projected by OpenCV.
cv::Mat picture(const KbRad4Camera& camera, const Eigen::Isometry3d& marker) {
  static apriltag_family_t* const family = tagStandard41h12_create();
  cv::setNumThreads(1);  // the thread sanitizer can't see into OpenCV's own
  constexpr int kFiner = 8;
  constexpr int kShift = 4;
  const Eigen::Isometry3d pose = Eigen::Isometry3d(camera.transform().cast<double>()) * marker;
  const Eigen::AngleAxisd turn(pose.linear());
  const Eigen::Vector3d rotation = turn.angle() * turn.axis();
  const auto& [fx, fy, cx, cy, skew, k] = camera.intrinsics;

  const cv::Size size(static_cast<int>(camera.width), static_cast<int>(camera.height));
  cv::Mat fine(size * kFiner, CV_8U, cv::Scalar(180));
  image_u8_t* cells = apriltag_to_image(family, kId);
  const double cell = kSize / family->width_at_border;
  for (int y = 0; y < cells->height; ++y) {
    for (int x = 0; x < cells->width; ++x) {
      std::vector<cv::Point3d> outline;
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
      for (const cv::Point2d& pixel : pixels)
        corners.emplace_back(((pixel + cv::Point2d(0.5, 0.5)) * kFiner - cv::Point2d(0.5, 0.5)) *
                             (1 << kShift));
      cv::fillConvexPoly(fine, corners, cells->buf[y * cells->stride + x] ? 220 : 30, cv::LINE_8, kShift);
    }
  }
  free(cells->buf);
  free(cells);
  cv::Mat image;
  cv::resize(fine, image, size, 0, 0, cv::INTER_AREA);
  return image;
}

/// Within a millimetre and a degree.
void expectAt(const Data& found, const Eigen::Isometry3d& marker) {
  Eigen::Matrix3d axes;  // x left, y along the optical axis, z down
  axes << -1, 0, 0, 0, 0, 1, 0, 1, 0;
  const Eigen::Vector3d position = 1000 * axes * marker.translation();
  const Eigen::Quaternionf rotation((axes * marker.linear()).cast<float>());
  EXPECT_EQ(found.id, kId);
  EXPECT_LT((Eigen::Vector3f(found.translation.data()).cast<double>() - position).norm(), 1);
  EXPECT_LT(Eigen::Quaternionf(found.rotation.data()).angularDistance(rotation), M_PI / 180);
}

TEST(MarkerDetector, FindsMarkersWhereTheyAre) {
  for (const KbRad4Camera& camera : cameras()) {
    for (const bool follow : {false, true}) {
      MarkerDetector detector(Value::Hash{{"size", kSize}, {"roi_optimisation", follow}, {"roi_scale", 0.4}});
      for (const double step : {0.0, 0.01, 0.02, 0.03}) {
        const auto marker = placed({0.08 + step, 0.05 - step, 0.25}, 0.4, 10 * step);
        const auto found = detector.detect(picture(camera, marker), camera);
        ASSERT_THAT(found, SizeIs(1)) << step;
        expectAt(found[0], marker);
      }
    }

    KbRad4Camera large = camera;
    for (float* length : {&large.width, &large.height, &large.intrinsics.fx, &large.intrinsics.fy,
                          &large.intrinsics.cx, &large.intrinsics.cy})
      *length *= 2;
    const auto marker = placed({0.08, 0.05, 0.25}, 0.4, 0);
    const auto found = MarkerDetector(Value::Hash{{"size", kSize}}).detect(picture(large, marker), camera);
    ASSERT_THAT(found, SizeIs(1));
    expectAt(found[0], marker);
  }
}

TEST(MarkerDetector, LooksWhereItFoundOne) {
  const cv::Size image(640, 480);
  EXPECT_EQ(makeRoi({5, 470}, image, 0.2f), cv::Rect(0, 384, 128, 96));
  EXPECT_EQ(makeRoi({320, 240}, image, 0.75f), cv::Rect(80, 60, 480, 360));

  const KbRad4Camera camera = cameras()[0];
  const cv::Mat left = picture(camera, placed({-0.1, 0, 0.3}, 0, 0));
  const cv::Mat right = picture(camera, placed({0.1, 0, 0.3}, 0, 0));
  MarkerDetector detector(Value::Hash{{"size", kSize}, {"roi_optimisation", true}, {"roi_scale", 0.3}});
  EXPECT_THAT(detector.detect(left, camera), SizeIs(1));
  EXPECT_THAT(detector.detect(right, camera), IsEmpty());
  EXPECT_THAT(detector.detect(right, camera), SizeIs(1));

  MarkerDetector nowhere(Value::Hash{{"size", kSize}, {"roi_optimisation", true}, {"roi_scale", 0}});
  EXPECT_THAT(nowhere.detect(left, camera), SizeIs(1));
  EXPECT_THAT(nowhere.detect(left, camera), IsEmpty());
}

class TrackerTest : public testing::Test {
 protected:
  void configure(const std::string& settings) const {
    std::ofstream(folder / "hand_tracker_config.json") << settings;
  }

  const vesk::test::UserFolder folder;
};

TEST_F(TrackerTest, ReportsMarkersFromItsOwnThread) {
  configure(R"({"fiducial_tracker": {"size": 0.03, "tag_size_overrides": [[7, 0.06], [8]]}})");
  std::promise<std::vector<Data>> reported;
  int reports = 0;
  Tracker tracker(3, [&](std::vector<Data> markers) {
    if (++reports == 1) throw std::runtime_error("busy");
    reported.set_value(std::move(markers));
  });
  EXPECT_EQ(tracker.deviceId(), 3);

  const auto marker = placed({0, 0, 0.25}, 0.4, -0.3);
  const cv::Mat image = picture(cameras()[1], marker);
  const auto other = std::make_shared<vesk::FlatCalibration>(std::vector<float>(), "flat");
  const auto calibration = std::make_shared<KbRad4>(cameras());
  tracker.setInverted(true);
  tracker.process(std::make_shared<EventIn>(other, image, 1));
  std::future<std::vector<Data>> result = reported.get_future();
  while (result.wait_for(100ms) != std::future_status::ready)
    tracker.process(std::make_shared<EventIn>(calibration, image, 2));

  const std::vector<Data> markers = result.get();
  ASSERT_THAT(markers, SizeIs(1));
  EXPECT_EQ(markers[0].timestamp, 2);
  expectAt(markers[0], marker);
}

TEST_F(TrackerTest, RefusesUnfitSettings) {
  const auto failure = [] {
    try {
      Tracker(1, nullptr);
      return std::string();
    } catch (const std::exception& error) {
      return std::string(error.what());
    }
  };
  EXPECT_EQ(failure(), "Fiducial tracker constructor: No config data");
  for (const auto& [settings, message] : {
           std::pair("{", "Fiducial tracker constructor: No config data"),
           {R"({"other": 1})", "Fiducial tracker constructor: No config data"},
           {R"({"fiducial_tracker": {}})", "Fiducial tracker constructor: Tag size must be specified"},
           {R"({"fiducial_tracker": {"size": 0}})",
            "Fiducial tracker constructor: Tag size must be specified"},
           {R"({"fiducial_tracker": {"size": 1, "family": "tag36h11"}})", "Unsupported tag family requested"},
           {R"({"fiducial_tracker": {"size": 1, "tag_size_overrides": [3]}})", "Type is not array"},
       }) {
    configure(settings);
    EXPECT_EQ(failure(), message) << settings;
  }
}

}  // namespace
}  // namespace qm::fiducial
