/*
 * Checks how a tilt and an offset become a matrix for a given calibration, and how a later message
 * changes the stored settings. The matrix depends on the camera pair: the translation between the
 * two gives the tilt axis, and their built-in rotation decides which way the offset points.
 */
#include <gmock/gmock.h>

#include <opencv2/calib3d.hpp>

#include "Calibration/FlatCalibration.h"
#include "Calibration/KbRad4.h"
#include "Calibration/MountCorrection.h"
#include "utility/Json.h"

namespace vesk {
namespace {

qm::KbRad4 Pair(const std::array<float, 3>& translation, bool turned = false) {
  qm::KbRad4Camera right;
  right.translation = translation;
  if (turned) right.rotation = {-1, 0, 0, 0, -1, 0, 0, 0, 1};
  return qm::KbRad4({qm::KbRad4Camera{}, right});
}

TEST(MountCorrection, TurnsAboutTheLineBetweenTheCameras) {
  const qm::KbRad4 calibration = Pair({-0.04F, 0.003F, -0.002F});
  const Eigen::Vector3f axis = calibration.get_extrinsic_matrix(1).topRightCorner<3, 1>().normalized();
  cv::Matx33f expected;
  cv::Rodrigues(cv::Vec3f(axis.x(), axis.y(), axis.z()) * float(-15 * CV_PI / 180), expected);

  const Matrix4 matrix = MountCorrection(true, 15.0F, {}).ToMatrix(calibration);
  for (int i = 0; i < 9; ++i) EXPECT_NEAR(matrix(i / 3, i % 3), expected(i / 3, i % 3), 1e-6);

  // Without a distance between the cameras there is no axis to turn about, so the tilt has no
  // effect.
  EXPECT_TRUE(MountCorrection(true, 15.0F, {}).ToMatrix(Pair({})).isIdentity());
}

TEST(MountCorrection, MovesByTheOffsetAsTheCamerasAreTurned) {
  const MountCorrection correction(true, {}, {{1, 2, 3}});
  const auto offset = [&](const Calibration& calibration) -> Eigen::Vector3f {
    return correction.ToMatrix(calibration).topRightCorner<3, 1>();
  };
  EXPECT_EQ(offset(Pair({-0.04F, 0, 0})), Eigen::Vector3f(1, 2, 3));
  // For cameras built in turned, the offset makes a quarter turn about y: (x, y, z) becomes (-z,
  // y, x).
  EXPECT_EQ(offset(Pair({-0.04F, 0, 0}, true)), Eigen::Vector3f(-3, 2, 1));
  EXPECT_EQ(offset(qm::KbRad4(std::vector<qm::KbRad4Camera>(3))), Eigen::Vector3f(0, 0, 0));
  EXPECT_EQ(offset(FlatCalibration({}, "kbrad4")), Eigen::Vector3f(0, 0, 0));
}

TEST(MountCorrection, MergesWhatTheUserSends) {
  // Tilt and offset count only next to "enabled": true, and then they replace both stored values:
  // tilt 5 drops the offset and tilt 0 clears both, while an offset of two numbers changes
  // nothing. 1e39 lies beyond the range of a float and is refused.
  const auto merged = [](const char* text) {
    MountCorrection correction(true, 10.0F, {{1, 2, 3}});
    correction.Merge(MountCorrection::FromValue(Value::parse(text)));
    return WriteJson(correction.ToValue());
  };
  const std::string stored = R"("offset":[1.000000,2.000000,3.000000],"tilt":10.000000})";
  EXPECT_EQ(merged(R"({"enabled": false})"), R"({"enabled":false,)" + stored);
  EXPECT_EQ(merged(R"({"tilt": 5})"), R"({"enabled":true,)" + stored);
  EXPECT_EQ(merged(R"({"enabled": true, "offset": [1, 2]})"), R"({"enabled":true,)" + stored);
  EXPECT_EQ(merged(R"({"enabled": true, "tilt": 5})"), R"({"enabled":true,"tilt":5.000000})");
  EXPECT_EQ(merged(R"({"enabled": true, "tilt": 0})"), R"({"enabled":true})");
  EXPECT_THROW(merged(R"({"enabled": true, "offset": 5})"), std::exception);
  EXPECT_THROW(merged(R"({"enabled": true, "tilt": 1e39})"), std::exception);
}

}  // namespace
}  // namespace vesk
