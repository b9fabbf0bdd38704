#include <algorithm>
#include <stdexcept>
#include <utility>

#include "Calibration/CalibrationFactory.h"
#include "Capture/fake/LoadedRecording.h"
#include "recording/Bin2Recording.h"

namespace vesk::fake {
namespace {

constexpr double kUnknownFps = 90;

Eigen::Matrix4f to_matrix(const RecordedFrame::Transform& rows) {
  return Eigen::Map<const Eigen::Matrix<float, 4, 4, Eigen::RowMajor>>(rows.data());
}

/// Between a frame and the one before it. The first frame takes the interval that follows it.
std::chrono::duration<double> interval(const std::vector<qm::Bin2Recording::Frame>& frames, size_t i) {
  if (frames.size() == 1) return std::chrono::duration<double>(1 / kUnknownFps);
  const size_t end = std::max<size_t>(i, 1);
  const uint64_t from = frames[end - 1].timestamp, to = frames[end].timestamp;
  // A damaged time stamp may stand for ages.
  return std::chrono::microseconds(to > from ? std::min<uint64_t>(to - from, 1'000'000) : 0);
}

/// Measured over that many intervals, if there are so many, and without pauses.
double measure_fps(const std::vector<qm::Bin2Recording::Frame>& frames, size_t most) {
  double count = 0, time = 0, long_count = 0, long_time = 0;
  for (size_t i = 1; i < frames.size() && i <= most; ++i) {
    const double seconds = interval(frames, i).count();
    const bool is_long = seconds > 0.25;
    ++(is_long ? long_count : count);
    (is_long ? long_time : time) += seconds;
  }
  // A few long intervals are pauses. Many are how a slow camera or a busy machine went on; and if the others
  // are faster than any camera, the frames came in bursts.
  const bool are_pauses = long_count <= 1 + count / 20 && count < 250 * time;
  if (!are_pauses) {
    count += long_count;
    time += long_time;
  }
  return time > 0 ? count / time : kUnknownFps;
}

}  // namespace

LoadedRecording LoadMp4Recording(const FakeDeviceSettings& settings) {
  qm::Bin2Recording file(ResourceManager::Get().ResolvePath(settings.video, settings.location));
  const auto width = static_cast<int>(file.header.frame_width);
  const auto height = static_cast<int>(file.header.frame_height);

  LoadedRecording recording;
  const Value calibration = Value::parse(file.header.calibration);
  recording.calibration = calib_from_json(calibration, width, height);
  if (!recording.calibration) throw std::runtime_error("FakeCapture Unsupported json calibration");
  recording.image_count = static_cast<uint8_t>(file.header.num_cameras);
  recording.frame_size = {file.header.frame_width,
                          uint64_t{file.header.num_cameras} * file.header.frame_height};
  recording.camera = RecordedCamera(calibration);
  // The rate of an older recording, which tells none, is that of its beginning.
  recording.fps = measure_fps(file.frames, recording.camera.fps ? file.frames.size() : 10);
  recording.pixels = file.pictures;
  recording.is_compressed = true;

  for (size_t i = 0; i < file.frames.size(); ++i) {
    const qm::Bin2Recording::Frame& source = file.frames[i];
    LoadedRecording::Frame frame;
    frame.image = source.jpeg;
    frame.illuminated = source.illuminated;
    frame.interval = interval(file.frames, i);
    if (source.head_pose) frame.head_pose = to_matrix(*source.head_pose);
    if (source.extrinsics) {
      std::transform(source.extrinsics->begin(), source.extrinsics->end(),
                     std::back_inserter(frame.extrinsics), to_matrix);
    }
    recording.frames.push_back(std::move(frame));
  }
  return recording;
}

}  // namespace vesk::fake
