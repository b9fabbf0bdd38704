// A recorded camera sends 640 x 960 pixels 120 times a second. The tracking thread hands each frame over in
// far less than a frame's time, 0.2 ms at most; the writer thread has 8 ms.
#include <benchmark/benchmark.h>

#include <chrono>
#include <filesystem>
#include <random>
#include <thread>

#include "Calibration/KbRad4.h"
#include "Capture/fake/CaptureDevice.h"
#include "recording/BinRecordingFormat.h"
#include "recording/Mp4RecordingFormat.h"
#include "recording/Recorder.h"
#include "utility/Json.h"

namespace {

const std::string kFolder = std::filesystem::temp_directory_path() / "recording_benchmark/";
const std::string kCalibration = WriteJson(qm::KbRad4(std::vector<qm::KbRad4Camera>(2)).to_json());
const vesk::RecordingHeader kHeader{2, 480, 640, kCalibration, true};

/// A soft gradient with the noise of a sensor.
vesk::RecordedFrame MakeFrame() {
  std::mt19937 random(1);
  vesk::RecordedFrame frame;
  for (size_t i = 0; i < kHeader.frame_size(); ++i)
    frame.data.push_back(static_cast<uint8_t>(i % 640 / 4 + random() % 10));
  return frame;
}

template <typename Format>
void Write(benchmark::State& state) {
  std::filesystem::create_directories(kFolder);
  const vesk::RecordedFrame frame = MakeFrame();
  Format file(kFolder + "written", kHeader);
  for (auto _ : state) file.write(frame);
  file.finish();
  std::filesystem::remove_all(kFolder);
}
BENCHMARK_TEMPLATE(Write, qm::Mp4RecordingFormat)->Unit(benchmark::kMillisecond);
BENCHMARK_TEMPLATE(Write, qm::BinRecordingFormat)->Unit(benchmark::kMillisecond)->Iterations(300);

/// At the pace of the camera, to files of 30 frames each.
void Record(benchmark::State& state) {
  std::filesystem::create_directories(kFolder);
  qm::Mp4RecordingFormat file(kFolder + "camera.bin2", kHeader);
  file.write(MakeFrame());
  file.finish();

  vesk::FakeDeviceSettings settings;
  settings.video = kFolder + "camera.bin2";
  settings.location = vesk::ResourceLocation::Root;
  const auto camera = std::make_shared<vesk::fake::CaptureDevice>(1, settings);
  camera->open();
  const auto frame = camera->read();

  vesk::Recorder recorder(camera, {"bin2", kFolder + "recorded.bin2", {}, 30, true});
  double longest = 0;
  for (auto _ : state) {
    const auto start = std::chrono::steady_clock::now();
    recorder.record(*frame);
    const std::chrono::duration<double> elapsed = std::chrono::steady_clock::now() - start;
    state.SetIterationTime(elapsed.count());
    longest = std::max(longest, elapsed.count());
    std::this_thread::sleep_until(start + std::chrono::microseconds(8333));
  }
  state.counters["longest_ms"] = longest * 1000;
  recorder.stop();
  std::filesystem::remove_all(kFolder);
}
BENCHMARK(Record)->Unit(benchmark::kMillisecond)->UseManualTime()->Iterations(300);

}  // namespace
