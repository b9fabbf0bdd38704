#pragma once

#include <atomic>
#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "Calibration/MountCorrection.h"
#include "DeviceLayer/IDeviceLayer.h"
#include "Metrics/MetricProvider.h"
#include "Metrics/ValueMetric.h"
#include "TrackingRunner/TrackingRunner.h"
#include "config/Config.h"
#include "core_layer/events/ICoreLayer.h"
#include "events/EventQueue.h"
#include "events/ServiceStatusObserver.h"
#include "platform/Thread.h"
#include "recording/RecordingSettings.h"

namespace vesk {

/// One of the models to run side by side.
struct ModelCandidate {
  std::string model_name;  ///< of the archive
  std::optional<bool> bone_length_correction;

  /// Of the device that clients see for this model.
  std::string serial_number() const;
};

/// Tracks every device that the device layer has, each with a runner.
///
/// The service has one, between its device layer and its client layer, and stops it after the latter. The
/// client layer talks to it through two queues; the control channel calls the operations below, from any
/// thread. None of them waits for a firmware update. They throw exceptions with a text for the user.
class CoreLayer final : public ICoreLayer,
                        private TrackingRunner::Listener,
                        private DeviceUpdateListener,
                        private ICoreEventInHandler {
 public:
  /// All that is given must outlive the layer. `observer` may be null.
  CoreLayer(Config& config, IDeviceLayer& devices, ServiceStatusObserver* observer,
            TrackingRunnerFactory make_runner = makeTrackingRunner);
  /// Stops.
  ~CoreLayer() override;

  void Start();
  void Stop();
  /// Whether the layer has given up after repeated errors; it then no longer answers the client layer.
  bool hasFailed() const { return failed_; }

  std::shared_ptr<const CoreEventOut> PopOutputEvent(std::chrono::milliseconds timeout) override;
  void EndWait() override;
  void PushInputEvent(std::shared_ptr<const CoreEventIn> event) override;

  // Devices
  bool HasDevice(uint32_t device_id) const;
  /// The camera behind a device that clients see.
  uint32_t ResolveDeviceId(uint32_t device_id) const;
  /// The first one, if any.
  std::optional<uint32_t> GetDefaultDeviceId() const;
  /// Of the camera. Throws for an unknown device.
  std::string GetSerialNumber(uint32_t device_id) const;
  std::optional<uint32_t> FindDevice(const std::string& serial_number) const;
  /// What has last kept a device from being tracked or listed, if anything.
  std::string GetProblem(uint32_t device_id) const;
  /// Takes a camera out of service and restarts it. False for any other device.
  bool RebootDevice(uint32_t device_id);
  /// Empty without a calibration, and for an unknown device.
  std::shared_ptr<const Calibration> GetCalibration(uint32_t device_id) const;

  // Models and hints. The getters answer nothing for an unknown device.
  std::vector<std::string> GetActiveHints(uint32_t device_id) const;
  std::vector<std::string> GetRequestedHints(uint32_t device_id) const;
  std::vector<ModelInfo> GetActiveModels(uint32_t device_id) const;
  /// The installed models that fit the device, the best first. Reads them all, which takes a while. Throws
  /// for an unknown device.
  std::vector<ModelInfo> GetCandidateModels(uint32_t device_id, std::optional<TrackingMode> mode) const;
  std::optional<ModelScores> GetModelScores(uint32_t device_id) const;
  bool SetModel(uint32_t device_id, const std::string& model_name);
  void SetClassifierThresholds(uint32_t device_id, double init, double kill);

  // Camera settings. Nothing, or false, for an unknown device.
  std::optional<uint64_t> GetExposure(uint32_t device_id) const;
  bool SetExposure(uint32_t device_id, uint64_t exposure, bool force);
  std::optional<double> GetGain(uint32_t device_id) const;
  bool SetGain(uint32_t device_id, double gain);
  std::optional<uint64_t> GetLedPulseWidth(uint32_t device_id) const;
  bool SetLedPulseWidth(uint32_t device_id, uint64_t width);
  std::optional<double> GetFramerate(uint32_t device_id) const;
  /// Whether the device can run at that rate. The client layer sets it.
  bool IsValidFramerate(uint32_t device_id, double fps) const;

  // Where devices are mounted
  bool SetImmersed(uint32_t device_id, bool immersed);
  /// Waits a moment for what was asked before, such as a turn of the camera.
  bool SetDeviceTransform(uint32_t device_id, const Eigen::Matrix4f& transform, CoordinateFrame origin);
  bool UnsetDeviceTransform(uint32_t device_id);
  MountCorrection GetMountCorrection() const;
  /// Takes over what the correction sets, and saves it.
  void SetMountCorrection(const MountCorrection& correction);
  /// The identity for all devices and modes but the one that is corrected.
  Matrix4 GetMountCorrectionTransform(const std::shared_ptr<const Calibration>& calibration,
                                      const std::string& device_type, TrackingMode mode) const;

  // Recordings of the camera, which `Recordings` stops.
  bool IsRecording(uint32_t device_id) const;
  /// Waits for the disk.
  void StartRecording(uint32_t device_id, const RecordingSettings& settings, bool pause_tracking);

  /// Runs at least two models side by side on one device; clients see each as a device of its own, and
  /// everything here takes their ids for that of the camera. Ends when the device leaves. Loads the models,
  /// which takes a while.
  void EnableMultiModel(uint32_t device_id, const std::vector<ModelCandidate>& models);
  /// The device runs one model again when this returns. After both, the client layer knows the new devices.
  void DisableMultiModel();

 private:
  using Devices = std::map<uint32_t, std::shared_ptr<CaptureDevice>>;
  using Runner = std::shared_ptr<TrackingRunner>;
  using Runners = std::map<uint32_t, Runner>;

  /// What the device layer has last told. No other pointer to a camera is kept: one that is to be restarted
  /// waits until everybody has let go.
  struct KnownDevices {
    std::vector<uint32_t> ids;
    Devices devices;
  };

  MountCorrection readMountCorrection();

  // The input thread. It alone makes, starts and removes runners, in DeviceReconciliation.cpp.
  void handleEvents();
  void fetchFirstDevices();
  void updateRunners();
  /// True when a device has come back as another object: clients must first see it leave.
  bool removeRunners(const Devices& devices);
  void letLeave(Runner runner);
  void createRunners(const Devices& devices);
  /// Those that haven't started yet. False when one can't run and was removed again.
  bool startRunners();
  /// Any thread may; the latest list tells the latest state.
  void publishDevices();
  DeviceInfo describe(uint32_t device_id, const TrackingRunner& runner) const;
  void noteProblem(uint32_t device_id, const char* problem, const std::exception& error);

  /// Empty for an unknown device.
  Runner findRunner(uint32_t device_id) const;
  /// The camera that runs several models, if any.
  std::optional<uint32_t> multiModelDevice() const;
  /// Throws for a camera that runs several models.
  void requireSingleModel(uint32_t device_id) const;
  std::shared_ptr<CaptureDevice> findDevice(uint32_t device_id) const;
  /// Sends the runner a message, in its turn. False for an unknown device.
  bool forward(uint32_t device_id, std::shared_ptr<const tracking_runner::Message> message);
  // These wait, but not for long:
  /// Until the device has been changed as was asked before.
  void finishChanges(uint32_t device_id);
  /// Until the client layer has taken in what was reported before.
  void finishReports();

  // Reports, on the runners' threads.
  void onStatusChanged(uint32_t device_id, TrackingRunner::StatusReason reason,
                       const TrackingRunner& runner) override;
  void onTrackingEvent(uint32_t device_id, const TrackingResult& result, float device_frame_rate,
                       const TrackingRunner::Source& source) override;
  void onImageEvent(uint32_t device_id, const FrameInfo& info, const cv::Mat& image,
                    const std::shared_ptr<const UndistortionTable>& undistortion,
                    const std::shared_ptr<const Calibration>& calibration) override;
  void onIMUEvent(uint32_t device_id, const ImuSample& sample) override;
  void onFiducialsDetected(uint32_t device_id, const std::vector<qm::fiducial::Data>& markers,
                           const TrackingRunner::Source& source) override;
  void onDeviceTemperature(uint32_t device_id, const std::vector<float>& temperatures) override;
  void onVideoStreamError(uint32_t device_id) override;
  void onVideoStreamResumed(uint32_t device_id) override;
  void onBrokenDeviceDetected(uint32_t device_id) override;
  void onDevicesChanged() override;
  void onDeviceClosed(uint32_t device_id) override;
  TransformSet withMountCorrection(const TrackingRunner::Source& source) const;

  // Called on the device layer's thread.
  void DevicesUpdated() override;

  // Requests of the client layer, on the input thread.
  void process(const ClassifierThresholdsCoreEvent& event) override;
  void process(const AggregateHintsUpdate& event) override;
  void process(const ConfigureTracking& event) override;
  void process(const TrackIfRecorded& event) override;
  void process(const StopTracking& event) override;
  void process(const StartTracking& event) override;

  Config& config_;
  IDeviceLayer& device_layer_;
  ServiceStatusObserver* const observer_;
  const TrackingRunnerFactory make_runner_;

  EventQueue<const CoreEventIn> core_in_{"core_in"};
  EventQueue<const CoreEventOut> core_out_{"core_out"};

  const std::shared_ptr<qm::MetricProvider> metrics_;
  // They belong to metrics_:
  qm::ValueMetric<int64_t>& frame_timestamp_metric_;
  qm::ValueMetric<int64_t>& frame_id_metric_;
  qm::ValueMetric<float>& frame_rate_metric_;

  /// Held for look-ups and copies only: never while a runner, the device layer or an observer is called, nor
  /// while a camera or a runner is let go.
  mutable std::mutex mutex_;
  // Guarded by mutex_:
  Runners runners_;
  std::vector<MultiModelEntry> multi_model_entries_;  // all of one device, and gone with its runner
  /// The cameras behind all models that ever ran side by side. Clients may still ask for one after the mode.
  std::map<uint32_t, uint32_t> model_cameras_;
  MountCorrection mount_correction_;
  std::optional<KnownDevices> known_devices_;  // empty until the device layer was asked
  std::map<uint32_t, std::string> problems_;

  /// Held by those who change the multi-model mode or the mount correction, also while that takes long. Taken
  /// before mutex_.
  std::mutex requests_;

  /// Held while the state of devices is read and reported, so that no older state follows a newer one. Taken
  /// before mutex_.
  std::mutex status_order_;

  /// A runner that has left; its end waits for models and for recordings on slow disks.
  struct Leaving {
    std::shared_ptr<std::atomic<bool>> has_ended;
    platform::Thread thread;
  };
  std::list<Leaving> leaving_;  // the input thread's, and then `Stop`'s

  std::atomic<bool> devices_changed_ = false;  // since the input thread has looked
  /// When the input thread tries again to start what no thread could be had for.
  std::optional<std::chrono::steady_clock::time_point> next_start_;
  std::atomic<bool> stopping_ = false;
  std::atomic<bool> failed_ = false;
  platform::Thread input_thread_;
};

}  // namespace vesk
