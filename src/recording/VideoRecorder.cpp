#include "recording/VideoRecorder.h"

#include <stdexcept>

#include "Calibration/Calibration.h"
#include "log/Log.h"
#include "recording/BinRecordingFormat.h"
#include "recording/Mp4RecordingFormat.h"
#include "utility/Json.h"

namespace qm {
namespace {

vesk::RecordingHeader describe(const vesk::CaptureDevice& device) {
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
  header.calibration = WriteJson(calibration->to_json(), kExactJson);
  return header;
}

}  // namespace

VideoRecorder::VideoRecorder(vesk::CaptureDevice& device, const vesk::RecordingSettings& settings)
    : device_(device), settings_(settings), writer_([this] { return open(); }) {}

std::unique_ptr<RecordingFormat> VideoRecorder::open() {
  if (settings_.frame_count) {
    VESK_LOG_INFO(console, "Start recording. {} frames requested", *settings_.frame_count);
  } else {
    VESK_LOG_INFO(console, "Start recording");
  }
  const vesk::RecordingHeader header = describe(device_);
  path_ = ReserveRecordingFile(settings_);
  std::unique_ptr<RecordingFormat> file;
  if (settings_.format == "bin") {
    WriteCalibrationFile(settings_, path_, header.calibration);
    file = std::make_unique<BinRecordingFormat>(path_, header);
  } else {
    file = std::make_unique<Mp4RecordingFormat>(path_, header);
  }
  VESK_LOG_INFO(console, "Recording started: {}", path_.filename().string());
  return file;
}

void VideoRecorder::record(const vesk::ImageFrame& frame) {
  vesk::RecordedFrame recorded;
  recorded.gain = static_cast<uint32_t>(device_.get_gain());
  recorded.pulse_width = device_.get_led_pulse_width().value_or(0);
  recorded.exposure = device_.get_exposure();
  recorded.timestamp = device_.get_last_frame_time();
  recorded.illuminated = !frame.dark;
  recorded.frame_number = ++frames_;
  recorded.data.assign(frame.begin(), frame.end());
  writer_.push(std::move(recorded));
}

std::optional<vesk::RecordingResult> VideoRecorder::finish() {
  const std::optional<uint64_t> written = writer_.finish();
  if (!written) return {};
  VESK_LOG_INFO(console, "Written recording to: {}", path_.string());
  return vesk::RecordingResult{*written, path_};
}

}  // namespace qm
