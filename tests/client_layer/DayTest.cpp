/*
 * Drives a client layer on top of a core layer one step at a time and compares what they report
 * with a small model of the rules. Each step method changes the model, passes the same change to
 * the layers and ends in check(), which turns the model into a table with expected() and polls
 * seen() for an equal one. The tables hold text, with a row for each application and each camera.
 * Requests go through a queue, so a client of the test's own asks last, and its answer marks how
 * far they have been handled. One test plays a fixed day, the other draws up to 300 steps at
 * random.
 */
#include <fmt/ranges.h>

#include <algorithm>
#include <random>
#include <set>

#include "VeskC/VeskC.h"
#include "client_layer/ClientLayer.h"
#include "core_layer/Fixture.h"
#include "recording/Recordings.h"
#include "support/WaitUntil.h"

namespace vesk::test {
namespace {

/// A camera, or a recording that is played.
class DayCamera : public RecordableCamera {
 public:
  // The serial number depends on the id alone, so a camera plugged in again under id 1 is "S1"
  // once more. The version, reported as firmware, is what shows in the table that it is a new one.
  DayCamera(Diary& diary, uint32_t id, int version, bool has_model)
      : RecordableCamera(diary), version(version), has_model(has_model), serial_("S" + std::to_string(id)) {}
  std::string get_serial_number() override { return serial_; }
  std::string get_firmware_version() override { return std::to_string(version); }
  double get_fps() const override { return frame_rate_; }
  bool set_fps(double fps) override {
    frame_rate_ = fps;
    return true;
  }
  // The frame rate has to be set in the attributes, as it is dereferenced without a test.
  bool applySelectionAttributes(const SelectionAttributes& attributes) override {
    frame_rate_ = *attributes.framerate.value;
    return true;
  }

  const int version;  ///< tells it from those that have had its id before
  const bool has_model;

 private:
  const std::string serial_;
  // A new camera starts at 90 even if its id ran at 60 before. The kept 60 of CameraSettings
  // therefore shows up only when the service applies it again.
  std::atomic<double> frame_rate_ = 90;
};

/// Finds a hand in every image, unless it has to be surer than that.
class DayHandTracker : public DiaryHandTracker {
 public:
  using DiaryHandTracker::DiaryHandTracker;
  // A threshold of 1 leaves no hands and 0.5 brings them back, which is how setThresholds() makes
  // its effect visible in the tracking events.
  void set_classifier_thresholds(float init, float /*kill*/) override { hands = init < 1; }
};

class DayResources : public DiaryResources {
 public:
  // Without models the camera can't be tracked, which the model of the rules expresses as
  // has_model. The mode set here is the one in which CameraSettings::model() lets a chosen model
  // serve regardless of where it was chosen.
  DayResources(Diary& diary, bool has_model)
      : DiaryResources(diary), tracker_(std::make_shared<DayHandTracker>(diary)) {
    if (!has_model) models.clear();
    own_mode = TrackingMode::Desktop;
  }
  // Hands out the same tracker each time, because createEvaluator() has to reach the tracker that
  // is in use.
  std::shared_ptr<HandTracker> createHandTracker(const std::shared_ptr<CaptureDevice>&,
                                                 std::function<void(float)>, TrackingMode,
                                                 const Config&) override {
    return tracker_;
  }
  std::unique_ptr<IEvaluator> createEvaluator(const std::shared_ptr<const Calibration>& calibration,
                                              const ModelInfo& model, const ThresholdMap& thresholds,
                                              std::optional<bool> correction) override {
    // The thresholds may come with a new evaluator instead of through set_classifier_thresholds(),
    // so they are applied here too. An empty map means that nobody has set them, and hands are
    // found. A map that isn't empty must contain "init_threshold", or at() throws.
    tracker_->hands = thresholds.empty() || thresholds.at("init_threshold") < 1;
    return DiaryResources::createEvaluator(calibration, model, thresholds, correction);
  }

