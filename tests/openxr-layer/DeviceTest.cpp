/*
 * Feeds a tracking device made-up frames and scripted service answers, and checks which two frames
 * it picks around a time and when it reports a pose. The script comes from the client library
 * itself and has to be filled in before a device is created, as both tests do. Times are written
 * in milliseconds here and become nanoseconds only in `add`, `around` and the comparison of the
 * delay.
 */
#include <gtest/gtest.h>

#include "hand-tracking/ZorvalithTrackingDevice.h"
#include "harness/ScriptedClient.h"
#include "platform/Library.h"

namespace Zorvalith::OpenXR {
namespace {

/// The scripted client library lies beside this program, too.
ClientScript& Script() {
  Client();
  void* const library = vesk::platform::load_library(CLIENT_FILE);
  return *reinterpret_cast<ClientScript* (*)()>(vesk::platform::get_symbol(library, "VeskTestScript"))();
}

TEST(TrackingDevice, FindsTheFramesAroundATime) {
  Script().devices = {{"A", {}}};
  const auto connection = std::make_shared<ClientConnection>("{}");
  ZorvalithTrackingDevice device(connection, {nullptr, 1});
  constexpr XrTime kMillisecond = 1'000'000;
  const auto around = [&](XrTime time) {
    const auto [older, newer] = device.GetBracketingFrames(time * kMillisecond, XR_HAND_LEFT_EXT);
    return older ? std::pair(older->time / kMillisecond, newer->time / kMillisecond)
                 : std::pair<XrTime, XrTime>();
  };
  const auto add = [&](XrTime time, uint32_t id = 1) {
    VESK_HAND left{};
    left.id = id;
    device.AddFrame(std::make_shared<TrackingFrame>(TrackingFrame{time * kMillisecond, time, {left}}),
                    4 * kMillisecond);
  };
  using Times = std::pair<XrTime, XrTime>;
  EXPECT_EQ(around(5), Times(0, 0));

  for (XrTime time = 10; time <= 30; time += 10) {
    add(time);
    EXPECT_EQ(around(50), time == 10 ? Times(10, 10) : Times(time - 10, time));
  }
  // Frames come 10 ms apart with 4 ms passed beside each, which together make the 14 expected
  // here.
  EXPECT_NEAR(device.typicalDelay(), 14 * kMillisecond, 2 * kMillisecond);
  // Outside the stored range the nearest two frames serve: 5 gives 10 and 20, 40 gives 20 and 30.
  // An exact hit in the middle gives one frame twice, but at either end still a pair.
  const std::pair<XrTime, Times> cases[] = {{5, {10, 20}},  {10, {10, 20}}, {15, {10, 20}},
                                            {20, {20, 20}}, {30, {20, 30}}, {40, {20, 30}}};
  for (const auto& [time, times] : cases) EXPECT_EQ(around(time), times) << time;
  EXPECT_TRUE(device.GetFrames(XR_HAND_RIGHT_EXT).empty());

  for (XrTime time = 40; time <= 200; time += 10) add(time);
  // Twenty frames went in, so five have been dropped.
  EXPECT_EQ(device.GetFrames(XR_HAND_LEFT_EXT).size(), 15u);

  // Beyond the newest frame, late ones don't count: they don't tell how fast the hand moves.
  for (const XrTime time : {300, 306, 311}) add(time);
  EXPECT_EQ(around(310), Times(306, 311));
  // 300 and 306 are passed over for 200, though both lie closer to 311.
  EXPECT_EQ(around(340), Times(200, 311));
  for (const XrTime time : {900, 1000, 1001}) add(time, 2);
  EXPECT_EQ(around(1040), Times(900, 1001)) << "before, there was another hand";
}

TEST(TrackingDevice, TrustsThePoseOfServicesThatKnowIt) {
  const auto connection = std::make_shared<ClientConnection>("{}");
  const Pose turned = scene::Turned(90, Eigen::Vector3f::UnitY(), {1, 2, 3});
  // Alone in a quaternion, this gives a squared length of 0.5 instead of 1.
  const float half = std::sqrt(0.5f);
  // 5.12.0 is believed unless it reports the default pose; 5.13.0 may report that, too.
  const struct {
    VESK_VERSION service;
    Pose pose;
    bool isTrusted;
  } cases[] = {{{5, 7, 9}, turned, false},
               {{5, 12, 0}, turned, true},
               {{5, 12, 0}, {}, false},
               {{5, 13, 0}, {}, true},
               {{0, 0, 0}, turned, true},
               {{6, 2, 0}, {{0, half, 0, 0}, {1, 2, 3}}, false},  // no rotation at all
               {{6, 2, 0}, {turned.orientation, {1, NAN, 3}}, false},
               {{6, 2, 0}, {{NAN, 0, 0, 0}, {1, 2, 3}}, false}};
  for (const auto& [service, pose, isTrusted] : cases) {
    Script().devices = {{"A", pose}};
    Script().service = service;
    const auto known = ZorvalithTrackingDevice(connection, {nullptr, 1}).GetPose();
    EXPECT_EQ(known.has_value(), isTrusted) << fmt::format("{}", pose);
    const Eigen::Vector3f point(0, 0, -1);
    // Comparing a moved point accepts a quaternion with all signs flipped, which is the same
    // rotation.
    EXPECT_TRUE(!known || (*known * point - pose * point).norm() < 1e-5f);
  }
}

}  // namespace
}  // namespace Zorvalith::OpenXR
