/*
 * Exercises the calibration of a stereo pair with the legacy lens model: projecting rays to pixels
 * and back, triangulating, turning the device over, and its JSON, record and table forms.
 * equidistantCamera supplies the lens, and stereoPair gives the left and right one different
 * offsets and rotations, so that swapped cameras show. Many comparisons run over raysAcrossTheView
 * and are measured in pixels. The last tests feed in damaged records, incomplete JSON and extreme
 * numbers.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <cstring>
#include <functional>
#include <limits>
#include <opencv2/calib3d.hpp>

#include "Calibration/VeskCalibration.h"
#include "utility/Json.h"
#include "utility/Value.h"

namespace vesk {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

constexpr float kWidth = 640;
constexpr float kHeight = 480;

/// A lens whose image radius grows with the angle: `radial` is tan(x) / x as a function of x^2.
LegacyCamera equidistantCamera() {
  LegacyCamera camera;
  camera.f = camera.extrinsicF = 250;
  // These are the terms of tan(x) / x, approximately (135135 - 17325x^2 + 378x^4 - x^6) / (135135
  // - 62370x^2 + 3150x^4 - 28x^6). Dividing by 135135 makes both constant terms 1, which leaves
  // three numbers for the numerator and then three for the denominator.
  camera.radial = {-17325 / 135135.0F, 378 / 135135.0F,  -1 / 135135.0F,
                   -62370 / 135135.0F, 3150 / 135135.0F, -28 / 135135.0F};
  return camera;
}

VeskCalibration stereoPair() {
  LegacyCamera left = equidistantCamera();
  left.offset = {3, -2};
  left.tangential = {0.001F, -0.0005F};
  left.rotation = {0.02F, -0.01F, 0.005F};
  left.x0 = 2;
  LegacyCamera right = equidistantCamera();
  right.offset = {-4, 1};
  right.rotation = {-0.01F, 0.015F, 0};
  const ImageOffsets centred{-kWidth / 2, -kHeight / 2, -kWidth / 2, -kHeight / 2};
  return {kWidth, kHeight, 64.5F, 0.01F, left, right, centred, {1, 1}, true};
}

/// Rectilinear points up to 75 degrees off the axis, all around it.
std::vector<Point2> raysAcrossTheView() {
  std::vector<Point2> rays;
  // Sixteen angles times thirteen directions make 208 rays, the outermost at a distance of tan(75
  // degrees) = 3.73.
  for (int degrees = 0; degrees <= 75; degrees += 5)
    for (float turn = 0; turn < 6.28F; turn += 0.5F)
      rays.push_back(std::tan(degrees * 0.01745329F) * Point2(std::cos(turn), std::sin(turn)));
  return rays;
}

TEST(VeskCalibration, ReturnsToThePixelItCameFrom) {
  const VeskCalibration calibration = stereoPair();
  for (int camera : {0, 1})
    for (const Point2& ray : raysAcrossTheView()) {
      const Point2 pixel = calibration.RectilinearToPixel(ray, camera);
      // The ray is projected again and compared in pixels, because at 75 degrees the tangent grows
      // about 15 times as fast as the angle, and one tolerance for rays would not suit the whole
      // view.
      const Point2 back =
          calibration.RectilinearToPixel(calibration.PixelToRectilinear(pixel, camera), camera);
      EXPECT_LT((back - pixel).norm(), 0.05) << camera << " at " << ray.transpose();
    }
}

TEST(VeskCalibration, ProjectsLikeOpenCv) {
  LegacyCamera undistorted = equidistantCamera();  // by the service, into a stereographic image
  undistorted.radial = {};
  for (const LegacyCamera& camera : {equidistantCamera(), undistorted}) {
    const VeskCalibration calibration(kWidth, kHeight, 0, 0, camera, camera, {}, {1, 1}, true);
    std::vector<cv::Point3f> points;
    for (const Point2& ray : raysAcrossTheView()) points.emplace_back(ray.x(), ray.y(), 1.0F);
    std::vector<cv::Point2f> pixels;
    const cv::Matx33d matrix(camera.f, 0, 0, 0, camera.f, 0, 0, 0, 1);
    // The coefficients come from the calibration itself, so this also checks that OpenCV can use
    // them as they are.
    cv::projectPoints(points, cv::Vec3d(), cv::Vec3d(), matrix, calibration.get_distortion_coefficients(0),
                      pixels);

    for (size_t i = 0; i < points.size(); ++i) {
      const Point2 ray(points[i].x, points[i].y);
      const Point2 pixel(pixels[i].x, pixels[i].y);
      EXPECT_LT((calibration.camera(0).MapRP(ray) - pixel).norm(), 0.001) << points[i];
      EXPECT_LT((calibration.RectilinearToPixel(ray, 0) - pixel).norm(), 0.5) << points[i];
    }
  }
}

TEST(VeskCalibration, TurnsWithTheDevice) {
  const VeskCalibration upright = stereoPair();
  VeskCalibration turned = upright;
  turned.Rotate180();
  VeskCalibration restored = turned;
  restored.Rotate180();
  for (int camera : {0, 1})
    for (const Point2& ray : raysAcrossTheView()) {
      const Point2 pixel = upright.RectilinearToPixel(ray, camera);
      // Pixels count from 0, so the opposite of (3, 200) is (639 - 3, 479 - 200) = (636, 279).
      const Point2 opposite = Point2(kWidth - 1, kHeight - 1) - pixel;
      EXPECT_LT((turned.RectilinearToPixel(-ray, 1 - camera) - opposite).norm(), 0.01);
      EXPECT_LT((restored.RectilinearToPixel(ray, camera) - pixel).norm(), 0.01);
    }
}

TEST(VeskCalibration, FindsThePointThatBothCamerasSee) {
  const VeskCalibration calibration = stereoPair();
  const auto seenAt = [&](double y) {
    // Both positions are linear in y, and their slopes 0.1 and -0.05 are what triangulate_rate
    // receives below. At y = 0.5 they are 0.35 and 0.075.
    return std::pair(0.3 + 0.1 * y, 0.1 - 0.05 * y);  // xLeft and xRight
  };
  const auto [left, right] = seenAt(0.5);
  double disparity = 0;
  const Eigen::Vector3d point = calibration.triangulate(0.5, left, right, &disparity);
  EXPECT_EQ(disparity, left - right);
  EXPECT_LT((calibration.triangulate(0.5F, float(left), float(right)) - point).norm(), 0.01);
  // The point's y is its depth, and the cameras sit at x = 32.25 and x = -32.25. Both equations
  // together give a depth of 64.5 / (0.35 - 0.075) = 234.5, so x is 32.25 - 0.35 * 234.5 = -49.8
  // and z is 0.5 * 234.5 = 117.3.
  EXPECT_NEAR(-(point.x() - 64.5 / 2) / point.y(), left, 1e-9);
  EXPECT_NEAR(-(point.x() + 64.5 / 2) / point.y(), right, 1e-9);
  EXPECT_NEAR(point.z() / point.y(), 0.5, 1e-9);

  const auto [nextLeft, nextRight] = seenAt(0.5 + 1e-6);
  // The difference over a tiny step approximates the derivative. It needs double: floats near 0.5
  // are about 6e-8 apart, too coarse for a step of 1e-6.
  const Eigen::Vector3d rate = (calibration.triangulate(0.5 + 1e-6, nextLeft, nextRight) - point) / 1e-6;
  EXPECT_LT((calibration.triangulate_rate(0.5F, left, right, 0.1F, -0.05F) - rate).norm(), 0.01);
}

TEST(VeskCalibration, SurvivesTheWayThroughJsonText) {
  const VeskCalibration sent = stereoPair();
  const VeskCalibration received(kWidth, kHeight, Value::parse(WriteJson(sent.to_json())));
  for (int camera : {0, 1})
    for (const Point2& ray : raysAcrossTheView())
      EXPECT_LT((received.RectilinearToPixel(ray, camera) - sent.RectilinearToPixel(ray, camera)).norm(),
                0.05);

  // Without the detour through text nothing may be lost, so the copy must be equal, not just
  // close.
  EXPECT_TRUE(VeskCalibration(kWidth, kHeight, sent.to_json()) == sent);
}

TEST(VeskCalibration, FillsTheUndistortionTable) {
  const float size = 384;
  LegacyCamera camera;
  camera.f = camera.extrinsicF = 0.3163077F * size;
  // The centre is a fraction of the image size, less half a pixel: 0.4971802 * 384 - 0.5 = 190.42.
  camera.offset = {0.4971802F * size - 0.5F, 0.5004897F * size - 0.5F};
  camera.tangential = {-0.002836176F, -0.002399022F};
  camera.rotation = {0.01010826F, 0.004352083F, 0.002183575F};
  camera.radialSP = {0.1414761F, -0.09723432F, 0.01330157F, 0, 0, 0};
  camera.limitSP = std::numeric_limits<float>::max();
  const VeskCalibration calibration(size, size, 0, 0, camera, camera, {}, {1, 1}, false);
  std::vector<float> table(64 * 64 * 2);
  calibration.fill_undistortion_table(table.data(), 64, 64, 0);

  const struct {
    int row, column;
    // Row 0 has the large y values because y counts from the bottom. Cells (0, 0) and (63, 32)
    // match those expected of HardcodedUndistortionTable.
    double x, y;
  } cells[] = {{0, 0, 0.152475, 0.845913},   {0, 31, 0.491841, 0.972074},  {0, 63, 0.846041, 0.844428},
               {31, 0, 0.025636, 0.507303},  {31, 31, 0.476107, 0.522492}, {31, 63, 0.971642, 0.505300},
               {32, 32, 0.515520, 0.482908}, {63, 0, 0.151616, 0.153072},  {63, 32, 0.504732, 0.026050},
               {63, 63, 0.843833, 0.151566}};
  for (const auto& cell : cells) {
    const float* values = &table[2 * (64 * cell.row + cell.column)];
    EXPECT_NEAR(values[0], cell.x, 3e-6) << cell.row << ", " << cell.column;
    EXPECT_NEAR(values[1], cell.y, 3e-6) << cell.row << ", " << cell.column;
  }
}

/// Packed outside this system.
SerializedCalibration packedRecord() {
  const std::string hex =
      "4341020700105e5f000081420000003e00007a430000c03f000020c06f12833a6f1203bb334803be4751373b844df8b6"
      "c64eecbea8f4be3cd44359b900007b430000003f0000803e8fc2f53c0ad7a33c0ad7233c00007b4300002040000020c0"
      "6f12833a6f1203bb334803be4751373b844df8b6c64eecbea8f4be3cd44359b900007c430000003f0000803e8fc2f53c"
      "0ad7a33c0ad7233cc558e310";
  // The length comes from the record type, so the text must hold two hex digits for each of its
  // bytes; with a shorter one, substr or stoi would throw.
  std::array<std::uint8_t, sizeof(SerializedCalibration)> bytes;
  for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = std::stoi(hex.substr(2 * i, 2), nullptr, 16);
  SerializedCalibration record;
  std::memcpy(static_cast<void*>(&record), bytes.data(), bytes.size());
  return record;
}

VeskCalibration load(const SerializedCalibration& record) {
  return {kWidth, kHeight, record, {-320, -240, -321, -241}, {1, 2}};
}

TEST(VeskCalibration, LoadsTheRecordOfACamera) {
  const VeskCalibration calibration = load(packedRecord());
  EXPECT_EQ(calibration.get_baseline(), 64500);
  const LegacyCamera& right = calibration.camera(1);
  EXPECT_EQ(right.f, 251);
  EXPECT_EQ(right.offset, Point2(2.5, -2.5));
  EXPECT_THAT(right.tangential, ElementsAre(0.001F, -0.002F));
  EXPECT_EQ(right.radial[5], -0.0002072F);
  EXPECT_EQ(right.extrinsicF, 252);
  EXPECT_THAT(right.rotation, ElementsAre(0.03F, 0.02F, 0.01F));
  // The JSON starts with the last number of the camera's rotation, so the order differs between
  // the two.
  EXPECT_THAT(calibration.to_json()["right"]["extrinsics"]["rotation"][0].as<float>(), 0.01F);

  EXPECT_TRUE(load(calibration.to_record()) == calibration);
  EXPECT_EQ(calibration.to_blob().data.size(), 180);

  const std::vector<float> tensor = calibration.as_vector();
  // Three numbers come first, then 34 for each camera: 3 + 2 * 34 = 71. The right camera therefore
  // starts at 3 + 34 = 37.
  ASSERT_EQ(tensor.size(), 71);
  EXPECT_THAT(std::vector<float>(tensor.begin(), tensor.begin() + 3), ElementsAre(0.5F, 64.5F, 1));
  EXPECT_THAT(std::vector<float>(tensor.begin() + 37, tensor.begin() + 47),
              ElementsAre(-321, -241, 251, 0.03F, 0.02F, 0.01F, 0.5F, 0.25F, 2.5F, -2.5F));
}

TEST(VeskCalibration, RefusesDamagedRecords) {
  const auto refusal = [](const SerializedCalibration& record) -> std::string {
    try {
      load(record);
      // An empty answer means that the record was loaded, which fails the HasSubstr checks below.
      return "";
    } catch (const calibration_exception& error) {
      return error.what();
    }
  };
  SerializedCalibration record = packedRecord();
  record.version = 129;
  // The checksum is tested before the version, so the wrong version is reported only once the
  // checksum has been written anew.
  EXPECT_THAT(refusal(record), HasSubstr("checksum"));
  writeCalibrationChecksum(record);
  EXPECT_THAT(refusal(record), HasSubstr("version"));
  record.signature[0] = 'B';
  EXPECT_THAT(refusal(record), HasSubstr("signature"));
}

TEST(VeskCalibration, RefusesIncompleteJson) {
  const Value good = stereoPair().to_json();
  // Each change breaks one thing, from the type of the whole value down to a list that is one
  // number short. The constructor has to refuse it rather than fill the gap, as KbRad4 does for
  // missing distortion terms.
  const auto refused = [&](const std::function<void(Value&)>& damage) {
    Value json = good;
    damage(json);
    EXPECT_ANY_THROW(VeskCalibration(kWidth, kHeight, json)) << WriteJson(json);
  };
  refused([](Value& json) { json = Value::Array{1, 2}; });
  refused([](Value& json) { json["name"] = "fisheye"; });
  refused([](Value& json) { json["img_scale"] = Value::Array{1}; });
  refused([](Value& json) { json["right"] = Value(); });
  refused([](Value& json) { json["right"]["img_offset"] = 5; });
  refused([](Value& json) { json["left"]["intrinsics"]["radial"].asArray().pop_back(); });
  refused([](Value& json) { json["left"]["extrinsics"].asHash().erase("rotation"); });
}

/// Peers and recordings decide about these numbers: the results may be useless, but not harmful.
TEST(VeskCalibration, BearsAnyNumbers) {
  const float nan = std::nanf("");
  const float infinity = std::numeric_limits<float>::infinity();
  for (const float odd : {nan, infinity, -infinity, 0.0F, 1e38F, -1e-38F}) {
    // Only the left camera gets the odd number, in its focal lengths, x0 and two denominator
    // terms. The results are not looked at: the loop passes when every call returns, even for the
    // camera indices -1 and 2.
    LegacyCamera camera = equidistantCamera();
    camera.f = camera.extrinsicF = camera.x0 = odd;
    camera.radial[3] = camera.radial[5] = odd;
    VeskCalibration calibration(0, odd, odd, 1, camera, equidistantCamera(), {odd, odd, 0, 0}, {odd, 1},
                                true);
    calibration.Rotate180();
    calibration.as_vector();
    calibration.get_baseline();
    for (int index : {-1, 0, 1, 2}) {
      calibration.PixelToRectilinear({odd, 1}, index);
      calibration.RectilinearToPixel({odd, 1}, index);
    }
  }
  // Converting NaN to an integer is undefined in C++, so the baseline needs a fixed answer for it,
  // the smallest int.
  EXPECT_EQ(VeskCalibration(0, 0, nan, 0, {}, {}, {}, {}, true).get_baseline(),
            std::numeric_limits<int>::min());
}

}  // namespace
}  // namespace vesk