 private:
  const std::shared_ptr<DayHandTracker> tracker_;
};

/// What clients and users have set for a camera. It keeps that when it is unplugged, but for the model.
struct CameraSettings {
  // These defaults are what a camera must show before anybody has chosen anything, so they have to
  // agree with DayCamera and the layers.
  TrackingMode mode = TrackingMode::Desktop;
  double frame_rate = 90;
  bool is_unsure = false;                      ///< its hands are surer than the thresholds ask for
  std::optional<TrackingMode> own_model_mode;  ///< in which somebody has chosen it

  // The chosen model serves in desktop mode and in the mode in which it was chosen. Chosen in Hmd,
  // it is "own" in both modes; chosen in Desktop, it gives way to "first" once the mode is Hmd.
  const char* model() const {
    const bool serves = mode == TrackingMode::Desktop || mode == own_model_mode;
    return own_model_mode && serves ? "own" : "first";
  }
};

// One that knows devices gets those it has subscribed to. For any other, `devices` stays empty and
// devicesOf() picks a camera for it.
struct Application {
  bool knows_devices = false;
  std::set<uint32_t> devices;  ///< that it has subscribed to, if it knows them
  bool images = false;
  std::vector<std::string> hints;
  int hints_given = 0;  ///< at that step
};

/// A day at the service: applications, cameras, recordings and playbacks come and go. After each step
/// everybody must see what the rules say that are written down here, whatever has happened before.
class DayTest : public testing::Test, private IClientEventOutHandler {
 protected:
  using Table = std::map<std::string, std::string>;

  // The core runs before the layer that is built on it. The clerk connects before the first step,
  // since each check needs its answers. Its id of 100 keeps it apart from the applications, which
  // use 1 to 4.
  DayTest() {
    core.Start();
    layer.start();
    ask<ClientConnected>(kClerk, true, false, true);
  }
  // Stops in the reverse order, so that the client layer no longer runs when its core stops.
  ~DayTest() override {
    layer.stop();
    core.Stop();
  }

  // ---- Who wants what ----

  void plug(uint32_t id, bool has_model = true) {
    // An id that is still plugged in is replaced: its recording, subscriptions and chosen model
    // go, as if it had been unplugged before.
    forget(id);
    cameras[id] = std::make_shared<DayCamera>(diary, id, ++version, has_model);
    // The device layer is given the whole set each time, so a camera left out of it is one that
    // has gone.
    devices.set({cameras.begin(), cameras.end()});
    check(fmt::format("camera {} comes {} a model", id, has_model ? "with" : "without"));
  }
  void unplug(uint32_t id) {
    forget(id);
    devices.set({cameras.begin(), cameras.end()});
    check(fmt::format("camera {} goes", id));
  }
  // Also creates the settings of an id that is seen for the first time. As plug() comes through
  // here, expected() can rely on settings.at() for each camera.
  void forget(uint32_t id) {
    cameras.erase(id);
    recorded.erase(id);
    settings[id].own_model_mode.reset();
    // A subscription doesn't outlive the camera. After it returns, the application has to
    // subscribe again.
    for (auto& [client, application] : applications) application.devices.erase(id);
  }
  void endPlayback(uint32_t id) {
    if (!isOn(id)) return;  // its images stay where they are
    // From now on devicesOf() prefers other cameras and expected() wants no news from this one,
    // though it may still count as on.
    cameras[id]->ended = true;
    check(fmt::format("playback {} ends", id));
  }
  // Works as a switch: the first call for an id starts a recording and the next one ends it. An
  // unplugged camera is left alone.
  void record(uint32_t id) {
    if (cameras.count(id) == 0) return;
    if (recorded.insert(id).second) {
      core.StartRecording(id, {"bin", (folder / (std::to_string(id) + ".bin")).string()}, false);
    } else {
      Recordings::Get().stop(id);
      recorded.erase(id);
    }
    check(fmt::format("a recording of {} starts or ends", id));
  }

