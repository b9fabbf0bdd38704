/*
 * Checks a fisheye calibration of up to three cameras against OpenCV, its own inverse and numbers
 * worked out by hand. Many tests start from kLeft, let Placed give a second camera its pose and
 * let Pair join the two. Rays then go to pixels and back, and the calibration goes through its
 * blob, JSON and record forms or is turned over. Camera 0 is the reference: the second camera's
 * rotation and translation take points from camera 0's frame into its own.
 */
#include <gmock/gmock.h>

#include <Eigen/Geometry>
#include <opencv2/calib3d.hpp>

#include "Calibration/KbRad4.h"
#include "Calibration/LegacyConvention.h"
#include "utility/Json.h"

namespace qm {
namespace {

using vesk::Matrix4;
using vesk::Value;

const KbRad4Camera kLeft{{412.5F, 410.25F, 318.5F, 241.75F, 0, {0.21F, -0.13F, 0.042F, -0.0061F}},
                         {1, 0, 0, 0, 1, 0, 0, 0, 1},
                         {0, 0, 0},
                         640,
                         480};

KbRad4Camera Placed(const cv::Vec3f& rotation, const std::array<float, 3>& translation) {
  KbRad4Camera camera = kLeft;
  cv::Matx33f matrix;
  cv::Rodrigues(rotation, matrix);
  // Matx keeps its values row by row, so rotation receives them in that order. The length of the
  // Rodrigues vector is the angle in radians, its direction the axis.
  std::copy_n(matrix.val, 9, camera.rotation.begin());
  camera.translation = translation;
  return camera;
}

KbRad4 Pair(const KbRad4Camera& right) {
  KbRad4Camera other = right;
  // With 500 instead of 412.5, mixing up the two cameras changes the results.
  other.intrinsics.fx = 500;
  return KbRad4(std::vector{kLeft, other});
}

double Difference(const cv::Mat& a, const cv::Mat& b) { return cv::norm(a, b, cv::NORM_INF); }

TEST(KbRad4, ProjectsRaysLikeOpenCv) {
  const KbRad4 calibration(std::vector{kLeft});
  const KbRad4Intrinsics& in = kLeft.intrinsics;
  // Steps of 0.25 are exact in binary, so the loops reach 4 itself: 33 by 33 rays, with the
  // corners about 80 degrees off the axis.
  for (float x = -4; x <= 4; x += 0.25F) {
    for (float y = -4; y <= 4; y += 0.25F) {
      std::vector<cv::Vec2f> expected;
      cv::fisheye::projectPoints(std::vector{cv::Vec3f(x, y, 1)}, expected, cv::Vec3d(), cv::Vec3d(),
                                 cv::Matx33d(in.fx, 0, in.cx, 0, in.fy, in.cy, 0, 0, 1),
                                 cv::Vec4d(in.k[0], in.k[1], in.k[2], in.k[3]));
      const vesk::Point2 pixel = calibration.RectilinearToPixel({x, y}, 0);
      ASSERT_NEAR(pixel.x(), expected[0][0], 1e-3) << x << ", " << y;
      ASSERT_NEAR(pixel.y(), expected[0][1], 1e-3) << x << ", " << y;
    }
  }
}

TEST(KbRad4, FindsTheRayOfAPixelHoweverTheCameraIsBuiltIn) {
  const vesk::Point2 ray(0.75F, -1.5F);
  // No turn, a slight tilt, and a half turn about the viewing axis, which makes the calibration
  // turn its pixels; the inverse has to undo that as well as the skew.
  for (const cv::Vec3f& rotation : {cv::Vec3f(), {0.1F, -0.2F, 0.05F}, {0, 0, 3.14159F}}) {
    KbRad4Camera right = Placed(rotation, {});
    right.intrinsics.skew = 0.01F;
    const KbRad4 calibration = Pair(right);
    for (const int camera : {0, 1}) {
      const vesk::Point2 pixel = calibration.RectilinearToPixel(ray, camera);
      EXPECT_LT((calibration.PixelToRectilinear(pixel, camera) - ray).norm(), 1e-4) << rotation << camera;
    }
  }
}

TEST(KbRad4, SurvivesItsBinaryJsonAndRecordForms) {
  const KbRad4 original = Pair(Placed({0.01F, -0.02F, 0.03F}, {-0.04F, 0.001F, 0.002F}));
  const std::vector<std::uint8_t> blob = original.to_blob().data;
  // The blob and the in-memory JSON must give back the same bytes. Going through text or the
  // record may round, so the later checks allow a small difference.
  EXPECT_EQ(KbRad4(blob).to_blob().data, blob);
  EXPECT_EQ(KbRad4(640, 480, original.to_json()).to_blob().data, blob);

  const KbRad4 received(640, 480, Value::parse(vesk::WriteJson(original.to_json())));
  const vesk::Point2 ray(2.5F, -1.5F);
  EXPECT_LT((received.RectilinearToPixel(ray, 1) - original.RectilinearToPixel(ray, 1)).norm(), 0.05);

  const vesk::SerializedCalibration record = original.Serialize();
  EXPECT_TRUE(vesk::verifyCalibrationChecksum(record));
  const std::vector<float> reread = KbRad4(640, 480, record).as_vector();
  EXPECT_THAT(reread, testing::Pointwise(testing::FloatNear(1e-4F), original.as_vector()));
}

TEST(KbRad4, RefusesBlobsOfTheWrongSize) {
  const auto blob = [](std::uint64_t count, std::size_t size) {
    std::vector<std::uint8_t> bytes(size);
    std::memcpy(bytes.data(), &count, std::min(size, sizeof(count)));
    return bytes;
  };
  // A camera takes 92 bytes after the eight of the count: two need 184, and a blob of 100 leaves
  // 100 - 8 = 92. For 2^62 cameras the product is 23 * 2^64, which wraps to 0 and equals the 0
  // bytes that follow, so comparing the sizes alone would let it pass.
  const std::vector<std::pair<std::vector<std::uint8_t>, std::string>> cases{
      {blob(1, 7), "Bad size in KbRad4 deserialisation"},
      {blob(0, 8), "Bad size in KbRad4 deserialisation, zero sized calibration not allowed"},
      {blob(2, 100), "Bad size in KbRad4 deserialisation, expected 184 bytes got 92"},
      {blob(std::uint64_t{1} << 62, 8), "Bad size in KbRad4 deserialisation, expected 0 bytes got 0"},
  };
  for (const auto& [bytes, message] : cases) {
    try {
      KbRad4 calibration(bytes);
      ADD_FAILURE() << "accepted: " << message;
    } catch (const std::runtime_error& error) {
      EXPECT_EQ(error.what(), message);
    }
  }
}

TEST(KbRad4, ReadsSparseJsonAndAnyNumberOfCameras) {
  // A number may come as a string, and missing distortion terms read as zeros.
  const Value json = Value::parse(
      R"({"cameras": [{"calibration": {"intrinsics": {"affine": {"fx": "412.5"}}}}],
          "vesk_legacy_transform": {"translation": {"tx": 7}}})");
  const KbRad4 one(640, 480, json);
  EXPECT_EQ(one.cameras()[0].intrinsics.fx, 412.5F);
  EXPECT_EQ(one.cameras()[0].intrinsics.k, (std::array<float, 4>{}));
  EXPECT_EQ(one.get_baseline(), 0);
  EXPECT_EQ((*one.get_transform_to(vesk::CoordinateFrame::VeskLegacy))(0, 3), 7);
  EXPECT_THROW(one.get_stereographic_map(0), std::runtime_error);
  EXPECT_THROW(one.Serialize(), std::runtime_error);
  EXPECT_THROW(one.RectilinearToPixel({0, 0}, 1), std::out_of_range);
  EXPECT_THROW(one.get_extrinsic_matrix(-1), std::runtime_error);

