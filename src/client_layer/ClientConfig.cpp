#include "client_layer/ClientConfig.h"

#include <algorithm>
#include <cmath>
#include <fstream>
#include <type_traits>
#include <utility>

#include "config/Settings.h"
#include "config/SettingsFile.h"
#include "log/Log.h"
#include "utility/Json.h"

namespace vesk {
namespace {

/// What came before the three switches for auto exposure.
constexpr char kOldAutoExposureEnabled[] = "auto_exposure_enabled";

template <typename T>
auto Get(const Value& object, const settings::Setting<T>& setting) {
  using Result = std::conditional_t<std::is_same_v<T, const char*>, std::string, T>;
  return object.getOr<Result>(setting.key, setting.fallback);
}

float GetFraction(const Value& object, const settings::Setting<float>& setting) {
  return std::min(1.0F, std::max(0.0F, Get(object, setting)));  // in this order, no number reads as 0
}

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

MaskConfig GetMask(const Value& object, const MaskSettings& mask) {
  return {GetFraction(object, mask.lower), GetFraction(object, mask.upper), GetFraction(object, mask.left),
          GetFraction(object, mask.right), Get(object, mask.grey_level)};
}

std::optional<TrackingMode> GetTrackingMode(const Value& object,
                                            const settings::OptionalSetting<std::string>& setting) {
  return TrackingModeFromString(object.getOr<std::string>(setting.key, ""));
}

/// The member if it is of the right kind. Any other is as good as none.
template <typename Kind>
Kind GetChecked(const Value& object, const settings::OptionalSetting<Kind>& setting) {
  const Value* member = object.find(setting.key);
  if (!member) return {};
  if (member->is<Kind>()) return member->as<Kind>();
  VESK_LOG(console, error, "vesk::ClientConfig::ClientConfig", "Ignoring \"{}\", which must be {}",
           setting.key, std::is_same_v<Kind, Value::Array> ? "an array" : "an object");
  return {};
}

std::vector<std::string> GetTexts(const Value& object,
                                  const settings::OptionalSetting<Value::Array>& setting) {
  std::vector<std::string> texts;
  for (const Value& element : GetChecked(object, setting)) texts.push_back(element.ToString());
  return texts;
}

bool IsSaved(const std::string& serial) { return serial.rfind(settings::kPlaybackSerialNumber, 0) != 0; }

bool IsScale(float factor) { return std::isfinite(factor) && factor > 0; }

}  // namespace

ClientConfig::ClientConfig(std::filesystem::path path) : path_(std::move(path)) {
  std::ifstream file(path_);
  Value content;
  if (file) ReadJson(file, content);
  load(content);
  if (!file.good()) {  // missing or damaged
    ++changes_;
    save_configuration();
  }
  saver_ = platform::Thread("settings", [this] { saveInBackground(); });
}

ClientConfig::~ClientConfig() {
  {
    const std::lock_guard lock(mutex_);
    stopping_ = true;
  }
  wake_.notify_one();
  saver_.join();
  save_configuration();
}

void ClientConfig::load(const Value& file) {
  settings_.allow_pause_resume = Get(file, settings::kAllowPauseResume);
  settings_.allow_images = Get(file, settings::kAllowImages);
  settings_.paused = Get(file, settings::kPaused);
  settings_.auto_exposure_hmd_enabled = Get(file, settings::kAutoExposureHmdEnabled);
  settings_.auto_exposure_desktop_enabled = Get(file, settings::kAutoExposureDesktopEnabled);
  settings_.auto_exposure_screentop_enabled = Get(file, settings::kAutoExposureScreentopEnabled);
  settings_.isp_enabled = Get(file, settings::kIspEnabled);
  settings_.frame_subtraction = file.getOptionalBool(settings::kFrameSubtraction.key);
  settings_.hand_scale_factor = Get(file, settings::kScaleFactor);
  if (!IsScale(settings_.hand_scale_factor)) settings_.hand_scale_factor = settings::kScaleFactor.fallback;
  VESK_LOG_INFO(console,
                "Config Loaded, allow pause-resume {}, allow images {}, paused {}, autoexposure enabled for "
                "mode: HMD {}, Desktop {}, Screentop {} hand scale factor {}",
                settings_.allow_pause_resume, settings_.allow_images, settings_.paused,
                settings_.auto_exposure_hmd_enabled, settings_.auto_exposure_desktop_enabled,
                settings_.auto_exposure_screentop_enabled, settings_.hand_scale_factor);

  default_hints_ = GetTexts(file, settings::kDefaultHints);
  mandatory_hints_ = GetTexts(file, settings::kMandatoryHints);
  loadDefaults(file);
  for (const auto& [serial, camera] : GetChecked(file, settings::kCameras))
    if (IsSaved(serial)) settings_.cameras[serial] = loadCamera(serial, camera);
}

void ClientConfig::loadDefaults(const Value& file) {
  try {
    defaults_.orientation = CameraOrientationFromString(Get(file, settings::kDefaultCameraOrientation));
  } catch (const std::exception&) {
    VESK_LOG_ERROR(console,
                   "Invalid default_camera_orientation, setting default camera orientation to normal");
  }
  defaults_.tracking_mode = GetTrackingMode(file, settings::kDefaultTrackingMode);

  defaults_.mask = GetMask(file, kDefaultMask);
  const MaskConfig& mask = defaults_.mask;
  if (mask != MaskConfig())
    VESK_LOG_INFO(
        console, "Setting default image masks to: lower: {}, upper: {}, left: {}, right: {}, grey: {}",
        mask.lower_fraction, mask.upper_fraction, mask.left_fraction, mask.right_fraction, mask.grey_level);
}

ClientConfig::CameraConfig ClientConfig::loadCamera(const std::string& serial, const Value& camera) const {
  CameraConfig config;
  try {
    config.orientation = CameraOrientationFromString(Get(camera, settings::kCameraOrientation));
  } catch (const std::exception&) {
    VESK_LOG_ERROR(console, "Invalid camera_orientation, setting default camera orientation");
    config.orientation = defaults_.orientation;
  }
  config.mask = GetMask(camera, kCameraMask);
  const MaskConfig& mask = config.mask;
  config.tracking_mode = GetTrackingMode(camera, settings::kTrackingMode);
  config.fps = camera.getOptional<double>(settings::kFps.key);

  VESK_LOG_INFO(
      console, "Camera {}: camera orientation {}, tracking mode {}, masks {} {} {} {} grey {}, fps {}",
      serial, CameraOrientationToString(config.orientation),
      config.tracking_mode ? TrackingModeToString(*config.tracking_mode) : "Default (unset)",
      mask.lower_fraction, mask.upper_fraction, mask.left_fraction, mask.right_fraction, mask.grey_level,
      config.fps ? fmt::format("{} (altered)", *config.fps) : "Device Default (unaltered)");
  return config;
}

void ClientConfig::save_configuration() {
  {
    const std::lock_guard lock(mutex_);
    if (saved_ == changes_) return;
  }
  uint64_t written = 0;
  try {
    UpdateSettingsFile(path_, [&](Value::Hash& file) {
      if (file.empty()) VESK_LOG_INFO(console, "Config file missing or corrupt, resetting to default values");
      // Copied here, while this writer has its turn: an earlier copy could undo the save of another thread.
      const std::lock_guard lock(mutex_);
      settings_.writeTo(file);
      written = changes_;
    });
  } catch (const std::exception& error) {
    VESK_LOG_ERROR(console, "Failed to save configuration, error: {}", error.what());
    return;
  }
  const std::lock_guard lock(mutex_);
  saved_ = std::max(saved_, written);
}

void ClientConfig::Settings::writeTo(Value::Hash& file) const {
  file[settings::kAllowPauseResume.key] = allow_pause_resume;
  file[settings::kAllowImages.key] = allow_images;
  file[settings::kPaused.key] = paused;
  file[settings::kAutoExposureHmdEnabled.key] = auto_exposure_hmd_enabled;
  file[settings::kAutoExposureDesktopEnabled.key] = auto_exposure_desktop_enabled;
  file[settings::kAutoExposureScreentopEnabled.key] = auto_exposure_screentop_enabled;
  file.erase(kOldAutoExposureEnabled);
  file[settings::kIspEnabled.key] = isp_enabled;
  if (frame_subtraction) file[settings::kFrameSubtraction.key] = *frame_subtraction;
  file[settings::kScaleFactor.key] = hand_scale_factor;

  Value::Hash entries;
  for (const auto& [serial, camera] : cameras)
    if (IsSaved(serial)) entries[serial] = camera.toValue();
  file[settings::kCameras.key] = std::move(entries);
}

Value ClientConfig::CameraConfig::toValue() const {
  Value::Hash camera;
  camera[settings::kCameraOrientation.key] = CameraOrientationToString(orientation);
  camera[settings::kLowerMaskFraction.key] = mask.lower_fraction;
  camera[settings::kUpperMaskFraction.key] = mask.upper_fraction;
  camera[settings::kLeftMaskFraction.key] = mask.left_fraction;
  camera[settings::kRightMaskFraction.key] = mask.right_fraction;
  camera[settings::kMaskGreyLevel.key] = mask.grey_level;
  if (tracking_mode) camera[settings::kTrackingMode.key] = TrackingModeToString(*tracking_mode);
  if (fps) camera[settings::kFps.key] = *fps;
  return camera;
}

bool ClientConfig::autoexposure_enabled(TrackingMode mode) const {
  switch (mode) {
    case TrackingMode::Hmd:
      return read(settings_.auto_exposure_hmd_enabled);
    case TrackingMode::Desktop:
      return read(settings_.auto_exposure_desktop_enabled);
    case TrackingMode::Screentop:
      return read(settings_.auto_exposure_screentop_enabled);
  }
  VESK_LOG_ERROR(console, "Invalid tracking mode: {}", static_cast<int32_t>(mode));
  return false;
}

void ClientConfig::set_autoexposure_enabled(TrackingMode mode, bool enabled) {
  switch (mode) {
    case TrackingMode::Hmd:
      change(settings_.auto_exposure_hmd_enabled, enabled);
      break;
    case TrackingMode::Desktop:
      change(settings_.auto_exposure_desktop_enabled, enabled);
      break;
    case TrackingMode::Screentop:
      change(settings_.auto_exposure_screentop_enabled, enabled);
      break;
  }
}

void ClientConfig::set_frame_subtraction(bool enabled) {
  const std::lock_guard lock(mutex_);
  settings_.frame_subtraction = enabled;
  ++changes_;
}

bool ClientConfig::set_hand_scale_factor(float factor) {
  if (!IsScale(factor)) return false;
  const std::lock_guard lock(mutex_);
  settings_.hand_scale_factor = factor;
  ++changes_;
  return true;
}

void ClientConfig::set_tracking_mode(const std::string& serial, TrackingMode mode) {
  if (change_camera(serial, &CameraConfig::tracking_mode, std::optional(mode))) saveSoon();
}

void ClientConfig::set_fps(const std::string& serial, double fps) {
  if (change_camera(serial, &CameraConfig::fps, std::optional(fps))) saveSoon();
}

const ClientConfig::CameraConfig& ClientConfig::find_camera(const std::string& serial) const {
  const auto found = settings_.cameras.find(serial);
  return found == settings_.cameras.end() ? defaults_ : found->second;
}

void ClientConfig::saveSoon() {
  {
    const std::lock_guard lock(mutex_);
    save_requested_ = true;
  }
  wake_.notify_one();
}

void ClientConfig::saveInBackground() {
  std::unique_lock lock(mutex_);
  while (true) {
    wake_.wait(lock, [this] { return save_requested_ || stopping_; });
    if (stopping_) return;
    save_requested_ = false;
    lock.unlock();
    save_configuration();
    lock.lock();
  }
}

}  // namespace vesk
