#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace vesk {

/// What is the same for all frames of a recording.
struct RecordingHeader {
  /// The bytes of a frame.
  size_t frame_size() const { return size_t{num_cameras} * frame_height * frame_width; }

  uint32_t num_cameras = 0;
  /// One camera's image.
  uint32_t frame_height = 0;
  uint32_t frame_width = 0;
  /// As JSON text.
  std::string calibration;
  bool visible_light_filtering = true;
};

struct RecordedFrame {
  /// 8-bit pixels, row by row, one camera's image below the other.
  std::vector<uint8_t> data;
  bool illuminated = true;
  uint64_t exposure = 0;      // nanoseconds
  uint64_t frame_number = 0;  // within its file, from 1
  uint64_t timestamp = 0;     // service clock, microseconds
  uint64_t pulse_width = 0;
  uint32_t gain = 0;

  /// A 4x4 matrix, row by row.
  using Transform = std::array<float, 16>;
  std::optional<Transform> head_pose;
  /// One for each camera.
  std::optional<std::vector<Transform>> extrinsics;
};

/// One finished recording file, where it is now.
struct RecordingResult {
  uint64_t frames = 0;
  std::filesystem::path path;
};

}  // namespace vesk

namespace qm {

/// Writes one recording file: any number of `write`, then one `finish`. Used by one thread at a time. What
/// can't be written throws; the file is then incomplete, as it is without `finish`.
class RecordingFormat {
 public:
  virtual ~RecordingFormat() = default;

  virtual void write(const vesk::RecordedFrame& frame) = 0;
  /// Completes the file and closes it. Also after a failed `write`.
  virtual vesk::RecordingResult finish() = 0;
};

}  // namespace qm
