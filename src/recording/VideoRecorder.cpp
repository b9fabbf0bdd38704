#include "recording/VideoRecorder.h"

#include <algorithm>
#include <stdexcept>

#include "Calibration/CalibrationFactory.h"
#include "log/Log.h"
#include "recording/BinRecordingFormat.h"
#include "recording/Mp4RecordingFormat.h"
#include "recording/RecordedCamera.h"
#include "utility/Json.h"

namespace qm {
namespace {

vesk::RecordingHeader describe(const vesk::CaptureDevice& device, std::optional<vesk::TrackingMode> mode) {
  const auto calibration = device.get_calibration();
  if (!calibration) throw std::runtime_error("Calibration not received");
  constexpr vesk::JsonFormat kExactJson{true, false, true};

  const vesk::ImageResolution size = device.get_image_size();
  if (size.width == 0 || size.height == 0)
    throw std::runtime_error("The camera doesn't tell the size of its images");
  vesk::RecordingHeader header;
  header.num_cameras = device.get_camera_count();
  header.frame_height = static_cast<uint32_t>(size.height);
  header.frame_width = static_cast<uint32_t>(size.width);
  vesk::Value text = vesk::calib_to_json(*calibration);
  vesk::RecordedCamera camera;
  camera.type = device.get_device_type();
  camera.fps = device.get_fps();
  camera.tracking_mode = mode;
  const vesk::ImageTurn turn = device.image_turn();
  // Older recordings may need their images exchanged where their model says otherwise. While one of them is
  // played, the new one says as little as it does, and plays alike.
  if (turn != vesk::ImageTurn::Exchange || !calibration->reorient_when_inverted())
    camera.inverted = turn != vesk::ImageTurn::None;
  camera.add_to(text);
  header.calibration = WriteJson(text, kExactJson);
  return header;
}

}  // namespace

VideoRecorder::VideoRecorder(const std::shared_ptr<vesk::CaptureDevice>& device,
                             const vesk::RecordingSettings& settings)
    : settings_(settings), writer_([this, device] { return open(*device); }, device->waits_for_reader()) {}

std::unique_ptr<RecordingFormat> VideoRecorder::open(const vesk::CaptureDevice& device) {
  if (settings_.frame_count) {
    VESK_LOG_INFO(console, "Start recording. {} frames requested", *settings_.frame_count);
  } else {
    VESK_LOG_INFO(console, "Start recording");
  }
  const bool is_raw = settings_.format == "bin";
  const vesk::RecordingHeader header = describe(device, settings_.tracking_mode);
  auto recording = CreateRecordingFile(settings_);
  const std::filesystem::path path = recording->path();
  auto calibration = is_raw ? CreateCalibrationFile(settings_, path, header.calibration) : nullptr;
  auto index = std::make_unique<RecordingIndex>(settings_.format, *recording, calibration.get(), header);
  RecordingFile file(std::move(recording), std::move(calibration), std::move(index));
  VESK_LOG_INFO(console, "Recording started: {}", path.filename().string());
  if (is_raw) return std::make_unique<BinRecordingFormat>(std::move(file), header);
  return std::make_unique<Mp4RecordingFormat>(std::move(file), header);
}

void VideoRecorder::record(const vesk::CaptureDevice& device, const vesk::ImageFrame& frame) {
  vesk::RecordedFrame recorded;
  recorded.gain = static_cast<uint32_t>(device.get_gain());
  recorded.pulse_width = device.get_led_pulse_width().value_or(0);
  recorded.exposure = device.get_exposure();
  // A fast playback doesn't tell how fast its frames followed one another; a closed one has no rate, either.
  if (device.waits_for_reader() && frames_ > 0)
    frame_time_ += static_cast<uint64_t>(std::min(1e6, 1e6 / device.get_fps()));
  else
    frame_time_ = device.get_last_frame_time();
  recorded.timestamp = frame_time_;
  recorded.illuminated = !frame.dark;
  recorded.frame_number = ++frames_;
  recorded.data.assign(frame.begin(), frame.end());
  writer_.push(std::move(recorded));
}

FrameRecorder::Outcome VideoRecorder::finish() {
  FrameRecorder::Outcome outcome = writer_.finish();
  if (outcome.file.frames > 0) VESK_LOG_INFO(console, "Written recording to: {}", outcome.file.path.string());
  return outcome;
}

}  // namespace qm
