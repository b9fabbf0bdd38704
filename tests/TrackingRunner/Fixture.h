#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "Calibration/KbRad4.h"
#include "Capture/PlainCamera.h"
#include "TrackingRunner/TrackingRunner.h"
#include "log/Log.h"
#include "support/ErrorOf.h"
#include "support/UserFolder.h"

/// A camera, models and a hand tracker that only keep a diary, and a listener that keeps one too.
namespace vesk::test {

using namespace std::chrono_literals;
using namespace tracking_runner;

/// What has happened, one line each, in order.
class Diary {
 public:
  // May be called from any thread; it wakes those waiting in has(), which then count again.
  void write(std::string line) {
    const std::lock_guard lock(mutex_);
    lines_.push_back(std::move(line));
    changed_.notify_all();
  }

  /// Waits until the line has been written that often since the last `clear`.
  bool has(const std::string& line, int times = 1) {
    // Lines written before the call count as well, so there is no race between an action and the
    // wait for it. More lines than asked for are fine too, and after 10 seconds the result is
    // false.
    std::unique_lock lock(mutex_);
    return changed_.wait_for(lock, 10s, [&] { return count(line) >= times; });
  }
  // Returns a copy, which the caller can go through while other threads keep writing.
  std::vector<std::string> lines() {
    const std::lock_guard lock(mutex_);
    return lines_;
  }
  /// What has been written by now.
  int countOf(const std::string& line) {
    const std::lock_guard lock(mutex_);
    return count(line);
  }
  // A thread still at work on something older may write its line after this.
  void clear() {
    const std::lock_guard lock(mutex_);
    lines_.clear();
  }

 private:
  // The caller holds mutex_; locking it here again would block, as it isn't recursive.
  int count(const std::string& line) const {
    return static_cast<int>(std::count(lines_.begin(), lines_.end(), line));
  }

  std::mutex mutex_;
  std::condition_variable changed_;
  std::vector<std::string> lines_;
};

/// Two cameras of 8 x 8 pixels, and a frame every millisecond.
class DiaryCamera : public PlainCamera {
 public:
  explicit DiaryCamera(Diary& diary) : diary_(diary) {}

  bool is_open() const override { return open; }
  bool has_ended() const override { return ended; }
  std::shared_ptr<ImageFrame> read() override {
    // Sets the pace, and keeps a runner that reads in a loop from spinning when there is no image.
    std::this_thread::sleep_for(1ms);
    // No image in either case; only has_ended() tells an ended stream from a silent one.
    if (silent || ended) return nullptr;
    return on_read ? on_read() : frame(false);
  }
  // 16 rows of 8 pixels hold the images of both cameras, one above the other.
  static std::shared_ptr<ImageFrame> frame(bool dark) {
    return std::make_shared<ImageFrame>(cv::Mat(16, 8, CV_8U, cv::Scalar(0)), 0, 0, 0, 0, dark, 2,
                                        std::vector<uint32_t>(), std::vector<uint32_t>(),
                                        std::vector<uint32_t>());
  }

  ImageResolution get_image_size() const override { return image_size; }
  bool is_valid_fps(double fps) const override { return fps <= 120; }
  bool set_fps(double fps) override { return note("fps", fps); }
  bool set_exposure(uint64_t exposure, bool force) override {
    // A forced exposure gets a line of its own, so that a test can tell the two kinds of call
    // apart.
    return note(force ? "forced exposure" : "exposure", exposure);
  }
  bool set_gain(int gain) override { return note("gain", gain); }
  bool adjust_brightness(float delta) override { return note("brightness", delta); }
  bool set_led_pulse_width(uint64_t width) override { return note("pulse", width); }
  void set_isp_enabled(bool enabled) override { note("isp", enabled); }
  bool supports_auto_exposure() const override { return true; }
  void reset_exposure() override { note("exposure of mode", 0); }
  void set_device_status(int status) override { note("device status", status); }

  // Offers 60 and 90 frames per second and names the rate last applied as the current one,
  // starting with 90.
  SelectionAttributes get_selection_attributes() override {
    SelectionAttributes attributes = PlainCamera::get_selection_attributes();
    attributes.framerate = {{60, 90}, frame_rate_};
    attributes.frameSubtraction = {{false, true}, false};
    return attributes;
  }
  bool applySelectionAttributes(const SelectionAttributes& attributes) override {
    frame_rate_ = *attributes.framerate.value;
    return note("attributes", frame_rate_);
  }

  // Loaded atomically, so a test can swap the calibration with std::atomic_store while the runner
  // reads it.
  std::shared_ptr<Calibration> get_calibration() const override { return std::atomic_load(&calibration); }
  void set_camera_orientation(CameraOrientation wanted) override { orientation = wanted; }
  bool is_device_transform_configurable() const override { return true; }
  // Writes only that a transform was set; the matrix itself isn't kept.
  bool set_device_transform(const Eigen::Matrix4f&) override { return note("transform", 1); }

