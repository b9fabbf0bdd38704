#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

/// The commands of the control tool, with the options that the command line gives them. Each connects to the
/// service, does its work and prints what the user wants to know. What goes wrong is thrown, with a text for
/// the user.
namespace vesk {

/// Thrown when the user has been told already what went wrong.
struct ReportedFailure {};

enum class ConfigAction { None, Orientation, ImagesStreaming, Tracking, ImageMasking };

/// Without a value, the setting is shown.
struct ConfigOptions {
  ConfigAction action = ConfigAction::None;
  std::optional<std::string> orientation;
  std::optional<std::string> device;  ///< a serial number
  std::optional<std::string> images_streaming;
  std::optional<std::string> tracking;
  std::vector<float> mask;  ///< lower, upper, left, right and perhaps a grey level
};

struct RecordOptions {
  std::string device;  ///< an id
  std::optional<std::string> name;
  std::optional<uint32_t> num_frames;
  bool pause_tracking = false;
  bool stop = false;
  bool repeat = false;
  bool save_settings = false;
};

struct PlayOptions {
  std::optional<std::string> filepath;  ///< the folder of the recording
  std::string name;
  std::optional<std::string> calibration;
  std::optional<std::string> camera_type;
  std::optional<std::string> fps;
  bool once = false;
};

using Thresholds = std::pair<float, float>;  ///< acquire confidence, release confidence

void RunDevicesCommand();
void RunConfigCommand(const ConfigOptions& options);

/// Records until the user presses Enter or Ctrl-C, unless a number of frames is given.
void RunRecordCommand(const RecordOptions& options);
void RunSaveRecordingSettings(const RecordOptions& options);
void RunStopRecording(const RecordOptions& options);

/// Plays a recording as a camera of the service until the user presses Enter or Ctrl-C.
void RunPlayCommand(const PlayOptions& options);

void RunThresholdCommand(const Thresholds& thresholds);

}  // namespace vesk
