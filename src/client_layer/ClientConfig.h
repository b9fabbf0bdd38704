#pragma once

#include <condition_variable>
#include <cstdint>
#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "DataStructures/CameraOrientation.h"
#include "DataStructures/MaskConfig.h"
#include "DataStructures/TrackingMode.h"
#include "platform/Thread.h"
#include "utility/Value.h"

namespace vesk {

/// The settings of the client layer that outlast the service, in "hand_tracker_config.json".
///
/// Any thread may use it. The setters change the memory only, so that they may be called with a lock held.
/// What people set is brought to the file by `save_configuration`, before they get their answer. What the
/// devices report is saved by a thread of this object; the destructor writes what is left.
class ClientConfig {
 public:
  /// A setting that makes no sense is logged and read as if it weren't there.
  explicit ClientConfig(std::filesystem::path path);
  ~ClientConfig();
  ClientConfig(const ClientConfig&) = delete;
  ClientConfig& operator=(const ClientConfig&) = delete;

  /// Writes the changes to the file, if there are any. Waits for the disk: hold no lock.
  void save_configuration();

  bool pause_resume_allowed() const { return read(settings_.allow_pause_resume); }
  bool images_allowed() const { return read(settings_.allow_images); }
  /// False when nothing changes.
  bool set_images_allowed(bool allowed) { return change(settings_.allow_images, allowed); }
  bool is_paused() const { return read(settings_.paused); }
  void set_paused(bool paused) { change(settings_.paused, paused); }
  bool isp_enabled() const { return read(settings_.isp_enabled); }
  /// False when nothing changes.
  bool set_isp_enabled(bool enabled) { return change(settings_.isp_enabled, enabled); }
  bool autoexposure_enabled(TrackingMode mode) const;
  void set_autoexposure_enabled(TrackingMode mode, bool enabled);
  std::optional<bool> frame_subtraction() const { return read(settings_.frame_subtraction); }
  void set_frame_subtraction(bool enabled);
  float hand_scale_factor() const { return read(settings_.hand_scale_factor); }
  /// Refuses what isn't finite and above 0.
  bool set_hand_scale_factor(float factor);

  // Cameras, by serial number. One without settings of its own has the defaults.
  CameraOrientation camera_orientation(const std::string& serial) const {
    return read_camera(serial, &CameraConfig::orientation);
  }
  void set_camera_orientation(const std::string& serial, CameraOrientation orientation) {
    change_camera(serial, &CameraConfig::orientation, orientation);
  }
  MaskConfig image_mask(const std::string& serial) const { return read_camera(serial, &CameraConfig::mask); }
  void set_image_mask(const std::string& serial, const MaskConfig& mask) {
    change_camera(serial, &CameraConfig::mask, mask);
  }

  // The same; these are saved in the background.
  std::optional<TrackingMode> tracking_mode(const std::string& serial) const {
    return read_camera(serial, &CameraConfig::tracking_mode);
  }
  void set_tracking_mode(const std::string& serial, TrackingMode mode);
  std::optional<double> fps(const std::string& serial) const {
    return read_camera(serial, &CameraConfig::fps);
  }
  void set_fps(const std::string& serial, double fps);

  /// For devices whose clients give none.
  const std::vector<std::string>& default_hints() const { return default_hints_; }
  /// For every device.
  const std::vector<std::string>& mandatory_hints() const { return mandatory_hints_; }

 private:
  struct CameraConfig {
    CameraOrientation orientation = CameraOrientation::FixedNormal;
    MaskConfig mask;
    std::optional<TrackingMode> tracking_mode;
    std::optional<double> fps;  ///< the device's own without one

    Value toValue() const;
  };

  struct Settings {
    bool allow_pause_resume;
    bool allow_images;
    bool paused;
    bool auto_exposure_hmd_enabled;
    bool auto_exposure_desktop_enabled;
    bool auto_exposure_screentop_enabled;
    bool isp_enabled;
    std::optional<bool> frame_subtraction;
    float hand_scale_factor;
    std::map<std::string, CameraConfig> cameras;

    void writeTo(Value::Hash& file) const;
  };

  void load(const Value& file);
  void loadDefaults(const Value& file);
  CameraConfig loadCamera(const std::string& serial, const Value& camera) const;

  template <typename T>
  T read(const T& setting) const {
    const std::lock_guard lock(mutex_);
    return setting;
  }
  template <typename T>
  bool change(T& setting, const T& value) {
    const std::lock_guard lock(mutex_);
    if (setting == value) return false;
    setting = value;
    ++changes_;
    return true;
  }

  /// With the mutex held.
  const CameraConfig& find_camera(const std::string& serial) const;
  template <typename T>
  T read_camera(const std::string& serial, T CameraConfig::*setting) const {
    const std::lock_guard lock(mutex_);
    return find_camera(serial).*setting;
  }
  template <typename T>
  bool change_camera(const std::string& serial, T CameraConfig::*setting, const T& value) {
    const std::lock_guard lock(mutex_);
    CameraConfig camera = find_camera(serial);
    if (camera.*setting == value) return false;
    camera.*setting = value;
    settings_.cameras[serial] = camera;
    ++changes_;
    return true;
  }

  void saveSoon();
  void saveInBackground();

  const std::filesystem::path path_;

  // Fixed after construction.
  CameraConfig defaults_;
  std::vector<std::string> default_hints_;
  std::vector<std::string> mandatory_hints_;

  mutable std::mutex mutex_;  // held for moments only; guards all below
  Settings settings_{};
  uint64_t changes_ = 0;  // counts them
  uint64_t saved_ = 0;    // that many of the changes are in the file
  bool save_requested_ = false;
  bool stopping_ = false;

  std::condition_variable wake_;
  platform::Thread saver_;  // the last member: it uses the others
};

}  // namespace vesk