  bool supports_temperature() const override { return true; }
  // Opens only if there is a source of samples, because get_imu_sample() calls on_motion without
  // checking, and calling an empty std::function throws.
  bool OpenImu() override { return on_motion != nullptr; }
  std::optional<ImuCalibration> GetImuCalibration() override {
    // Twos on the diagonal followed by ones in the first, a plain identity followed by zeros in
    // the second, so a test can see which of the two was applied to a sample.
    return ImuCalibration{{2, 0, 0, 0, 2, 0, 0, 0, 2, 1, 1, 1}, {1, 0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0}};
  }
  std::optional<ImuSample> get_imu_sample() override { return on_motion(); }

  ImageResolution image_size{8, 8};
  // This and the other atomics are changed by a test while the runner's threads read them.
  std::atomic<bool> open = true;
  std::atomic<bool> silent = false;
  std::atomic<bool> ended = false;
  std::atomic<CameraOrientation> orientation = CameraOrientation::FixedNormal;
  std::shared_ptr<Calibration> calibration = std::make_shared<qm::KbRad4>(std::vector<qm::KbRad4Camera>(2));
  // Set before the runner starts.
  std::function<std::shared_ptr<ImageFrame>()> on_read;
  std::function<std::optional<ImuSample>()> on_motion;

 private:
  double frame_rate_ = 90;  ///< used where models are chosen

  // Writes a name and a value as one line, "gain 3" for instance, and returns true so that a
  // setter can report success in the same statement.
  template <typename T>
  bool note(const char* name, T value) {
    diary_.write(fmt::format("{} {}", name, value));
    return true;
  }

  // Not owned: the diary has to outlive the camera.
  Diary& diary_;
};

// Stands for a loaded model and carries nothing but its description. DiaryHandTracker makes up its
// results and never asks for output, so a call to getOutput() is a mistake and throws.
class DiaryEvaluator : public IEvaluator {
 public:
  explicit DiaryEvaluator(ModelInfo model) : model_(std::move(model)) {}
  EvaluatorOutput getOutput(const std::vector<std::shared_ptr<ImageFrame>>&,
                            const std::shared_ptr<const Calibration>&) override {
    throw std::logic_error("no model");
  }
  void setCameraCalibration(const std::shared_ptr<const Calibration>&) override {}
  void setInitThreshold(float) override {}
  void setKillThreshold(float) override {}
  float getInitThreshold() const override { return 0; }
  float getKillThreshold() const override { return 0; }
  const ModelInfo& getModel() const override { return model_; }
  bool usesFrameSubtraction() const override { return model_.getFrameSubtraction(); }

 private:
  const ModelInfo model_;
};

/// Sees one hand in every frame.
class DiaryHandTracker : public HandTracker {
 public:
  explicit DiaryHandTracker(Diary& diary) : diary_(diary) {}

  std::vector<TrackingResult> process(const FrameInfo& info, const Frames& frames,
                                      const std::shared_ptr<const Calibration>& calibration) override {
    if (calibration) diary_.write("calibration");
    // Counted before a failure is thrown, so failed runs are included. With `errors` at 2, two
    // calls throw and the third returns results, when `runs` is 3.
    ++runs;
    if (errors > 0) {
      --errors;
      throw std::runtime_error("no luck");
    }
    if (on_process) on_process(frames);
    // One result for each model when several are set, otherwise a single one.
    std::vector<TrackingResult> results(multi_model_.empty() ? 1 : multi_model_.size());
    for (TrackingResult& result : results) {
      result.event().hand_count = hands;
      result.event().info.frame_id = info.frame_index;
    }
    return results;
  }
  void preprocess(ImageFrame&) override {}

