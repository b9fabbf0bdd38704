#pragma once

#include <condition_variable>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "DataStructures/CameraOrientation.h"
#include "DataStructures/MaskConfig.h"
#include "DataStructures/TrackingMode.h"
#include "config/AutoExposureSetting.h"
#include "config/Config.h"
#include "platform/Thread.h"

namespace vesk {

/// The settings of the client layer in the service's store, as it knows them.
///
/// Any thread may use it. The setters change the memory only, so that they may be called with a lock held.
/// What people set is brought to the file by `save_configuration`, before they get their answer. What
/// applications change is saved by a thread of this object; the destructor writes what is left.
class ClientConfig {
 public:
  /// The store must outlive this object, and what clients can change is from now on its own. A setting that
  /// makes no sense is logged and read as if it weren't there.
  explicit ClientConfig(Config& store);
  ~ClientConfig();
  ClientConfig(const ClientConfig&) = delete;
  ClientConfig& operator=(const ClientConfig&) = delete;

  /// Writes the changes to the file, if there are any. Waits for the disk: hold no lock. Throws an error for
  /// people when it can't be written.
  void save_configuration();

  bool pause_resume_allowed() const { return store_.get(settings::kAllowPauseResume); }
  bool images_allowed() const { return store_.get(settings::kAllowImages); }
  void set_images_allowed(bool allowed) { change(settings::kAllowImages, allowed); }
  bool is_paused() const { return store_.get(settings::kPaused); }
  void set_paused(bool paused) { change(settings::kPaused, paused); }
  bool isp_enabled() const { return store_.get(settings::kIspEnabled); }
  /// False when nothing changes.
  bool set_isp_enabled(bool enabled) { return change(settings::kIspEnabled, enabled); }
  bool autoexposure_enabled(TrackingMode mode) const { return store_.get(settings::AutoExposureIn(mode)); }
  void set_autoexposure_enabled(TrackingMode mode, bool enabled) {
    change(settings::AutoExposureIn(mode), enabled);
  }
  std::optional<bool> frame_subtraction() const {
    return store_.getOptional<bool>(settings::kFrameSubtraction.key);
  }
  void set_frame_subtraction(bool enabled) { store_.set(settings::kFrameSubtraction.key, enabled); }
  float hand_scale_factor() const { return store_.get(settings::kScaleFactor); }
  /// Refuses what isn't finite and above 0.
  bool set_hand_scale_factor(float factor);

  /// What is set for a camera.
  struct Camera {
    CameraOrientation orientation = CameraOrientation::FixedNormal;
    MaskConfig mask;
    std::optional<TrackingMode> tracking_mode;
    int64_t tracking_mode_time = settings::kTrackingModeTime.fallback;  ///< when it was told
    std::optional<double> fps;                                          ///< the device's own without one
    std::optional<std::set<std::string>> hints_before_fps;              ///< unless it was written by hand
  };

  /// By serial number. One without settings of its own has the defaults.
  Camera camera(const std::string& serial) const {
    const std::lock_guard lock(mutex_);
    const auto found = cameras_.find(serial);
    return found == cameras_.end() ? defaults_ : found->second;
  }
  std::map<std::string, Camera> cameras() const {
    const std::lock_guard lock(mutex_);
    return cameras_;
  }
  void set_camera_orientation(const std::string& serial, CameraOrientation orientation) {
    change_camera(serial, &Camera::orientation, orientation);
  }
  void set_image_mask(const std::string& serial, const MaskConfig& mask) {
    change_camera(serial, &Camera::mask, mask);
  }
  void set_fps(const std::string& serial, double fps, const std::set<std::string>& hints_before) {
    change_camera(serial, &Camera::fps, std::optional(fps));
    change_camera(serial, &Camera::hints_before_fps, std::optional(hints_before));
  }
  /// Those that the camera's frame rate outweighs.
  std::set<std::string> hints_before_fps(const std::string& serial) const;

  // These are saved in the background.
  void set_tracking_mode(const std::string& serial, TrackingMode mode, int64_t time);
  void set_hints_before_fps(const std::string& serial, const std::set<std::string>& hints);

  /// For devices whose clients give none.
  const std::vector<std::string>& default_hints() const { return default_hints_; }
  /// For every device.
  const std::vector<std::string>& mandatory_hints() const { return mandatory_hints_; }

 private:
  /// A camera in the settings. Members that nobody knows stay in `entry`.
  static Camera read_camera(const Value& entry);
  static void write_camera(const Camera& camera, Value& entry);

  template <typename T>
  void claim(const settings::Setting<T>& setting) {
    store_.claim(setting.key, store_.get(setting));
  }
  void load_defaults();
  void claim_cameras();

  template <typename T>
  bool change(const settings::Setting<T>& setting, T value) {
    if (store_.get(setting) == value) return false;
    store_.set(setting.key, value);
    return true;
  }

  static bool is_saved(const std::string& serial) {
    return serial.rfind(settings::kPlaybackSerialNumber, 0) != 0;
  }
  template <typename T>
  bool change_camera(const std::string& serial, T Camera::*setting, const T& value) {
    if (camera(serial).*setting == value) return false;
    const std::lock_guard lock(mutex_);
    cameras_.try_emplace(serial, defaults_).first->second.*setting = value;
    cameras_changed_ |= is_saved(serial);
    return true;
  }

  void save_or_log();
  void save_soon();
  void save_in_background();

  Config& store_;

  // Fixed after construction.
  Camera defaults_;
  std::vector<std::string> default_hints_;
  std::vector<std::string> mandatory_hints_;

  mutable std::mutex mutex_;  // held for moments only; guards all below
  std::map<std::string, Camera> cameras_;
  bool cameras_changed_ = false;  ///< since the store has got them
  bool save_requested_ = false;
  bool stopping_ = false;

  std::condition_variable wake_;
  platform::Thread saver_;  // the last member: it uses the others
};

}  // namespace vesk
