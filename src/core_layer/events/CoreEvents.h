#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "DataStructures/CameraOrientation.h"
#include "DataStructures/DeviceHints.h"
#include "DataStructures/MaskConfig.h"
#include "DataStructures/TrackingMode.h"
#include "core_layer/events/DeviceInfo.h"
#include "core_layer/events/Payloads.h"
#include "events/EventQueue.h"
#include "events/Visitable.h"

/// What the client layer and the core layer tell one another. Complete when queued, never changed afterwards.
namespace vesk {

// ---- Requests to the core layer ----

struct ClassifierThresholdsCoreEvent;
struct AggregateHintsUpdate;
struct ConfigureTracking;
struct TrackIfRecorded;
struct StopTracking;
struct StartTracking;

class ICoreEventInHandler {
 public:
  virtual ~ICoreEventInHandler() = default;
  virtual void process(const ClassifierThresholdsCoreEvent& event) = 0;
  virtual void process(const AggregateHintsUpdate& event) = 0;
  virtual void process(const ConfigureTracking& event) = 0;
  virtual void process(const TrackIfRecorded& event) = 0;
  virtual void process(const StopTracking& event) = 0;
  virtual void process(const StartTracking& event) = 0;
};

class CoreEventIn : public Event {
 public:
  explicit CoreEventIn(uint32_t device_id) : device_id(device_id) {}
  virtual void accept(ICoreEventInHandler& handler) const = 0;

  uint32_t device_id;
};

template <typename Self>
using CoreRequest = Visitable<Self, CoreEventIn, ICoreEventInHandler>;

struct StartTracking final : CoreRequest<StartTracking> {
  using Visitable::Visitable;
};

struct StopTracking final : CoreRequest<StopTracking> {
  using Visitable::Visitable;
};

/// Nobody gets what the device sees, but a recording of it is to go on.
struct TrackIfRecorded final : CoreRequest<TrackIfRecorded> {
  using Visitable::Visitable;
};

/// Changes what is set and leaves the rest.
struct ConfigureTracking final : CoreRequest<ConfigureTracking> {
  using Visitable::Visitable;

  std::optional<TrackingMode> tracking_mode;
  std::optional<CameraOrientation> camera_orientation;
  std::optional<bool> images_on;
  std::optional<MaskConfig> image_mask;
  std::optional<bool> auto_exposure_enabled;  ///< in some tracking mode; the device looks up its own
  std::optional<bool> frame_subtraction;
  std::optional<double> frame_rate;
  std::optional<bool> isp_enabled;
  std::optional<std::string> model_preference;
  std::optional<bool> model_evaluation_paused;
  std::optional<bool> fiducial_tracking;
};

struct AggregateHintsUpdate final : CoreRequest<AggregateHintsUpdate> {
  AggregateHintsUpdate(uint32_t device_id, DeviceHints hints)
      : Visitable(device_id), hints(std::move(hints)) {}

  DeviceHints hints;
};

struct ClassifierThresholdsCoreEvent final : CoreRequest<ClassifierThresholdsCoreEvent> {
  ClassifierThresholdsCoreEvent(uint32_t device_id, float init_threshold, float kill_threshold)
      : Visitable(device_id), init_threshold(init_threshold), kill_threshold(kill_threshold) {}

