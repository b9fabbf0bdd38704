/*
 * Stands in for the tracking service's client library, with cameras, hands and events that a test
 * dictates. A test changes the one ClientScript that VeskTestScript returns, while the layer
 * reaches the same object through the library's functions; its mutex guards what both sides touch.
 * VeskPollConnection is the centre: it hands out queued events first and otherwise makes up a
 * tracking frame from the scene at that time. Other functions record what the layer asked for,
 * such as modes, hints and metadata, or count what it opened and closed.
 */
#include "harness/ScriptedClient.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <utility>

using namespace std::chrono_literals;
using scene::Pose;

namespace {

constexpr int64_t kFrameTime = 1'000'000'000 / 120;
// How long after its capture, in nanoseconds, a frame is delivered: 5 ms, against 8.3 ms between
// frames.
constexpr int64_t kLatency = 5'000'000;

ClientScript script;

// Holds copies, so an open device keeps its serial and pose even when the test changes the list of
// devices.
struct OpenDevice {
  std::string serial;
  Pose pose;
};

OpenDevice* From(VESK_DEVICE device) { return reinterpret_cast<OpenDevice*>(device); }

VESK_VECTOR Millimetres(const Eigen::Vector3f& v) { return {v.x() * 1000, v.y() * 1000, v.z() * 1000}; }

// Takes points in the hand's own frame, in metres, and gives them in the camera's, in millimetres.
// The bones of a hand all share its rotation.
VESK_BONE Bone(const Pose& hand, const Eigen::Vector3f& start, const Eigen::Vector3f& end) {
  const Eigen::Quaternionf& q = hand.orientation;
  return {Millimetres(hand * start), Millimetres(hand * end), 20, {q.x(), q.y(), q.z(), q.w()}};
}

/// `pose` is the wrist's, as the camera sees it.
VESK_HAND Hand(bool left, const Pose& pose, const ClientScript::Hands& hands) {
  VESK_HAND hand{};
  // Each loss gives both hands new ids, as if they had been found again: 1 and 2 at first, 3 and 4
  // after one loss. Left is odd, right even.
  hand.id = 2 * hands.losses + (left ? 1 : 2);
  hand.type = left ? eVeskHandType_Left : eVeskHandType_Right;
  hand.pinch_strength = hands.pinch;
  hand.grab_strength = hands.grab;
  for (int finger = 0; finger < 5; ++finger) {
    // Finger 0 is the thumb. It lies at x = 0.04 on the left hand and at -0.04 on the right, so
    // with the palms down the thumbs point at each other.
    const float x = 0.02f * static_cast<float>(finger - 2) * (left ? -1.f : 1.f);
    // Five ends make four bones: bone 0 runs from 0 to -0.065, bone 3 from -0.12 to -0.14.
    const float joints[] = {0, -0.065f, -0.1f, -0.12f, -0.14f};
    for (int bone = 0; bone < 4; ++bone)
      hand.digits[finger].bones[bone] = Bone(pose, {x, 0, joints[bone]}, {x, 0, joints[bone + 1]});
  }
  hand.arm = Bone(pose, {0, 0, 0.25f}, {0, 0, 0.02f});
  return hand;
}

/// The record that an event points to, until the next poll.
struct Record {
  VESK_TRACKING_EVENT tracking;
  std::vector<VESK_HAND> hands;
  VESK_DEVICE_EVENT device;
  VESK_DEVICE_FAILURE_EVENT failure;
  VESK_TRACKING_MODE_EVENT mode;
  VESK_DEVICE_STATUS_CHANGE_EVENT status;
  VESK_LOG_EVENT log;
} record;

void FillFrame(int64_t time, const ClientScript::Device& device) {
  static int64_t id = 0;
  record.hands.clear();
  // Head times device pose is where the camera is in the room; the inverse takes points of the
  // room into the camera's view. The head is taken at the frame's own time, so a layer that uses
  // another time will see the hands drift.
  const Pose camera = scene::Inverse(scene::Head(time) * device.pose);
  // Hands move along x and jump back at each full second: at 0.4 m/s they are 0.1 m along after a
  // quarter of one.
  const float travel = script.hands.speed * static_cast<float>(std::fmod(time * 1e-9, 1.0));
  for (const bool left : {true, false}) {
    if (!(left ? script.hands.left : script.hands.right)) continue;
    Pose wrist;
    wrist.position = scene::Wrist(left) + Eigen::Vector3f(travel, 0, 0);
    // Turns the palm's direction, -Y, from the wrist towards the origin, around which the head
    // sways.
    if (script.hands.facesHead)
      wrist.orientation.setFromTwoVectors(-Eigen::Vector3f::UnitY(), -scene::Wrist(left));
    record.hands.push_back(Hand(left, camera * wrist, script.hands));
  }
  // Comes after the last push_back, which could have moved the array that the event points to. The
  // timestamp is in microseconds, like VeskGetNow.
  record.tracking = {
      {nullptr, ++id, time / 1000}, id, static_cast<uint32_t>(record.hands.size()), record.hands.data(), 120};
}

// Ids count from 1 and are positions in the list, so id 1 is devices[0]. An id beyond the list
// throws.
VESK_DEVICE_REF Reference(uint32_t id) { return {&script.devices.at(id - 1), id}; }

void FillEvent(eVeskEventType type, uint32_t id, VESK_CONNECTION_MESSAGE& message) {
  message = {sizeof message, type, nullptr, id};
  if (type == eVeskEventType_Device) {
    record.device = {0, Reference(id), eVeskDeviceStatus_Streaming};
    message.event = &record.device;
  } else if (type == eVeskEventType_DeviceFailure) {
    // Names the device by its id alone, so a failure can also be reported for a device that is no
    // longer in the list.
    record.failure = {0, {nullptr, id}, eVeskDeviceStatus_UnknownFailure};
    message.event = &record.failure;
  } else if (type == eVeskEventType_TrackingMode) {
    record.mode = {0, eVeskTrackingMode_Desktop};
    message.event = &record.mode;
  } else if (type == eVeskEventType_DeviceStatusChange) {
    record.status = {Reference(id), eVeskDeviceStatus_Streaming, eVeskDeviceStatus_Smudged};
    message.event = &record.status;
  } else if (type == eVeskEventType_LogEvent) {
    record.log = {eVeskLogSeverity_Warning, 0, "The camera is warm"};
    message.event = &record.log;
  }
}

}  // namespace

