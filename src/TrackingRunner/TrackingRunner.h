#pragma once

#include <Eigen/Core>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <opencv2/core/mat.hpp>
#include <optional>
#include <string>
#include <vector>

#include "Calibration/UndistortionTable.h"
#include "Capture/CaptureDevice.h"
#include "DataStructures/FrameInfo.h"
#include "DataStructures/MaskConfig.h"
#include "DataStructures/TrackingResult.h"
#include "HandTracker/pipeline/HandTracker.h"
#include "Model/IModelManager.h"
#include "TrackingRunner/Messages.h"
#include "TrackingRunner/Source.h"
#include "config/Config.h"
#include "recording/RecordingSettings.h"

namespace vesk {

namespace tracking_runner {
class ReportGate;
struct RunnerState;
class TrackingLoop;
}  // namespace tracking_runner

/// Tracks one device on threads of its own.
///
/// The core layer makes a runner for each device, starts it, and lets it leave when the device has gone;
/// control requests may keep the object a little longer. Its destructor waits until a recording has been
/// completed. Everything but `start`, `leave` and `stop` may be called from any thread. Nothing here waits
/// for a frame, and only what says so waits for the device or the disk.
class TrackingRunner {
 public:
  using Source = tracking_runner::Source;

  /// What has changed when the status is reported.
  enum class StatusReason : int32_t {
    Ended = 0,
    TrackingStopped = 1,  ///< also when the runner starts, idle
    TrackingStarted = 2,
    ModelSelected = 3,
    OrientationChanged = 4,
    ImageMaskChanged = 5,
    ImagesSwitched = 6,
    AutoExposureSwitched = 7,
    CanTrackChanged = 8,
  };

  /// Hears what the runner finds. Called on the runner's threads, without any of its locks, so it may ask the
  /// runner; it must return at once and must not stop or destroy it.
  class Listener {
   public:
    virtual ~Listener() = default;

    /// `status` and `source` tell what it has become.
    virtual void onStatusChanged(uint32_t device_id, StatusReason reason, const TrackingRunner& runner) = 0;
    virtual void onTrackingEvent(uint32_t device_id, const TrackingResult& result, float device_frame_rate,
                                 const Source& source) = 0;
    /// The table and the calibration belong to this image.
    virtual void onImageEvent(uint32_t device_id, const FrameInfo& info, const cv::Mat& image,
                              const std::shared_ptr<const UndistortionTable>& undistortion,
                              const std::shared_ptr<const Calibration>& calibration) = 0;
    virtual void onIMUEvent(uint32_t device_id, const ImuSample& sample) = 0;
    virtual void onFiducialsDetected(uint32_t device_id, const std::vector<qm::fiducial::Data>& markers,
                                     const Source& source) = 0;
    virtual void onDeviceTemperature(uint32_t device_id, const std::vector<float>& temperatures) = 0;

    virtual void onVideoStreamError(uint32_t device_id) = 0;
    virtual void onVideoStreamResumed(uint32_t device_id) = 0;
    /// Video or motion data stay away for so long that the device should be restarted.
    virtual void onBrokenDeviceDetected(uint32_t device_id) = 0;
    /// Multi-model mode has begun or ended.
    virtual void onDevicesChanged() = 0;
    /// Tracking has ended because the device has closed. It may be back already, looking unchanged.
    virtual void onDeviceClosed(uint32_t device_id) = 0;
  };

  /// When each file was last changed, by name.
  using BundleTimes = std::map<std::string, std::filesystem::file_time_type>;

  /// Makes what a runner works with. Tests make something simpler.
  class ResourceCreator {
   public:
    virtual ~ResourceCreator() = default;
    virtual std::shared_ptr<HandTracker> createHandTracker(const std::shared_ptr<CaptureDevice>& device,
                                                           std::function<void(float)> exposure_step,
                                                           TrackingMode mode, const Config& config);
    /// Empty when the model can't run.
    virtual std::unique_ptr<IEvaluator> createEvaluator(const std::shared_ptr<const Calibration>& calibration,
                                                        const ModelInfo& model,
                                                        const ThresholdMap& thresholds,
                                                        std::optional<bool> bone_length_correction);
    virtual std::unique_ptr<IModelManager> createModelManager();
    /// The bundles that can be read, among which those of the models are.
    virtual BundleTimes listBundles();
    /// The models of one archive. Throws when there is none at the path.
    virtual std::unique_ptr<IModelManager> createSpecificModelManager(const std::string& path);
  };

