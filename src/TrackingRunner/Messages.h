#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "DataStructures/CameraOrientation.h"
#include "DataStructures/DeviceHints.h"
#include "DataStructures/MaskConfig.h"
#include "DataStructures/TrackingMode.h"
#include "Evaluator/ClassifierThreshold.h"
#include "Evaluator/IEvaluator.h"
#include "TrackingRunner/Source.h"
#include "fiducial_tracker/Tracker.h"

namespace vesk {

/// One of several models that run side by side on one camera. Clients see each as a device of its own.
struct MultiModelEntry {
  uint32_t virtual_device_id = 0;
  uint32_t device_id = 0;  ///< of the camera
  std::string model_name;  ///< of the archive
  std::optional<bool> bone_length_correction;
};

}  // namespace vesk

/// What a tracking runner can be asked to change. Its tracking thread applies the messages between two
/// frames, in the order in which they were pushed. Never changed once pushed.
namespace vesk::tracking_runner {

class Message {
 public:
  enum Type : int32_t {
    Stop = 0,
    StopTracking = 1,
    StartTracking = 2,
    Reload = 3,
    Orientation = 4,
    ImageMask = 5,
    ImagesOn = 6,
    AutoexposureEnabled = 7,
    EnableMultiModelMode = 8,
    DisableMultiModelMode = 9,
    Framerate = 10,
    ISPEnabled = 11,
    FiducialsDetected = 12,
    ModelEvaluationPaused = 13,
    FiducialTrackerState = 14,
    TrackIfRecorded = 15,  ///< for nobody but a recording, if there is one
    Wake = 16,             ///< Something has begun or ended that the thread should look at.
    Exposure = 17,
    Gain = 18,
    LedPulseWidth = 19,
    Brightness = 20,
    ExposureReset = 21,
  };

  virtual ~Message() = default;
  virtual Type type() const = 0;
};

template <Message::Type T>
class ControlMessage : public Message {
 public:
  Type type() const override { return T; }
};

/// A message that carries one value.
template <Message::Type T, typename Value>
class ValueMessage : public ControlMessage<T> {
 public:
  explicit ValueMessage(Value value) : value(std::move(value)) {}
  const Value value;
};

template <typename M>
const auto& valueOf(const Message& message) {
  return static_cast<const M&>(message).value;
}

struct Exposure {
  uint64_t value = 0;
  bool force = false;
};

/// The markers in one image, with what the camera was like then: it may have been turned since.
struct MarkersFound {
  std::vector<qm::fiducial::Data> markers;
  Source source;
};

using CameraOrientationMessage = ValueMessage<Message::Orientation, CameraOrientation>;
using ImageMaskMessage = ValueMessage<Message::ImageMask, MaskConfig>;
using ImagesOnMessage = ValueMessage<Message::ImagesOn, bool>;
/// The settings have changed; the runner looks up what they say of its tracking mode.
using AutoexposureEnabledMessage = ControlMessage<Message::AutoexposureEnabled>;
using FramerateMessage = ValueMessage<Message::Framerate, double>;
using ISPEnabledMessage = ValueMessage<Message::ISPEnabled, bool>;
using FiducialsDetectedMessage = ValueMessage<Message::FiducialsDetected, MarkersFound>;
using ModelEvaluationPausedMessage = ValueMessage<Message::ModelEvaluationPaused, bool>;
using FiducialTrackerStateMessage = ValueMessage<Message::FiducialTrackerState, bool>;
using ExposureMessage = ValueMessage<Message::Exposure, Exposure>;
using GainMessage = ValueMessage<Message::Gain, int32_t>;
using LedPulseWidthMessage = ValueMessage<Message::LedPulseWidth, uint64_t>;
/// By what share the images are to become brighter.
using BrightnessMessage = ValueMessage<Message::Brightness, float>;

/// Selects a model anew when something given here differs from what the runner has, or always when forced.
class ReloadMessage : public ControlMessage<Message::Reload> {
 public:
  ReloadMessage(std::optional<TrackingMode> tracking_mode, std::optional<DeviceHints> hints,
                std::optional<std::string> model_preference, std::optional<ThresholdMap> thresholds,
                std::optional<std::string> archive = {})
      : tracking_mode(tracking_mode),
        hints(std::move(hints)),
        model_preference(std::move(model_preference)),
        thresholds(std::move(thresholds)),
        archive(std::move(archive)) {}
  explicit ReloadMessage(bool force) : force(force) {}
  /// What two of them ask for that follow one another.
  ReloadMessage(const ReloadMessage& first, const ReloadMessage& second)
      : tracking_mode(second.tracking_mode ? second.tracking_mode : first.tracking_mode),
        hints(second.hints ? second.hints : first.hints),
        model_preference(second.model_preference ? second.model_preference : first.model_preference),
        thresholds(second.thresholds ? second.thresholds : first.thresholds),
        archive(second.archive ? second.archive : first.archive),
        archive_mode(second.archive ? first.tracking_mode : first.archive_mode),
        force(first.force || second.force) {}

  const std::optional<TrackingMode> tracking_mode;
  const std::optional<DeviceHints> hints;
  const std::optional<std::string> model_preference;
  const std::optional<ThresholdMap> thresholds;
  const std::optional<std::string> archive;        ///< the one to choose from; of any when empty
  const std::optional<TrackingMode> archive_mode;  ///< asked for before it; if none, the running one
  const bool force = false;
};

class EnableMultiModelModeMessage : public ControlMessage<Message::EnableMultiModelMode> {
 public:
  EnableMultiModelModeMessage(std::vector<std::unique_ptr<IEvaluator>> evaluators,
                              std::vector<MultiModelEntry> entries)
      : evaluators(std::move(evaluators)), entries(std::move(entries)) {}

  /// In the order of the entries. The tracking thread moves them out.
  mutable std::vector<std::unique_ptr<IEvaluator>> evaluators;
  const std::vector<MultiModelEntry> entries;
};

}  // namespace vesk::tracking_runner
