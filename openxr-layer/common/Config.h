#pragma once

#include <filesystem>
#include <memory>
#include <string>

#include "common/OpenXr.h"

namespace Zorvalith::OpenXR {

/// The layer's settings: their defaults, then what the configuration file says, then the environment.
///
/// A member `log_level` is "log_level" in the file and ZORVALITH_OPENXR_LOG_LEVEL in the environment. Loaded
/// when the layer is first used and again with every instance. `Current` may be called from any thread; it
/// gives a set that never changes.
struct Config {
  std::string log_level = "warn";  ///< "all", "debug", "info", "warn" or "error"

  // Where the camera sits when the service doesn't know: in metres from the view, in degrees.
  XrVector3f pos{0, 0, -0.08f};
  float tilt_angle = 0;

  // Drops frames, to see how an application bears it.
  bool test_framedrops_enable = false;
  float test_framedrops_frequency = 0.2f;
  int test_framedrops_consecutive_frames = 2;

  /// Tells the service whether the application shows the real world.
  bool hinting_auto_hint_blend_mode = true;

  bool hand_filter_1euro_enabled = true;
  float hand_filter_1euro_min_cut_off = 1;
  float hand_filter_1euro_beta = 100;
  bool hand_filter_moving_average_enabled = false;
  int hand_filter_moving_average_window_size = 3;
  int hand_filter_moving_average_passes = 2;
  bool head_filter_moving_average_force_enabled = false;  ///< else only where the runtime needs it
  int head_filter_moving_average_window_size = 3;
  int head_filter_moving_average_passes = 2;

  bool right_hand_dominant = true;
  bool feature_hand_interaction_controller_switching = true;
  bool feature_hand_interaction = true;

  static std::shared_ptr<const Config> Current();
  static void Reload();

  /// The environment variable of a setting.
  static std::string EnvironmentName(std::string setting);

  void LoadFromJsonFile(const std::filesystem::path& path);
  void LoadFromEnvironment();
};

/// Only the letters of ASCII, so that the application's locale doesn't matter.
std::string InLowerCase(std::string text);

}  // namespace Zorvalith::OpenXR
