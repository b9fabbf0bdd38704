/*
 * Plays a recording as if it were a live camera. `read` hands out the frames in order, held back
 * to their recorded intervals, and first publishes each frame's head pose and camera positions
 * under `mutex_`, so the getters describe the frame that is due. IMU samples take a separate path
 * with a pacer of their own. Where a setting can come from several places, the caller's settings
 * go before the recording's, and those before a default. `open` only sets a flag, so after a close
 * reading goes on at the next frame.
 */
#include "Capture/fake/CaptureDevice.h"

#include <limits>
#include <thread>

#include "Calibration/ForwardDistortionGrid.h"
#include "Capture/device_characteristics/UsbIds.h"
#include "Metrics/Clock.h"
#include "config/Config.h"
#include "log/Log.h"

namespace vesk::fake {
namespace {

/// How long it takes to find that the recording has ended, so that threads which ask again and again don't
/// keep a core busy.
constexpr std::chrono::milliseconds kNothingLeft(10);

// The number made from the device id is for display and identification; device transforms are
// looked up by the override alone.
std::string make_serial_number(uint32_t device_id, const FakeDeviceSettings& settings) {
  if (!settings.serial_override.empty()) return settings.serial_override;
  return settings::kPlaybackSerialNumber + std::to_string(device_id);
}

}  // namespace

// The recording is loaded within the initialiser list because the members after it take their
// starting values from it.
CaptureDevice::CaptureDevice(uint32_t device_id, const FakeDeviceSettings& settings)
    : settings_(settings),
      serial_number_(make_serial_number(device_id, settings)),
      recording_(LoadRecording(settings)),
      illumination_mode_(recording_.illumination_mode()),
      inverted_(recording_.camera.inverted.value_or(false)),
      fps_(recording_.camera.fps.value_or(recording_.fps)),
      imu_(settings),
      calibration_(recording_.calibration) {
  // A rate that the caller asks for goes through `set_fps`, which also changes the pace. The rate
  // from the recorded camera, used to initialise `fps_`, is only reported.
  if (settings.characteristics.fpsIsSet) CaptureDevice::set_fps(settings.characteristics.fps);
  VESK_LOG_INFO(console, "Created fake capture device");
  if (Config::Reread().get(settings::kPreciseFrameTiming))
    VESK_LOG_INFO(console, "Precise frame timing enabled");
}

CaptureDevice::~CaptureDevice() { close(); }

bool CaptureDevice::open() {
  VESK_LOG_INFO(user, "Opening Fake capture device.");
  open_ = true;
  return true;
}

// The flag falls before the pacers stop, so a thread that comes back from a wait and reads again
// gets nothing.
void CaptureDevice::close() {
  VESK_LOG_INFO(user, "Closing Fake capture device.");
  open_ = false;
  frame_pacer_.stop();
  imu_pacer_.stop();
}

std::shared_ptr<ImageFrame> CaptureDevice::read() {
  if (!open_) return nullptr;
  // With an empty recording the position is still equal to the size after this, so the next check
  // ends the read before a frame is indexed.
  if (next_frame_ == recording_.frames.size() && settings_.looping) next_frame_ = 0;
  if (next_frame_ == recording_.frames.size()) {
    ended_ = true;
    // Publishes the pose of a default frame in place of the last one. It has no extrinsics, so the
    // calibration stays.
    show({});
    std::this_thread::sleep_for(kNothingLeft);
    return nullptr;
  }

  const LoadedRecording::Frame& frame = recording_.frames[next_frame_++];
  cv::Mat images = recording_.copy_images(frame);  // before the frame is due, while nobody waits for it
  // The factor stretches the recorded interval: at 2, a frame that came after 11 ms is due after
  // 22 ms.
  if (!settings_.fast_playback) frame_pacer_.wait(frame.interval * slowdown_.load());
  // Comes after the wait, so that the pose doesn't run ahead of the images.
  show(frame);
  last_frame_time_ = GetNowMicroseconds();

  const std::vector<uint32_t> ones(recording_.image_count, 1), zeros(recording_.image_count, 0);
  return std::make_shared<ImageFrame>(std::move(images), 0, 0, 0, 0, !frame.illuminated,
                                      recording_.image_count, ones, ones, zeros);
}

// The calibration is made before the lock is taken, so getters don't wait for the copying. A frame
// without extrinsics keeps the calibration of the frames before it.
void CaptureDevice::show(const LoadedRecording::Frame& frame) {
  const auto moved = frame.extrinsics.empty() ? nullptr : move_cameras(frame.extrinsics);
  const std::lock_guard lock(mutex_);
  head_pose_ = frame.head_pose;
  if (moved) calibration_ = moved;
}

// Each copy starts from the recorded calibration, so movements don't add up. For another model the
// reference cast throws `std::bad_cast`, which is handled like extrinsics that are refused: one
// warning, then `cameras_move_` turns off further attempts.
std::shared_ptr<Calibration> CaptureDevice::move_cameras(const std::vector<Matrix4>& extrinsics) {
  if (!cameras_move_) return nullptr;
  try {
    // Only this model takes new extrinsics. Others read the calibration meanwhile, so a copy gets them.
    const auto& grid = dynamic_cast<const qm::ForwardDistortionGrid&>(*recording_.calibration);
    auto moved = std::make_shared<qm::ForwardDistortionGrid>(grid);
    moved->set_extrinsics(extrinsics);
    return moved;
  } catch (const std::exception& error) {
    VESK_LOG_WARN(console, "The recorded positions of the cameras are ignored: {}", error.what());
    cameras_move_ = false;
    return nullptr;
  }
}

double CaptureDevice::get_fps() const {
  return open_ ? fps_.load() : std::numeric_limits<double>::quiet_NaN();
}

// Works on a closed device too, as the constructor needs it. A recording made at 60 and set to 120
// gets the factor 0.5, which halves the waits; zero, negative rates and NaN change nothing.
bool CaptureDevice::set_fps(double fps) {
  if (!(fps > 0)) return false;
  fps_ = fps;
  slowdown_ = recording_.fps / fps;
  return true;
}

ImageResolution CaptureDevice::get_resolution() const {
  return open_ ? recording_.frame_size : ImageResolution{};
}

// The images lie one above the other, so only the height is divided: a frame of 640 by 960 with
// two images gives 640 by 480.
ImageResolution CaptureDevice::get_image_size() const {
  if (!open_) return {};
  return {recording_.frame_size.width, recording_.frame_size.height / recording_.image_count};
}

uint8_t CaptureDevice::get_camera_count() const { return open_ ? recording_.image_count : 0; }

uint64_t CaptureDevice::get_exposure() const { return open_ ? exposure_.load() : 0; }

// The value is kept just to be reported by `get_exposure`; the recorded images stay as they are.
bool CaptureDevice::set_exposure(uint64_t exposure, bool /*force*/) {
  if (!open_) return false;
  exposure_ = exposure;
  return true;
}

std::shared_ptr<Calibration> CaptureDevice::get_calibration() const {
  if (!open_) return nullptr;
  const std::lock_guard lock(mutex_);
  return calibration_;
}

std::string CaptureDevice::get_calibration_type() const {
  const auto calibration = get_calibration();
  return calibration ? calibration->get_type_name() : "";
}

// The name is also the key into the table of default mounts, so its spelling must match there.
// "FakeCaptureDevice" has no entry, and such a device gets a transform only from the user.
std::string CaptureDevice::get_device_type() const {
  constexpr char kVesk2[] = "Vesk Sensor 2";  // the one whose mount matters for its hands
  const bool is_vesk2 =
      settings_.characteristics.product_id == usb::kVesk2Product || recording_.camera.type == kVesk2;
  return is_vesk2 ? kVesk2 : "FakeCaptureDevice";
}

void CaptureDevice::set_camera_orientation(CameraOrientation orientation) {
  if (orientation == CameraOrientation::Automatic) return;
  const bool inverted = orientation == CameraOrientation::FixedInverted;
  // `exchange` stores the new orientation and returns the old one. If the recording doesn't state
  // its orientation, only the flag changes, which `image_turn` reads, and the calibration stays.
  if (inverted_.exchange(inverted) == inverted || !recording_.camera.inverted) return;

  std::shared_ptr<Calibration> calibration = recording_.calibration;
  // The recorded calibration fits the recorded orientation. The other one gets a rotated clone,
  // since the original may be in use; turning back returns to the original instead of rotating a
  // second time.
  if (inverted != recording_.camera.inverted) {
    calibration = calibration->clone();
    calibration->Rotate180();
  }
  const std::lock_guard lock(mutex_);
  calibration_ = std::move(calibration);
}

// The turn has to suit what the calibration was made for. A recording that states its orientation
// lets the calibration decide; without that statement the model decides, and `KbRad4` means
// exchanged images.
ImageTurn CaptureDevice::image_turn() const {
  if (!inverted_) return ImageTurn::None;
  const Calibration& calibration = *recording_.calibration;
  // In older recordings, all calibrations of this model are for images that were only exchanged.
  const bool is_exchanged = recording_.camera.inverted ? !calibration.reorient_when_inverted()
                                                       : calibration.get_type() == CalibrationType::KbRad4;
  return is_exchanged ? ImageTurn::Exchange : ImageTurn::Half;
}

TrackingMode CaptureDevice::default_tracking_mode() const {
  const TrackingMode recorded = recording_.camera.tracking_mode.value_or(TrackingMode::Desktop);
  return settings_.default_tracking_mode.value_or(recorded);
}

// Tells which values the caller or the recording has laid down, as opposed to fallbacks. The
// orientation stays unset if the recording doesn't state one, and an MP4 always counts as having
// its own rate.
OwnSettings CaptureDevice::own_settings() const {
  const RecordedCamera& camera = recording_.camera;
  OwnSettings own;
  own.frame_rate = settings_.characteristics.fpsIsSet || camera.fps || settings_.is_mp4();
  own.tracking_mode = settings_.default_tracking_mode || camera.tracking_mode;
  if (camera.inverted)
    own.orientation = *camera.inverted ? CameraOrientation::FixedInverted : CameraOrientation::FixedNormal;
  return own;
}

Eigen::Matrix4f CaptureDevice::get_device_transform() {
  if (!is_device_transform_configurable()) return Eigen::Matrix4f::Identity();
  const Eigen::Matrix4f transform = transform_.find(settings_.serial_override, get_device_type());
  // The flag is only ever raised, so it still tells of a user's transform after that was unset.
  if (transform_.is_custom()) had_custom_transform_ = true;
  return transform;
}

bool CaptureDevice::set_device_transform(const Eigen::Matrix4f& transform) {
  if (!is_device_transform_configurable()) return false;
  had_custom_transform_ = true;
  transform_.set(settings_.serial_override, transform);
  // Listeners are told before saving, because `save` can throw and the new transform holds by then
  // anyway.
  transform_changed();
  transform_.save(settings_.serial_override);
  return true;
}

bool CaptureDevice::unset_device_transform() {
  if (!is_device_transform_configurable()) return false;
  transform_.unset(settings_.serial_override, get_device_type());
  // A "default" entry of the user may have taken over from the one that was removed.
  if (transform_.is_custom()) had_custom_transform_ = true;
  transform_changed();
  transform_.save(settings_.serial_override);
  return true;
}

void CaptureDevice::transform_changed() {
  if (notify_device_change())
    VESK_LOG_DEBUG(console, "Trigger Device Change Callback: Altered device transform");
}

std::optional<ImuSample> CaptureDevice::get_imu_sample() {
  if (!open_) return std::nullopt;
  auto delivery = imu_.next_sample();
  if (!delivery) {
    std::this_thread::sleep_for(kNothingLeft);
    return std::nullopt;
  }
  if (!settings_.fast_playback) imu_pacer_.wait(delivery->interval);
  // Stamped after the wait, so the host time is that of delivery and not of loading.
  delivery->sample.host_time = GetNowMicroseconds();
  return delivery->sample;
}

SelectionAttributes CaptureDevice::get_selection_attributes() {
  SelectionAttributes attributes = vesk::CaptureDevice::get_selection_attributes();
  // A hint for the camera mustn't make its recording slower.
  attributes.framerate.value = fps_.load();
  attributes.framerate.options = {*attributes.framerate.value};
  // Frame subtraction is offered only for mixed illumination; for other recordings the value is
  // false whatever the configuration says.
  const bool mixed = illumination_mode_ == IlluminationMode::Mixed;
  attributes.frameSubtraction.options = mixed ? std::vector{false, true} : std::vector{false};
  attributes.frameSubtraction.value = mixed && Config::Get().get(settings::kFrameSubtraction);
  return attributes;
}

// The rate is applied first, so it can change even when the call then fails over frame
// subtraction. If the camera's record says 60 but the frames came at 58, handing back the reported
// 60 leaves the recorded pace alone.
bool CaptureDevice::applySelectionAttributes(const SelectionAttributes& attributes) {
  // Until somebody asks for another rate, it plays as it was recorded.
  if (const auto& fps = attributes.framerate.value; fps && fps != fps_) set_fps(*fps);
  if (attributes.frameSubtraction.value.value_or(false) && illumination_mode_ != IlluminationMode::Mixed) {
    VESK_LOG_ERROR(console, "Attempting to enabled framesub on recording without mixed illumination");
    return false;
  }
  return true;
}

// Also answers on a closed device, with the pose published last.
Eigen::Matrix4f CaptureDevice::get_head_pose() const {
  const std::lock_guard lock(mutex_);
  return head_pose_;
}

void CaptureDevice::set_on_device_change_callback(std::function<void()> callback) {
  VESK_LOG_INFO(console, "Fake device - set up callback");
  vesk::CaptureDevice::set_on_device_change_callback(std::move(callback));
}

}  // namespace vesk::fake
