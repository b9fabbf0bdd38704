#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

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
};

}  // namespace vesk

/// The files that a recording may write. Their names come from clients, who must not be able to harm other
/// files: relative names stay within the user accessible directory, absolute ones need the extension of what
/// is written, and an existing file is replaced only by its like. All else throws.
namespace qm {

/// Chooses the name of the next recording and reserves it with an empty file. A name that isn't the client's
/// alone starts with the time, and with a number when that is taken.
std::filesystem::path ReserveRecordingFile(const vesk::RecordingSettings& settings);

void WriteCalibrationFile(const vesk::RecordingSettings& settings, const std::filesystem::path& recording,
                          const std::string& calibration);

}  // namespace qm
