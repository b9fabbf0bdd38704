#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>

#include "DataStructures/TrackingMode.h"
#include "recording/ClientFile.h"

namespace vesk {

/// What a client asks to have recorded. Names are relative to the user accessible directory.
struct RecordingSettings {
  /// "bin" for raw frames; anything else is an MP4 file.
  std::string format;
  std::optional<std::string> file_name = {};
  /// Of the calibration that goes with raw frames. By default it lies beside them.
  std::optional<std::string> calibration_path = {};
  /// Of one file. Without it the recording lasts until it is stopped.
  std::optional<uint64_t> frame_count = {};
  /// Starts the next file whenever one is complete.
  bool repeat = false;
  /// In which the camera runs. Its runner fills that in, whatever the client asks for.
  std::optional<TrackingMode> tracking_mode = {};
};

}  // namespace vesk

/// The files that a recording writes. Relative names stay within the user accessible directory, absolute ones
/// need the extension of what is written. All else throws, and so does what `ClientFile` refuses.
namespace qm {

/// A name that isn't the client's alone starts with the time, and with a number when that is taken.
std::unique_ptr<ClientFile> CreateRecordingFile(const vesk::RecordingSettings& settings);

std::unique_ptr<ClientFile> CreateCalibrationFile(const vesk::RecordingSettings& settings,
                                                  const std::filesystem::path& recording,
                                                  const std::string& calibration);

}  // namespace qm
