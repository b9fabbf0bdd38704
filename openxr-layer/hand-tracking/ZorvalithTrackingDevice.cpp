/*
 * Wraps one tracking camera of the client library: opens it, keeps the latest frames of each hand
 * and works out where the camera sits. AddFrame puts one shared frame into the queue of each hand
 * that it shows; GetBracketingFrames and GetFrames read these queues under a shared lock, so that
 * readers don't hold up one another. The connection is held weakly: whatever needs it locks it for
 * the length of its calls and gives up when it is gone.
 */
#include "hand-tracking/ZorvalithTrackingDevice.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <mutex>
#include <tuple>

#include "common/Logging.h"

template <>
struct fmt::formatter<VESK_VERSION> : fmt::formatter<std::string_view> {
  template <typename Context>
  auto format(const VESK_VERSION& version, Context& context) const {
    return fmt::format_to(context.out(), "{}.{}.{}", int{version.major}, int{version.minor},
                          int{version.patch});
  }
};

namespace Zorvalith::OpenXR {
namespace {

// For each hand. At 90 frames a second, 15 frames span 14 steps, about 155 ms.
constexpr size_t kKeptFrames = 15;
constexpr XrDuration kShortestStep = 4'000'000;  // half of what the fastest camera takes for a frame

const char* ModelName(uint32_t pid) {
  switch (pid) {
    case eVeskDevicePID_Alder:
      return "Vesk Sensor";
    case eVeskDevicePID_Sorrel:
    case eVeskDevicePID_TQ880:
      return "Stereo TQ 880";
    case eVeskDevicePID_6Wz:
      return "6Wz";
    case eVeskDevicePID_VeskSensor2:
      return "Vesk Sensor 2";
    default:
      return "Tracking Device";
  }
}

/// A version that wasn't reported, 0.0.0, is never too old.
bool IsBelow(const VESK_VERSION& version, int major, int minor) {
  const auto numbers = std::make_tuple(version.major, version.minor, version.patch);
  // Tuples compare from the first number on: 5.12.9 is below 5.13, while 5.13.0 and 6.0.0 are not.
  return numbers != std::make_tuple(0, 0, 0) && numbers < std::make_tuple(major, minor, 0);
}

VESK_VERSION GetVersion(const ClientConnection& connection, eVeskVersionPart part, const char* failure) {
  VESK_VERSION version{};
  Check(Client().GetVersion(connection.handle(), part, &version), failure);
  return version;
}

VESK_VERSION ClientVersion(const ClientConnection& connection) {
  return GetVersion(connection, eVeskVersionPart_ClientLibrary,
                    "Failed to lookup to Zorvalith tracking client version");
}

VESK_VERSION ServiceVersion(const ClientConnection& connection) {
  return GetVersion(connection, eVeskVersionPart_ServerLibrary,
                    "Failed to lookup to Zorvalith tracking service version");
}

/// The frame that tells, with the newest one, how the hand moves: the one before it, unless that was held up
/// and nobody knows when it was taken. Then the next one follows it much sooner than usual.
const TrackingFramePtr& MotionStart(const std::deque<TrackingFramePtr>& frames, XrHandEXT hand) {
  const auto step = [&](size_t from, size_t to) { return frames[to]->time - frames[from]->time; };
  // Needs at least two frames, or the subtraction wraps around; GetBracketingFrames deals with
  // fewer before it calls this.
  size_t i = frames.size() - 2;
  // A step is too short when it is below 4 ms or below a third of the two steps before it,
  // whichever is more. With frames at 0, 11, 22, 41 and 44 ms, the last step of 3 is below 30 / 3,
  // so the walk goes from 41 back to 22. There 19 isn't below 22 / 3, and the frame at 22 is the
  // start. Another hand id ends the walk, because two ids don't make one motion. Find can't return
  // null here, since AddFrame queues a frame only for hands that it shows.
  while (i > 0 && step(i, i + 1) < std::max(kShortestStep, step(std::max<size_t>(i, 2) - 2, i) / 3) &&
         frames[i - 1]->Find(hand)->id == frames[i]->Find(hand)->id)
    --i;
  return frames[i];
}

}  // namespace

const VESK_HAND* TrackingFrame::Find(XrHandEXT hand) const {
  // Any type but left counts as right. The result points into `hands`, so the caller has to keep
  // the frame.
  for (const VESK_HAND& record : hands)
    if ((record.type == eVeskHandType_Left) == (hand == XR_HAND_LEFT_EXT)) return &record;
  return nullptr;
}

ZorvalithTrackingDevice::ZorvalithTrackingDevice(const std::shared_ptr<ClientConnection>& connection,
                                                 VESK_DEVICE_REF reference)
    : connection_(connection), id_(reference.id) {
  Check(Client().OpenDevice(reference, &device_), "Failed to open Zorvalith tracking device");
  if (const eVeskRS result = Client().SubscribeEvents(connection->handle(), device_); result < 0) {
    // A constructor that throws gets no destructor call, so the device has to be closed here.
    Client().CloseDevice(device_);
    throw ZorvalithTrackingError(result, "Failed to subscribe Zorvalith tracking device events");
  }
  ReadInfo();

  // The answer is an event, upon which the connection sets the right mode.
  if (const eVeskRS result = Client().GetTrackingModeEx(connection->handle(), device_); result < 0)
    LAYER_LOG_WARN("Failed to query device tracking mode and HMD mode may not be set correctly: {}", result);
}

ZorvalithTrackingDevice::~ZorvalithTrackingDevice() { Client().CloseDevice(device_); }

void ZorvalithTrackingDevice::ReadInfo() {
  std::string serial = "Unknown";
  VESK_DEVICE_INFO info{};
  info.size = sizeof info;
  // Asked twice: without a buffer for the length of the serial, then with one for its text. A
  // failure costs no more than a line in the log; the device stays usable.
  if (const eVeskRS result = Client().GetDeviceInfo(device_, &info); result < 0) {
    LAYER_LOG_WARN("Failed to read Zorvalith device serial length: {}", result);
  } else if (info.serial_length > 0) {
    std::vector<char> buffer(info.serial_length + 1);  // stays closed by a zero, whatever is written
    info.serial = buffer.data();
    if (const eVeskRS failure = Client().GetDeviceInfo(device_, &info); failure < 0)
      LAYER_LOG_WARN("Failed to read Zorvalith tracking device serial: {}", failure);
    serial = buffer.data();
  }
  LAYER_LOG_INFO("Zorvalith {} connected (Serial: {}, ID: {})", ModelName(info.pid), serial, id_);
}

std::optional<Pose> ZorvalithTrackingDevice::GetPose() const {
  const auto connection = connection_.lock();
  if (!connection) {
    LAYER_LOG_ERROR("Failed to get device connection, falling back to default device transform");
    return {};
  }
  const VESK_VERSION client = ClientVersion(*connection);
  const VESK_VERSION service = ServiceVersion(*connection);
  if (IsBelow(service, 5, 8)) {
    LAYER_LOG_WARN("Service version {} is below 5.8.0, ignoring device pose due to known issue", service);
    return {};
  }
  const bool oldService = IsBelow(service, 5, 13);
  // The query is made only when neither side reports a version below 5.13; a version that wasn't
  // reported passes as new enough.
  if (!oldService && !IsBelow(client, 5, 13) && !Client().DeviceTransformAvailable(device_)) {
    LAYER_LOG_WARN("Device transform not available, falling back to default device transform");
    return {};
  }

  // Zeros, so that a matrix that nobody filled in fails the checks for a rigid transform below.
  Eigen::Matrix4f transform = Eigen::Matrix4f::Zero();
  if (Client().GetDeviceTransform(device_, transform.data()) < 0) {
    LAYER_LOG_ERROR("Failed to get device transform.");
    return {};
  }
  constexpr float kTolerance = 1e-6f;
  Eigen::Matrix3f rotation = transform.topLeftCorner<3, 3>();
  const Eigen::RowVector4f bottom = transform.row(3) - Eigen::RowVector4f::Unit(3);
  // An old service can't be asked whether the transform is set, so an identity rotation stands for
  // unset, whatever the translation says.
  if (oldService && ((rotation - Eigen::Matrix3f::Identity()).array().abs() <= kTolerance).all()) {
    LAYER_LOG_WARN(
        "Device transform is an identity matrix (unset), falling back to default device transform");
    return {};
  }
  // Tested before the columns are normalized, because a column of zeros has no direction.
  const bool hasAxes = (rotation.colwise().norm().array() > kTolerance).all();
  rotation.colwise().normalize();
  // With columns of unit length the determinant is 1 only when they are perpendicular and
  // right-handed. A mirrored set gives -1, and two axes at 80 degrees give at most 0.985; both are
  // refused. A mere scale is gone by now and passes.
  const bool isRotation = hasAxes && rotation.determinant() > 0.99f;  // 1 but for rounding
  if (!isRotation || !transform.allFinite() || !(bottom.array().abs() <= kTolerance).all()) {
    LAYER_LOG_ERROR(
        "Device transform is a non-rigid-body transform, falling back to default device transform");
    return {};
  }
  return Pose{Eigen::Quaternionf(rotation).normalized(), transform.topRightCorner<3, 1>()};
}

void ZorvalithTrackingDevice::SetHeadMountedMode() {
  if (const auto connection = connection_.lock())
    Client().SetTrackingModeEx(connection->handle(), device_, eVeskTrackingMode_HMD);
}

void ZorvalithTrackingDevice::SetTrackingHints(const std::vector<std::string>& hints) {
  if (hints == lastHints_) return;
  // Remembered before anything can fail, so that a client that is too old is warned about once for
  // each change of hints, not at every call.
  lastHints_ = hints;
  const auto connection = connection_.lock();
  if (!connection) {
    LAYER_LOG_ERROR("Failed to get device connection, not sending hints for device id: {}", id_);
    return;
  }
  const VESK_VERSION client = ClientVersion(*connection);
  if (IsBelow(client, 5, 17)) {
    LAYER_LOG_WARN(
        "Vesk Client version {} is below 5.17.0 and therefore doesn't support hinting. Skipping...", client);
    return;
  }

  LAYER_LOG_DEBUG("Setting Hand-tracking hints on device: {}", fmt::join(hints, ", "));
  // The library gets a list that ends with a null pointer. The strings stay those of `hints`,
  // which outlives the call.
  std::vector<const char*> pointers;
  for (const std::string& hint : hints) pointers.push_back(hint.c_str());
  pointers.push_back(nullptr);
  Client().SetDeviceHints(connection->handle(), device_, pointers.data());
}

void ZorvalithTrackingDevice::AddFrame(const TrackingFramePtr& frame, XrDuration age) {
  // Each new value weighs a twentieth: one step of 22.2 ms moves an interval of 11.1 ms to about
  // 11.7 ms, so a single late frame hardly shows in typicalDelay.
  const auto smooth = [](XrDuration old, XrDuration measured) {
    constexpr double kKept = 0.95f;
    return static_cast<XrDuration>(old * kKept + measured * (1 - kKept));
  };
  // 0 means that no frame has come yet. The first age is taken whole, since smoothing from 0 would
  // keep the latency too low for many frames.
  if (lastFrameTime_ == 0) {
    latency_ = age;
  } else {
    latency_ = smooth(latency_, age);
    frameInterval_ = smooth(frameInterval_, frame->time - lastFrameTime_);
  }
  // Set for frames without hands, too, so that the interval is that of the camera and not that of
  // the sightings.
  lastFrameTime_ = frame->time;

  const std::lock_guard lock(mutex_);
  for (const XrHandEXT hand : {XR_HAND_LEFT_EXT, XR_HAND_RIGHT_EXT}) {
    // Keeps the rule that MotionStart relies on: each frame in a hand's queue has a record of that
    // hand.
    if (!frame->Find(hand)) continue;
    Frames& frames = hand == XR_HAND_LEFT_EXT ? left_ : right_;
    frames.push_back(frame);
    if (frames.size() > kKeptFrames) frames.pop_front();
  }
}

std::pair<TrackingFramePtr, TrackingFramePtr> ZorvalithTrackingDevice::GetBracketingFrames(
    XrTime time, XrHandEXT hand) const {
  const std::shared_lock lock(mutex_);
  const Frames& frames = FramesOf(hand);
  if (frames.empty()) return {};
  if (frames.size() == 1) return {frames[0], frames[0]};
  // Past the newest frame the caller has to extrapolate, so the pair is chosen for its motion.
  if (time > frames.back()->time) return {MotionStart(frames, hand), frames.back()};

  // The first frame that isn't older than `time`. There is one, as `time` is at most that of the
  // newest; the search needs the queue in order of time.
  const auto newer = std::lower_bound(frames.begin(), frames.end(), time,
                                      [](const auto& frame, XrTime t) { return frame->time < t; });
  const size_t index = std::max<size_t>(newer - frames.begin(), 1);
  // An exact hit gives the same frame twice, except at the newest, which comes with the one before
  // it. With frames at 10, 20 and 30, time 20 gives 20 and 20, 25 and 30 both give 20 and 30, and
  // 5 gives 10 and 20, because the index is at least 1.
  const bool exact = frames[index]->time == time && index + 1 < frames.size();
  return {frames[exact ? index : index - 1], frames[index]};
}

std::vector<TrackingFramePtr> ZorvalithTrackingDevice::GetFrames(XrHandEXT hand) const {
  // Only the pointers are copied under the lock; the frames are const and can be read after it is
  // released.
  const std::shared_lock lock(mutex_);
  const Frames& frames = FramesOf(hand);
  return {frames.begin(), frames.end()};
}

}  // namespace Zorvalith::OpenXR