ClientScript* VeskTestScript() { return &script; }

eVeskRS VeskCreateConnection(const VESK_CONNECTION_CONFIG* config, VESK_CONNECTION* connection) {
  const std::lock_guard lock(script.mutex);
  // Accepts this one capability and nothing else, so a layer that does not ask for several devices
  // gets no connection.
  if (config->flags != eVeskClientCapability_MultiDeviceAware) return eVeskRS_InvalidArgument;
  ++script.openConnections;
  *connection = reinterpret_cast<VESK_CONNECTION>(&script);
  return eVeskRS_Success;
}

eVeskRS VeskOpenConnection(VESK_CONNECTION) {
  const std::lock_guard lock(script.mutex);
  // Drops what was queued before and announces each present device, as for a client that has just
  // connected.
  script.events.clear();
  for (uint32_t id = 1; id <= script.devices.size(); ++id)
    script.events.emplace_back(eVeskEventType_Device, id);
  return eVeskRS_Success;
}

void VeskCloseConnection(VESK_CONNECTION) {}

void VeskDestroyConnection(VESK_CONNECTION) {
  const std::lock_guard lock(script.mutex);
  --script.openConnections;
}

eVeskRS VeskPollConnection(VESK_CONNECTION, uint32_t timeout, VESK_CONNECTION_MESSAGE* message) {
  static int64_t delivered = 0;  // when the last frame was
  static int64_t frameTime = 0;
  static size_t camera = 0;
  // Measures how long the layer took between receiving a frame and polling again. The exchange
  // resets the mark, so polls that follow an event or a timeout add nothing.
  if (const int64_t last = std::exchange(delivered, 0)) script.handlingTime += scene::Now() - last;

  std::unique_lock lock(script.mutex);
  const auto hasEvents = [] { return !script.events.empty(); };
  // Without cameras there are no frames, so only an event can end the wait before the timeout.
  if (script.devices.empty()) {
    if (!script.changed.wait_for(lock, std::chrono::milliseconds(timeout), hasEvents)) return eVeskRS_Timeout;
  } else {
    // Each camera delivers its frame a little later than it took it.
    if (camera >= script.devices.size()) camera = 0;
    // One capture time serves a whole round of cameras. Normally it advances by one period. After
    // a long pause it skips ahead: with the last frame at 0 and a poll at 100 ms it becomes 100 -
    // 5 - 8.3 = 86.7 ms, not 8.3, so old frames do not pile up.
    if (camera == 0) frameTime = std::max(frameTime + kFrameTime, scene::Now() - kLatency - kFrameTime);
    const auto wait = std::chrono::nanoseconds(frameTime + kLatency - scene::Now());
    // Whether an event or the time ended the wait is checked below. For a frame already due the
    // wait is negative and ends at once.
    script.changed.wait_for(lock, wait, hasEvents);
  }
  if (hasEvents()) {
    const auto [type, id] = script.events.front();
    script.events.pop_front();
    FillEvent(type, id, *message);
    // The event breaks off the round, and the next frame starts again at the first camera with a
    // new time.
    camera = 0;
    return eVeskRS_Success;
  }
  FillFrame(frameTime, script.devices[camera]);
  *message = {sizeof *message, eVeskEventType_Tracking, &record.tracking, static_cast<uint32_t>(++camera)};
  ++script.frames;
  delivered = scene::Now();
  return eVeskRS_Success;
}

