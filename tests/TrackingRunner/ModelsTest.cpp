/*
 * Drives a runner for device 7 through the choice, loading and exchange of its hand model, and
 * checks what has to come along with it: tracking mode, hints, thresholds, frame rate and
 * exposure. A test sets the list in resources, sends messages or calls the runner, and then waits
 * for diary lines or for a status. The diary gathers lines until it is cleared, so expected counts
 * are counts since the last clear. Where several wishes have to be carried out in one go, the test
 * holds the frame mutex while it sends them.
 */
#include <gmock/gmock.h>

#include "TrackingRunner/Fixture.h"
#include "TrackingRunner/MessageQueue.h"
#include "support/NoThreads.h"
#include "support/WaitUntil.h"

namespace vesk::test {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class ModelSelectionTest : public TrackingRunnerTest {
 protected:
  ModelSelectionTest() {
    // The callback takes its own copy of the shared pointer, because the members of this class are
    // destroyed before those of the base class. The lock is taken and released within each read,
    // so the runner stands still only while a test holds the mutex.
    camera->on_read = [frame = frame] {
      const std::lock_guard lock(*frame);
      return DiaryCamera::frame(false);
    };
  }

  // Gives an empty string for no model and for several, so a comparison with an id also proves
  // that exactly one model is active.
  std::string activeModel() const {
    const auto models = runner->getActiveModels();
    return models.size() == 1 ? models.front().getId() : "";
  }

