// What a camera class adds to the wait for a frame. At 120 frames a second it may take 1 ms.
#include <benchmark/benchmark.h>
#include <stdlib.h>

#include <filesystem>
#include <fstream>

#include "Capture/camwright/Simulation.h"
#include "Capture/camwright/Stream.h"
#include "Capture/uvc/Vesk2CaptureDevice.h"
#include "resource_manager/ResourceManager.h"

namespace {

using camwright::simulation::Settings;

/// A simulated camera that has its next frame ready as soon as it is prepared.
class Instant : public camwright::Stream {
 public:
  explicit Instant(std::shared_ptr<camwright::Stream> camera) : camera_(std::move(camera)) {}

  // The wrapped camera is read only while frame_ is empty, which is at the first call and after a
  // set() of a plain number. Other calls hand out the stored frame, so the benchmark times the
  // classes above this stream and not the simulated camera's own work.
  bool read(cv::OutputArray image) override {
    if (frame_.empty() && !camera_->read(frame_)) return false;
    // For a cv::Mat as output, assign() shares the pixels instead of copying them, so handing out
    // the frame costs about the same at any resolution.
    image.assign(frame_);
    return true;
  }

  bool alive() const override { return camera_->alive(); }
  void stop() override { camera_->stop(); }
  double get(int property) override { return camera_->get(property); }
  bool set(int property, double value) override {
    // A property may change the size or format of the images, so the stored frame goes first and
    // the next read() fetches one that fits the new settings. The other overload of set() and
    // set_xu() keep the stored frame.
    frame_.release();
    return camera_->set(property, value);
  }
  bool get(int property, void* data, int size) override { return camera_->get(property, data, size); }
  bool set(int property, const void* data, int size) override { return camera_->set(property, data, size); }
  bool get_string_prop(int property, std::string* text) override {
    return camera_->get_string_prop(property, text);
  }
  bool get_prop_range(int property, double* minimum, double* maximum) override {
    return camera_->get_prop_range(property, minimum, maximum);
  }
  bool get_xu(camwright::ExtensionUnit unit, int selector, void* data, int size) override {
    return camera_->get_xu(unit, selector, data, size);
  }
  bool set_xu(camwright::ExtensionUnit unit, int selector, const void* data, int size) override {
    return camera_->set_xu(unit, selector, data, size);
  }
  camwright::device_info info() const override { return camera_->info(); }
  int usb_speed() const override { return camera_->usb_speed(); }
  bool is_stereo_camera() const override { return camera_->is_stereo_camera(); }
  std::shared_ptr<camwright::OpaqueCalibration> calibration() const override {
    return camera_->calibration();
  }

 private:
  const std::shared_ptr<camwright::Stream> camera_;
  cv::Mat frame_;
};

class InstantBackend : public camwright::simulation::Backend {
 public:
  // Wraps what the simulation opens, so the capture device gets an Instant through the usual way
  // of opening a camera.
  std::shared_ptr<camwright::Stream> open(const std::string& path) override {
    return std::make_shared<Instant>(Backend::open(path));
  }
};

struct ConfigFolder {
  ConfigFolder() {
    // mkdtemp() writes over the six X in place, so the name has to be in a buffer that can be
    // changed.
    std::string pattern = std::filesystem::temp_directory_path() / "frames.XXXXXX";
    path = mkdtemp(pattern.data());
    vesk::ResourceManager::SetUserAccessibleDirectory(path);
  }
  ~ConfigFolder() { std::filesystem::remove_all(path); }

  std::filesystem::path path;
};

void Read(benchmark::State& state, int usb_speed, int calibration_version, const char* config) {
  // Created at the first call and shared by the later benchmarks; the folder goes when the process
  // ends.
  static const ConfigFolder folder;
  // The unnamed stream is closed at the end of this statement, so the text is in the file before
  // the camera is built. Opening it also cuts off what the run before had written.
  std::ofstream(folder.path / "hand_tracker_config.json") << config;

  auto cameras = std::make_shared<InstantBackend>();
  Settings settings = Settings::of(camwright::simulation::Model::Vesk2);
  settings.usb_speed = usb_speed;
  settings.calibration_version = calibration_version;
  cameras->plug(settings);
  vesk::uvc::Vesk2CaptureDevice camera(cameras, vesk::CaptureDeviceCharacteristics::CreateDefault(2),
                                       settings.path);
  if (!camera.open()) return state.SkipWithError("The camera doesn't open");
  for (auto _ : state) benchmark::DoNotOptimize(camera.read());
}

constexpr auto kUndistorted = R"({"vesk2_force_vesk_calibration": true})";
// After the name come the USB speed, the calibration version and the text of the config file.
// as_streamed_usb2 differs from as_streamed only in the speed, and turned only in the calibration
// version, so their times can be compared directly.
BENCHMARK_CAPTURE(Read, as_streamed, 3, 3, "");
BENCHMARK_CAPTURE(Read, as_streamed_usb2, 2, 3, "");
BENCHMARK_CAPTURE(Read, full_resolution, 3, 3, R"({"full_res_fiducials": true})");
BENCHMARK_CAPTURE(Read, turned, 3, 0, "");
BENCHMARK_CAPTURE(Read, undistorted, 3, 3, kUndistorted);
BENCHMARK_CAPTURE(Read, undistorted_usb2, 2, 3, kUndistorted);

}  // namespace
