/*
 * Checks the Kalman filters against answers found another way: finite differences, a motion known
 * in closed form, OpenCV's filter and the joints of a posed hand. The tests that follow a motion
 * alternate between predicting and measuring, and a prediction has to bring the state to a
 * measurement's time before the measurement goes in. The last test also changes velocities
 * directly and sends a filter through an archive.
 */
#include <gtest/gtest.h>

#include <opencv2/video/tracking.hpp>
#include <random>
#include <sstream>

#include "HandTracker/filters/NonRigidKalman.h"
#include "HandTracker/hand_model/CapsuleHand.h"
#include "serialization/MatrixSerializer.h"
#include "streams/StreamAdapter.h"

namespace {

using Eigen::Matrix3d;
using Eigen::Quaterniond;
using Eigen::Vector3d;
using Seconds = RigidKalman::Seconds;
using Pose = RigidKalman::Pose;
using HandKalman = NonRigidKalman<28>;

Pose pose(const Vector3d& position, const Vector3d& rotation_vector) {
  Pose result;
  result.linear() = vesk::geometry::rotationFromAngleAxisVector(rotation_vector);
  result.translation() = position;
  return result;
}

RigidKalman rigidFilter() {
  RigidKalman filter(50000, {2, 1, 5}, 10000, 0.75, 10, Seconds(0));
  filter.reset(pose({10, 20, 300}, {0.3, -0.2, 0.9}), Seconds(0));
  return filter;
}

}  // namespace

TEST(RigidKalman, PropagatesItsCovarianceLikeItsState) {
  RigidKalman filter = rigidFilter();
  filter.state.tail<6>() << 0.05, -0.02, 0.04, 100, -50, 20;
  const Seconds step(0.01);
  const auto moved = [&](int i, double by) {
    RigidKalman copy = filter;
    copy.state[i] += by;
    copy.predict(step);
    return copy.state;
  };
  Eigen::Matrix<double, 13, 13> f;
  // Column i of the derivative of a prediction, by central differences: entry i goes up and down
  // by 1e-4, and the difference of the two results is divided by the 2e-4 between them.
  for (int i = 0; i < 13; ++i) f.col(i) = (moved(i, 1e-4) - moved(i, -1e-4)) / 2e-4;

  RigidKalman certain = filter;
  certain.covariance.setZero();
  certain.predict(step);  // leaves the noise alone
  const auto root = Eigen::Matrix<double, 13, 13>::Random().eval();
  filter.covariance = root * root.transpose();
  // Has to be evaluated before the prediction below overwrites the covariance it reads.
  const auto expected = (f * filter.covariance * f.transpose() + certain.covariance).eval();
  filter.predict(step);
  EXPECT_LT((filter.covariance - expected).norm(), 1e-5 * expected.norm());
}

TEST(RigidKalman, FollowsATurningAndMovingBody) {
  RigidKalman filter = rigidFilter();
  // Moves by (200, 0, -100) and turns by 2 rad about y in a second. By t = 3 it has turned by 6
  // rad, well past half a turn, where a rotation vector would wrap round.
  const auto truth = [](double t) { return pose({10 + 200 * t, 20, 300 - 100 * t}, {0, 2 * t, 0}); };
  RigidKalman::Matrix6 noise = 1e-4 * RigidKalman::Matrix6::Identity();
  for (int i = 1; i <= 300; ++i) {
    const Seconds t(i * 0.01);
    filter.predictTo(t);
    filter.updatePose(truth(t.count()), noise);
  }
  EXPECT_NEAR((filter.velocity() - Vector3d(200, 0, -100)).norm(), 0, 1);
  EXPECT_NEAR((filter.angularVelocity() - Vector3d(0, 2, 0)).norm(), 0, 0.05);
  // Looks 0.1 s beyond the last measurement at t = 3, to where the body is at (10 + 620, 20, 300 -
  // 310) = (630, 20, -10).
  EXPECT_TRUE(filter.transformAt(Seconds(3.1)).isApprox(truth(3.1), 0.01));

  // The same in another frame.
  const Pose frame = pose({5, 6, 7}, {0.4, 0, 0.2});
  filter.applyTransform(frame);
  EXPECT_TRUE(filter.transformAt(Seconds(3.1)).isApprox(frame * truth(3.1), 0.01));

  const double speed = filter.velocity().norm();
  filter.damp(Seconds(0), 0.1);  // no time has passed since the reset
  EXPECT_EQ(filter.velocity().norm(), speed);
  filter.damp(Seconds(4), 1e-6);
  EXPECT_LT(filter.velocities().norm(), 0.1);
}