  /// While somebody holds it, the runner waits for a frame.
  const std::shared_ptr<std::mutex> frame = std::make_shared<std::mutex>();  // the runner outlives the test
  // Counted up by modelIn below, so that no two of its requests carry the same hints.
  int hint_ = 0;
};

TEST_F(ModelSelectionTest, TriesTheNextModelWhenOneCannotRun) {
  // The model that cannot run stands first, so the test shows that a failing candidate doesn't end
  // the search.
  resources->models = {modelNamed("broken", 9), modelNamed("good")};
  start();
  track();
  EXPECT_EQ(activeModel(), "good");
}

TEST_F(ModelSelectionTest, StaysIdleWithoutAModelAndTracksOnceThereIsOne) {
  resources->models = {modelNamed("broken")};
  start();
  // An unknown name is refused in the call itself and leaves the runner without a model.
  EXPECT_FALSE(runner->setModel("mistyped"));
  for (int i = 0; i < 12; ++i) push<ControlMessage<Message::StartTracking>>();
  // Sent after the start requests, so that its diary line serves as a sign that they have been
  // dealt with.
  push<ImagesOnMessage>(true);
  ASSERT_TRUE(diary.has("7 images"));
  EXPECT_FALSE(runner->status().tracking);
  EXPECT_THAT(runner->getActiveModels(), IsEmpty());

  // No further start request follows. The earlier ones still count, so hands come as soon as a
  // model is there.
  runner->setModel("own");
  EXPECT_TRUE(diary.has("7 hands"));
  EXPECT_EQ(activeModel(), "own");
}

TEST_F(ModelSelectionTest, TracksOnceAModelIsInstalled) {
  resources->models = {modelNamed("broken")};
  // The list grows within the search callback, so the new model can only turn up in a search that
  // is made after installations was raised.
  resources->on_search = [&] {
    if (resources->installations > 0) resources->models = {modelNamed("broken"), modelNamed("new")};
  };
  start();
  push<ControlMessage<Message::StartTracking>>();
  // The fruitless search has to be over before the installation, or the first search might find
  // the new model and nothing would be shown about a second one.
  EXPECT_TRUE(waitUntil([this] { return runner->status().can_track == false; }));
  // Nothing is sent to the runner here: the raised count alone has to make it search again.
  ++resources->installations;
  EXPECT_TRUE(diary.has("7 hands"));
  EXPECT_EQ(activeModel(), "new");
}

TEST_F(ModelSelectionTest, SwitchesWhileFramesGoOn) {
  resources->models = {modelNamed("first", 9), modelNamed("second", 8)};
  start();
  track();
  EXPECT_EQ(activeModel(), "first");

  // One hint is known and one isn't. Both are reported as requested, but only the known one
  // becomes active, behind "model_id:8", which stems from the preference "8".
  const std::vector<std::string> hints{"fast_hand_motion", "no such hint"};
  reload(TrackingMode::Hmd, hints, "8");
  EXPECT_TRUE(diary.has("7 model"));
  EXPECT_EQ(activeModel(), "second");
  EXPECT_EQ(runner->status().tracking_mode, TrackingMode::Hmd);
  EXPECT_EQ(runner->getRequestedHints(), hints);
  EXPECT_THAT(runner->getActiveHints(), ElementsAre("model_id:8", "fast_hand_motion"));

  // The same model again stays, its device is set up anew.
  diary.clear();
  push<ReloadMessage>(true);
  EXPECT_TRUE(diary.has("7 model"));
  // Counted since the clear above: the device was set up again, yet the model wasn't loaded a
  // second time.
  EXPECT_EQ(diary.countOf("model second"), 0);
  EXPECT_TRUE(diary.has("7 hands"));

  // Unless its file has been replaced.
  resources->models = {ModelInfo("archive", 8, "second", 2, {8, 8, false}, "", false, {}, false, {},
                                 std::filesystem::file_time_type::clock::now())};
  push<ReloadMessage>(true);
  EXPECT_TRUE(diary.has("7 model", 2));
  EXPECT_EQ(diary.countOf("model second"), 1);

  // Also without a thread for it: then the frames wait.
  resources->models = {modelNamed("third")};
  // Stays set until the third "7 model" is there, because the runner gets to the loading some time
  // after the push.
  no_threads = true;
  push<ReloadMessage>(true);
  EXPECT_TRUE(diary.has("7 model", 3));
  no_threads = false;
  EXPECT_EQ(activeModel(), "third");
  // Forgets the hands of the earlier models, so that the next ones must come from the third.
  diary.clear();
  EXPECT_TRUE(diary.has("7 hands"));
}

TEST_F(ModelSelectionTest, TellsThatTheOldModeHoldsWhenNoModelServesANewOne) {
  start();
  track();
  const TrackingMode old_mode = runner->status().tracking_mode;
  // If the old mode were Hmd already, the test could not tell a kept mode from a changed one.
  ASSERT_NE(old_mode, TrackingMode::Hmd);
  resources->models.clear();
  diary.clear();
  reload(TrackingMode::Hmd, std::nullopt, std::nullopt);
  // The outcome is reported even though nothing was loaded, so whoever asked isn't left waiting.
  EXPECT_TRUE(diary.has("7 model"));
  EXPECT_EQ(runner->status().tracking_mode, old_mode);
  EXPECT_TRUE(diary.has("7 hands"));
}

TEST(MessageQueue, ChangesTheModelBeforeTrackingStarts) {
  MessageQueue queue;
  queue.push(std::make_shared<ReloadMessage>(TrackingMode::Hmd, std::nullopt, std::nullopt, std::nullopt));
  queue.push(std::make_shared<ControlMessage<Message::StartTracking>>());
  queue.push(std::make_shared<ReloadMessage>(std::nullopt, std::nullopt, "7", std::nullopt));
  // Both reloads come out as one, in the place of the first. The later one overwrites only what it
  // sets: Hmd stays from the first, "7" is added from the third, and the start request follows
  // after them.
  const MessageQueue::Item first = queue.take();
  ASSERT_EQ(first->type(), Message::Reload);
  EXPECT_EQ(static_cast<const ReloadMessage&>(*first).tracking_mode, TrackingMode::Hmd);
  EXPECT_EQ(static_cast<const ReloadMessage&>(*first).model_preference, "7");
  EXPECT_EQ(queue.take()->type(), Message::StartTracking);
  EXPECT_EQ(queue.size(), 0u);
}

TEST_F(ModelSelectionTest, KeepsNobodyWaitingForModelsThatNobodyWantsAnyMore) {
  start();
  track();
  diary.clear();
  std::promise<void> found;
  // Every search hangs here until found is set. The future is shared because the callback must be
  // copyable and may be called more than once.
  resources->on_search = [wait = found.get_future().share()] { wait.wait(); };
  // Even numbers ask for Hmd and odd ones for Screentop, so the last request, 499, leaves
  // Screentop and the hint "499" as the state to reach.
  for (int i = 0; i < 500; ++i)
    reload(i % 2 == 0 ? TrackingMode::Hmd : TrackingMode::Screentop, std::vector{std::to_string(i)},
           std::nullopt);
  // Both messages have to be carried out while the search still hangs, which the missing "7 model"
  // line confirms.
  push<CameraOrientationMessage>(CameraOrientation::FixedInverted);
  push<ControlMessage<Message::StopTracking>>();
  EXPECT_TRUE(diary.has("7 turned"));
  EXPECT_TRUE(diary.has("7 idle"));
  EXPECT_EQ(diary.countOf("7 model"), 0);

  found.set_value();
  EXPECT_TRUE(waitUntil([&] { return runner->getRequestedHints() == std::vector<std::string>{"499"}; }));
  EXPECT_TRUE(waitUntil([&] { return runner->status().tracking_mode == TrackingMode::Screentop; }));
  // The 500 requests may lead to two reports at most, since those that were overtaken in the
  // meantime are not worked off one by one.
  EXPECT_LE(diary.countOf("7 model"), 2);

  // Screentop holds already from the loop above, so the newer of the two requests changes nothing,
  // and still a report has to come.
  diary.clear();
  reload(TrackingMode::Hmd, std::nullopt, std::nullopt);  // overtaken
  reload(TrackingMode::Screentop, std::nullopt, std::nullopt);
  EXPECT_TRUE(diary.has("7 model")) << "who was overtaken hears which mode holds";
}

TEST_F(ModelSelectionTest, ModelsSideBySideGetTheCalibrationThatHoldsWhenTheyBegin) {
  // Writes to a variable of the test, because the model itself is handed over to the runner with
  // the message and is then out of the test's reach.
  struct Model : DiaryEvaluator {
    explicit Model(std::shared_ptr<const Calibration>& calibration)
        : DiaryEvaluator(modelNamed("own")), calibration(calibration) {}
    void setCameraCalibration(const std::shared_ptr<const Calibration>& latest) override {
      calibration = latest;
    }
    std::shared_ptr<const Calibration>& calibration;
  };
  std::shared_ptr<const Calibration> calibration;
  std::vector<std::unique_ptr<IEvaluator>> models;
  models.push_back(std::make_unique<Model>(calibration));
  start();
  push<EnableMultiModelModeMessage>(std::move(models), std::vector{MultiModelEntry{8, 7, "own", {}}});
  EXPECT_TRUE(diary.has("devices changed"));
  // Compares the pointers, not the contents: the model must have been given the very object that
  // the camera holds.
  EXPECT_EQ(calibration, camera->calibration);
}

TEST_F(ModelSelectionTest, GivesTheThresholdsOfClientsToEveryModel) {
  resources->models = {modelNamed("first", 9), modelNamed("second", 8)};
  start();
  track();
  diary.clear();
  runner->setClassifierThresholds(0.5, 0.25);
  // Looked up right after the call, so the running model has to have the thresholds by the time
  // the call returns.
  EXPECT_EQ(diary.countOf("thresholds 0.5 0.25"), 1);
  push<ReloadMessage>(true);
  EXPECT_TRUE(diary.has("7 model"));
  EXPECT_EQ(diary.countOf("model first"), 0) << "runs already";

  reload(TrackingMode::Hmd, std::nullopt, "8");
  EXPECT_TRUE(diary.has("7 model", 2));
  // The thresholds were set while the first model ran. The runner has to keep them and hand them
  // to the second one as it is loaded.
  EXPECT_EQ(diary.countOf("second loaded with 0.5"), 1);
}

TEST_F(ModelSelectionTest, LoadsAModelAnewThatTakesThresholdsOnlyThen) {
  start();
  track();
  diary.clear();
  // From here on the running model refuses new thresholds, so the runner can only bring them in by
  // loading it again.
  hands.takes_thresholds = false;
  runner->setClassifierThresholds(0.5, 0.25);
  EXPECT_TRUE(diary.has("7 model"));
  EXPECT_EQ(diary.countOf("first loaded with 0.5"), 1);
  // The second change is refused with an error instead of being accepted.
  EXPECT_EQ(errorOf([this] { runner->setClassifierThresholds(0.75, 0.5); }), "has its own");
}

TEST_F(ModelSelectionTest, RunsAChosenModelInItsModeAndThoseThatItServes) {
  resources->own_mode = TrackingMode::Desktop;
  start();
  track();
  reload(TrackingMode::Desktop, std::vector<std::string>{"any"}, std::nullopt);
  ASSERT_TRUE(diary.has("7 model"));
  // Sends a request with a fresh hint, waits for its report and only then asks for the model, so
  // that the answer belongs to this request. Without a mode the present one stays.
  const auto modelIn = [this](std::optional<TrackingMode> mode) {
    diary.clear();
    reload(mode, std::vector<std::string>{std::to_string(++hint_)}, std::nullopt);
    EXPECT_TRUE(diary.has("7 model"));
    return activeModel();
  };
  diary.clear();
  EXPECT_TRUE(runner->setModel("own"));
  ASSERT_TRUE(diary.has("7 model"));
  // The choice is tied to the mode: "own" runs in Desktop, gives way to "first" in Hmd and is back
  // in Desktop without being chosen again.
  EXPECT_EQ(modelIn({}), "own");
  EXPECT_EQ(modelIn(TrackingMode::Hmd), "first");
  EXPECT_EQ(runner->status().tracking_mode, TrackingMode::Hmd);
  EXPECT_EQ(modelIn(TrackingMode::Desktop), "own");

  // Also when all is carried out together: what counts is the mode that was asked for before the model.
  struct Case {
    std::vector<std::optional<TrackingMode>> wishes;  ///< without a mode: for the model
    std::string model;                                ///< that runs then, in the last of the modes
  };
  const std::optional<TrackingMode> own;
  // The rows build on each other, as each begins in the mode that the row before has left. The
  // fourth begins in Screentop, so "own" is chosen for that and Hmd brings "first". It leaves Hmd,
  // so in the fifth "own" is chosen for Hmd, and the way through Screentop back to Hmd ends with
  // "own".
  for (const Case& row : {Case{{TrackingMode::Hmd, own}, "own"},
                          {{TrackingMode::Desktop, own, TrackingMode::Hmd}, "first"},
                          {{TrackingMode::Screentop, own, TrackingMode::Screentop}, "own"},
                          {{own, TrackingMode::Hmd}, "first"},
                          {{own, TrackingMode::Screentop, TrackingMode::Hmd}, "own"}}) {
    TrackingMode mode{};
    {
      // The wishes pile up while the runner waits for its frame. The block has to end before the
      // waiting below, which needs the runner to go on.
      const std::lock_guard lock(*frame);
      for (const auto& wish : row.wishes) {
        if (wish)
          reload(mode = *wish, std::nullopt, std::nullopt);
        else
          runner->setModel("own");
      }
    }
    EXPECT_TRUE(waitUntil([&] { return runner->status().tracking_mode == mode; }));
    // Waited for separately, because the mode can be right from the beginning: the second and the
    // fifth row both start and end in Hmd.
    EXPECT_TRUE(waitUntil([&] { return activeModel() == row.model; })) << activeModel();
  }
}

TEST_F(ModelSelectionTest, ChangesTheModeAfterAModelWasChosenThatCannotRun) {
  resources->own_models = {modelNamed("broken")};
  start();
  track();
  diary.clear();
  // The choice is accepted although the model cannot run. That only shows while it is loaded, and
  // then "7 model" is reported as well.
  EXPECT_TRUE(runner->setModel("own"));
  ASSERT_TRUE(diary.has("7 model"));
  reload(TrackingMode::Hmd, std::nullopt, std::nullopt);
  ASSERT_TRUE(diary.has("7 model", 2));
  EXPECT_EQ(runner->status().tracking_mode, TrackingMode::Hmd);

  // Also when both are carried out together.
  {
    const std::lock_guard lock(*frame);
    runner->setModel("own");
    reload(TrackingMode::Screentop, std::nullopt, std::nullopt);
  }
  EXPECT_TRUE(waitUntil([this] { return runner->status().tracking_mode == TrackingMode::Screentop; }));
  EXPECT_EQ(activeModel(), "first");
}

TEST_F(ModelSelectionTest, KeepsTheFrameRateThatTheUserHasChosen) {
  start();
  track();
  EXPECT_TRUE(diary.has("attributes 90"));
  runner->setFrameRate(60);
  push<ReloadMessage>(true);
  EXPECT_TRUE(diary.has("attributes 60"));
  diary.clear();
  // Holds the hints as requested and, apart from them, those that are valid. The checks below
  // compare the runner with both lists.
  DeviceHints hints(std::vector<std::string>{"fast_hand_motion"});
  reload(std::nullopt, hints, std::nullopt);
  EXPECT_TRUE(diary.has("attributes 90")) << "a newer hint weighs more";
  EXPECT_TRUE(waitUntil([&] { return runner->getActiveHints() == hints.valid; }));

  // Also one that no hint would choose, but none that the camera doesn't have.
  runner->setFrameRate(45);
  EXPECT_TRUE(diary.has("fps 45")) << "also when no model can be chosen";
  // The camera has no such rate, so the 45 from before has to remain in force.
  runner->setFrameRate(500);
  // The same hints are requested again, but the rate was chosen after them. They are still
  // reported as requested, while none is active and the camera stays at 45.
  hints.valid.clear();  // older now
  reload(std::nullopt, hints, std::nullopt);
  EXPECT_TRUE(diary.has("attributes 45"));
  EXPECT_EQ(runner->getRequestedHints(), hints.requested);
  EXPECT_TRUE(waitUntil([&] { return runner->getActiveHints().empty(); }));
}

/// The hint is carried out with the tracking mode, which is older than the frame rate.
TEST_F(ModelSelectionTest, FollowsAHintThatIsNewerThanAFrameRate) {
  start();
  track();
  {
    // All three are carried out together, yet their order counts: the hint was asked for after the
    // 45 and therefore brings 60.
    const std::lock_guard lock(*frame);
    reload(TrackingMode::Hmd, std::nullopt, std::nullopt);
    runner->setFrameRate(45);
    reload(std::nullopt, std::vector<std::string>{"low_resource_usage"}, std::nullopt);
  }
  EXPECT_TRUE(diary.has("attributes 60"));
  diary.clear();
  // A plain reload must not bring the overruled 45 back.
  push<ReloadMessage>(true);
  EXPECT_TRUE(diary.has("attributes 60"));
  EXPECT_EQ(diary.countOf("fps 45"), 0);

  // Several models don't follow hints, so a rate that is chosen meanwhile holds at once.
  runner->pushMessage(runner->loadMultiModel({{21, 7, "own", {}}, {22, 7, "own", {}}}));
  ASSERT_TRUE(diary.has("devices changed"));
  runner->setFrameRate(45);
  EXPECT_TRUE(diary.has("fps 45"));

  // Then the camera is told everything anew, also a hint that is newer than the rate.
  runner->disableMultiModel();
  // The second line since the last clear: the first came when the two models began, this one when
  // they ended.
  ASSERT_TRUE(diary.has("devices changed", 2));
  diary.clear();
  runner->setFrameRate(45);
  reload(std::nullopt, std::vector<std::string>{"low_resource_usage"}, std::nullopt);
  EXPECT_TRUE(diary.has("attributes 60"));
}

/// The frame rate weighs more than the hint that the model is loaded for. The exposure waits: the tracking
/// mode resets it.
TEST_F(ModelSelectionTest, FollowsTheUserWhoAsksWhileTheModelChanges) {
  start();
  track();
  std::promise<void> found;
  resources->on_search = [this, wait = found.get_future().share()] {
    // Tells the test that loading has begun. What it sends after this line falls into the time in
    // which the model changes.
    diary.write("search");
    wait.wait();
  };
  DeviceHints hints(std::vector<std::string>{"fast_hand_motion"});
  reload(TrackingMode::Hmd, hints, std::nullopt);
  ASSERT_TRUE(diary.has("search"));
  runner->setFrameRate(60);
  hints.valid.clear();
  reload(std::nullopt, hints, std::nullopt);
  push<ExposureMessage>(Exposure{200, true});
  ASSERT_TRUE(diary.has("fps 60"));
  diary.clear();
  found.set_value();
  EXPECT_TRUE(diary.has("forced exposure 200"));
  EXPECT_EQ(diary.countOf("exposure of mode 0"), 1);
  EXPECT_TRUE(waitUntil([&] { return runner->getRequestedHints() == hints.requested; }));
  // The camera is set up twice after the search goes on, both times with the user's 60. The hint
  // alone would have brought 90.
  EXPECT_TRUE(diary.has("attributes 60", 2));
  EXPECT_EQ(diary.countOf("attributes 90"), 0);
}

TEST_F(ModelSelectionTest, GivesEachTrackingModeItsAutoExposure) {
  start({{"auto_exposure_screentop_enabled", true}});
  track();
  // Waits for the report before it reads the status, which would otherwise still be that of the
  // previous mode.
  const auto isOnIn = [this](TrackingMode mode) {
    diary.clear();
    reload(mode, std::nullopt, std::nullopt);
    EXPECT_TRUE(diary.has("7 model"));
    return runner->status().auto_exposure_enabled;
  };
  EXPECT_TRUE(runner->status().auto_exposure_enabled) << "the desktop's";
  EXPECT_FALSE(isOnIn(TrackingMode::Hmd));
  EXPECT_TRUE(diary.has("exposure of mode 0"));
  EXPECT_TRUE(isOnIn(TrackingMode::Screentop));

  // Screentop is the current mode, so the message takes effect at once. Desktop has a setting of
  // its own and must stay on.
  config.set("auto_exposure_screentop_enabled", false);
  push<AutoexposureEnabledMessage>();
  EXPECT_TRUE(diary.has("7 auto exposure"));
  EXPECT_FALSE(runner->status().auto_exposure_enabled);
  EXPECT_FALSE(isOnIn(TrackingMode::Hmd));
  EXPECT_TRUE(isOnIn(TrackingMode::Desktop));
  // The last call of isOnIn has cleared the diary, so this covers the change to Desktop alone.
  EXPECT_EQ(diary.countOf("exposure of mode 0"), 0);
}

TEST_F(ModelSelectionTest, RunsAtTheCamerasOwnRateAgainAfterAHint) {
  start();
  track();
  reload(std::nullopt, std::vector<std::string>{"low_resource_usage"}, std::nullopt);
  EXPECT_TRUE(diary.has("attributes 60"));
  diary.clear();
  // An empty list is a wish of its own, unlike nullopt: it takes the hint back, and 60 gives way
  // to the 90 from the start.
  reload(std::nullopt, std::vector<std::string>(), std::nullopt);
  EXPECT_TRUE(diary.has("attributes 90"));
}

}  // namespace
}  // namespace vesk::test