eVeskRS VeskSetConnectionMetadata(VESK_CONNECTION, const char* metadata, size_t length) {
  const std::lock_guard lock(script.mutex);
  // The length includes the closing zero, which is left out here, so it has to be at least 1.
  script.metadata.assign(metadata, length - 1);
  return eVeskRS_Success;
}

eVeskRS VeskGetVersion(VESK_CONNECTION, eVeskVersionPart part, VESK_VERSION* version) {
  const std::lock_guard lock(script.mutex);
  *version = part == eVeskVersionPart_ClientLibrary ? VESK_VERSION{6, 2, 0} : script.service;
  return eVeskRS_Success;
}

int64_t VeskGetNow(void) { return scene::Now() / 1000; }

eVeskRS VeskOpenDevice(VESK_DEVICE_REF reference, VESK_DEVICE* device) {
  const std::lock_guard lock(script.mutex);
  if (reference.id > script.devices.size()) return eVeskRS_CannotOpenDevice;
  const ClientScript::Device& known = script.devices[reference.id - 1];
  *device = reinterpret_cast<VESK_DEVICE>(new OpenDevice{known.serial, known.pose});
  ++script.openDevices;
  return eVeskRS_Success;
}

void VeskCloseDevice(VESK_DEVICE device) {
  const std::lock_guard lock(script.mutex);
  delete From(device);
  --script.openDevices;
}

eVeskRS VeskGetDeviceInfo(VESK_DEVICE device, VESK_DEVICE_INFO* info) {
  const std::string& serial = From(device)->serial;
  // Works in two steps: without a buffer the caller learns the length, then it comes back with
  // one. The length counts the closing zero, 2 for "A", and the buffer has to have that much room.
  if (info->serial) std::memcpy(info->serial, serial.c_str(), serial.size() + 1);
  info->serial_length = static_cast<uint32_t>(serial.size() + 1);
  info->pid = eVeskDevicePID_VeskSensor2;
  return eVeskRS_Success;
}

eVeskRS VeskSubscribeEvents(VESK_CONNECTION, VESK_DEVICE) { return eVeskRS_Success; }

eVeskRS VeskGetTrackingModeEx(VESK_CONNECTION, VESK_DEVICE device) {
  const std::lock_guard lock(script.mutex);
  // The answer comes later, as an event from VeskPollConnection. The device is found by its
  // serial, since the handle does not hold its id; if it has left the list, no event follows.
  for (uint32_t i = 0; i < script.devices.size(); ++i)
    if (script.devices[i].serial == From(device)->serial)
      script.events.emplace_back(eVeskEventType_TrackingMode, i + 1);
  return eVeskRS_Success;
}

eVeskRS VeskSetTrackingModeEx(VESK_CONNECTION, VESK_DEVICE device, eVeskTrackingMode mode) {
  const std::lock_guard lock(script.mutex);
  script.modes[From(device)->serial] = mode;
  return eVeskRS_Success;
}

eVeskRS VeskSetDeviceHints(VESK_CONNECTION, VESK_DEVICE device, const char* const* hints) {
  const std::lock_guard lock(script.mutex);
  auto& known = script.hints[From(device)->serial];
  // New hints replace the old ones. The list ends with a null pointer, and an empty one still
  // leaves an entry for the device.
  known.clear();
  while (*hints) known.emplace_back(*hints++);
  return eVeskRS_Success;
}

bool VeskDeviceTransformAvailable(VESK_DEVICE) { return true; }

eVeskRS VeskGetDeviceTransform(VESK_DEVICE device, float* transform) {
  // Eigen stores columns first, so the position ends up in elements 12 to 14. It is in metres,
  // unlike the bones.
  Eigen::Map<Eigen::Matrix4f> matrix(transform);
  matrix.setIdentity();
  matrix.topLeftCorner<3, 3>() = From(device)->pose.orientation.toRotationMatrix();
  matrix.topRightCorner<3, 1>() = From(device)->pose.position;
  return eVeskRS_Success;
}
