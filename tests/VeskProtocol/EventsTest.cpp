/*
 * Converts tracking, marker, head and IMU events to protobuf messages or back and checks what
 * arrives. A tracking event goes the whole way: the struct becomes a frame, the frame becomes
 * bytes, and the parsed frame fills another struct, whose hands expectSame compares with the first
 * ones. Hand-built frames then show how the reader treats odd input. The sensor messages are
 * tested in one direction, from message to event. Whoever reads a frame supplies the hand array,
 * so the tests fill it with junk first.
 */
#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <cstring>
#include <limits>

#include "VeskProtocol/Events.h"
#include "support/makeHand.h"

namespace vesk::VeskCProtobuf {
namespace {

using test::makeHand;

/// A plus sign copies a member: the records are packed, and a reference to a member may be misaligned.
void expectSame(const VESK_HAND& actual, const VESK_HAND& expected) {
  // Integers are compared one by one, since the tolerance below can't tell them apart: read as
  // floats, 7 and 8 are both about 1e-44.
  EXPECT_EQ(+actual.id, +expected.id);
  EXPECT_EQ(+actual.flags, +expected.flags);
  EXPECT_EQ(+actual.type, +expected.type);
  EXPECT_EQ(+actual.visible_time, +expected.visible_time);
  for (int i = 0; i < 5; ++i) {
    EXPECT_EQ(+actual.digits[i].finger_id, +expected.digits[i].finger_id);
    EXPECT_EQ(+actual.digits[i].is_extended, +expected.digits[i].is_extended);
  }
  // The rest is floats. The few integers among them read as next to nothing.
  std::array<float, sizeof(VESK_HAND) / sizeof(float)> a, b;
  std::memcpy(a.data(), &actual, sizeof(actual));
  std::memcpy(b.data(), &expected, sizeof(expected));
  for (std::size_t i = 0; i < a.size(); ++i)
    EXPECT_NEAR(a[i], b[i], 1e-6) << "at offset " << i * sizeof(float);
}

VESK_TRACKING_EVENT eventFor(VESK_HAND* hands, std::uint32_t count) {
  // The numbers differ from one another, so two swapped fields would show. The event keeps the
  // pointer, so the array must outlive it.
  return {{nullptr, 11, -12}, 13, count, hands, 90.5f};
}

TEST(TrackingEvents, SurviveTheRoundTrip) {
  VESK_HAND hands[] = {makeHand(7, eVeskHandType_Left), makeHand(8, eVeskHandType_Right)};
  Message::Frame frame;
  TrackingEvent_ToPB(&frame, eventFor(hands, 2), 120);
  EXPECT_EQ(frame.device_frame_rate(), 120);
  // Two hands with five digits each.
  EXPECT_EQ(frame.pointables_size(), 10);

  Message::Frame received;
  ASSERT_TRUE(received.ParseFromString(frame.SerializeAsString()));
  VESK_HAND copies[2];
  // A field that the reader leaves out keeps the junk and fails the comparison.
  std::memset(copies, 0xEE, sizeof(copies));
  // Starts with a pointer in reserved, which has to come back null when the last argument is
  // false.
  VESK_TRACKING_EVENT event{{&frame, 0, 0}, 0, 2, copies, 0};
  TrackingEvent_FromPB(received, &event, false);

  EXPECT_EQ(event.info.reserved, nullptr);
  EXPECT_EQ(+event.info.frame_id, 11);
  EXPECT_EQ(+event.info.timestamp, -12);
  EXPECT_EQ(+event.tracking_frame_id, 13);
  EXPECT_EQ(event.frame_rate, 90.5f);
  expectSame(copies[0], hands[0]);
  expectSame(copies[1], hands[1]);
}

TEST(TrackingEvents, WithoutHandsCarryOnlyTheFrame) {
  Message::Frame frame;
  TrackingEvent_ToPB(&frame, 0, 0, 0, 0, 0, 0, nullptr);
  // Two bytes for each of the three numbers, six for each of the two rates: values of zero are sent too.
  EXPECT_EQ(frame.ByteSizeLong(), 3 * 2 + 2 * 6u);
}

TEST(TrackingEvents, TakeWhateverPeersSend) {
  Message::Frame frame;
  frame.add_hands()->set_id(5);
  const auto add = [&](int id, int hand, Message::Pointable::PointableKind kind, float width) {
    Message::Pointable* pointable = frame.add_extra_pointables();
    pointable->set_id(id);
    pointable->set_hand_id(hand);
    pointable->set_kind(kind);
    pointable->set_width(width);
    return pointable;
  };
  // Of the five pointables one counts: 13 fills digit 3. The ids 7 and -1 name no digit, the
  // fourth is a tool, and hand 6 isn't in the frame.
  add(13, 5, Message::Pointable::Finger, 30);
  add(7, 5, Message::Pointable::Finger, 31);
  add(-1, 5, Message::Pointable::Finger, 32);
  add(1, 5, Message::Pointable::Tool, 33);
  add(2, 6, Message::Pointable::Finger, 34);
  frame.mutable_profiling_statistics()->set_statistic_3(0.25f);

  // Times of -1 and NaN must give 0, because C++ leaves their conversion to an unsigned integer
  // undefined; 1.5 s gives 1500000 microseconds.
  for (const auto& [seconds, microseconds] :
       {std::pair{-1.0f, 0ull}, {std::numeric_limits<float>::quiet_NaN(), 0ull}, {1.5f, 1500000ull}}) {
    frame.mutable_hands(0)->set_visible_time(seconds);
    VESK_HAND hand;
    std::memset(&hand, 0xEE, sizeof(hand));
    float profiling[3];
    // With true as the last argument, reserved points to three floats that receive the statistics,
    // the third at index 2.
    VESK_TRACKING_EVENT event{{profiling, 0, 0}, 0, 1, &hand, 0};
    TrackingEvent_FromPB(frame, &event, true);

    EXPECT_EQ(+hand.visible_time, microseconds);
    EXPECT_EQ(profiling[2], 0.25f);
    const float widths[] = {0, 0, 0, 30, 0};
    for (int i = 0; i < 5; ++i) EXPECT_EQ(hand.digits[i].distal.width, widths[i]);
    EXPECT_EQ(hand.digits[3].distal.rotation.w, 1) << "a bone without basis is not turned";
  }
}

TEST(SensorEvents, CopyWhatTheMessagesCarry) {
  Message::FiducialUpdate marker;
  marker.set_marker_id(-4);
  marker.set_timestamp(9);
  // One component is set in each vector, and the values differ, so a mix-up of vectors would show.
  marker.mutable_translation()->set_y(2);
  marker.mutable_rotation()->set_w(0.5f);
  const VESK_FIDUCIAL_POSE_EVENT fiducial = FiducialUpdateToEvent(marker);
  EXPECT_EQ(+fiducial.id, -4);
  EXPECT_EQ(+fiducial.timestamp, 9);
  EXPECT_EQ(fiducial.translation.y, 2);
  EXPECT_EQ(fiducial.rotation.w, 0.5f);

  Message::HeadPose pose;
  pose.mutable_head_position()->set_x(1);
  pose.mutable_head_orientation()->set_w(2);
  pose.mutable_vector_4()->set_y(3);
  pose.mutable_vector_5()->set_z(4);
  const VESK_HEAD_POSE_EVENT head = HeadPoseToEvent(pose);
  EXPECT_EQ(head.head_position.x, 1);
  EXPECT_EQ(head.head_orientation.w, 2);
  EXPECT_EQ(head.vector_4.y, 3);
  EXPECT_EQ(head.vector_5.z, 4);

  Message::IMUReading reading;
  reading.set_timestamp(5);
  reading.set_device_timestamp(6);
  reading.set_capabilities(7);
  reading.mutable_accelerometer()->set_x(8);
  reading.mutable_gyroscope()->set_y(9);
  reading.set_temperature(10);
  const VESK_IMU_EVENT imu = IMUReadingToEvent(reading);
  EXPECT_EQ(+imu.timestamp, 5);
  EXPECT_EQ(+imu.device_timestamp, 6u);
  EXPECT_EQ(+imu.flags, 7u);
  EXPECT_EQ(imu.accelerometer.x, 8);
  EXPECT_EQ(imu.gyroscope.y, 9);
  EXPECT_EQ(imu.temperature, 10);
}

}  // namespace
}  // namespace vesk::VeskCProtobuf