  // The evaluator must not be null, since the line is made from its model's id.
  void set_evaluator(std::unique_ptr<IEvaluator> evaluator) override {
    evaluator_ = std::move(evaluator);
    diary_.write("model " + evaluator_->getModel().getId());
  }
  bool has_evaluator() const override { return evaluator_ || is_multi_model(); }
  void set_camera_orientation(CameraOrientation orientation,
                              const std::shared_ptr<CaptureDevice>& device) override {
    // Passed on to the camera before the line is written: whoever waits for the line finds the
    // camera's orientation already changed.
    device->set_camera_orientation(orientation);
    diary_.write("orientation " + CameraOrientationToString(orientation));
  }
  void set_image_mask(const MaskConfig& mask, const std::shared_ptr<const Calibration>&) override {
    diary_.write(fmt::format("mask {}", mask.grey_level));
  }
  void set_classifier_thresholds(float init, float kill) override {
    // Plays a tracker that refuses thresholds from outside; nothing is written then.
    if (!takes_thresholds) throw std::runtime_error("has its own");
    diary_.write(fmt::format("thresholds {} {}", init, kill));
  }
  ModelScores get_model_scores() const override { return {}; }
  bool is_auto_exposure_enabled() const override { return false; }
  void set_auto_exposure_enabled(bool enabled, TrackingMode) override {
    diary_.write(fmt::format("auto exposure {}", enabled));
  }
  FrameSubtractionState frame_subtraction_state() const override { return subtraction; }
  void set_multi_model_evaluators(std::vector<std::unique_ptr<IEvaluator>> evaluators) override {
    multi_model_ = std::move(evaluators);
  }
  // Leaves evaluator_ as it was, so a single model set earlier is in use again and has_evaluator()
  // stays true.
  void clear_multi_model_evaluators() override { multi_model_.clear(); }
  bool is_multi_model() const override { return !multi_model_.empty(); }
  void set_model_evaluation_paused(bool paused) override { diary_.write(fmt::format("paused {}", paused)); }

  std::function<void(const Frames&)> on_process;  ///< set before tracking starts
  std::atomic<int> runs = 0;
  std::atomic<int> errors = 0;  ///< so many runs will fail
  std::atomic<uint32_t> hands = 1;
  std::atomic<bool> takes_thresholds = true;
  std::atomic<FrameSubtractionState> subtraction = FrameSubtractionState::Off;

 private:
  Diary& diary_;
  std::unique_ptr<IEvaluator> evaluator_;
  std::vector<std::unique_ptr<IEvaluator>> multi_model_;
};

/// A model for two cameras.
inline ModelInfo modelNamed(const std::string& id, int number = 1, bool frame_subtraction = false,
                            uint64_t image_size = 8) {
  // The one size serves as width and height. Its default of 8 equals the image size of
  // DiaryCamera.
  return ModelInfo("archive", number, id, 2, {image_size, image_size, false}, "", frame_subtraction, {},
                   false, {});
}

// Returns its models in the given order whatever the query says, so any choice among them is left
// to the caller. Without a mode it serves each one.
struct ModelList : IModelManager {
  explicit ModelList(std::vector<ModelInfo> models, std::optional<TrackingMode> mode = {})
      : models(std::move(models)), mode(mode) {}
  std::vector<ModelInfo> getPlatformModels(const ModelQuery&) const override { return models; }
  bool serves(TrackingMode wanted) const override { return !mode || mode == wanted; }
  const std::vector<ModelInfo> models;
  const std::optional<TrackingMode> mode;  ///< the only one that they serve
};

class DiaryResources : public TrackingRunner::ResourceCreator {
 public:
  explicit DiaryResources(Diary& diary)
      : hand_tracker(std::make_shared<DiaryHandTracker>(diary)), diary_(diary) {}

  std::shared_ptr<HandTracker> createHandTracker(const std::shared_ptr<CaptureDevice>&,
                                                 std::function<void(float)> step, TrackingMode,
                                                 const Config&) override {
    // Kept so that a test can call the step itself, in place of an automatic exposure.
    exposure_step = std::move(step);
    // The same tracker each time, so a test that holds it sees the calls of any runner made with
    // these resources.
    return hand_tracker;
  }
  std::unique_ptr<IEvaluator> createEvaluator(const std::shared_ptr<const Calibration>&,
                                              const ModelInfo& model, const ThresholdMap& thresholds,
                                              std::optional<bool>) override {
    // This id plays a model that can't be loaded.
    if (model.getId() == "broken") return nullptr;
    // Written only if thresholds were passed. They must then contain "init_threshold", or at()
    // throws.
    if (!thresholds.empty())
      diary_.write(fmt::format("{} loaded with {}", model.getId(), thresholds.at("init_threshold")));
    return std::make_unique<DiaryEvaluator>(model);
  }
  std::unique_ptr<IModelManager> createModelManager() override {
    // Runs before the models are copied, so a test can hold up the search here or change what it
    // will find.
    if (on_search) on_search();
    return std::make_unique<ModelList>(models);
  }
  TrackingRunner::BundleTimes listBundles() override {
    // Raising `installations` makes the folder look modified later, as if models had been
    // installed.
    return {{"models", std::filesystem::file_time_type(std::chrono::seconds(installations))}};
  }
  std::unique_ptr<IModelManager> createSpecificModelManager(const std::string& path) override {
    // "own" is the only path that leads to models; others fail with an exception, as for an
    // archive that isn't there.
    if (path != "own") throw std::runtime_error("Could not find model at: " + path);
    return std::make_unique<ModelList>(own_models, own_mode);
  }

