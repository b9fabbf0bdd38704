/*
 * Turns an uncompressed recording and its separate calibration file into a LoadedRecording. The
 * camera's characteristics tell how many images a frame stacks and how fast they came; the file's
 * header tells the size of an image. The header has to be read before the calibration, which may
 * depend on that size, and the calibration before the frames, because a JSON one may replace the
 * frame rate that their intervals are made from. Whatever doesn't fit together ends in an
 * exception, not in a partial recording.
 */
#include <algorithm>
#include <array>
#include <filesystem>
#include <iterator>
#include <sstream>
#include <stdexcept>
#include <utility>

#include "Calibration/CalibrationFactory.h"
#include "Calibration/FlatCalibration.h"
#include "Capture/device_characteristics/UsbIds.h"
#include "Capture/fake/LoadedRecording.h"
#include "log/Log.h"
#include "recording/BigEndian.h"
#include "recording/BinRecordingFormat.h"
#include "recording/PlaybackMemory.h"
#include "utility/Json.h"

namespace vesk::fake {
namespace {

constexpr size_t kCalibrationLength = 71;
constexpr size_t kLongestFlatCalibration = 1 << 16;  // characters; the rest of a longer file isn't looked at

/// The 71 numbers that the networks get for a camera with a legacy calibration.
std::shared_ptr<Calibration> load_flat_calibration(const FakeDeviceSettings& settings) {
  if (settings.characteristics.captureBackend != "uvc") {
    VESK_LOG_ERROR(console, "Backend {} not supported by the fake capture device",
                   settings.characteristics.captureBackend);
    throw std::runtime_error("FakeCapture unsupported capture_backend");
  }
  const auto file = ResourceManager::Get().OpenStream(settings.calibration, settings.location);
  std::string text(kLongestFlatCalibration, '\0');
  file->read(text.data(), static_cast<std::streamsize>(text.size()));
  // Cut to what was really read, so that the zero characters filling the rest of the buffer don't
  // reach the number parser.
  std::istringstream stream(text.substr(0, file->gcount()));
  // Reading stops at the first text that isn't a number. The numbers must therefore be separated
  // by white space: with commas only the first would be read, and the length check below would
  // refuse the file.
  std::vector<float> numbers{std::istream_iterator<float>(stream), {}};
  if (numbers.size() != kCalibrationLength) {
    VESK_LOG_ERROR(console, "Failed loading file: {} incorrect calibration length, expected {} actual {}",
                   settings.calibration, kCalibrationLength, numbers.size());
    throw std::runtime_error("FakeCapture incorrect calibration length");
  }
  return std::make_shared<FlatCalibration>(std::move(numbers), "vesk");
}

void load_json_calibration(const FakeDeviceSettings& settings, const ImageResolution& image,
                           LoadedRecording& recording) {
  const auto file = ResourceManager::Get().OpenStream(settings.calibration, settings.location);
  Value json;
  ReadJson(*file, json);
  recording.calibration =
      calib_from_json(json, static_cast<int>(image.width), static_cast<int>(image.height));
  if (!recording.calibration) {
    VESK_LOG_ERROR(console, "Failed loading file: {} unknown calibation format", settings.calibration);
    throw std::runtime_error("FakeCapture Unsupported json calibration");
  }
  recording.camera = RecordedCamera(json);
  // A rate in the calibration wins over that of the characteristics: with 90 there and 60 here,
  // each frame lasts 1/60 s.
  recording.fps = recording.camera.fps.value_or(recording.fps);
}

void load_calibration(const FakeDeviceSettings& settings, const ImageResolution& image,
                      LoadedRecording& recording) {
  // The comparison is case-sensitive, so ".JSON" is refused. A ".txt" calibration uses neither the
  // image size nor changes the frame rate.
  const std::filesystem::path extension = std::filesystem::path(settings.calibration).extension();
  if (extension == ".json") return load_json_calibration(settings, image, recording);
  if (extension != ".txt") {
    VESK_LOG_ERROR(console, "Failed loading file: {} unsupported extension", settings.calibration);
    throw std::runtime_error("FakeCapture unsupported calibration extension");
  }
  recording.calibration = load_flat_calibration(settings);
}

/// Some cameras write the state of their illumination into the last row of the upper image. Images of another
/// size have lost it.
bool is_illuminated(const cv::Mat& frame, const CaptureDeviceCharacteristics& camera) {
  constexpr std::array kWritingCameras = {usb::kTq880Product, usb::kVesk2Product, usb::kDravikRig2Product,
                                          usb::kMVistaProduct};
  // With two images of 480 rows stacked to 960, this is row 479.
  const int row = camera.frameHeight - 1;
  if (std::count(kWritingCameras.begin(), kWritingCameras.end(), camera.product_id) == 0) return true;
  // Frames that can't carry the word count as lit. Eight columns are needed because the word takes
  // bytes 4 to 7 of the row.
  if (row < 0 || frame.rows / camera.imageCount != camera.frameHeight || frame.cols < 8) return true;
  return qm::ReadBigEndian<uint32_t>(frame.ptr(row) + 4) != 0;
}

}  // namespace

LoadedRecording LoadRawRecording(const FakeDeviceSettings& settings) {
  const CaptureDeviceCharacteristics& camera = settings.characteristics;
  // The count is a divisor below and is stored in eight bits, so both bounds matter.
  if (camera.imageCount < 1 || camera.imageCount > 255)
    throw std::runtime_error("FakeCapture needs cameras with 1 to 255 images in a frame");
  // Written as a negation so that NaN is refused as well. The rate is divided by later.
  if (!(camera.fps > 0)) throw std::runtime_error("FakeCapture needs a frame rate");

  LoadedRecording recording;
  recording.fps = camera.fps;
  recording.image_count = static_cast<uint8_t>(camera.imageCount);
  // The characteristics describe images side by side, while a loaded frame has them on top of each
  // other: 1280 x 480 with two images becomes 640 x 480 for each and 640 x 960 for the frame.
  ImageResolution image{uint64_t(camera.frameWidth / camera.imageCount), uint64_t(camera.frameHeight)};

  // Without video the sizes can only come from the characteristics; calibration and frame rate are
  // still loaded.
  if (!settings.load_video) {
    load_calibration(settings, image, recording);
    recording.frame_size = {image.width, image.height * recording.image_count};
    return recording;
  }

  VESK_LOG_INFO(console, "Loading video capture stream from {}", settings.video);
  const auto file = ResourceManager::Get().OpenStream(settings.video, settings.location);
  const qm::BinFileHeader header = qm::readBinHeader(*file);
  image = {header.columns, header.rows};  // not always what the camera has by itself
  if (camera.transpose) std::swap(image.width, image.height);
  recording.frame_size = {image.width, image.height * recording.image_count};
  // Rounds down: 101 images at two to a frame make 50 frames.
  const uint32_t frame_count = header.image_count / recording.image_count;
  qm::CheckImageSize(recording.frame_size.height, image.width);
  const uint64_t frame_bytes = recording.frame_size.height * image.width;
  qm::PlaybackMemory memory(frame_count, frame_count * frame_bytes);
  recording.pixels = memory.pixels();
  load_calibration(settings, image, recording);

  for (uint32_t i = 0; i < frame_count; ++i) {
    LoadedRecording::Frame frame;
    frame.image = memory.next(recording.frame_size.height, image.width);
    qm::readExact(*file, frame.image.data, frame.image.total());
    frame.illuminated = is_illuminated(frame.image, camera);
    // Every frame gets the same interval, from the rate as it stands after the calibration was
    // loaded.
    frame.interval = std::chrono::duration<double>(1 / recording.fps);
    recording.frames.push_back(std::move(frame));
  }
  qm::checkBinEnd(*file, header, frame_count * frame_bytes);
  // Frames without any light weren't worth recording: the images were resized, and lost the camera's word.
  auto& frames = recording.frames;
  // A single lit frame is enough to keep all the flags as they were read.
  if (std::none_of(frames.begin(), frames.end(), [](const auto& frame) { return frame.illuminated; }))
    for (LoadedRecording::Frame& frame : frames) frame.illuminated = true;
  return recording;
}

}  // namespace vesk::fake