TEST(PositionKalman, TracksLikeOpenCv) {
  constexpr double kStep = 0.01, kNoise = 5000;
  PositionKalman<3> filter(kNoise, 0, 0.75, 10, Seconds(0));
  filter.reset({1, 2, 3}, Seconds(0));

  cv::KalmanFilter reference(6, 3, 0, CV_64F);
  // Writes the value along the diagonal of the 3x3 block that starts at this row and column, so
  // that the three axes stay independent.
  const auto set = [](cv::Mat& m, int row, int column, double value) {
    for (int i = 0; i < 3; ++i) m.at<double>(row + i, column + i) = value;
  };
  set(reference.transitionMatrix, 0, 3, kStep);
  reference.measurementMatrix = cv::Mat::eye(3, 6, CV_64F);
  // Random acceleration of strength kNoise, integrated over one step: 5000 * 0.01³ / 3 = 0.00167
  // for the position, 5000 * 0.01² / 2 = 0.25 between position and velocity, and 5000 * 0.01 = 50
  // for the velocity.
  reference.processNoiseCov = cv::Mat::zeros(6, 6, CV_64F);
  set(reference.processNoiseCov, 0, 0, kNoise * kStep * kStep * kStep / 3);
  set(reference.processNoiseCov, 0, 3, kNoise * kStep * kStep / 2);
  set(reference.processNoiseCov, 3, 0, kNoise * kStep * kStep / 2);
  set(reference.processNoiseCov, 3, 3, kNoise * kStep);
  reference.measurementNoiseCov = 0.5 * cv::Mat::eye(3, 3, CV_64F);
  // The starting variances below have the form of the noise terms for a step of 10 s, 5000 * 10³ /
  // 3 and 5000 * 10, with nothing between position and velocity. The filter was given the same 10.
  reference.statePost = (cv::Mat_<double>(6, 1) << 1, 2, 3, 0, 0, 0);
  set(reference.errorCovPost, 0, 0, 1000 * kNoise / 3);
  set(reference.errorCovPost, 3, 3, 10 * kNoise);

  std::mt19937 random(1);
  std::normal_distribution<double> jitter(0, 0.7);
  for (int i = 1; i <= 200; ++i) {
    const Vector3d z(std::sin(i * 0.1) + jitter(random), i * 0.2 + jitter(random), jitter(random));
    filter.predictTo(Seconds(i * kStep));
    filter.updatePosition(z, 0.5 * Matrix3d::Identity());
    reference.predict();
    reference.correct((cv::Mat_<double>(3, 1) << z.x(), z.y(), z.z()));
    for (int k = 0; k < 6; ++k) ASSERT_NEAR(filter.state[k], reference.statePost.at<double>(k), 1e-3) << i;
  }
}

TEST(NonRigidKalman, HoldsAHandInItsOwnFrame) {
  CapsuleHand hand;
  hand.position = {30, 200, -40};
  hand.basis = vesk::geometry::rotationFromAngleAxisVector<double>({0.3, 1.2, -0.4});
  hand.update();
  const HandKalman::Points joints = hand.getJointPositions().points;
  Pose palm;
  palm.linear() = hand.basis;
  palm.translation() = hand.position;

  HandKalman filter(50000, {2, 1, 5}, 10000, 10000, 0.75, 10000, Seconds(0));
  filter.reset(palm, joints, Seconds(0));
  EXPECT_TRUE(filter.worldPoints().isApprox(joints, 1e-5f));
  EXPECT_LT(filter.residuals(joints).norm(), 1e-3);
  EXPECT_TRUE(filter.offsetsToWorld(HandKalman::Points::Zero()).isApprox(joints, 1e-5f));
  const HandKalman::FloatPose tip = pose({1, 2, 3}, {0.1, 0.2, 0.3}).cast<float>();
  EXPECT_TRUE(filter.poseToWorld(8, filter.poseToPoint(8, tip)).isApprox(tip, 1e-4f));

  // The whole hand moves by (100, 0, 0) a second and the tip of the index finger by (0, 50, 0) more.
  HandKalman::Points velocities = HandKalman::Points::Zero();
  velocities.row(0).setConstant(100);
  velocities(1, 8) = 50;
  HandKalman::Covariances certain;
  certain.fill(1e-6 * Matrix3d::Identity());
  // The filter starts at rest, so the increment is the velocity itself. Its entry 3 is the
  // movement along x.
  RigidKalman::Vector6 increment = RigidKalman::Vector6::Zero();
  increment[3] = 100;
  filter.updateVelocities(increment, 1e-6 * RigidKalman::Matrix6::Identity(), velocities, certain);
  const HandKalman::Points expected = joints + 0.1f * velocities;
  EXPECT_TRUE(filter.worldPointsAt(Seconds(0.1)).isApprox(expected, 1e-4f));

  // Only what was measured stands in an archive.
  std::stringstream bytes;
  vesk::OutputStreamAdapter out(bytes);
  vesk::OArchiveVeskSerial(out).WriteObject(vesk::get_descriptor<HandKalman>(), &filter);
  // Has other settings, another pose and another time, so that agreement afterwards can only come
  // from the archive. dampTime isn't part of that and keeps the 9 s of the reset.
  HandKalman copy(1, {1, 1, 1}, 1, 1, 1, 1, Seconds(0));
  copy.reset(Pose::Identity(), joints, Seconds(9));
  vesk::IArchiveVeskSerial(bytes).ReadObject(vesk::get_descriptor<HandKalman>(), &copy);
  EXPECT_EQ(copy.worldPointsAt(Seconds(0.1)), filter.worldPointsAt(Seconds(0.1)));
  EXPECT_EQ(copy.dampTime, Seconds(9));
}