  const std::shared_ptr<DiaryHandTracker> hand_tracker;
  std::function<void(float)> exposure_step;
  std::function<void()> on_search;     ///< for a model; set before it begins
  std::atomic<int> installations = 0;  ///< of models
  std::vector<ModelInfo> models{modelNamed("first")};
  std::vector<ModelInfo> own_models{modelNamed("own")};
  std::optional<TrackingMode> own_mode;

 private:
  Diary& diary_;
};

class DiaryListener : public TrackingRunner::Listener {
 public:
  explicit DiaryListener(Diary& diary) : diary_(diary) {}

  void onStatusChanged(uint32_t id, TrackingRunner::StatusReason reason, const TrackingRunner&) override {
    // Indexed by the value of the reason, so the names have to stay in the order of the
    // enumeration. Device 7 with the third reason gives the line "7 tracking".
    static const char* const kReasons[] = {"ended",  "idle",   "tracking",      "model", "turned",
                                           "masked", "images", "auto exposure", "able"};
    diary_.write(fmt::format("{} {}", id, kReasons[static_cast<int>(reason)]));
  }
  void onTrackingEvent(uint32_t id, const TrackingResult& result, float,
                       const TrackingRunner::Source&) override {
    // Results without hands leave no line, so a test that sets `hands` to 0 can check that none
    // are reported.
    if (result.event().hand_count > 0) diary_.write(fmt::format("{} hands", id));
  }
  void onImageEvent(uint32_t id, const FrameInfo&, const cv::Mat&,
                    const std::shared_ptr<const UndistortionTable>& undistortion,
                    const std::shared_ptr<const Calibration>&) override {
    // Only images that come with an undistortion table are written down.
    if (undistortion) diary_.write(fmt::format("{} image", id));
  }
  void onIMUEvent(uint32_t id, const ImuSample& sample) override {
    // The x value is enough to show whether a calibration has been applied to the sample.
    diary_.write(fmt::format("{} moves {}", id, sample.accelerometer.x()));
  }
  void onFiducialsDetected(uint32_t id, const std::vector<qm::fiducial::Data>&,
                           const TrackingRunner::Source&) override {
    diary_.write(fmt::format("{} markers", id));
  }
  void onDeviceTemperature(uint32_t id, const std::vector<float>&) override {
    diary_.write(fmt::format("{} temperature", id));
  }
  void onVideoStreamError(uint32_t id) override { diary_.write(fmt::format("{} video error", id)); }
  void onVideoStreamResumed(uint32_t id) override { diary_.write(fmt::format("{} video", id)); }
  void onBrokenDeviceDetected(uint32_t id) override { diary_.write(fmt::format("{} broken", id)); }
  void onDevicesChanged() override { diary_.write("devices changed"); }
  void onDeviceClosed(uint32_t id) override { diary_.write(fmt::format("{} closed", id)); }

 private:
  Diary& diary_;
};

/// A runner for device 7.
class TrackingRunnerTest : public testing::Test {
 protected:
  /// Makes the runner, with these settings in its configuration, and starts it.
  void start(std::initializer_list<std::pair<const char*, Value>> settings = {}) {
    // Set and committed before the runner is made, because it gets the configuration in its
    // constructor.
    for (const auto& [key, value] : settings) config.set(key, value);
    config.commit();
    runner = std::make_unique<TrackingRunner>(config, listener, 7, camera, CameraOrientation::FixedNormal,
                                              MaskConfig(), resources);
    runner->start();
  }

  void reload(std::optional<TrackingMode> mode, std::optional<DeviceHints> hints,
              std::optional<std::string> preference) {
    // Thresholds are left empty here; a test that needs them pushes a ReloadMessage of its own.
    push<ReloadMessage>(mode, hints, preference, std::optional<ThresholdMap>());
  }
  template <typename M, typename... Args>
  void push(Args&&... args) {
    runner->pushMessage(std::make_shared<M>(std::forward<Args>(args)...));
  }
  void track() {
    push<ControlMessage<Message::StartTracking>>();
    // A failure here ends only track() and not the test that called it, which goes on with the
    // failure recorded.
    ASSERT_TRUE(diary.has("7 tracking"));
  }

  const UserFolder folder;
  // Lies in `folder`, which therefore has to be declared first.
  Config config{folder / "hand_tracker_config.json"};
  // Declared before the listener, the camera and the resources, which keep references to it.
  Diary diary;
  DiaryListener listener{diary};
  const std::shared_ptr<DiaryCamera> camera = std::make_shared<DiaryCamera>(diary);
  const std::shared_ptr<DiaryResources> resources = std::make_shared<DiaryResources>(diary);
  // A shortcut to the tracker that `resources` owns and hands to the runner.
  DiaryHandTracker& hands = *resources->hand_tracker;
  // Declared last and so destroyed first, while the listener, the camera and the diary that it
  // works with still exist.
  std::unique_ptr<TrackingRunner> runner;
};

}  // namespace vesk::test
