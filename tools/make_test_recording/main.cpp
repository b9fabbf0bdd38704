/*
 * Produces a compressed recording and a calibration text file by running a simulated camera. The
 * default playback settings supply both the camera's characteristics and the file names, so the
 * output matches what playback will look for. Frames go from the camera into a raw file, which is
 * compressed and then removed; the calibration is taken from the same open camera afterwards.
 */
#include <zstd.h>

#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>
#include <limits>
#include <memory>
#include <stdexcept>
#include <string>

#include "Calibration/Calibration.h"
#include "Capture/camwright/Simulation.h"
#include "Capture/fake/FakeDeviceSettings.h"
#include "Capture/uvc/CaptureDeviceFactory.h"
#include "recording/BinRecordingFormat.h"

namespace {

namespace simulation = camwright::simulation;

constexpr int kFrameCount = 180;  // one turn of the scene, so that it loops without a jump

/// The camera that the default playback settings describe, simulated.
std::shared_ptr<vesk::CaptureDevice> OpenCamera(const vesk::CaptureDeviceCharacteristics& characteristics) {
  auto settings = simulation::Settings::of(simulation::Model::Tq880);
  settings.calibration_version = 2;  // the one that comes as 71 numbers
  auto cameras = std::make_shared<simulation::Backend>();
  cameras->plug(settings)->set_scene([](int camera, cv::Size size, double seconds) {
    // Doubling the time makes the spot move twice as fast. kFrameCount covers one turn at this
    // speed, so the two must change together or the loop will jump.
    return simulation::MovingSpot(camera, size, 2 * seconds);
  });
  auto camera = vesk::uvc::create_capture_device(cameras, characteristics, settings.path);
  if (!camera->open()) throw std::runtime_error("Cannot open the simulated camera");
  return camera;
}

// Copies kFrameCount frames in the order the camera gives them. The header is complete before the
// file is created from it, and finish comes after the last frame. A missing image throws, since a
// shorter recording would no longer close the loop.
void Record(vesk::CaptureDevice& camera, const std::string& path) {
  const vesk::ImageResolution size = camera.get_image_size();
  vesk::RecordingHeader header;
  header.num_cameras = camera.get_camera_count();
  header.frame_height = static_cast<uint32_t>(size.height);
  header.frame_width = static_cast<uint32_t>(size.width);

  qm::BinRecordingFormat file(path, header);
  for (int i = 0; i < kFrameCount; ++i) {
    const auto image = camera.read();
    if (!image) throw std::runtime_error("The simulated camera has stopped");
    vesk::RecordedFrame frame;
    frame.data.assign(image->begin(), image->end());
    file.write(frame);
  }
  file.finish();
}

// Holds the whole recording and its compressed form in memory at once. The buffer has the
// worst-case size from ZSTD_compressBound, and only the part that was filled is written.
void Compress(const std::string& source, const std::string& target) {
  std::ifstream input(source, std::ios::binary);
  const std::string content{std::istreambuf_iterator<char>(input), {}};
  std::string compressed(ZSTD_compressBound(content.size()), '\0');
  const size_t size = ZSTD_compress(compressed.data(), compressed.size(), content.data(), content.size(), 9);
  // The result is either a size or an error code in the same integer, so it must be tested before
  // it is used as a length.
  if (ZSTD_isError(size)) throw std::runtime_error(ZSTD_getErrorName(size));
  std::ofstream output(target, std::ios::binary);
  // Flushing here brings out write errors such as a full disk, which the stream's destructor would
  // swallow.
  if (!output.write(compressed.data(), static_cast<std::streamsize>(size)).flush())
    throw std::runtime_error("Cannot write " + target);
}

}  // namespace

/// Writes the default recording and its calibration below the folder that is named.
int main(int count, char** arguments) {
  if (count != 2) {
    std::cerr << "usage: make_test_recording FOLDER\n";
    return 2;
  }
  try {
    const vesk::FakeDeviceSettings settings = vesk::makeDefaultFakeDeviceConfig();
    const std::filesystem::path folder = arguments[1];
    const std::filesystem::path video = folder / settings.video;
    create_directories(video.parent_path());

    const auto camera = OpenCamera(settings.characteristics);
    // Without an argument, replace_extension drops the last extension: x.bin.zst would give x.bin.
    // It changes the path it is called on, hence the copy, as video is still needed as the target.
    const std::string raw = std::filesystem::path(video).replace_extension();
    Record(*camera, raw);
    Compress(raw, video);
    // Reached only after compression has succeeded; if it throws, the raw file stays.
    std::filesystem::remove(raw);

    std::ofstream calibration(folder / settings.calibration);
    // Nine significant digits are enough for a float to be read back unchanged; the default of six
    // is not.
    calibration.precision(std::numeric_limits<float>::max_digits10);
    for (float number : camera->get_calibration()->as_vector()) calibration << number << '\n';
    if (!calibration.flush())
      throw std::runtime_error("Cannot write " + (folder / settings.calibration).string());
  } catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 1;
  }
}