  void connect(ClientId client, bool knows_devices) {
    const Application application{knows_devices, {}, false, {}, step};
    // Connecting twice changes nothing: the emplacement fails, the application keeps what it had
    // and no request is sent. The check still runs.
    if (applications.try_emplace(client, application).second)
      ask<ClientConnected>(client, knows_devices, false, true);
    check(fmt::format("{} connects", client));
  }
  // A pause also ends while applications remain, if each of them knows devices and has subscribed
  // to none. One that doesn't know devices keeps the pause going, even with no camera plugged in.
  void disconnect(ClientId client) {
    applications.erase(client);
    ask<ClientDisconnected>(client);
    // A pause is for everybody, and ends when nobody is left.
    if (std::all_of(applications.begin(), applications.end(),
                    [](const auto& it) { return it.second.knows_devices && it.second.devices.empty(); }))
      paused = false;
    check(fmt::format("{} disconnects", client));
  }
  void subscribe(ClientId client, const std::set<uint32_t>& ids) {
    if (applications.count(client) == 0 || !applications[client].knows_devices) return;
    std::vector<std::string> serials;
    // Serials of absent cameras are sent as well but don't enter the model. With only camera 1
    // plugged in, subscribing to {1, 3} leaves {1}, and plugging in 3 later doesn't add it. An
    // empty set withdraws all subscriptions.
    std::set<uint32_t> present;
    for (const uint32_t id : ids) {
      serials.push_back("S" + std::to_string(id));
      if (cameras.count(id)) present.insert(id);
    }
    applications[client].devices = present;
    ask<DeviceSubscriptions>(client, serials);
    check(fmt::format("{} subscribes to {}", client, serials));
  }
  void wantImages(ClientId client, bool wanted) {
    if (applications.count(client) == 0) return;
    applications[client].images = wanted;
    // The first number holds the flags to set, the second those to clear. Withdrawing the wish
    // therefore sends 0 and 2, as 0 and 0 would change nothing.
    ask<PolicyFlagUpdate>(client, wanted ? 2 : 0, wanted ? 0 : 2, std::nullopt);
    check(fmt::format("{} wants images: {}", client, wanted));
  }
  void hint(ClientId client, const std::vector<std::string>& hints) {
    if (applications.count(client) == 0 || applications[client].knows_devices) return;
    applications[client].hints = hints;
    // A new hint moves the application to the end of the order. In the fixed day, 1 hints "a" at
    // step 4, 2 hints "b" at step 6 and 1 hints "a", "c" at step 7, so camera 1 must list "b a c".
    applications[client].hints_given = step;
    ask<DeviceHintsUpdate>(client, std::nullopt, hints);
    check(fmt::format("{} hints {}", client, hints));
  }
  // The model has one pause for all cameras, and isOn() lets it win even over a recording.
  void pause(bool on) {
    paused = on;
    ask<PauseUpdate>(1, on);
    check(on ? "pause" : "resume");
  }

  void changeMode(ClientId client, TrackingMode mode) {
    if (applications.count(client) == 0) return;
    const auto ids = devicesOf(applications[client]);
    if (ids.empty()) return;
    // The mode belongs to the camera, not to the client, so one application changes it for all
    // others that use the same camera.
    for (const uint32_t id : ids) settings[id].mode = mode;
    const uint32_t flag = mode == TrackingMode::Hmd ? eVeskPolicyFlag_HeadMountedTracking : 0;
    // The subtraction yields the flag to clear: for Hmd the flag is set and 0 cleared, for Desktop
    // 0 is set and the flag cleared.
    ask<PolicyFlagUpdate>(client, flag, eVeskPolicyFlag_HeadMountedTracking - flag, std::nullopt);
    check(fmt::format("{} wants mode {}", client, TrackingModeToString(mode)));
  }
  void setThresholds(ClientId client, float init) {
    if (applications.count(client) == 0) return;
    const auto ids = devicesOf(applications[client]);
    // Skips the step unless the client uses exactly one camera and that one is on, so that the
    // model knows whose thresholds change.
    if (ids.size() != 1 || !isOn(*ids.begin())) return;
    settings[*ids.begin()].is_unsure = init == 1;
    ask<ClassifierThresholdsUpdate>(client, std::nullopt, init, init);
    check(fmt::format("{} sets thresholds {}", client, init));
  }
  void chooseModel(uint32_t id) {
    if (cameras.count(id) == 0 || !cameras[id]->has_model) return;
    EXPECT_TRUE(core.SetModel(id, "own"));
    // Remembers the mode at the time of the choice, because CameraSettings::model() depends on it
    // after a later change of mode.
    settings[id].own_model_mode = settings[id].mode;
    check(fmt::format("somebody chooses a model for {}", id));
  }
  void chooseFrameRate(uint32_t id, double fps) {
    if (cameras.count(id) == 0) return;
    EXPECT_TRUE(layer.set_frame_rate(id, fps));
    settings[id].frame_rate = fps;
    check(fmt::format("somebody chooses {} frames a second for {}", fps, id));
  }

