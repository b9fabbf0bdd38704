#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>
#include <thread>

#include "harness/Application.h"

using namespace std::chrono_literals;
using testing::HasSubstr;

namespace {

TEST(Layer, FollowsARestingHandWhileTheHeadMoves) {
  setenv("ZORVALITH_OPENXR_HAND_FILTER_1EURO_ENABLED", "off", 1);
  Application application;
  const XrHandTrackerEXT tracker = application.CreateTracker(XR_HAND_LEFT_EXT);
  ASSERT_TRUE(application.WaitForHand(tracker, application.local).isActive);
  std::this_thread::sleep_for(100ms);

  float worst = 0;
  for (int frame = 0; frame < 200; ++frame) {
    const LocatedJoints hand = application.Locate(tracker, application.local);
    ASSERT_TRUE(hand.isActive);
    const Eigen::Vector3f wrist = hand.at(XR_HAND_JOINT_WRIST_EXT) - Eigen::Vector3f(0, 0, 0.02f);
    worst = std::max(worst, (wrist - scene::Wrist(true)).norm());
    std::this_thread::sleep_for(5ms);
  }
  EXPECT_LT(worst, 0.001f);
}

}  // namespace