  float init_threshold;
  float kill_threshold;
};

// ---- Reports of the core layer ----

struct DeviceTemperatureEvent;
struct CoreHeadPoseEvent;
struct CoreFiducialEvent;
struct TrackingStatus;
struct CoreDeviceList;
struct CoreIMUEvent;
struct CoreImageEvent;
struct CoreTrackingEvent;
struct CoreCalibEvent;

class ICoreEventOutHandler {
 public:
  virtual ~ICoreEventOutHandler() = default;
  virtual void process(const DeviceTemperatureEvent& event) = 0;
  virtual void process(const CoreHeadPoseEvent& event) = 0;
  virtual void process(const CoreFiducialEvent& event) = 0;
  virtual void process(const TrackingStatus& event) = 0;
  virtual void process(const CoreDeviceList& event) = 0;
  virtual void process(const CoreIMUEvent& event) = 0;
  virtual void process(const CoreImageEvent& event) = 0;
  virtual void process(const CoreTrackingEvent& event) = 0;
  virtual void process(const CoreCalibEvent& event) = 0;
};

class CoreEventOut : public Event {
 public:
  virtual void accept(ICoreEventOutHandler& handler) const = 0;
};

template <typename Self>
using CoreReport = Visitable<Self, CoreEventOut, ICoreEventOutHandler>;

/// Reports nothing. Whoever waits for reports is to look at what else there is.
struct CoreWake : CoreEventOut {
  void accept(ICoreEventOutHandler&) const override {}
};

/// The state of a device's tracking, whenever it has changed.
struct TrackingStatus final : CoreReport<TrackingStatus> {
  uint32_t device_id = 0;
  std::optional<TrackingMode> tracking_mode;  ///< which one holds, when somebody has asked for one
  CameraOrientation camera_orientation = CameraOrientation::FixedNormal;
  MaskConfig image_mask;
  bool images_on = false;
  bool tracking = false;
  bool auto_exposure_enabled = false;
  std::optional<bool> can_track;     ///< as in `DeviceInfo`
  std::optional<std::string> error;  ///< why tracking has ended
};

/// All devices that there are.
struct CoreDeviceList final : CoreReport<CoreDeviceList> {
  explicit CoreDeviceList(std::vector<DeviceInfo> devices) : devices(std::move(devices)) {}
  std::vector<DeviceInfo> devices;
};

struct CoreTrackingEvent final : CoreReport<CoreTrackingEvent> {
  explicit CoreTrackingEvent(const TrackingEvent& event) : tracking_event(event) {}
  std::chrono::nanoseconds remainingValidity() const override { return tracking_event.remainingValidity(); }
  TrackingEvent tracking_event;
};

struct CoreImageEvent final : CoreReport<CoreImageEvent> {
  explicit CoreImageEvent(ImageEvent event) : image_event(std::move(event)) {}
  std::chrono::nanoseconds remainingValidity() const override { return image_event.remainingValidity(); }
  ImageEvent image_event;
};

struct CoreIMUEvent final : CoreReport<CoreIMUEvent> {
  explicit CoreIMUEvent(const IMUEvent& event) : imu_event(event) {}
  std::chrono::nanoseconds remainingValidity() const override { return imu_event.remainingValidity(); }
  IMUEvent imu_event;
};

/// What the cameras of a device are like, with where they sit.
struct CoreCalibEvent final : CoreReport<CoreCalibEvent> {
  explicit CoreCalibEvent(CalibEvent event, const TransformSet& transforms = {})
      : calibration_event(std::move(event)), transforms(transforms) {}
  CalibEvent calibration_event;
  TransformSet transforms;
};

/// Waits as long as it takes: markers are rare, and the client layer lets stale ones run out.
struct CoreFiducialEvent final : CoreReport<CoreFiducialEvent> {
  explicit CoreFiducialEvent(FiducialEvent event) : fiducial_event(std::move(event)) {}
  FiducialEvent fiducial_event;
};

struct CoreHeadPoseEvent final : CoreReport<CoreHeadPoseEvent> {
  explicit CoreHeadPoseEvent(const HeadPoseEvent& event) : head_pose_event(event) {}
  HeadPoseEvent head_pose_event;
};

struct DeviceTemperatureEvent final : CoreReport<DeviceTemperatureEvent> {
  DeviceTemperatureEvent(uint32_t device_id, std::vector<float> temperatures)
      : device_id(device_id), temperatures(std::move(temperatures)) {}
  uint32_t device_id;
  std::vector<float> temperatures;  ///< one per sensor
};

}  // namespace vesk