  // ---- What they must see ----

  std::set<uint32_t> devicesOf(const Application& application) const {
    // An application that doesn't know devices has an empty set here, which is the right answer
    // while no camera is plugged in.
    if (application.knows_devices || cameras.empty()) return application.devices;
    // The highest id that has a model and hasn't ended wins; if there is none, simply the highest
    // id. With 1 usable and 2 without a model the result is {1}. A playback 3 turns it into {3},
    // and when that ends it is {1} again.
    for (auto camera = cameras.rbegin(); camera != cameras.rend(); ++camera)
      if (camera->second->has_model && !camera->second->ended) return {camera->first};
    return {cameras.rbegin()->first};
  }

  std::set<ClientId> usersOf(uint32_t id) const {
    std::set<ClientId> users;
    for (const auto& [client, application] : applications)
      if (devicesOf(application).count(id)) users.insert(client);
    return users;
  }

  /// Whether anybody gets its images or hands.
  bool isOn(uint32_t id) const {
    // A recording keeps a camera on without any users. Neither users nor a recording help against
    // a pause or a missing model.
    return cameras.count(id) && cameras.at(id)->has_model && !paused &&
           (recorded.count(id) || !usersOf(id).empty());
  }

  Table expected() const {
    Table table;
    for (const auto& [client, application] : applications) {
      std::set<std::string> news;
      for (const uint32_t id : devicesOf(application)) {
        // A playback that has ended sends nothing more, though isOn() can still hold for it.
        if (!isOn(id) || cameras.at(id)->ended) continue;
        // "nothing" stands for tracking events without hands, which is different from no events at
        // all: those leave the row empty.
        news.insert(fmt::format("{} S{}", settings.at(id).is_unsure ? "nothing" : "hands", id));
        if (application.images) news.insert(fmt::format("image S{}", id));
      }
      table[fmt::format("application {}", client)] = fmt::format("{}", fmt::join(news, " "));
    }
    for (const auto& [id, camera] : cameras) {
      const std::set<ClientId> users = usersOf(id);
      std::map<std::pair<int, ClientId>, std::vector<std::string>> wishes;  // in their order
      // The key sorts by the step of the latest hints and then by client, whatever order the users
      // have.
      for (const ClientId client : users)
        wishes[{applications.at(client).hints_given, client}] = applications.at(client).hints;
      std::string hints;
      for (const auto& [turn, words] : wishes)
        for (const std::string& hint : words) hints += " " + hint;
      const CameraSettings& set = settings.at(id);
      table[fmt::format("camera {}", id)] =
          describe(camera->version, users.size(), hints, set.frame_rate, isOn(id), set.mode, set.model());
    }
    return table;
  }

  const Table& seen() {
    // Waits until the requests sent so far are handled and `modes` is fresh. What arrives up to
    // then may still stem from the state before the step, so the news is thrown away afterwards.
    askClerk();
    news.clear();
    // Collects news for 15 ms. If a camera that is on is too slow for that, the table lacks an
    // entry and check() looks again.
    const auto end = std::chrono::steady_clock::now() + 15ms;
    while (std::chrono::steady_clock::now() < end)
      if (const auto event = layer.PopOutputEvent(1ms)) event->accept(*this);

    // Filled as a member, because check() prints the last attempt when the tables stay different.
    Table& table = last_seen;
    table.clear();
    for (const auto& [client, application] : applications)
      table[fmt::format("application {}", client)] = fmt::format("{}", fmt::join(news[client], " "));
    for (const DeviceSummary& device : layer.get_devices()) {
      // Hints are asked for only when the camera has clients. This fits expected(), where hints
      // come from users alone.
      std::string hints;
      if (device.clients > 0)
        for (const std::string& hint : core.GetRequestedHints(device.id)) hints += " " + hint;
      const auto models = core.GetActiveModels(device.id);
      table[fmt::format("camera {}", device.id)] = describe(
          std::stoi(device.device_firmware), device.clients, hints, core.GetFramerate(device.id).value_or(0),
          device.streaming, modes[device.id], models.empty() ? "" : models.front().getId());
    }
    return table;
  }

