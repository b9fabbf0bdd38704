/*
 * Finds drawn markers and compares their id and pose with those they were drawn from. The detector
 * is called directly, with and without a search region that follows the last find. The tracker is
 * tested through its settings file, which has to be written before construction, and through the
 * callback that receives its markers.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <future>

#include "Calibration/FlatCalibration.h"
#include "Calibration/KbRad4.h"
#include "fiducial_tracker/MarkerDetector.h"
#include "fiducial_tracker/Pictures.h"
#include "fiducial_tracker/Tracker.h"
#include "support/UserFolder.h"

namespace qm::fiducial {
namespace {

using namespace std::chrono_literals;
using testing::IsEmpty;
using testing::SizeIs;
using vesk::Value;

/// Two cameras, built in upside down to one another.
std::vector<KbRad4Camera> cameras() {
  KbRad4Camera first;
  first.intrinsics = {412.5f, 410.25f, 318.5f, 241.75f, 0, {0.21f, -0.13f, 0.042f, -0.0061f}};
  first.width = 640;
  first.height = 480;

  KbRad4Camera second = first;
  second.intrinsics.cx = 325;
  // The cameras sit 64 mm apart, and 3.1 radians about a slightly tilted axis is just short of a
  // half turn.
  Eigen::Isometry3f transform(Eigen::Translation3f(0.064f, 0.002f, 0.001f));
  transform.rotate(Eigen::AngleAxisf(3.1f, Eigen::Vector3f(0.02f, 0.01f, 1).normalized()));
  second.set_transform(transform.matrix());
  return {first, second};
}

/// Within a millimetre and a degree.
void expectAt(const Data& found, const Eigen::Isometry3d& marker) {
  // Results come in millimetres and in other axes than the drawing's: a marker at (0.08, 0.05,
  // 0.25) is expected at (-80, 250, 50). The matrix has determinant 1, so it is a true rotation
  // and the product below can become a quaternion.
  Eigen::Matrix3d axes;  // x left, y along the optical axis, z down
  axes << -1, 0, 0, 0, 0, 1, 0, 1, 0;
  const Eigen::Vector3d position = 1000 * axes * marker.translation();
  const Eigen::Quaternionf rotation((axes * marker.linear()).cast<float>());
  EXPECT_EQ(found.id, kId);
  EXPECT_LT((Eigen::Vector3f(found.translation.data()).cast<double>() - position).norm(), 1);
  // Eigen reads the four numbers as x, y, z, w, so found.rotation has to be stored in that order.
  EXPECT_LT(Eigen::Quaternionf(found.rotation.data()).angularDistance(rotation), M_PI / 180);
}

TEST(MarkerDetector, FindsMarkersWhereTheyAre) {
  for (const KbRad4Camera& camera : cameras()) {
    for (const bool follow : {false, true}) {
      // One detector serves all the steps, so with the optimisation on, each search depends on the
      // find before it. The marker moves 1 cm along x and y and turns 0.1 radians per step.
      MarkerDetector detector(Value::Hash{{"size", kSize}, {"roi_optimisation", follow}, {"roi_scale", 0.4}});
      for (const double step : {0.0, 0.01, 0.02, 0.03}) {
        const auto marker = placed({0.08 + step, 0.05 - step, 0.25}, 0.4, 10 * step);
        const auto found = detector.detect(picture(camera, marker), camera);
        ASSERT_THAT(found, SizeIs(1)) << step;
        expectAt(found[0], marker);
      }
    }

    // The picture is 1280 by 960, but the detector gets the calibration for 640 by 480 and must
    // still find the same pose. Focal lengths and centre scale with the image; the distortion acts
    // on angles and stays.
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
  // The region is a fraction of the image, 0.2 * 640 = 128 by 0.2 * 480 = 96. Centred on (5, 470)
  // it would begin at -59 and end at 518, so it is shifted inside, not cut.
  EXPECT_EQ(makeRoi({5, 470}, image, 0.2f), cv::Rect(0, 384, 128, 96));
  EXPECT_EQ(makeRoi({320, 240}, image, 0.75f), cv::Rect(80, 60, 480, 360));

  const KbRad4Camera camera = cameras()[0];
  const cv::Mat left = picture(camera, placed({-0.1, 0, 0.3}, 0, 0));
  const cv::Mat right = picture(camera, placed({0.1, 0, 0.3}, 0, 0));
  MarkerDetector detector(Value::Hash{{"size", kSize}, {"roi_optimisation", true}, {"roi_scale", 0.3}});
  EXPECT_THAT(detector.detect(left, camera), SizeIs(1));
  // The search is still confined to the region around the left marker. This miss lifts the limit,
  // so the same picture succeeds on the next call.
  EXPECT_THAT(detector.detect(right, camera), IsEmpty());
  EXPECT_THAT(detector.detect(right, camera), SizeIs(1));

  MarkerDetector nowhere(Value::Hash{{"size", kSize}, {"roi_optimisation", true}, {"roi_scale", 0}});
  EXPECT_THAT(nowhere.detect(left, camera), SizeIs(1));
  // A scale of zero leaves an empty region after the first find, which must give no markers and no
  // error.
  EXPECT_THAT(nowhere.detect(left, camera), IsEmpty());
}

class TrackerTest : public testing::Test {
 protected:
  void configure(const std::string& settings) const {
    // The temporary stream closes at the end of the statement, so the file is complete before a
    // tracker is built.
    std::ofstream(folder / "hand_tracker_config.json") << settings;
  }

  const vesk::test::UserFolder folder;
};

TEST_F(TrackerTest, ReportsMarkersFromItsOwnThread) {
  // Marker 7 was drawn 0.06 wide, so only its override gives the right distance; the default of
  // 0.03 would halve it. The entry for 8 lacks a size and must not prevent construction.
  configure(R"({"fiducial_tracker": {"size": 0.03, "tag_size_overrides": [[7, 0.06], [8]]}})");
  std::promise<std::vector<Data>> reported;
  int reports = 0;
  Tracker tracker(3, [&](std::vector<Data> markers, const EventIn& event) {
    // A callback that throws must not end the tracker's work: the promise is fulfilled by a later
    // report.
    if (++reports == 1) throw std::runtime_error("busy");
    EXPECT_EQ(event.timestamp, 2);
    reported.set_value(std::move(markers));
  });
  EXPECT_EQ(tracker.deviceId(), 3);

  const auto marker = placed({0, 0, 0.25}, 0.4, -0.3);
  const cv::Mat image = picture(cameras()[0], marker);
  // A calibration of another type, which goes in first with timestamp 1.
  const auto other = std::make_shared<vesk::FlatCalibration>(std::vector<float>(), "flat");
  const auto calibration = std::make_shared<KbRad4>(cameras());
  tracker.process(std::make_shared<EventIn>(other, image, 1));
  std::future<std::vector<Data>> result = reported.get_future();
  // Keeps sending, as the first report is lost to the exception and one picture would not be
  // enough.
  while (result.wait_for(100ms) != std::future_status::ready)
    tracker.process(std::make_shared<EventIn>(calibration, image, 2));

  const std::vector<Data> markers = result.get();
  ASSERT_THAT(markers, SizeIs(1));
  EXPECT_EQ(markers[0].timestamp, 2);
  expectAt(markers[0], marker);
}

TEST_F(TrackerTest, RefusesUnfitSettings) {
  // Returns an empty string if construction succeeds, which matches none of the messages expected
  // below.
  const auto failure = [] {
    try {
      Tracker(1, nullptr);
      return std::string();
    } catch (const std::exception& error) {
      return std::string(error.what());
    }
  };
  // No settings file has been written at this point.
  EXPECT_EQ(failure(), "Fiducial tracker constructor: No config data");
  // Each row overwrites the settings of the one before. Broken JSON and a missing section give the
  // same message, and a size of zero counts as unspecified. The first row names std::pair so that
  // the braces after it have a type.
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
