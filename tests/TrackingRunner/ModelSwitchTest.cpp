/*
 * Switches a tracking runner between models with and without frame subtraction, and checks that
 * the old model is gone soon after the new one starts. The resource creator numbers its evaluators
 * in the order of their creation and wraps each so that it writes its runs and its end into the
 * diary. The test keeps the same count, so it knows which number must go and which takes over. The
 * networks are small test models with fixed hands, run on a simulated device.
 */
#include "../Capture/uvc/Cameras.h"
#include "../Evaluator/Models.h"
#include "../HandTracker/pipeline/ScriptedEvaluator.h"
#include "TrackingRunner/Fixture.h"

namespace vesk::test {
namespace {

/// Tells when a model runs and when it goes.
class WatchedEvaluator : public IEvaluator {
 public:
  WatchedEvaluator(std::unique_ptr<IEvaluator> model, std::string name, Diary& diary)
      : model_(std::move(model)), name_(std::move(name)), diary_(diary) {}
  // The body runs before the members are destroyed, so the line is written just before the wrapped
  // model is freed. The diary has to outlive every evaluator.
  ~WatchedEvaluator() override { diary_.write(name_ + " goes"); }

  EvaluatorOutput getOutput(const std::vector<std::shared_ptr<ImageFrame>>& frames,
                            const std::shared_ptr<const Calibration>& calibration) override {
    // Written before the evaluation, so a run that fails counts as well.
    diary_.write(name_ + " runs");
    return model_->getOutput(frames, calibration);
  }
  void setCameraCalibration(const std::shared_ptr<const Calibration>& calibration) override {
    model_->setCameraCalibration(calibration);
  }
  void setInitThreshold(float threshold) override { model_->setInitThreshold(threshold); }
  void setKillThreshold(float threshold) override { model_->setKillThreshold(threshold); }
  float getInitThreshold() const override { return model_->getInitThreshold(); }
  float getKillThreshold() const override { return model_->getKillThreshold(); }
  const ModelInfo& getModel() const override { return model_->getModel(); }
  bool usesFrameSubtraction() const override { return model_->usesFrameSubtraction(); }

 private:
  const std::unique_ptr<IEvaluator> model_;
  const std::string name_;
  Diary& diary_;
};

/// The test network, with and without frame subtraction, in the service's own hand tracker.
class WatchedResources : public TrackingRunner::ResourceCreator {
 public:
  WatchedResources(const Calibration& calibration, Diary& diary) : diary_(diary) {
    const PoseData hands = poseOf(ScriptedHand{}, ScriptedHand{});
    TestModelOptions options;
    options.leftJoints = hands.leftJoints();
    options.rightJoints = hands.rightJoints();
    // The network's calibration input must be as long as the vector that this device's calibration
    // gives.
    options.calibrationSize = static_cast<int>(calibration.as_vector().size());
    models_.push_back(modelOf({writeTestModel(options)}, "\"image_resolution\": [384, 384]"));
    // Six images are a dark, a lit and a dark frame from each of the two cameras. The other
    // options stay as they were for the first model.
    options.imageCount = 6;
    models_.push_back(
        modelOf({writeTestModel(options)}, "\"image_resolution\": [384, 384], \"frame_subtraction\": true"));
  }

  std::unique_ptr<IModelManager> createModelManager() override {
    // The flag serves as index: false picks the plain model, true the subtracting one. The list
    // holds only that one, so there is no other to choose.
    return std::make_unique<ModelList>(std::vector{models_[subtracting]});
  }
  std::unique_ptr<IEvaluator> createEvaluator(const std::shared_ptr<const Calibration>& calibration,
                                              const ModelInfo& model, const ThresholdMap& thresholds,
                                              std::optional<bool> correction) override {
    return std::make_unique<WatchedEvaluator>(
        ResourceCreator::createEvaluator(calibration, model, thresholds, correction),
        std::to_string(next_name_++), diary_);
  }

  // Atomic because the test sets it while the runner may be creating a model.
  std::atomic<bool> subtracting = false;

 private:
  Diary& diary_;
  std::vector<ModelInfo> models_;
  int next_name_ = 0;
};

class ModelSwitchTest : public uvc::WithCameras {};

TEST_F(ModelSwitchTest, EndsSoonBetweenAllKindsOfModels) {
  configure("{}");
  const auto camera = plug(uvc::Model::Tq880);
  ASSERT_TRUE(camera->open());
  simulated->set_scene([](int, cv::Size size, double) { return cv::Mat(size, CV_8U, cv::Scalar(80)); });

  // Declared before the runner and therefore destroyed after it, as evaluators write here until
  // they go.
  Diary diary;
  DiaryListener listener(diary);
  const Config config("");
  const auto resources = std::make_shared<WatchedResources>(*camera->get_calibration(), diary);
  TrackingRunner runner(config, listener, 7, camera, CameraOrientation::FixedNormal, MaskConfig(), resources);
  runner.start();
  runner.pushMessage(std::make_shared<ControlMessage<Message::StartTracking>>());

  int model = 0;
  // The runner starts with the plain model, so these four steps cover plain to plain, plain to
  // subtracting, subtracting to subtracting and back to plain.
  for (const bool subtracting : {false, true, true, false}) {
    SCOPED_TRACE(model);
    ASSERT_TRUE(diary.has("7 hands", 5));
    diary.clear();
    // Set before the message is pushed, so that the reload finds the model meant for this step.
    resources->subtracting = subtracting;
    // Thresholds make it a new model, even if it is the same one.
    const std::optional<std::vector<std::string>> no_hints;
    runner.pushMessage(std::make_shared<ReloadMessage>(std::nullopt, no_hints, std::nullopt,
                                                       ThresholdMap{{"init_threshold", 0.06f}}));
    ASSERT_TRUE(diary.has(fmt::format("{} goes", model)));
    ++model;
    // In the first step "0 goes" has just been seen, and evaluator 1 may have run at most 11 times
    // since the diary was cleared. A higher count would mean that both were kept side by side for
    // too long.
    EXPECT_LE(diary.countOf(fmt::format("{} runs", model)), 11);
    diary.clear();
  }
  EXPECT_TRUE(diary.has("7 hands", 5));
}

}  // namespace
}  // namespace vesk::test