  // Serves both tables, so they differ only where a value does. Each hint brings its own leading
  // space, as in "version 1, 2 clients b a c, 60 fps". Mode and model are left out while the
  // camera is off, so a difference in them isn't noticed then.
  static std::string describe(int version, size_t clients, const std::string& hints, double frame_rate,
                              bool is_on, TrackingMode mode, const std::string& model) {
    std::string line = fmt::format("version {}, {} clients{}, {} fps", version, clients, hints, frame_rate);
    if (is_on) line += fmt::format(", on: {} {}", TrackingModeToString(mode), model);
    return line;
  }

  /// Waits until everybody sees what the rules say.
  void check(const std::string& event) {
    // After a failure the model and the layers no longer agree, and further steps would only
    // report the same difference again.
    if (HasFailure()) return;
    // The model can't change during the wait, so one table is enough, while seen() is taken anew
    // at each attempt.
    const Table table = expected();
    waitUntil([&] { return seen() == table; });
    // ASSERT_EQ leaves this function, not the test. Later steps still run, but their checks return
    // at the top.
    ASSERT_EQ(last_seen, table) << "after step " << step << ", " << event;
    ++step;
    diary.clear();
  }

  const UserFolder folder;
  std::map<uint32_t, std::shared_ptr<DayCamera>> cameras;
  std::set<uint32_t> recorded;
  std::map<ClientId, Application> applications;
  std::map<uint32_t, CameraSettings> settings;
  int version = 0;  ///< of the newest camera
  bool paused = false;
  int step = 1;

 private:
  /// A client that uses no device. It is answered when the requests before its own have been handled.
  static constexpr ClientId kClerk = 100;

  // Returns as soon as the request is queued. Whoever needs its effect has to go through
  // askClerk().
  template <typename Request, typename... Args>
  void ask(Args&&... args) {
    layer.PushInputEvent(std::make_shared<Request>(std::forward<Args>(args)...));
  }
  void askClerk() {
    // The order matters: the list is asked for first, and the answer to the flags ends the wait,
    // so the list has come in by then. The flag request sets and clears nothing.
    ask<DeviceListQuery>(kClerk);
    ask<PolicyFlagUpdate>(kClerk, 0, 0, std::nullopt);
    for (has_answered = false; !has_answered;) {
      const auto event = layer.PopOutputEvent(20s);
      // Ends the test with an error instead of letting it hang when no event comes for 20 seconds.
      if (!event) throw std::runtime_error("the layer is silent");
      event->accept(*this);
    }
  }

  template <typename News>
  void note(const char* what, const News& event) {
    // One event can be meant for several clients. The set keeps a text once, however many images
    // or frames arrive during the window.
    for (const ClientId client : event.clients) news[client].insert(fmt::format("{} {}", what, event.serial));
  }
  void process(const ClientTrackingEvent& event) override {
    note(event.payload.hand_count == 0 ? "nothing" : "hands", event);
  }
  void process(const ClientImageEvent& event) override { note("image", event); }
  void process(const ClientDeviceTemperature&) override {}
  void process(const ClientFiducialEvent&) override {}
  void process(const ClientDeviceList& event) override {
    for (const DeviceInfo& device : event.device_list) modes[device.device_id] = device.tracking_mode;
  }
  // Answers to other clients also pass here, and `|=` keeps them from undoing the clerk's.
  void process(const ClientPolicyFlags& event) override { has_answered |= event.client_id == kClerk; }
  void process(const ClientHeadPoseEvent&) override {}
  void process(const ClientIMUEvent&) override {}
  void process(const ClientCalibEvent&) override {}

  std::map<ClientId, std::set<std::string>> news;
  std::map<uint32_t, TrackingMode> modes;
  bool has_answered = false;
  Table last_seen;