  const KbRad4 none(640, 480, Value::parse(R"({"cameras": []})"));
  EXPECT_EQ(none.as_vector(), std::vector<float>{0});
  EXPECT_EQ(none.GetTransformToVeskLegacy(), std::nullopt);
  for (const char* text :
       {"{}", "[]", R"({"cameras": [5]})", R"({"cameras": [], "vesk_legacy_transform": 1})"})
    EXPECT_THROW(KbRad4(640, 480, Value::parse(text)), std::exception) << text;
}

TEST(KbRad4, TurnsTheIntrinsicsOfCamerasBuiltInTurned) {
  KbRad4Camera left = kLeft;
  left.intrinsics.cx = 320;
  left.intrinsics.cy = 240;
  KbRad4Camera right = left;
  right.rotation = {-1, 0, 0, 0, -1, 0, 0, 0, 1};
  const KbRad4 turned({left, right});
  EXPECT_EQ(turned.get_camera_rotation(0), 2);
  EXPECT_EQ(turned.get_camera_rotation(1), 1);
  EXPECT_EQ(turned.get_camera_rotation(2), 0);
  // The axis meets the sensor at (320, 240). Camera 0 reports it at (cy, 639 - cx) = (240, 319)
  // and camera 1 at (479 - cy, cx) = (239, 320), quarter turns in opposite directions. Passing
  // false keeps the sensor's own pixel.
  EXPECT_EQ(turned.RectilinearToPixel({0, 0}, 0), vesk::Point2(240, 319));
  EXPECT_EQ(turned.RectilinearToPixel({0, 0}, 1), vesk::Point2(239, 320));
  EXPECT_EQ(turned.RectilinearToPixel({0, 0}, 1, false), vesk::Point2(320, 240));

  // A third camera switches the turning off, and so does a rotation of 2.94 rad, which is 168
  // degrees and too far from a half turn.
  EXPECT_EQ(KbRad4({left, right, right}).get_camera_rotation(0), 0);
  EXPECT_EQ(Pair(Placed({0, 0, 2.94F}, {})).get_camera_rotation(0), 0);
}

TEST(KbRad4, LooksMidwayBetweenItsCameras) {
  const KbRad4 parallel = Pair(Placed({}, {-0.0625F, 0, 0}));
  Matrix4 expected = Matrix4::Identity();
  // Half of the distance between the cameras, in thousandths: 0.0625 * 1000 / 2 = 31.25. The
  // baseline below counts millionths, hence 62500.
  expected(0, 3) = 31.25F;
  EXPECT_TRUE(parallel.GetTransformToVeskLegacy()->isApprox(expected))
      << *parallel.GetTransformToVeskLegacy();
  EXPECT_EQ(parallel.get_baseline(), 62500);
  const auto [x, y] = parallel.get_stereographic_map(1);
  EXPECT_NEAR(x.at<float>(192, 192), kLeft.intrinsics.cx, 1e-3);
  EXPECT_NEAR(y.at<float>(192, 192), kLeft.intrinsics.cy, 1e-3);

  // Camera 1 looks 0.2 rad further down: the common direction lies 0.1 rad below camera 0's axis.
  const auto [tilted_x, tilted_y] = Pair(Placed({0.2F, 0, 0}, {-0.04F, 0, 0})).get_stereographic_map(0);
  const vesk::Point2 below = parallel.RectilinearToPixel({0, std::tan(0.1F)}, 0);
  EXPECT_NEAR(tilted_x.at<float>(192, 192), below.x(), 1e-3);
  EXPECT_NEAR(tilted_y.at<float>(192, 192), below.y(), 1e-3);
}

/// What a camera saw at a pixel, the other one sees at the opposite pixel once the device is upside down.
/// Where the sensors are built in turned, it sees it at the same pixel.
TEST(KbRad4, TurnsWithTheDevice) {
  for (const float built_in : {0.0F, 3.14F}) {
    const KbRad4 upright = Pair(Placed({0.01F, -0.02F, built_in}, {-0.04F, 0.001F, 0.002F}));
    KbRad4 turned = upright;
    turned.Rotate180();
    EXPECT_EQ(turned.reorient_when_inverted(), built_in == 0);
    EXPECT_EQ(turned.reorient_when_inverted(), upright.reorient_when_inverted());

    const Eigen::Vector3f point(0.05F, -0.03F, 0.4F);  // from camera 0
    // Takes a point from camera 0's frame into the camera's own and projects it. project expects
    // the depth second, so y and z change places.
    const auto seen = [](const KbRad4& calibration, int camera, const Eigen::Vector3f& point) {
      const Eigen::Vector4f at = calibration.cameras()[camera].transform() * point.homogeneous();
      return calibration.project(camera, {at.x(), at.z(), at.y()}, false);
    };
    const Matrix4 to_second = upright.cameras()[1].transform();
    // Turning the device swaps the cameras, so the point has to be given from the former camera 1.
    // With upright sensors the new frame is also turned by half about the viewing axis, which
    // negates x and y.
    Eigen::Vector3f turned_point = (to_second * point.homogeneous()).head<3>();
    if (built_in == 0) turned_point.head<2>() *= -1;
    const vesk::Point2 last(kLeft.width - 1, kLeft.height - 1);
    for (const int camera : {0, 1}) {
      const vesk::Point2 before = seen(upright, 1 - camera, point);
      const vesk::Point2 expected = built_in == 0 ? vesk::Point2(last - before) : before;
      EXPECT_LT((seen(turned, camera, turned_point) - expected).norm(), 0.01) << camera << built_in;
    }
  }
}

TEST(KbRad4, TurnsACopyWithoutTouchingTheOriginal) {
  const KbRad4 original = Pair(Placed({0.01F, -0.02F, 0.03F}, {-0.04F, 0.001F, 0.002F}));
  // Copies of a cv::Mat share their pixels, so only a clone can show whether turning the copy
  // wrote into the original's map.
  const cv::Mat before = original.get_stereographic_map(0)[0].clone();
  KbRad4 turned = original;
  turned.Rotate180();
  EXPECT_GT(Difference(turned.get_stereographic_map(0)[0], before), 1);
  EXPECT_EQ(Difference(original.get_stereographic_map(0)[0], before), 0);

  turned.Rotate180();
  EXPECT_THAT(turned.as_vector(), testing::Pointwise(testing::FloatNear(1e-4F), original.as_vector()));
}

}  // namespace
}  // namespace qm
