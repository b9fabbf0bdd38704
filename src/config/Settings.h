#pragma once

#include <cstdint>
#include <limits>
#include <optional>
#include <string>

#include "utility/Value.h"

/// The settings in "hand_tracker_config.json": each with its name, its type and what holds without it. Read
/// them with `Config::get`. docs/settings.md tells users about them; a setting that is added here is added
/// there.
namespace vesk::settings {

template <typename T>
struct Setting {
  const char* key;
  T fallback;
};

/// A setting without a default: nothing happens unless it is there.
template <typename T>
struct OptionalSetting {
  const char* key;
};

// Clients
inline constexpr Setting<bool> kAllowPauseResume{"allow_pause_resume", true};
inline constexpr Setting<bool> kAllowImages{"allow_images", true};
inline constexpr Setting<bool> kPaused{"paused", false};
inline constexpr Setting<float> kScaleFactor{"scale_factor", 1};
inline constexpr OptionalSetting<Value::Array> kDefaultHints{"default_hints"};
inline constexpr OptionalSetting<Value::Array> kMandatoryHints{"mandatory_hints"};
inline constexpr Setting<uint32_t> kFutureNearestFrameLimit{"future_nearest_frame_limit", 300000};  // us

// Control channel
inline constexpr Setting<const char*> kBroadcastServerPort{"broadcast_server_port", "1024"};
inline constexpr Setting<const char*> kBroadcastServerIp{"broadcast_server_ip", "127.0.0.1"};

// Cameras. `cameras` holds those that have settings of their own, by serial number.
inline constexpr OptionalSetting<Value::Hash> kCameras{"cameras"};
/// Begins the serial numbers of playbacks that nobody has given one. They are given anew after each start, so
/// what is set for them isn't saved.
inline constexpr char kPlaybackSerialNumber[] = "FAKE-DEVICE-SERIAL-NUMBER-";
inline constexpr Setting<const char*> kDefaultCameraOrientation{"default_camera_orientation", "fixed-normal"};
inline constexpr OptionalSetting<std::string> kDefaultTrackingMode{"default_tracking_mode"};
inline constexpr Setting<float> kDefaultLowerMaskFraction{"default_lower_mask_fraction", 0};
inline constexpr Setting<float> kDefaultUpperMaskFraction{"default_upper_mask_fraction", 0};
inline constexpr Setting<float> kDefaultLeftMaskFraction{"default_left_mask_fraction", 0};
inline constexpr Setting<float> kDefaultRightMaskFraction{"default_right_mask_fraction", 0};
inline constexpr Setting<int32_t> kDefaultMaskGreyLevel{"default_mask_grey_level", 0};
inline constexpr Setting<const char*> kCameraOrientation{"camera_orientation", "normal"};
inline constexpr Setting<bool> kIspEnabled{"isp_enabled", true};
inline constexpr Setting<bool> kFrameSubtraction{"frame_subtraction", false};
inline constexpr Setting<bool> kResolutionFpsFromDevice{"resolution_fps_from_device", false};
inline constexpr OptionalSetting<Value::Hash> kAutoExposure{"auto_exposure"};  // the camera's own
inline constexpr Setting<bool> kVesk2ForceVeskCalibration{"vesk2_force_vesk_calibration", false};
inline constexpr Setting<bool> kIrAlignmentOptimised{"ir_alignment_optimised", false};
inline constexpr Setting<bool> kUseCurrentSorrelSettings{"use_current_sorrel_settings", false};
inline constexpr Setting<bool> kDravikRig2ForceResolutionBinning{"dravik_rig2_force_resolution_binning",
                                                                 true};
inline constexpr Setting<uint16_t> kDravikRig2FpsValue{"dravik_rig2_fps_value", 30};
inline constexpr Setting<bool> kPreciseFrameTiming{"precise_frame_timing", false};
inline constexpr OptionalSetting<uint64_t> kNoVideoDeviceRebootTimeout{
    "no_video_device_reboot_timeout"};                                                                 // ms
inline constexpr OptionalSetting<uint64_t> kNoImuDeviceRebootTimeout{"no_imu_device_reboot_timeout"};  // ms
inline constexpr OptionalSetting<int32_t> kTemperatureQueryInterval{"temperature_query_interval_ms"};
inline constexpr OptionalSetting<Value> kMountCorrection{"mount_correction"};
inline constexpr OptionalSetting<bool> kTiltCorrection{
    "tilt_correction"};  // what came before mount_correction
inline constexpr OptionalSetting<Value::Hash> kRecordingSettings{"recording_settings"};

// In an entry of `cameras`, where `camera_orientation` may stand, too
inline constexpr Setting<float> kLowerMaskFraction{"lower_mask_fraction", 0};
inline constexpr Setting<float> kUpperMaskFraction{"upper_mask_fraction", 0};
inline constexpr Setting<float> kLeftMaskFraction{"left_mask_fraction", 0};
inline constexpr Setting<float> kRightMaskFraction{"right_mask_fraction", 0};
inline constexpr Setting<int32_t> kMaskGreyLevel{"grey_level", 0};
inline constexpr OptionalSetting<std::string> kTrackingMode{"tracking_mode"};
inline constexpr OptionalSetting<double> kFps{"fps"};
// When the mode was told, by `GetNowMicroseconds`
inline constexpr Setting<int64_t> kTrackingModeTime{"tracking_mode_time",
                                                    std::numeric_limits<int64_t>::min()};
inline constexpr OptionalSetting<Value::Array> kHintsBeforeFps{"hints_before_fps"};

// Hands
inline constexpr Setting<bool> kAutoExposureHmdEnabled{"auto_exposure_hmd_enabled", false};
inline constexpr Setting<bool> kAutoExposureDesktopEnabled{"auto_exposure_desktop_enabled", true};
inline constexpr Setting<bool> kAutoExposureScreentopEnabled{"auto_exposure_screentop_enabled", false};
inline constexpr OptionalSetting<Value::Hash> kAutoExposureConfig{
    "auto_exposure_config"};  // the service's own
inline constexpr Setting<bool> kUseSquishyHands{"use_squishy_hands", true};
inline constexpr Setting<bool> kUseNoiseCorrection{"use_noise_correction", false};
inline constexpr Setting<bool> kBoneLengthCorrection{"bone_length_correction", false};
inline constexpr OptionalSetting<int32_t> kNumModelCpuThreads{"num_model_cpu_threads"};
inline constexpr OptionalSetting<Value> kLowPower{"low_power"};

// Markers
inline constexpr OptionalSetting<Value::Hash> kFiducialTracker{"fiducial_tracker"};
inline constexpr Setting<bool> kFullResFiducials{"full_res_fiducials", false};

}  // namespace vesk::settings
