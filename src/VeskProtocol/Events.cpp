/*
 * Flattens tracking events into frame messages and fills events from received ones. A message
 * keeps hands and fingers in separate lists: the writer adds a hand and then its five digits,
 * marked with the hand's id, while the reader stores the hands first and then finds the hand of a
 * digit by that id. The palm's orientation is not sent but derived again on reading. The last
 * three functions copy head pose, IMU and marker messages into records field by field. No state is
 * shared, and the frame reader writes into memory that its caller provides.
 */
#include "VeskProtocol/Events.h"

#include <algorithm>
#include <cstring>
#include <unordered_map>

#include "VeskProtocol/Vectors.h"
#include "geometry/PackedVectors.h"

namespace vesk::VeskCProtobuf {
namespace {

void addHand(Message::Frame* frame, const VESK_HAND& hand) {
  Message::Hand* message = frame->add_hands();
  message->set_id(hand.id);
  message->set_flags(hand.flags);
  message->set_is_left(hand.type == eVeskHandType_Left);
  message->set_confidence(hand.confidence);
  // The record counts microseconds and the message seconds: 2500000 becomes 2.5. visibleTime()
  // turns it back.
  message->set_visible_time(static_cast<float>(hand.visible_time) * 1e-6f);
  message->set_grab_strength(hand.grab_strength);
  message->set_pinch_strength(hand.pinch_strength);
  message->set_grab_angle(hand.grab_angle);
  message->set_pinch_distance(hand.pinch_distance);

  Vector_ToPB(message->mutable_arm_prev_joint(), hand.arm.prev_joint);
  Vector_ToPB(message->mutable_arm_next_joint(), hand.arm.next_joint);
  message->set_arm_width(hand.arm.width);
  Basis_ToPB(message->mutable_arm_basis(), hand.arm.rotation);

  Vector_ToPB(message->mutable_stabilized_palm_position(), hand.palm.stabilized_position);
  message->set_palm_width(hand.palm.width);
  Vector_ToPB(message->mutable_palm()->mutable_position(), hand.palm.position);
  Vector_ToPB(message->mutable_palm()->mutable_direction(), hand.palm.direction);
  Vector_ToPB(message->mutable_palm()->mutable_velocity(), hand.palm.velocity);
  Vector_ToPB(message->mutable_palm_normal(), hand.palm.normal);
}

// Adds one digit as a pointable of its own. Its id is just the index from 0 to 4, which repeats
// from hand to hand, so only together with the hand's id does it identify a finger.
void addDigit(Message::Frame* frame, const VESK_HAND& hand, int index) {
  const VESK_DIGIT& digit = hand.digits[index];
  Message::Pointable* message = frame->add_pointables();
  message->set_kind(Message::Pointable::Finger);
  message->set_id(index);
  message->set_hand_id(hand.id);
  message->set_is_extended(digit.is_extended != 0);
  // One width stands for the whole digit: readDigit() gives it to all four bones.
  message->set_width(digit.metacarpal.width);
  Vector_ToPB(message->mutable_tip()->mutable_position(), digit.distal.next_joint);
  // The direction of the tip is sent as zeros. readDigit() takes nothing from the tip and gets the
  // end of the finger from the distal joint.
  Vector_ToPB(message->mutable_tip()->mutable_direction(), VESK_VECTOR{});

  // Neighbouring bones share a joint, so five points describe four bones: the start of the first
  // bone and the end of each. readDigit() derives the other starts from these ends.
  Vector_ToPB(message->mutable_metacarpal_prev_joint(), digit.metacarpal.prev_joint);
  Vector_ToPB(message->mutable_metacarpal_next_joint(), digit.metacarpal.next_joint);
  Vector_ToPB(message->mutable_proximal_next_joint(), digit.proximal.next_joint);
  Vector_ToPB(message->mutable_intermediate_next_joint(), digit.intermediate.next_joint);
  Vector_ToPB(message->mutable_distal_next_joint(), digit.distal.next_joint);
  // The bases have no label, so their order is what assigns them to the bones. It must stay that
  // of `bones`, by which readDigit() looks them up.
  for (const VESK_BONE& bone : digit.bones) Basis_ToPB(message->add_bone_bases(), bone.rotation);
}

/// Microseconds from seconds, held within what the record can carry: peers may send any number.
std::uint64_t visibleTime(float seconds) {
  // Converting a float that the integer can't hold is undefined, hence the bounds: 2.5 gives
  // 2500000, a huge number or infinity gives about 1e18, and a negative number gives 0. NaN also
  // gives 0, because its comparison with 0 is false.
  const float microseconds = seconds * 1000000;
  return microseconds > 0 ? static_cast<std::uint64_t>(std::min(microseconds, 1e18f)) : 0;
}

// Starts from a zeroed record, so the digits stay zero until TrackingEvent_FromPB() finds
// pointables for them.
VESK_HAND readHand(const Message::Hand& message) {
  VESK_HAND hand{};
  hand.id = message.id();
  hand.flags = message.flags();
  hand.type = message.is_left() ? eVeskHandType_Left : eVeskHandType_Right;
  hand.confidence = message.confidence();
  hand.visible_time = visibleTime(message.visible_time());
  hand.pinch_distance = message.pinch_distance();
  hand.grab_angle = message.grab_angle();
  hand.pinch_strength = message.pinch_strength();
  hand.grab_strength = message.grab_strength();

  hand.arm.prev_joint = Vector_FromPB(message.arm_prev_joint());
  hand.arm.next_joint = Vector_FromPB(message.arm_next_joint());
  hand.arm.width = message.arm_width();
  hand.arm.rotation = Basis_FromPB(message.arm_basis());

  hand.palm.stabilized_position = Vector_FromPB(message.stabilized_palm_position());
  hand.palm.width = message.palm_width();
  hand.palm.position = Vector_FromPB(message.palm().position());
  hand.palm.velocity = Vector_FromPB(message.palm().velocity());
  hand.palm.direction = Vector_FromPB(message.palm().direction());
  hand.palm.normal = Vector_FromPB(message.palm_normal());
  // Needs the normal and the direction, so it has to come after both are read.
  hand.palm.orientation = packed(palmOrientation(unpacked(hand.palm.normal), unpacked(hand.palm.direction)));
  return hand;
}

// Sets the far ends of the bones by name first, then walks through `bones` to complete them. This
// relies on `bones` being the same four bones in the order metacarpal, proximal, intermediate,
// distal: the loop reads the ends that were just stored by name.
VESK_DIGIT readDigit(const Message::Pointable& message, int index) {
  VESK_DIGIT digit{};
  digit.finger_id = index;
  digit.is_extended = message.is_extended();
  digit.metacarpal.next_joint = Vector_FromPB(message.metacarpal_next_joint());
  digit.proximal.next_joint = Vector_FromPB(message.proximal_next_joint());
  digit.intermediate.next_joint = Vector_FromPB(message.intermediate_next_joint());
  digit.distal.next_joint = Vector_FromPB(message.distal_next_joint());

  VESK_VECTOR joint = Vector_FromPB(message.metacarpal_prev_joint());
  for (int i = 0; i < 4; ++i) {
    VESK_BONE& bone = digit.bones[i];
    bone.prev_joint = joint;
    bone.width = message.width();
    // A sender may supply fewer than four bases. The bones left over get the identity rotation
    // rather than an all-zero quaternion, which would be no rotation.
    bone.rotation =
        i < message.bone_bases_size() ? Basis_FromPB(message.bone_bases(i)) : VESK_QUATERNION{0, 0, 0, 1};
    // The end of this bone is the start of the next.
    joint = bone.next_joint;
  }
  return digit;
}

}  // namespace

void TrackingEvent_ToPB(Message::Frame* message, std::int64_t frame_id, std::int64_t timestamp,
                        std::int64_t tracking_frame_id, std::uint32_t hand_count, float frame_rate,
                        float device_frame_rate, const VESK_HAND* hands) {
  message->set_frame_id(frame_id);
  message->set_timestamp(timestamp);
  message->set_tracking_frame_id(tracking_frame_id);
  message->set_frame_rate(frame_rate);
  message->set_device_frame_rate(device_frame_rate);
  for (std::uint32_t i = 0; i < hand_count; ++i) {
    addHand(message, hands[i]);
    for (int digit = 0; digit < 5; ++digit) addDigit(message, hands[i], digit);
  }
}

void TrackingEvent_ToPB(Message::Frame* message, const VESK_TRACKING_EVENT& event, float device_frame_rate) {
  TrackingEvent_ToPB(message, event.info.frame_id, event.info.timestamp, event.tracking_frame_id,
                     event.hand_count, event.frame_rate, device_frame_rate, event.hands);
}

// Leaves the hand count and the hand pointer as the caller set them, and replaces whole hand
// records, including digits from an earlier use of the memory.
void TrackingEvent_FromPB(const Message::Frame& message, VESK_TRACKING_EVENT* event, bool keep_profiling) {
  if (!keep_profiling) event->info.reserved = nullptr;
  event->info.frame_id = message.frame_id();
  event->info.timestamp = message.timestamp();
  event->tracking_frame_id = message.tracking_frame_id();
  event->frame_rate = message.frame_rate();

  // Leads from a hand's id to its record in the caller's array. If two hands carry the same id,
  // the later one gets the digits and those of the earlier stay zero.
  std::unordered_map<std::int32_t, VESK_HAND*> hands;
  for (int i = 0; i < message.hands_size(); ++i) {
    event->hands[i] = readHand(message.hands(i));
    hands[message.hands(i).id()] = &event->hands[i];
  }

  // Both lists are treated alike. The extra pointables come second, so they replace a digit that
  // the first list has already filled.
  for (const auto* pointables : {&message.pointables(), &message.extra_pointables()}) {
    for (const Message::Pointable& pointable : *pointables) {
      // Only the last decimal digit of the id counts: 3 and 23 both mean digit 3. The remainder
      // keeps the sign, so -3 gives -3, and the test below refuses it along with 5 to 9 before it
      // can index the array.
      const int index = pointable.id() % 10;
      const auto hand = hands.find(pointable.hand_id());
      if (pointable.kind() != Message::Pointable::Finger || index < 0 || index > 4 || hand == hands.end())
        continue;
      hand->second->digits[index] = readDigit(pointable, index);
    }
  }

  // The pointer is null here unless the caller asked for profiling and gave room. Without
  // statistics in the message, that room keeps its former content.
  if (event->info.reserved && message.has_profiling_statistics()) {
    const Message::ProfilingStatistics& statistics = message.profiling_statistics();
    const float values[] = {statistics.statistic_1(), statistics.statistic_2(), statistics.statistic_3()};
    std::memcpy(event->info.reserved, values, sizeof(values));
  }
}

VESK_HEAD_POSE_EVENT HeadPoseToEvent(const Message::HeadPose& message) {
  VESK_HEAD_POSE_EVENT event{};
  event.head_position = Vector_FromPB(message.head_position());
  event.head_orientation = Quaternion_FromPB(message.head_orientation());
  event.vector_4 = Vector_FromPB(message.vector_4());
  event.vector_5 = Vector_FromPB(message.vector_5());
  return event;
}

VESK_IMU_EVENT IMUReadingToEvent(const Message::IMUReading& message) {
  VESK_IMU_EVENT event{};
  event.timestamp = message.timestamp();
  event.device_timestamp = message.device_timestamp();
  event.flags = message.capabilities();
  event.accelerometer = Vector_FromPB(message.accelerometer());
  event.gyroscope = Vector_FromPB(message.gyroscope());
  event.temperature = message.temperature();
  return event;
}

VESK_FIDUCIAL_POSE_EVENT FiducialUpdateToEvent(const Message::FiducialUpdate& message) {
  VESK_FIDUCIAL_POSE_EVENT event{};
  event.id = message.marker_id();
  event.timestamp = message.timestamp();
  event.estimated_error = static_cast<float>(message.pose_error());
  // The message holds doubles and the record floats, so digits are lost here.
  const Eigen::Vector3f translation = VectorD_FromPB(message.translation()).cast<float>();
  event.translation = {translation.x(), translation.y(), translation.z()};
  event.rotation = Quaternion_FromPB(message.rotation());
  return event;
}

}  // namespace vesk::VeskCProtobuf