  // The members from here on depend on their order: the core takes the configuration and the
  // devices, the layer takes the core, and they are destroyed the other way round.
  Config config{folder / "core.json"};
  Diary diary;
  TestDeviceLayer devices;
  CoreLayer core{config, devices, nullptr,
                 [this](const Config& config, TrackingRunner::Listener& listener, uint32_t id,
                        const std::shared_ptr<CaptureDevice>& device, CameraOrientation orientation,
                        const MaskConfig& mask) {
                   // plug() puts nothing but DayCamera objects into the device layer, so the cast
                   // to a reference holds; it would throw for another type.
                   const auto resources =
                       std::make_shared<DayResources>(diary, dynamic_cast<DayCamera&>(*device).has_model);
                   return std::make_unique<TrackingRunner>(config, listener, id, device, orientation, mask,
                                                           resources);
                 }};
  Config store{""};
  ClientLayer layer{core, store};
};

// The steps build on each other, so moving one changes what the later ones test.
TEST_F(DayTest, OneOfManyApplications) {
  connect(1, false);
  plug(1);
  wantImages(1, true);
  hint(1, {"a"});
  connect(2, false);
  hint(2, {"b"});
  hint(1, {"a", "c"});
  chooseFrameRate(1, 60);
  // Chosen in desktop mode, so the change to Hmd two steps later must bring back "first".
  chooseModel(1);
  setThresholds(1, 1);
  changeMode(2, TrackingMode::Hmd);
  // Application 2 brings back the hands that application 1 has just lost, as both share camera 1.
  setThresholds(2, 0.5);
  connect(3, true);
  subscribe(3, {1});
  // Its id is higher, but without a model it must not draw applications 1 and 2 away from camera
  // 1.
  plug(2, /*has_model=*/false);
  pause(true);
  // Applications 1 and 2 move to it even during the pause, and back when it goes.
  plug(3);  // a playback
  unplug(3);
  pause(false);
  record(1);
  // With application 3 gone and the others moving to the playback next, only the recording keeps
  // camera 1 on.
  subscribe(3, {});
  plug(3);
  endPlayback(3);
  record(1);
  unplug(1);
  unplug(3);
  // Returns with 60 frames a second and Hmd, but with the model "first", as the choice went with
  // the old camera.
  plug(1);
  disconnect(1);
}

/// Another day for each --gtest_random_seed.
TEST_F(DayTest, OneOfManySurprises) {
  // The same seed gives the same steps, so a failing day can be repeated.
  std::mt19937 random(GTEST_FLAG_GET(random_seed));
  const auto pick = [&random](uint32_t count) { return static_cast<uint32_t>(random() % count); };
  // Stops at the first failure, since a failed check leaves only itself and not this loop.
  for (int i = 0; i < 300 && !HasFailure(); ++i) {
    const ClientId client = 1 + pick(4);
    const uint32_t id = 1 + pick(4);
    // Plugging in and connecting have two cases each, which makes them twice as likely as the
    // others. Many picks don't apply, such as a hint from an unconnected client, and the step
    // method skips them.
    switch (pick(16)) {
      case 0:
      case 1:
        plug(id, pick(4) > 0);
        break;
      case 2:
        unplug(id);
        break;
      case 3:
        endPlayback(id);
        break;
      case 4:
        record(id);
        break;
      case 5:
      case 6:
        connect(client, pick(2));
        break;
      case 7:
        disconnect(client);
        break;
      case 8:
        subscribe(client, {id, 1 + pick(4)});
        break;
      case 9:
        wantImages(client, pick(2));
        break;
      case 10:
        // Pauses in one of three cases, so that the cameras run for most of the day.
        pause(pick(3) == 0);
        break;
      case 11:
        hint(client, {std::string(1, 'a' + pick(3))});
        break;
      case 12:
        changeMode(client, pick(2) ? TrackingMode::Hmd : TrackingMode::Desktop);
        break;
      case 13:
        setThresholds(client, pick(2) ? 1 : 0.5);
        break;
      case 14:
        chooseModel(id);
        break;
      case 15:
        chooseFrameRate(id, pick(2) ? 60 : 90);
    }
  }
}

}  // namespace
}  // namespace vesk::test