  /// What the device said of itself when the runner was made.
  struct Device {
    std::string serial_number;
    std::string type;
    std::string firmware_version;
    ImageResolution image_size;
    uint8_t camera_count = 0;
    std::optional<uint8_t> usb_speed;
  };

  struct Status {
    TrackingMode tracking_mode = TrackingMode::Hmd;
    CameraOrientation camera_orientation = CameraOrientation::FixedNormal;
    MaskConfig image_mask;
    bool images_on = true;
    bool tracking = false;
    bool auto_exposure_enabled = false;
    std::optional<std::string> error;  ///< why tracking has ended
    /// Whether it gives hands or would if it were asked to: it has a model, and frames to come. Empty until
    /// the models have been looked at.
    std::optional<bool> can_track;
  };

  /// Throws what the device or the creator throws. `config` and `listener` must outlive the runner.
  TrackingRunner(const Config& config, Listener& listener, uint32_t device_id,
                 std::shared_ptr<CaptureDevice> device, CameraOrientation orientation, const MaskConfig& mask,
                 std::shared_ptr<ResourceCreator> resources);
  ~TrackingRunner();
  TrackingRunner(const TrackingRunner&) = delete;
  TrackingRunner& operator=(const TrackingRunner&) = delete;

  /// Begins idle: tracking starts with a message. Throws when a thread can't start, and when called again
  /// after it has succeeded.
  void start();
  bool isStarted() const { return started_; }
  /// Ends the runner without waiting: it reports nothing more once this has returned.
  void leave();
  /// Ends the runner and waits for its threads. Not for those threads.
  void stop();

  void pushMessage(std::shared_ptr<const tracking_runner::Message> message);

  const std::shared_ptr<CaptureDevice>& captureDevice() const { return device_; }
  const Device& device() const { return description_; }
  Status status() const;
  /// The runner's calibration and transforms, with the device's transform as it is now.
  Source source() const;

  // As last seen at the device. Messages change them.
  uint64_t getExposure() const;
  double getGain() const;
  uint64_t getLedPulseWidth() const;
  double getFramerate() const;

  bool setImmersed(bool immersed);
  /// `transform` places the device, seen from `origin`. Throws when the device can't be placed.
  bool setDeviceTransform(const Eigen::Matrix4f& transform, CoordinateFrame origin);
  bool unsetDeviceTransform();
  /// Holds until a newer hint sets another one. Without effect when the device doesn't have it.
  void setFrameRate(double fps);
  void setClassifierThresholds(double init, double kill);
  ModelScores getModelScores() const;

  /// Runs only models of that archive from now on, or of any when the name is empty. False in multi-model
  /// mode, and when it can't be read.
  bool setModel(const std::string& name);
  std::vector<std::string> getRequestedHints() const;
  std::vector<std::string> getActiveHints() const;
  std::vector<ModelInfo> getActiveModels() const;
  /// The device's calibration as it is now.
  std::shared_ptr<const Calibration> getCalibration() const;

  /// Waits for the disk. Throws when a recording runs already. `Recordings` stops it.
  void startRecording(RecordingSettings settings, bool pause_tracking);
  /// Until what was recorded can be played.
  bool isRecording() const;

  /// The message that makes the models run side by side. Loads them, which takes a while. Throws when one
  /// can't run on this device.
  std::shared_ptr<const tracking_runner::Message> loadMultiModel(const std::vector<MultiModelEntry>& entries);
  void disableMultiModel();

 private:
  const std::shared_ptr<CaptureDevice> device_;
  const Device description_;
  const std::unique_ptr<tracking_runner::ReportGate> reports_;
  const std::unique_ptr<tracking_runner::RunnerState> state_;
  const std::unique_ptr<tracking_runner::TrackingLoop> loop_;
  bool started_ = false;
};

using TrackingRunnerFactory = std::function<std::unique_ptr<TrackingRunner>(
    const Config& config, TrackingRunner::Listener& listener, uint32_t device_id,
    const std::shared_ptr<CaptureDevice>& device, CameraOrientation orientation, const MaskConfig& mask)>;

/// The factory of the service: a runner with the default `ResourceCreator`.
std::unique_ptr<TrackingRunner> makeTrackingRunner(const Config& config, TrackingRunner::Listener& listener,
                                                   uint32_t device_id,
                                                   const std::shared_ptr<CaptureDevice>& device,
                                                   CameraOrientation orientation, const MaskConfig& mask);

}  // namespace vesk
