/*
 * Checks the conversions between Eigen types and protobuf messages. Random rotations are compared
 * with OpenCV's Rodrigues as an independent reference and read back as quaternions; fixed vectors,
 * quaternions and matrices must return unchanged.
 */
#include <gtest/gtest.h>

#include <Eigen/Geometry>
#include <opencv2/calib3d.hpp>
#include <opencv2/core/eigen.hpp>

#include "VeskProtocol/Vectors.h"

namespace vesk::VeskCProtobuf {
namespace {

TEST(Bases, AgreeWithRodrigues) {
  // The fixed seed gives the same turns in each run.
  cv::RNG random(3);
  for (int i = 0; i < 1000; ++i) {
    const cv::Vec3d turn(random.uniform(-2.0, 2.0), random.uniform(-2.0, 2.0), random.uniform(-2.0, 2.0));
    const double angle = cv::norm(turn);
    // The quaternion's vector part is the axis times sin(angle / 2): a quarter turn about z gives
    // z = w = 0.707. An angle of zero would divide by zero.
    const cv::Vec3d v = turn * (std::sin(angle / 2) / angle);
    const Eigen::Quaternionf q(std::cos(angle / 2), v[0], v[1], v[2]);

    Message::MatrixD message;
    // The braces take x, y, z, w, while Eigen's constructor takes w first.
    Basis_ToPB(&message, {q.x(), q.y(), q.z(), q.w()});
    cv::Mat reference;
    cv::Rodrigues(turn, reference);
    Eigen::Matrix3d expected;
    cv::cv2eigen(reference, expected);
    EXPECT_LT((Matrix_FromPB(message) - expected).norm(), 1e-6);

    // A mirrored basis is the same rotation with its first vector turned round.
    for (const bool mirrored : {false, true}) {
      if (mirrored) VectorD_ToPB(message.mutable_x_basis(), -expected.col(0));
      const VESK_QUATERNION back = Basis_FromPB(message);
      // q and -q are the same rotation, hence the absolute value.
      EXPECT_NEAR(std::abs(Eigen::Quaternionf(back.w, back.x, back.y, back.z).dot(q)), 1, 1e-6);
    }
  }
}

TEST(Vectors, ReturnFromTheirMessages) {
  Message::Vector vector;
  Eigen::Vector3d point;
  Vector_ToPB(&vector, Eigen::Vector3d(1, 2, 3));
  Vector_FromPB(vector, &point);
  EXPECT_EQ(point, Eigen::Vector3d(1, 2, 3));

  Eigen::Vector2d pixel;
  Vector_ToPB(&vector, Eigen::Vector2d(4, 5));
  Vector_FromPB(vector, &pixel);
  EXPECT_EQ(pixel, Eigen::Vector2d(4, 5));
  EXPECT_EQ(vector.z(), 3) << "left as it was";

  Eigen::Quaterniond rotation;
  Quaternion_ToPB(&vector, Eigen::Quaterniond(0.5, -0.5, 0.25, 0.75));
  EXPECT_EQ(vector.w(), 0.5F);
  Quaternion_FromPB(vector, &rotation);
  // coeffs() puts w last, unlike the constructor.
  EXPECT_EQ(rotation.coeffs(), Eigen::Vector4d(-0.5, 0.25, 0.75, 0.5));

  Eigen::Matrix3f matrix;
  matrix << 1, 2, 3, 4, 5, 6, 7, 8, 9;
  Message::Matrix single;
  Matrix_ToPB(&single, matrix);
  EXPECT_EQ(single.y_basis().x(), 2) << "columns are the basis vectors";
  EXPECT_EQ(Matrix_FromPB(single), matrix);
  Message::MatrixD wide;
  Matrix_ToPB(&wide, matrix);
  EXPECT_EQ(Matrix_FromPB(wide), matrix.cast<double>());
}

}  // namespace
}  // namespace vesk::VeskCProtobuf
