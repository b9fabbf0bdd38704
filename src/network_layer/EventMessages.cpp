/*
 * Turns events and device descriptions of the service into protobuf messages for the clients. Each
 * makeEventMessage overload starts from eventOfType, which sets the kind and type, and then fills
 * the one part that belongs to that type. Device lists are filled into a message of the caller, in
 * a short form or with calibration data. The functions keep no state, and the results hold their
 * own copies of the plain values set here.
 */
#include "network_layer/EventMessages.h"

#include <algorithm>
#include <chrono>

#include "VeskProtocol/Calibrations.h"
#include "VeskProtocol/Events.h"
#include "VeskProtocol/Vectors.h"
#include "geometry/PackedVectors.h"

namespace vesk {
namespace {

using namespace VeskCProtobuf;

// The type must fit the part that the caller fills afterwards, as the receiver chooses by it what
// to read.
Message::Message eventOfType(Message::Event::EventType type) {
  Message::Message message;
  message.set_kind(Message::Message::Event);
  message.mutable_event()->set_type(type);
  return message;
}

// Takes a 4x4 transform apart: the first three rows of the last column are the translation, the
// upper left 3x3 block is the rotation. The bottom row is not sent.
void splitTransform(const Matrix4& transform, Message::Vector* translation, Message::MatrixD* rotation) {
  Vector_ToPB(translation, packed(transform.block<3, 1>(0, 3)));
  // Matrix3f makes a real matrix out of the block, which is merely a view into the transform.
  Matrix_ToPB(rotation, Eigen::Matrix3f(transform.block<3, 3>(0, 0)));
}

// The part of a device that goes to clients with support for calibration messages: calibration,
// image size and the cameras' extrinsics. Calibration and extrinsics may be missing.
void addCalibration(const DeviceInfo& device, Message::Device* message) {
  if (device.calibration) Calibration_ToPB(message->mutable_calibration(), *device.calibration);
  message->set_image_width(static_cast<uint32_t>(device.image_width));
  message->set_image_height(static_cast<uint32_t>(device.image_height));

  // Fetched before the test below, so the field is present even without extrinsics and then holds
  // an empty list.
  Message::Extrinsics* const extrinsics = message->mutable_extrinsics();
  if (!device.camera_extrinsics) return;
  // Guards against reading past the array and against sending entries for cameras the device
  // lacks: with 2 cameras and 4 entries, 2 are sent.
  const auto known = std::min<size_t>(device.camera_count, device.camera_extrinsics->size());
  for (size_t camera = 0; camera < known; ++camera) {
    Message::Extrinsic* const extrinsic = extrinsics->add_extrinsics();
    splitTransform((*device.camera_extrinsics)[camera], extrinsic->mutable_translation(),
                   extrinsic->mutable_rotation());
  }
}

void addDevice(const DeviceInfo& device, Message::Device* message) {
  // The steady clock, so the timestamp tells the order and distance of lists but is no time of
  // day. It is read anew for each device.
  const auto now = std::chrono::steady_clock::now().time_since_epoch();
  message->set_timestamp(std::chrono::duration_cast<std::chrono::nanoseconds>(now).count());
  message->set_serial_number(device.serial_number);
  message->set_info_value_a(device.reserved[0]);
  message->set_info_value_b(device.reserved[1]);
  message->set_info_value_c(device.reserved[2]);
  message->set_robust_mode(false);
  message->set_product_id(device.product_id);
  message->set_streaming(device.running);
  // Negative values become 0, and the division is one of integers, done before the conversion:
  // 63999 gives 63.0, not 63.999.
  message->set_baseline(static_cast<float>(std::max<int64_t>(device.baseline, 0) / 1000));
  message->set_smudged(false);
  message->set_aux_flag_c(false);
  message->set_camera_count(device.camera_count);
  message->set_transform_available(device.device_transform_is_available);
  // Without a transform the identity is sent, so both fields are filled in any case. Whether a
  // transform is available is told by the separate flag above.
  splitTransform(device.origin_device_transform.value_or(Matrix4::Identity()),
                 message->mutable_transform_translation(), message->mutable_transform_rotation());
}

}  // namespace

Message::Message makeEventMessage(const TrackingEvent& event) {
  Message::Message message = eventOfType(Message::Event::Frame);
  TrackingEvent_ToPB(message.mutable_event()->mutable_frame(), event.frame_id, event.timestamp,
                     event.tracking_frame_id, event.hand_count, event.frame_rate, event.device_frame_rate,
                     event.hands);
  return message;
}

Message::Message makeEventMessage(const HeadPoseEvent& event) {
  Message::Message message = eventOfType(Message::Event::HeadPose);
  Message::HeadPose* const pose = message.mutable_event()->mutable_head_pose();
  Vector_ToPB(pose->mutable_head_position(), event.pose.head_position);
  Quaternion_ToPB(pose->mutable_head_orientation(), event.pose.head_orientation);
  Vector_ToPB(pose->mutable_vector_4(), event.pose.vector_4);
  Vector_ToPB(pose->mutable_vector_5(), event.pose.vector_5);
  return message;
}

Message::Message makeEventMessage(const IMUEvent& event) {
  Message::Message message = eventOfType(Message::Event::IMUReading);
  Message::IMUReading* const reading = message.mutable_event()->mutable_imu_reading();
  // Both clocks are passed on, the host's and the device's, without converting one to the other.
  reading->set_timestamp(event.sample.host_time);
  reading->set_device_timestamp(event.sample.device_time);
  Vector_ToPB(reading->mutable_accelerometer(), packed(event.sample.accelerometer));
  Vector_ToPB(reading->mutable_gyroscope(), packed(event.sample.gyroscope));
  reading->set_temperature(event.sample.temperature);
  return message;
}

Message::Message makeEventMessage(const qm::fiducial::Data& marker) {
  Message::Message message = eventOfType(Message::Event::FiducialUpdate);
  Message::FiducialUpdate* const update = message.mutable_event()->mutable_fiducial_update();
  // Unpacked in the order x, y, z, w and put together in the same order below. A change in one
  // place needs the same in the other, or the rotation comes out wrong.
  const auto [x, y, z, w] = marker.rotation;
  update->set_marker_id(marker.id);
  update->set_timestamp(marker.timestamp);
  update->set_pose_error(marker.error);
  VectorD_ToPB(update->mutable_translation(),
               {marker.translation[0], marker.translation[1], marker.translation[2]});
  Quaternion_ToPB(update->mutable_rotation(), VESK_QUATERNION{x, y, z, w});
  return message;
}

Message::Message makeEventMessage(const CalibEvent& event) {
  Message::Message message = eventOfType(Message::Event::Calibration);
  // The calibration is dereferenced without a test, so the caller has to make sure that there is
  // one.
  Calibration_ToPB(message.mutable_event()->mutable_calibration(), *event.calibration);
  return message;
}

void fillDeviceList(const std::vector<DeviceInfo>& devices, Message::DeviceList* list,
                    bool include_calibration) {
  for (const DeviceInfo& device : devices) {
    // The entry belongs to the list and is filled in place. Entries that were already in the list
    // stay.
    Message::Device* const message = list->add_devices();
    addDevice(device, message);
    // Leaves out more than the calibration when false: image size and extrinsics are missing from
    // the entry as well.
    if (include_calibration) addCalibration(device, message);
  }
}

}  // namespace vesk
