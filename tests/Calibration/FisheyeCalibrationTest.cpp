/*
 * Checks the fisheye model against itself, against OpenCV and with broken input. One pair of
 * unlike cameras serves the tests, so that mixing up left and right shows. Pixels go to rays and
 * back, the lookup table is compared with OpenCV's maps, and the JSON and blob forms are read
 * again.
 */
#include <gmock/gmock.h>

#include <opencv2/calib3d.hpp>
#include <opencv2/imgproc.hpp>

#include "Calibration/FisheyeCalibration.h"
#include "utility/Json.h"

namespace vesk {
namespace {

// The numbers count 1 + 11 + 11 = 23, the tensor's length below. The right camera has no rotation,
// which the table test relies on when it gives OpenCV the identity.
const FisheyeCalibrationData kData{
    64.5F,
    {210, 212, 318, 238, {0.05F, -0.02F, 0.004F, -0.001F}, {0.02F, -0.01F, 0.03F}},
    {209, 211, 322, 241, {0.04F, -0.01F, 0.003F, -0.002F}, {}}};

TEST(FisheyeCalibration, MapsPixelsToRaysAndBack) {
  const FisheyeCalibration calibration(640, 480, kData);
  // Index 7 belongs to neither camera and must still map both ways consistently instead of
  // failing.
  for (const int camera : {0, 1, 7}) {
    for (const Point2& pixel : {Point2(318, 238), Point2(60, 50), Point2(500, 400)}) {
      const Point2 ray = calibration.PixelToRectilinear(pixel, camera);
      EXPECT_NEAR((calibration.RectilinearToPixel(ray, camera) - pixel).norm(), 0, 0.05) << camera;
    }
  }
  EXPECT_EQ(calibration.RectilinearToPixel({0, 0}, 1), Point2(322, 241));
}

TEST(FisheyeCalibration, SamplesTheUndistortedImageInItsTable) {
  const cv::Matx33f matrix(209, 0, 322, 0, 211, 241, 0, 0, 1);
  cv::Mat maps[2];
  cv::fisheye::initUndistortRectifyMap(matrix, kData.right.distortion, cv::Matx33f::eye(), matrix, {640, 480},
                                       CV_32FC1, maps[0], maps[1]);
  // The inner Mat shares the full-size pixels and keeps them alive while resize gives the same
  // variable a new 64 x 64 buffer.
  for (cv::Mat& map : maps) cv::resize(cv::Mat(map), map, {64, 64});

  std::vector<float> table(2 * 64 * 64);
  FisheyeCalibration(640, 480, kData).fill_undistortion_table(table.data(), 64, 64, 1);
  for (int cell = 0; cell < 64 * 64; ++cell) {
    ASSERT_NEAR(table[2 * cell], maps[0].at<float>(cell) / 640, 1e-5) << cell;
    // The table stores x and y as fractions of the image, with y counted from the bottom: row 120
    // of 480 gives 0.75.
    ASSERT_NEAR(table[2 * cell + 1], 1 - maps[1].at<float>(cell) / 480, 1e-5) << cell;
  }
}

TEST(FisheyeCalibration, SurvivesItsJsonAndBlobForms) {
  const FisheyeCalibration original(640, 480, kData);
  const std::vector<float> tensor = original.as_vector();
  EXPECT_EQ(tensor.size(), 23);
  EXPECT_EQ(FisheyeCalibration(640, 480, original.to_json()).as_vector(), tensor);

  // The way through text is held to a twentieth of a pixel, not to equality.
  const FisheyeCalibration received(640, 480, Value::parse(WriteJson(original.to_json())));
  const Point2 ray(2.5F, -1.5F);
  EXPECT_LT((received.RectilinearToPixel(ray, 1) - original.RectilinearToPixel(ray, 1)).norm(), 0.05);

  const CalibrationBlob blob = original.to_blob();
  const auto floats = [](const std::vector<std::uint8_t>& bytes) {
    std::vector<float> numbers(bytes.size() / sizeof(float));
    std::memcpy(numbers.data(), bytes.data(), bytes.size());
    return numbers;
  };
  EXPECT_EQ(
      FisheyeCalibration(640, 480, floats(blob.camera_data[0]), floats(blob.camera_data[1])).as_vector(),
      tensor);
}

TEST(FisheyeCalibration, RefusesWhatItCannotUse) {
  const Value good = FisheyeCalibration(640, 480, kData).to_json();
  Value renamed = good;
  renamed.set("name", "Fisheye");
  Value incomplete = good;
  // The rotation lacks its third angle, and the missing key shows as out_of_range.
  incomplete["right"]["extrinsics"]["rotation"] = Value::Hash{{"rx", 0}, {"ry", 0}};
  Value lone = good;
  lone.set("left", 3);

  EXPECT_THROW(FisheyeCalibration(640, 480, renamed), std::runtime_error);
  EXPECT_THROW(FisheyeCalibration(640, 480, incomplete), std::out_of_range);
  EXPECT_THROW(FisheyeCalibration(640, 480, lone), std::exception);
  EXPECT_THROW(FisheyeCalibration(640, 480, std::vector<float>(11), std::vector<float>(12)),
               std::runtime_error);
  for (const auto& [width, height] : {std::pair(0, 0), {640, -1}, {4097, 480}, {640, 1 << 30}})
    EXPECT_THROW(FisheyeCalibration(width, height, good), std::runtime_error) << width << " x " << height;
}

}  // namespace
}  // namespace vesk
