#include "client_layer/ClientConfig.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <type_traits>
#include <utility>

#include "Metrics/Clock.h"
#include "log/Log.h"

namespace vesk {
namespace {

/// What came before the three switches for auto exposure.
constexpr char kOldAutoExposureEnabled[] = "auto_exposure_enabled";

struct MaskSettings {
  settings::Setting<float> lower, upper, left, right;
  settings::Setting<int32_t> grey_level;
};
constexpr MaskSettings kDefaultMask{settings::kDefaultLowerMaskFraction, settings::kDefaultUpperMaskFraction,
                                    settings::kDefaultLeftMaskFraction, settings::kDefaultRightMaskFraction,
                                    settings::kDefaultMaskGreyLevel};
constexpr MaskSettings kCameraMask{settings::kLowerMaskFraction, settings::kUpperMaskFraction,
                                   settings::kLeftMaskFraction, settings::kRightMaskFraction,
                                   settings::kMaskGreyLevel};

/// From the store or from a camera's entry in it.
template <typename Source>
MaskConfig GetMask(const Source& source, const MaskSettings& mask) {
  const auto get = [&source](const auto& setting) {
    if constexpr (std::is_same_v<Source, Value>)
      return source.getOr(setting.key, setting.fallback);
    else
      return source.get(setting);
  };
  return {get(mask.lower), get(mask.upper), get(mask.left), get(mask.right), get(mask.grey_level)};
}

MaskConfig Clamped(MaskConfig mask) {
  for (float* fraction :
       {&mask.lower_fraction, &mask.upper_fraction, &mask.left_fraction, &mask.right_fraction})
    *fraction = std::min(1.0F, std::max(0.0F, *fraction));  // in this order, no number reads as 0
  return mask;
}

/// The shortest number that reads back as the float: 0.1 and not 0.10000000149011612.
Value Short(float number) { return Value(fmt::format("{}", number)).as<double>(); }

std::vector<std::string> GetTexts(const Value::Array& elements) {
  std::vector<std::string> texts;
  for (const Value& element : elements) texts.push_back(element.ToString());
  return texts;
}

bool IsScale(float factor) { return std::isfinite(factor) && factor > 0; }

}  // namespace

ClientConfig::ClientConfig(Config& store) : store_(store) {
  claim(settings::kAllowPauseResume);
  claim(settings::kAllowImages);
  claim(settings::kPaused);
  claim(settings::kAutoExposureHmdEnabled);
  claim(settings::kAutoExposureDesktopEnabled);
  claim(settings::kAutoExposureScreentopEnabled);
  store_.claim(kOldAutoExposureEnabled, Value());
  claim(settings::kIspEnabled);
  if (const auto enabled = frame_subtraction()) store_.claim(settings::kFrameSubtraction.key, *enabled);
  const float scale = hand_scale_factor();
  store_.claim(settings::kScaleFactor.key, Short(IsScale(scale) ? scale : settings::kScaleFactor.fallback));
  VESK_LOG_INFO(console,
                "Config Loaded, allow pause-resume {}, allow images {}, paused {}, autoexposure enabled for "
                "mode: HMD {}, Desktop {}, Screentop {} hand scale factor {}",
                pause_resume_allowed(), images_allowed(), is_paused(),
                autoexposure_enabled(TrackingMode::Hmd), autoexposure_enabled(TrackingMode::Desktop),
                autoexposure_enabled(TrackingMode::Screentop), hand_scale_factor());

  default_hints_ = GetTexts(store_.get(settings::kDefaultHints).value_or(Value::Array()));
  mandatory_hints_ = GetTexts(store_.get(settings::kMandatoryHints).value_or(Value::Array()));
  load_defaults();
  claim_cameras();
  save_or_log();
  saver_ = platform::Thread("settings", [this] { save_in_background(); });
}

ClientConfig::~ClientConfig() {
  {
    const std::lock_guard lock(mutex_);
    stopping_ = true;
  }
  wake_.notify_one();
  saver_.join();
  save_or_log();
}

void ClientConfig::load_defaults() {
  try {
    defaults_.orientation = CameraOrientationFromString(store_.get(settings::kDefaultCameraOrientation));
  } catch (const std::exception&) {
    VESK_LOG_ERROR(console,
                   "Invalid default_camera_orientation, setting default camera orientation to normal");
  }
  defaults_.tracking_mode = TrackingModeFromString(store_.get(settings::kDefaultTrackingMode).value_or(""));

  defaults_.mask = Clamped(GetMask(store_, kDefaultMask));
  const MaskConfig& mask = defaults_.mask;
  if (mask != MaskConfig())
    VESK_LOG_INFO(
        console, "Setting default image masks to: lower: {}, upper: {}, left: {}, right: {}, grey: {}",
        mask.lower_fraction, mask.upper_fraction, mask.left_fraction, mask.right_fraction, mask.grey_level);
}

void ClientConfig::claim_cameras() {
  Value::Hash cameras = store_.get(settings::kCameras).value_or(Value::Hash());
  for (auto& [serial, entry] : cameras) {
    if (!is_saved(serial)) continue;  // an older service has saved those of playbacks, too
    if (!entry.is<Value::Hash>()) entry = Value::Hash();
    try {
      CameraOrientationFromString(entry.getOr<std::string>(settings::kCameraOrientation.key, "normal"));
    } catch (const std::exception&) {
      VESK_LOG_ERROR(console, "Invalid camera_orientation, setting default camera orientation");
      entry.set(settings::kCameraOrientation.key, CameraOrientationToString(defaults_.orientation));
    }
    Camera camera = read_camera(entry);
    camera.mask = Clamped(camera.mask);
    if (camera.tracking_mode_time > GetNowMicroseconds()) {
      // The clock has started anew with the machine: all that is told since then is newer.
      camera.tracking_mode_time = 0;
      cameras_changed_ = true;
    }
    write_camera(camera, entry);
    cameras_[serial] = camera;

    const MaskConfig& mask = camera.mask;
    VESK_LOG_INFO(
        console, "Camera {}: camera orientation {}, tracking mode {}, masks {} {} {} {} grey {}, fps {}",
        serial, CameraOrientationToString(camera.orientation),
        camera.tracking_mode ? TrackingModeToString(*camera.tracking_mode) : "Default (unset)",
        mask.lower_fraction, mask.upper_fraction, mask.left_fraction, mask.right_fraction, mask.grey_level,
        camera.fps ? fmt::format("{} (altered)", *camera.fps) : "Device Default (unaltered)");
  }
  store_.claim(settings::kCameras.key, std::move(cameras));
}

ClientConfig::Camera ClientConfig::read_camera(const Value& entry) {
  const auto text = [&entry](const char* key, const char* fallback) {
    return entry.getOr<std::string>(key, fallback);
  };
  Camera camera;
  camera.orientation = CameraOrientationFromString(
      text(settings::kCameraOrientation.key, settings::kCameraOrientation.fallback));
  camera.mask = GetMask(entry, kCameraMask);
  camera.tracking_mode = TrackingModeFromString(text(settings::kTrackingMode.key, ""));
  camera.tracking_mode_time =
      entry.getOr(settings::kTrackingModeTime.key, settings::kTrackingModeTime.fallback);
  camera.fps = entry.getOptional<double>(settings::kFps.key);
  const Value hints = entry.get(settings::kHintsBeforeFps.key);
  if (!camera.fps || !hints.is<Value::Array>()) return camera;
  const std::vector<std::string> older = GetTexts(hints.asArray());
  camera.hints_before_fps.emplace(older.begin(), older.end());
  return camera;
}

void ClientConfig::write_camera(const Camera& camera, Value& entry) {
  if (!entry.is<Value::Hash>()) entry = Value::Hash();
  entry.set(settings::kCameraOrientation.key, CameraOrientationToString(camera.orientation));
  entry.set(settings::kLowerMaskFraction.key, Short(camera.mask.lower_fraction));
  entry.set(settings::kUpperMaskFraction.key, Short(camera.mask.upper_fraction));
  entry.set(settings::kLeftMaskFraction.key, Short(camera.mask.left_fraction));
  entry.set(settings::kRightMaskFraction.key, Short(camera.mask.right_fraction));
  entry.set(settings::kMaskGreyLevel.key, camera.mask.grey_level);
  if (camera.tracking_mode)
    entry.set(settings::kTrackingMode.key, TrackingModeToString(*camera.tracking_mode));
  if (camera.tracking_mode_time != settings::kTrackingModeTime.fallback)
    entry.set(settings::kTrackingModeTime.key, camera.tracking_mode_time);
  if (camera.fps) entry.set(settings::kFps.key, *camera.fps);
  if (const auto& hints = camera.hints_before_fps)
    entry.set(settings::kHintsBeforeFps.key, Value::Array(hints->begin(), hints->end()));
}

bool ClientConfig::set_hand_scale_factor(float factor) {
  if (!IsScale(factor)) return false;
  store_.set(settings::kScaleFactor.key, Short(factor));
  return true;
}

void ClientConfig::set_tracking_mode(const std::string& serial, TrackingMode mode, int64_t time) {
  change_camera(serial, &Camera::tracking_mode_time, time);
  // An application may repeat its mode with each frame: the new time can wait for the next change.
  if (change_camera(serial, &Camera::tracking_mode, std::optional(mode))) save_soon();
}

void ClientConfig::set_hints_before_fps(const std::string& serial, const std::set<std::string>& hints) {
  if (change_camera(serial, &Camera::hints_before_fps, std::optional(hints))) save_soon();
}

std::set<std::string> ClientConfig::hints_before_fps(const std::string& serial) const {
  const Camera camera = this->camera(serial);
  if (camera.hints_before_fps) return *camera.hints_before_fps;
  std::set<std::string> hints;
  if (camera.fps)  // which somebody has written into the settings, to outweigh the hints there
    for (const auto* const given : {&mandatory_hints_, &default_hints_})
      hints.insert(given->begin(), given->end());
  return hints;
}

void ClientConfig::save_configuration() {
  {
    const std::lock_guard lock(mutex_);
    if (std::exchange(cameras_changed_, false)) {
      Value cameras = store_.get<Value>(settings::kCameras.key, Value::Hash());
      for (const auto& [serial, camera] : cameras_)
        if (is_saved(serial)) write_camera(camera, cameras[serial]);
      store_.set(settings::kCameras.key, std::move(cameras));
    }
  }
  store_.commit();
}

void ClientConfig::save_or_log() {
  try {
    save_configuration();
  } catch (const std::exception& error) {
    VESK_LOG_ERROR(console, "Failed to save configuration, error: {}", error.what());
  }
}

void ClientConfig::save_soon() {
  {
    const std::lock_guard lock(mutex_);
    save_requested_ = true;
  }
  wake_.notify_one();
}

void ClientConfig::save_in_background() {
  std::unique_lock lock(mutex_);
  while (true) {
    wake_.wait(lock, [this] { return save_requested_ || stopping_; });
    if (stopping_) return;
    save_requested_ = false;
    lock.unlock();
    save_or_log();
    lock.lock();
    // Clients may change their minds with each frame: the disk needn't follow them.
    wake_.wait_for(lock, std::chrono::milliseconds(100), [this] { return stopping_; });
  }
}

}  // namespace vesk
