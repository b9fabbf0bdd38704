#include <gtest/gtest.h>

#include <Eigen/Geometry>
#include <opencv2/calib3d.hpp>
#include <opencv2/core/eigen.hpp>

#include "VeskProtocol/Vectors.h"

namespace vesk::VeskCProtobuf {
namespace {

TEST(Bases, AgreeWithRodrigues) {
  cv::RNG random(3);
  for (int i = 0; i < 1000; ++i) {
    const cv::Vec3d turn(random.uniform(-2.0, 2.0), random.uniform(-2.0, 2.0), random.uniform(-2.0, 2.0));
    const double angle = cv::norm(turn);
    const cv::Vec3d v = turn * (std::sin(angle / 2) / angle);
    const Eigen::Quaternionf q(std::cos(angle / 2), v[0], v[1], v[2]);

    Message::MatrixD message;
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
      EXPECT_NEAR(std::abs(Eigen::Quaternionf(back.w, back.x, back.y, back.z).dot(q)), 1, 1e-6);
    }
  }
}

}  // namespace
}  // namespace vesk::VeskCProtobuf
