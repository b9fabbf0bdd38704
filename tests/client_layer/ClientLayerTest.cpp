/*
 * Drives a ClientLayer from both sides and compares what comes out. A test pushes client requests
 * with ask() and device events with report(), which goes through the fake core layer; both wait in
 * settle() until the layer has handled them. What the layer asks of the core is then read with
 * core.takeRequests(), and what it tells clients with takeNews(). Taking empties the list, so a
 * test often takes and drops what its preparation caused. Settings go through a file that outlives
 * a layer, which lets restart() show what has been saved.
 */
#include <fmt/ranges.h>
#include <gmock/gmock.h>
#include <signal.h>

#include <cmath>
#include <fstream>
#include <functional>
#include <random>
#include <set>

#include "Calibration/KbRad4.h"
#include "Capture/custom_device_transforms/DefaultDeviceTransforms.h"
#include "client_layer/ClientLayer.h"
#include "client_layer/FakeCoreLayer.h"
#include "geometry/PackedVectors.h"
#include "support/UserFolder.h"
#include "support/WaitUntil.h"
#include "utility/Json.h"

namespace vesk {
namespace {

using testing::AllOf;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::IsSupersetOf;
using testing::Not;

constexpr auto kNone = std::nullopt;
// The time given to events as the moment when they go stale: an hour after the program has
// started, so that a slow machine doesn't make them too old.
const auto kNeverStale = std::chrono::steady_clock::now() + std::chrono::hours(1);

/// In the folder that all tests of a program share.
std::filesystem::path settingsFile() { return ResourceManager::HandTrackerConfigPath(); }

Value readSettings() {
  std::ifstream file(settingsFile());
  return ReadValue(file);
}

/// The layer between a fake core layer and this fixture, which stands in for the network layer. Requests and
/// news are compared as text. Everything is handled when a call returns.
class ClientLayerTest : public testing::Test, private IClientEventOutHandler {
 protected:
  ClientLayerTest() { start("{}"); }

  // The old layer has to be gone before the file is written, since it may still save its own
  // settings there and overwrite the new ones.
  void start(const std::string& settings) {
    layer.reset();
    std::ofstream(settingsFile()) << settings;
    restart();
  }
  // Starts a new layer with the file as the last one left it. The layer refers to the store, so it
  // is destroyed before the store is replaced. The core layer stays the same, and requests that
  // weren't taken yet remain in it.
  void restart() {
    layer.reset();
    store.emplace(settingsFile());
    layer.emplace(core, *store);
    layer->start();
  }

  template <typename Request, typename... Args>
  void ask(Args&&... args) {
    layer->PushInputEvent(std::make_shared<Request>(std::forward<Args>(args)...));
    settle();
  }
  template <typename Report, typename... Args>
  void report(Args&&... args) {
    core.report<Report>(std::forward<Args>(args)...);
    settle();
  }

  // A client that isn't aware knows one device and is given it without asking; an aware one gets
  // no hands until it subscribes. With center, its hands have another origin than without.
  void connect(ClientId id, bool aware, bool markers = false, bool center = true) {
    ask<ClientConnected>(id, aware, markers, center);
  }
  void subscribe(ClientId id, const std::vector<std::string>& serials) {
    ask<DeviceSubscriptions>(id, serials);
  }
  // The list replaces the one before: ids left out are unplugged, and plug({}) takes everything
  // away. The last device is the newest.
  void plug(const std::vector<uint32_t>& ids) {
    std::vector<DeviceInfo> devices;
    for (const uint32_t id : ids) devices.push_back(device(id));
    report<CoreDeviceList>(devices);
  }
  static DeviceInfo device(uint32_t id) {
    DeviceInfo info;
    info.device_id = id;
    info.serial_number = "S" + std::to_string(id);
    info.device_hardware = "TQ880";
    info.device_firmware = "1.0";
    info.can_track = true;
    return info;
  }
  void reportAbility(uint32_t device_id, bool can_track) {
    TrackingStatus status;
    status.device_id = device_id;
    status.can_track = can_track;
    report<TrackingStatus>(status);
  }
  void reportHands(uint32_t device_id) {
    report<CoreTrackingEvent>(TrackingEvent(device_id, TrackingResult(), 0, TransformSet(), kNeverStale));
  }

  std::vector<std::string> takeNews() { return std::exchange(news_, {}); }

  // Members are destroyed from the last to the first, so the layer goes before the store and the
  // core layer that it uses, and the folder goes last.
  const test::UserFolder folder;
  FakeCoreLayer core;
  std::optional<Config> store;
  std::optional<ClientLayer> layer;
  std::map<ClientId, DeviceInfo> last_device;  ///< of the list that the client got last
  std::map<ClientId, TrackingEvent> last_hands;

 private:
  // The id of a device that no test plugs in, so its temperature can't be mistaken for that of
  // another one.
  static constexpr uint32_t kMark = 1000;

  // Sends two marks through the core layer and handles what the layer puts out until both have
  // come back. Client requests and core events reach the layer by different ways, so the first
  // mark could overtake a single request that was pushed before it; by the second, that request
  // has had its turn.
  void settle() {
    // What is handled after the first mark has been there before the second.
    for (int i = 0; i < 2; ++i) core.report<DeviceTemperatureEvent>(kMark, std::vector<float>());
    for (marks_ = 0; marks_ < 2;) {
      // Twenty seconds without news mean that the layer hangs; the exception then fails the test
      // instead of blocking it.
      const auto news = layer->PopOutputEvent(std::chrono::seconds(20));
      if (!news) throw std::runtime_error("the layer is silent");
      news->accept(*this);
    }
  }

  void process(const ClientDeviceTemperature& event) override {
    if (event.device_id == kMark)
      ++marks_;
    else
      note("temperature", event);
  }
  void process(const ClientDeviceList& event) override {
    std::vector<std::string> serials;
    for (const DeviceInfo& device : event.device_list) serials.push_back(device.serial_number);
    news_.push_back(fmt::format("devices [{}] {}", event.client_id, fmt::join(serials, " ")));
    if (!serials.empty()) last_device[event.client_id] = event.device_list.back();
  }
  // The flags are printed as one number: 14 is 8 + 4 + 2. A dash stands for news without a serial
  // number.
  void process(const ClientPolicyFlags& event) override {
    news_.push_back(
        fmt::format("policy [{}] {} {}", event.client_id, event.flags, event.serial.value_or("-")));
  }
  void process(const ClientTrackingEvent& event) override {
    note("hands", event);
    for (const ClientId client : event.clients) last_hands.insert_or_assign(client, event.payload);
  }
  void process(const ClientFiducialEvent& event) override { note("markers", event); }
  void process(const ClientHeadPoseEvent& event) override { note("head", event); }
  void process(const ClientIMUEvent& event) override { note("imu", event); }
  void process(const ClientImageEvent& event) override { note("image", event); }
  void process(const ClientCalibEvent& event) override { note("calibration", event); }

  template <typename News>
  void note(const char* name, const News& news) {
    news_.push_back(fmt::format("{} {} {}", name, news.clients, news.serial));
  }

  int marks_ = 0;
  std::vector<std::string> news_;
};

TEST_F(ClientLayerTest, TracksForWhoeverSubscribes) {
  connect(1, false);
  plug({1, 3});
  EXPECT_THAT(takeNews(), ElementsAre("devices [1] S1 S3", "policy [1] 12 -"));
  // The client is given the newest device, 3. Device 1 has nobody and is told "only recorded"
  // instead of "start".
  EXPECT_THAT(core.takeRequests(),
              ElementsAre("configure 1: fixed-normal mask=0 exposure=false isp=true",
                          "configure 3: fixed-normal mask=0 exposure=false isp=true",
                          "configure 1: images=false markers=false", "only recorded 1",
                          "configure 3: images=false markers=false", "hints 3: ", "start 3"));

  connect(2, true, /*markers=*/true);
  // The repeated and the unknown serial number must have no effect: each device is configured
  // once, and 3, which runs already, isn't started again.
  subscribe(2, {"S3", "S1", "S3", "unknown"});
  EXPECT_THAT(core.takeRequests(),
              ElementsAre("configure 1: markers=true", "hints 1: ", "start 1", "configure 3: markers=true"));
  connect(2, false);  // a second time
  // The second connection changed nothing, and a client that isn't aware can't choose its device.
  subscribe(1, {"S1"});
  EXPECT_THAT(core.takeRequests(), IsEmpty());

  ask<ClientDisconnected>(2);
  EXPECT_THAT(core.takeRequests(),
              ElementsAre("configure 1: markers=false", "only recorded 1", "configure 3: markers=false"));

  ask<PauseUpdate>(1, true);
  EXPECT_TRUE(layer->is_paused());
  ask<PauseUpdate>(1, false);
  EXPECT_FALSE(layer->is_paused());
  EXPECT_THAT(core.takeRequests(), ElementsAre("stop 1", "stop 3", "only recorded 1", "start 3"));
  ask<ClientDisconnected>(1);
  // Without any client both are stopped. While one was left, an unused device was told "only
  // recorded".
  EXPECT_THAT(core.takeRequests(), ElementsAre("stop 1", "stop 3"));
}

/// Clients that know only one device follow the newest that gives hands, and nothing else moves or disturbs
/// them.
TEST_F(ClientLayerTest, KeepsWhatClientsWantWhileDevicesComeAndGo) {
  // Maps device ids to their number of clients and leaves out those without: {{5, 2}} means that
  // both clients use device 5 and nobody another.
  const auto clientsOf = [&] {
    std::map<uint32_t, uint32_t> clients;
    for (const DeviceSummary& device : layer->get_devices())
      if (device.clients > 0) clients[device.id] = device.clients;
    return clients;
  };
  using Clients = std::map<uint32_t, uint32_t>;
  const std::vector<std::string> a{"a"}, b{"b"};
  plug({5});
  connect(1, false);
  connect(2, false);
  // Client 2 speaks first, so the hints that move to device 7 later are "b a": the order of
  // telling counts, not the id. The pause below shows that moving a client doesn't start a device
  // by itself.
  ask<DeviceHintsUpdate>(2, kNone, b);
  ask<DeviceHintsUpdate>(1, kNone, a);
  ask<PauseUpdate>(1, true);
  core.takeRequests();

  plug({2, 5});
  plug({5});
  EXPECT_THAT(core.takeRequests(), Not(Contains(HasSubstr(" 5")))) << "they have it still";

  // A new device isn't taken before it's known to give hands.
  std::vector<DeviceInfo> devices{device(5), device(7)};
  devices.back().can_track.reset();
  report<CoreDeviceList>(devices);
  EXPECT_EQ(clientsOf(), (Clients{{5, 2}}));
  reportAbility(7, false);
  EXPECT_EQ(clientsOf(), (Clients{{5, 2}}));
  reportAbility(7, true);
  EXPECT_EQ(clientsOf(), (Clients{{7, 2}}));
  EXPECT_THAT(core.takeRequests(), AllOf(Contains("hints 7: b a"), Not(Contains("start 7"))));
  reportAbility(7, false);  // a recording has been played to its end
  EXPECT_EQ(clientsOf(), (Clients{{5, 2}}));
  EXPECT_THAT(core.takeRequests(), Not(Contains(HasSubstr(" 5")))) << "paused, and with the hints it had";
  ask<PauseUpdate>(1, false);
  EXPECT_THAT(core.takeRequests(), Contains("start 5"));

  reportAbility(5, false);
  EXPECT_EQ(clientsOf(), (Clients{{7, 2}})) << "the newest when none gives hands";
}

/// To a client, a device is its serial number: it can't notice that another id has come with one list.
TEST_F(ClientLayerTest, KeepsSubscriptionsToDevicesThatComeBack) {
  constexpr uint32_t kImages = 2;
  plug({1, 2});
  connect(1, true);
  subscribe(1, {"S1", "S2"});
  ask<PolicyFlagUpdate>(1, kImages, 0, "S1");
  ask<DeviceHintsUpdate>(1, "S1", std::vector<std::string>{"a"});
  core.takeRequests();
  takeNews();

  // S1 comes back as id 5, behind S2, and in another mode. No list without S1 lay between, so the
  // subscription, the images and the hints go over to the new id. The policy becomes 10 = 8 + 2:
  // images stay, while the 4 of Hmd goes with the mode.
  std::vector<DeviceInfo> devices{device(2), device(5)};
  devices.back().serial_number = "S1";
  devices.back().tracking_mode = TrackingMode::Desktop;
  report<CoreDeviceList>(devices);
  reportHands(5);
  EXPECT_THAT(takeNews(), ElementsAre("devices [1] S2 S1", "policy [1] 10 S1", "hands [1] S1"));
  EXPECT_THAT(core.takeRequests(),
              IsSupersetOf({"configure 5: images=true markers=false", "hints 5: a", "start 5"}));

  plug({2});  // this one it notices
  report<CoreDeviceList>(devices);
  reportHands(5);
  // The hands reported last reach nobody: the client has seen a list without S1, which ended its
  // subscription.
  EXPECT_THAT(takeNews(), ElementsAre("devices [1] S2", "devices [1] S2 S1"));
}

/// Settings of a camera that runs several models are the camera's, or refused.
TEST_F(ClientLayerTest, TellsModelsFromTheirCamera) {
  constexpr uint32_t kImages = 2, kHmd = 4;
  std::vector<DeviceInfo> models{device(8), device(9)};
  // Devices 8 and 9 are models that run on one camera, with id 1 and serial number S1. Requests
  // for what belongs to the camera go to id 1.
  for (DeviceInfo& model : models) model.camera = {1, "S1"};
  models.front().running = true;
  report<CoreDeviceList>(models);
  EXPECT_TRUE(layer->get_devices().front().streaming);
  connect(1, true);
  subscribe(1, {"S8"});
  connect(2, true);
  subscribe(2, {"S9"});
  ask<PolicyFlagUpdate>(1, kImages, 0, kNone);
  core.takeRequests();
  takeNews();

  ask<ClientDisconnected>(2);
  EXPECT_THAT(core.takeRequests(), IsEmpty()) << "the camera is needed for the other";
  // The mode belongs to the camera, so one model's client can't change it: it is told its present
  // flags, 14 = 8 + 4 + 2, and nothing is asked of the camera.
  ask<PolicyFlagUpdate>(1, kHmd, 0, kNone);
  EXPECT_THAT(takeNews(), ElementsAre("policy [1] 14 S8")) << "it stays as it is";
  ask<DeviceHintsUpdate>(1, kNone, std::vector<std::string>{"a"});
  for (const uint32_t id : {1, 9})
    EXPECT_THROW(layer->set_camera_orientation(id, CameraOrientation::FixedInverted), std::runtime_error);
  EXPECT_THAT(core.takeRequests(), IsEmpty());

  // Given for model 9, the mask holds for the camera and reads the same through all three ids. It
  // is kept for S1, so the camera gets it again when it is listed as a plain device.
  layer->set_image_mask(9, {0.25F, 0, 0, 0, 0});
  for (const uint32_t id : {1, 8, 9}) EXPECT_EQ(layer->get_image_mask(id).lower_fraction, 0.25F);
  EXPECT_TRUE(layer->set_frame_rate(9, 60));
  EXPECT_THAT(core.takeRequests(), ElementsAre("configure 1: mask=0.25", "configure 1: fps=60"));
  plug({1});
  EXPECT_THAT(core.takeRequests(),
              Contains(HasSubstr("configure 1: fixed-normal mask=0.25 exposure=false fps=60")));
}

TEST_F(ClientLayerTest, GivesClientsWhatTheirPolicyAsksFor) {
  constexpr uint32_t kImages = 2, kHmd = 4, kProfiling = 16, kScreentop = 256;
  connect(1, false);
  ask<PolicyFlagUpdate>(1, kScreentop, 0, kNone);  // kept until there is a device
  ask<PolicyFlagUpdate>(1, 0, 0, kNone);
  ask<PolicyFlagUpdate>(1, kProfiling, 0, kNone);  // says nothing about the mode
  // Of the three requests the first alone chooses a mode. Neither the empty one nor the one for
  // profiling may be taken for a return to Desktop.
  plug({7});
  EXPECT_THAT(core.takeRequests(), Contains(HasSubstr("configure 7: Screentop")));
  connect(2, true);
  subscribe(2, {"S7"});
  core.takeRequests();
  EXPECT_THAT(takeNews(),
              ElementsAre("policy [1] 8 -", "devices [1] S7", "policy [1] 12 -", "policy [2] 12 S7"));

  using Lines = std::vector<std::string>;
  struct Case {
    ClientId client;
    uint32_t set, clear;
    std::optional<std::string> serial;
    Lines requests, news;
  };
  // The cases run on one layer and build on each other. The first turns images on, so the second
  // needs no request; the third leaves them on for client 2; the fourth takes away the last wish
  // for them. With both mode flags set, Hmd wins. A new mode brings no news at once, since the
  // device has to report it first. Setting and clearing the same flag, an unknown device or an
  // unknown client has no effect.
  for (const auto& [client, set, clear, serial, requests, news] : std::vector<Case>{
           {2, kImages, 0, "S7", {"configure 7: images=true"}, {"policy [2] 14 S7"}},
           {1, kImages | kProfiling, 0, kNone, {}, {"policy [1] 14 -"}},
           {1, 0, kImages, kNone, {}, {"policy [1] 12 -"}},  // the other one wants them still
           {2, 0, kImages, kNone, {"configure 7: images=false"}, {"policy [2] 12 -"}},
           {2, 0, 0, kNone, {}, {"policy [2] 12 -"}},
           {2, kHmd | kScreentop, 0, "S7", {"configure 7: Hmd"}, {}},
           {2, 0, kHmd, "S7", {"configure 7: Desktop"}, {}},
           {2, kImages, kImages, kNone, {}, {}},
           {2, kImages, 0, "unknown", {}, {}},
           {5, kImages, 0, kNone, {}, {}},
       }) {
    SCOPED_TRACE(fmt::format("client {} sets {} and clears {}", client, set, clear));
    ask<PolicyFlagUpdate>(client, set, clear, serial);
    EXPECT_EQ(core.takeRequests(), requests);
    EXPECT_EQ(takeNews(), news);
  }

  TrackingStatus status;
  status.device_id = 7;
  status.tracking_mode = TrackingMode::Screentop;
  report<TrackingStatus>(status);
  report<TrackingStatus>(status);
  EXPECT_THAT(takeNews(), ElementsAre("policy [1] 264 -", "policy [2] 264 S7"));

  // The next list of devices may know of a new mode before its report comes.
  ask<PolicyFlagUpdate>(1, kHmd, kScreentop, kNone);
  plug({7});
  status.tracking_mode = TrackingMode::Hmd;
  report<TrackingStatus>(status);
  EXPECT_THAT(takeNews(),
              ElementsAre("devices [1] S7", "devices [2] S7", "policy [1] 12 -", "policy [2] 12 S7"));

  // Clients may ask about a device that they don't use, or no longer.
  connect(3, true);
  subscribe(2, {});
  status.tracking_mode = TrackingMode::Screentop;
  report<TrackingStatus>(status);
  takeNews();
  for (const ClientId client : {2, 3}) ask<PolicyFlagUpdate>(client, 0, 0, "S7");
  EXPECT_THAT(takeNews(), ElementsAre("policy [2] 264 S7", "policy [3] 264 S7"));

  core.takeRequests();
  // This older request carries the whole set of flags, with nothing to clear. 264 = 8 + 256 is
  // what already holds; 0 names neither Hmd nor Screentop and so means Desktop.
  ask<LegacyPolicyFlagUpdate>(1, 264);  // as it is
  EXPECT_THAT(core.takeRequests(), IsEmpty());
  ask<LegacyPolicyFlagUpdate>(1, 0);
  EXPECT_THAT(core.takeRequests(), ElementsAre("configure 7: Desktop"));
  EXPECT_THAT(takeNews(), ElementsAre("policy [1] 264 -", "policy [1] 264 -")) << "what holds so far";
  // The device still reports Screentop, so comparing with the report alone would find nothing to
  // do, and the Desktop asked for before would win.
  ask<LegacyPolicyFlagUpdate>(1, 256);  // before the device has taken over the other one
  EXPECT_THAT(core.takeRequests(), ElementsAre("configure 7: Screentop"));
  ask<LegacyPolicyFlagUpdate>(1, 0);
  takeNews();
  for (int i = 0; i < 2; ++i) report<TrackingStatus>(status);
  EXPECT_THAT(takeNews(), ElementsAre("policy [1] 264 -")) << "refused";
  ask<PolicyFlagUpdate>(1, kHmd, 0, kNone);
  plug({});
  // Client 4 sends nothing but the flag for images and has not heard of a mode. That must not be
  // read as a choice of Desktop, which would replace the Hmd chosen before.
  connect(4, false);
  ask<LegacyPolicyFlagUpdate>(4, kImages);  // it doesn't know the mode yet
  core.takeRequests();
  plug({7});
  EXPECT_THAT(core.takeRequests(),
              AllOf(Contains(HasSubstr("configure 7: Hmd")), Not(Contains(HasSubstr("Desktop")))));
}

/// What a client asks of a device that it doesn't get yet comes into force when it does.
TEST_F(ClientLayerTest, KeepsWishesForTheirDevice) {
  constexpr uint32_t kImages = 2, kHmd = 4, kScreentop = 256;
  // Tells a full set of wishes and checks that none reaches a device yet. Clearing Hmd a second
  // time must not undo Screentop, which was set before it.
  const auto wish = [&](ClientId client, const std::optional<std::string>& serial) {
    core.takeRequests();
    ask<PolicyFlagUpdate>(client, kImages | kScreentop, kHmd, serial);
    ask<PolicyFlagUpdate>(client, 0, kHmd, serial);
    ask<DeviceHintsUpdate>(client, serial, std::vector<std::string>{"a"});
    ask<ClassifierThresholdsUpdate>(client, serial, 0.5F, 0.25F);
    EXPECT_THAT(core.takeRequests(), IsEmpty());
  };
  const auto expectGranted = [&](uint32_t id) {
    const std::string requests = fmt::format("{}", fmt::join(core.takeRequests(), "\n"));
    for (const char* const request : {"configure {}: Screentop", "thresholds {}: 0.5 0.25", "hints {}: a",
                                      "configure {}: images=true", "start {}"})
      EXPECT_THAT(requests, HasSubstr(fmt::format(fmt::runtime(request), id)));
  };

  connect(1, false);
  wish(1, kNone);
  plug({1});
  expectGranted(1);
  ask<ClientDisconnected>(1);

  plug({1, 2, 3});
  connect(2, true);
  // Without a serial number and a subscription, the wishes wait for the device that the client
  // subscribes to first.
  wish(2, kNone);
  subscribe(2, {"S2"});
  expectGranted(2);
  wish(2, "S3");
  subscribe(2, {"S1", "S2"});
  EXPECT_THAT(core.takeRequests(), Not(Contains(HasSubstr("Screentop"))));
  subscribe(2, {"S3"});
  expectGranted(3);

  // The client may not have heard yet that its device has left.
  plug({1, 2});
  wish(2, "S3");
  plug({1, 2, 3});
  subscribe(2, {"S3"});
  expectGranted(3);
}

/// Whoever told it, however the camera was named, and however long it had to wait.
TEST_F(ClientLayerTest, LetsTheNewestWishCount) {
  constexpr uint32_t kHmd = 4, kScreentop = 256;
  using Lines = std::vector<std::string>;
  struct Wish {
    ClientId client;
    std::optional<std::string> serial;
    uint32_t set, clear;
    float threshold;
  };
  // Tells a mode and thresholds together. Where the thresholds of two wishes differ, they show
  // whose were taken.
  const auto tell = [&](const Wish& wish) {
    ask<PolicyFlagUpdate>(wish.client, wish.set, wish.clear, wish.serial);
    ask<ClassifierThresholdsUpdate>(wish.client, wish.serial, wish.threshold, wish.threshold);
  };
  // The wishes in each case are told in order. The flags 4 and 256 choose Hmd and Screentop, and
  // 260 clears both, which leaves Desktop. Clearing a mode that isn't the chosen one must not
  // change it: in "cleared", Screentop stays although Hmd is cleared later, while the newer
  // thresholds of 0.5 count.
  const struct {
    const char* name;
    std::vector<Wish> there, away;  ///< told before the camera leaves, and while it is away
    const char *mode, *thresholds;
  } cases[] = {
      {"both away", {}, {{1, "S1", kHmd, 0, 0.25F}, {1, kNone, kScreentop, 0, 0.5F}}, "Screentop", "0.5 0.5"},
      {"the other way round",
       {},
       {{1, kNone, kHmd, 0, 0.25F}, {1, "S1", 0, 260, 0.5F}},
       "Desktop",
       "0.5 0.5"},
      {"two clients",
       {},
       {{2, "S1", kHmd, 0, 0.25F}, {1, "S1", kScreentop, 0, 0.5F}},
       "Screentop",
       "0.5 0.5"},
      {"set and cleared", {}, {{1, "S1", kScreentop, 0, 1}, {1, "S1", 0, kHmd, 1}}, "Screentop", "1 1"},
      {"set by name", {}, {{1, "S1", kScreentop, 0, 1}, {1, kNone, 0, kHmd, 1}}, "Screentop", "1 1"},
      {"cleared", {{1, "S1", kScreentop, 0, 1}}, {{2, kNone, 0, kHmd, 0.5F}}, "Screentop", "0.5 0.5"},
      {"cleared by another", {}, {{2, "S1", kHmd, 0, 1}, {1, "S1", 0, kScreentop, 0.5F}}, "Hmd", "0.5 0.5"},
      {"taken back",
       {},
       {{2, "S1", kScreentop, 0, 1}, {1, kNone, 0, kScreentop, 0.5F}},
       "Desktop",
       "0.5 0.5"},
      {"taken back late",
       {},
       {{2, "S1", kHmd, 0, 1}, {1, kNone, kScreentop, 0, 1}, {2, "S1", 0, kHmd, 0.5F}},
       "Screentop",
       "0.5 0.5"},
      {"not subscribed",
       {{2, kNone, kHmd, 0, 1}, {1, "S1", kScreentop, 0, 0.5F}},
       {},
       "Screentop",
       "0.5 0.5"},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.name);
    start("{}");
    plug({1});
    connect(1, false);
    connect(2, true);
    for (const Wish& wish : test.there) tell(wish);
    plug({});
    for (const Wish& wish : test.away) tell(wish);
    core.takeRequests();
    DeviceInfo other_port = device(7);
    other_port.serial_number = "S1";
    report<CoreDeviceList>(std::vector{other_port});
    subscribe(2, {"S1"});
    Lines modes, thresholds;
    for (const std::string& request : core.takeRequests()) {
      for (const char* const mode : {"Hmd", "Desktop", "Screentop"})
        if (request.find(mode) != std::string::npos) modes.push_back(mode);
      if (request.rfind("thresholds 7: ", 0) == 0) thresholds.push_back(request.substr(14));
    }
    // back() of an empty list is undefined, so the test stops here when nothing was asked.
    ASSERT_FALSE(modes.empty() || thresholds.empty());
    EXPECT_EQ(modes.back(), test.mode);
    EXPECT_EQ(thresholds.back(), test.thresholds);
  }

  // After a restart, clients repeat what they told before, in any order.
  start("{}");
  for (const ClientId client : {1, 2}) connect(client, false);
  // The last argument is the time of the wish. Client 1's comes first but is newer, 20 against 10,
  // so Hmd has to win.
  ask<PolicyFlagUpdate>(1, kHmd, kScreentop, kNone, 20);
  ask<PolicyFlagUpdate>(2, kScreentop, kHmd, kNone, 10);
  plug({1});
  EXPECT_THAT(core.takeRequests(),
              AllOf(Contains("configure 1: Hmd"), Not(Contains("configure 1: Screentop"))));
  plug({});
  plug({1});
  EXPECT_THAT(core.takeRequests(), Contains(HasSubstr("configure 1: Hmd"))) << "the newest is kept";

  // What has been saved is as old as it was before.
  constexpr int64_t kMillisecond = 1000;
  // Times are in microseconds, so these two lie a millisecond on either side of the request
  // between them. After the restart, a wish from "before" must lose to the saved one, and a wish
  // from "after" must win.
  const int64_t before = GetNowMicroseconds() - kMillisecond;
  ask<PolicyFlagUpdate>(1, kScreentop, kHmd, kNone);
  const int64_t after = GetNowMicroseconds() + kMillisecond;
  restart();
  connect(1, true);
  ask<PolicyFlagUpdate>(1, kHmd, kScreentop, "S1", before);
  plug({1});
  core.takeRequests();
  subscribe(1, {"S1"});
  EXPECT_THAT(core.takeRequests(), Not(Contains(HasSubstr("Hmd"))));
  ask<PolicyFlagUpdate>(1, kHmd, kScreentop, "S1", after);
  EXPECT_THAT(core.takeRequests(), ElementsAre("configure 1: Hmd"));

  // And it never gets older, so what was cleared last stays so.
  ask<PolicyFlagUpdate>(1, 0, kHmd, "S1", after + 3);
  // This comes after the clearing at after + 3 but carries an older time. If it set the stored
  // time back to after + 1, the wish for Hmd at after + 2 would count as newer and bring that mode
  // back.
  ask<PolicyFlagUpdate>(1, kScreentop, 0, "S1", after + 1);
  plug({});
  plug({1});
  subscribe(1, {"S1"});
  core.takeRequests();
  ask<PolicyFlagUpdate>(1, kHmd, 0, "S1", after + 2);
  EXPECT_THAT(core.takeRequests(), Not(Contains(HasSubstr("Hmd"))));

  // With the machine, the clock starts anew: what was saved before has a time that is still to come.
  const int64_t told = GetNowMicroseconds();
  // The time in the file is far above the one just taken. It has to give way, or wishes told now
  // would lose to it.
  start(R"({"cameras": {"S1": {"tracking_mode": "Screentop", "tracking_mode_time": 9000000000000000000}}})");
  connect(1, false);
  ask<PolicyFlagUpdate>(1, kHmd, kScreentop, kNone, told);
  plug({1});
  EXPECT_THAT(core.takeRequests(), Contains("configure 1: Hmd"));
}

/// What is told of a playback that has its camera's serial number holds for the camera, too.
TEST_F(ClientLayerTest, TellsCamerasWhatTheirPlaybacksAreTold) {
  // A camera, 1, and its playback, 5, share the serial number S1. The client uses the newer one,
  // 5, and names none, yet both ids get the requests.
  std::vector<DeviceInfo> devices{device(1), device(5)};
  devices.back().serial_number = "S1";
  report<CoreDeviceList>(devices);
  connect(1, false);
  core.takeRequests();
  ask<PolicyFlagUpdate>(1, 256, 0, kNone);
  ask<ClassifierThresholdsUpdate>(1, kNone, 0.5F, 0.25F);
  EXPECT_THAT(core.takeRequests(), ElementsAre("configure 1: Screentop", "configure 5: Screentop",
                                               "thresholds 1: 0.5 0.25", "thresholds 5: 0.5 0.25"));
}

/// An application for one camera wants the same of each that it gets.
TEST_F(ClientLayerTest, MovesHintsAndImagesWithTheirClient) {
  connect(1, false);
  connect(2, true);
  plug({1, 2});
  subscribe(2, {"S1"});
  // Client 1 uses S2, the newest, and names S1 as well. When S2 leaves, it moves to S1 and takes
  // its latest hints, "new", and its images along. Its Hmd isn't asked for, because client 2 chose
  // Screentop for S1 after it.
  ask<DeviceHintsUpdate>(1, "S2", std::vector<std::string>{"old"});
  ask<DeviceHintsUpdate>(1, "S1", std::vector<std::string>{"new"});
  ask<PolicyFlagUpdate>(1, 2, 0, "S1");
  ask<PolicyFlagUpdate>(1, 4, 0, "S1");
  ask<PolicyFlagUpdate>(2, 256, 0, "S1");
  core.takeRequests();
  plug({1});
  EXPECT_THAT(core.takeRequests(), ElementsAre("configure 1: images=true", "hints 1: new"));
}

TEST_F(ClientLayerTest, KeepsFewWishesForInventedCameras) {
  // Plugged in once, S1 is a known camera, whose hints are kept even after the invented names have
  // used up the room.
  plug({1});
  plug({});
  connect(1, true);
  for (int i = 0; i < 1000; ++i) {
    ask<PolicyFlagUpdate>(1, 4, 0, fmt::format("X{}", i));
    ask<DeviceHintsUpdate>(1, fmt::format("X{}", i), std::vector<std::string>{"a"});
  }
  ask<DeviceHintsUpdate>(1, "S1", std::vector<std::string>{"a"});
  std::vector<DeviceInfo> devices{device(1), device(2), device(3)};
  devices[1].serial_number = "X0";
  devices[2].serial_number = "X999";
  report<CoreDeviceList>(devices);
  core.takeRequests();
  subscribe(1, {"S1", "X0", "X999"});
  // The first invented name keeps its wishes, and the hints for the last are gone: when the room
  // is full, new names are refused and the old ones stay.
  EXPECT_THAT(core.takeRequests(), AllOf(IsSupersetOf({"hints 1: a", "configure 2: Hmd", "hints 2: a"}),
                                         Not(Contains("hints 3: a"))));
}

TEST_F(ClientLayerTest, AnswersManyRequestsWhileNoCameraReports) {
  connect(1, true);
  const auto start = std::chrono::steady_clock::now();
  // Setting and clearing nothing is a question that brings one answer. It is pushed directly,
  // because ask() would send marks through the core layer, which has to stay silent here.
  const auto question = std::make_shared<PolicyFlagUpdate>(1, 0, 0, kNone);
  for (int i = 0; i < 400; ++i) layer->PushInputEvent(question);
  for (int i = 0; i < 400; ++i) ASSERT_TRUE(layer->PopOutputEvent(std::chrono::seconds(20)));
  for (int i = 0; i < 400; ++i) {
    layer->PushInputEvent(question);
    ASSERT_TRUE(layer->PopOutputEvent(std::chrono::seconds(20)));
  }
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));  // 20 s if each had a turn
}

TEST_F(ClientLayerTest, CollectsTheHintsOfADevice) {
  // Values that aren't text are passed on as text: 5 and true. Mandatory hints come first in the
  // list; the default ones hold while no client gives any.
  start(R"({"mandatory_hints": ["m"], "default_hints": ["d", 5, true]})");
  plug({1, 2});
  connect(1, true);
  subscribe(1, {"S1", "S2"});
  connect(2, true);
  subscribe(2, {"S2"});
  EXPECT_THAT(core.takeRequests(), IsSupersetOf({"hints 1: m d 5 true", "hints 2: m d 5 true"}));

  const std::vector<std::string> a{"a"}, b{"b", "b"};
  // Followed through: client 1 gives "m a" for device 2, client 2 adds b twice, and repeating a
  // moves it to the end, "m b b a". Without a serial number, a goes to client 1's first device,
  // S1. The next two are ignored, as client 2 doesn't use S1 and client 3 isn't connected. When
  // client 1 leaves, device 1 goes back to its defaults and device 2 keeps "m b b".
  ask<DeviceHintsUpdate>(1, "S2", a);
  ask<DeviceHintsUpdate>(2, kNone, b);
  ask<DeviceHintsUpdate>(1, "S2", a);
  ask<DeviceHintsUpdate>(1, kNone, a);  // its first device
  ask<DeviceHintsUpdate>(2, "S1", b);   // not its device
  ask<DeviceHintsUpdate>(3, kNone, b);
  ask<ClientDisconnected>(1);
  EXPECT_THAT(core.takeRequests(),
              ElementsAre("hints 2: m a", "hints 2: m a b b", "hints 2: m b b a", "hints 1: m a",
                          "hints 1: m d 5 true", "only recorded 1", "hints 2: m b b"));

  ask<ClassifierThresholdsUpdate>(2, kNone, 0.5F, 0.25F);
  ask<ClassifierThresholdsUpdate>(2, "S1", 0.5F, 0.25F);
  EXPECT_THAT(core.takeRequests(), ElementsAre("thresholds 2: 0.5 0.25"));
}

/// Whoever repeats them, and whatever has happened since.
TEST_F(ClientLayerTest, WeighsAChosenFrameRateMoreThanOlderHints) {
  using Hints = std::vector<std::string>;
  const Hints low{"low_resource_usage"}, fast{"fast_hand_motion"}, none;
  // The part after "valid:" lists the hints that still count against the chosen frame rate; here
  // it is empty. Without that part, no hint is older than the rate.
  const std::string kNewer = "hints 1: low_resource_usage", kOlder = kNewer + ", valid: ";
  const auto hint = [this](ClientId client, const Hints& hints) {
    ask<DeviceHintsUpdate>(client, kNone, hints);
    const Hints requests = core.takeRequests();
    return requests.empty() ? "" : requests.back();
  };
  plug({1});
  connect(1, false);
  EXPECT_EQ(hint(1, low), kNewer);
  EXPECT_TRUE(layer->set_frame_rate(1, 60));
  EXPECT_THAT(core.takeRequests(), ElementsAre("configure 1: fps=60", kOlder));

  ask<ClientDisconnected>(1);
  connect(1, false);
  EXPECT_EQ(hint(1, low), kOlder) << "started anew";
  connect(2, false);
  EXPECT_EQ(hint(2, low), "hints 1: low_resource_usage low_resource_usage, valid: ") << "another one";
  EXPECT_EQ(hint(2, fast), "hints 1: low_resource_usage fast_hand_motion, valid: fast_hand_motion");
  EXPECT_EQ(hint(2, none), kOlder) << "the first one still gives it";

  restart();
  connect(1, false);
  hint(1, low);
  plug({1});
  EXPECT_THAT(core.takeRequests(), Contains(kOlder)) << "repeated before the camera is there";
  plug({});
  // Giving the hint up ends its being older: told again, it counts as a new one.
  hint(1, none);
  hint(1, low);
  plug({1});
  EXPECT_THAT(core.takeRequests(), Contains(kNewer)) << "given up and told again";
  restart();
  plug({1});
  connect(1, false);
  EXPECT_EQ(hint(1, low), kNewer) << "stays newer";

  DeviceInfo model = device(2);
  model.camera = {1, "S1"};
  report<CoreDeviceList>(std::vector<DeviceInfo>{model});
  EXPECT_TRUE(layer->set_frame_rate(1, 90)) << "while it runs several models";
  core.takeRequests();
  plug({1});
  EXPECT_THAT(core.takeRequests(), Contains(kOlder));

  // Told before the subscription, with a name or without one.
  for (const std::optional<std::string>& serial : {std::optional<std::string>("S1"), {}}) {
    // Opens everything anew and tells the hint before the subscription. The second time follows
    // the choice of a rate, and the repeated hint must still count as older.
    const auto reopen = [&] {
      restart();
      plug({1});
      connect(1, true);
      ask<DeviceHintsUpdate>(1, serial, low);
    };
    reopen();
    EXPECT_TRUE(layer->set_frame_rate(1, 60));
    reopen();
    subscribe(1, {"S1"});
    EXPECT_THAT(core.takeRequests(), Contains(kOlder));
    EXPECT_EQ(hint(1, none), "hints 1: ");
    EXPECT_EQ(hint(1, low), kNewer);
  }
}

/// Whoever writes nothing but a frame rate into the settings means it to outweigh the hints there.
TEST_F(ClientLayerTest, ReadsWhichHintsAreOlderThanAFrameRate) {
  const std::string kNewer = "hints 1: m low_resource_usage", kOlder = kNewer + ", valid: m";
  // The list names the hints older than the rate. Without a list, the rate outweighs
  // low_resource_usage; with an empty list, it doesn't; without a rate, there is nothing to
  // outweigh it. The mandatory m stays valid even when the list names it.
  for (const auto& [camera, hints] : std::map<std::string, std::string>{
           {R"({"fps": 60, "hints_before_fps": ["low_resource_usage", "m"]})", kOlder},
           {R"({"fps": 60, "hints_before_fps": []})", kNewer},
           {R"({"fps": 60})", kOlder},
           {R"({"hints_before_fps": ["low_resource_usage"]})", kNewer}}) {
    start(R"({"mandatory_hints": ["m", "low_resource_usage"], "cameras": {"S1": )" + camera + "}}");
    plug({1});
    connect(1, false);
    EXPECT_THAT(core.takeRequests(), Contains(hints)) << camera;
    // The layer has to be gone before its file is read. The list may be there only if it was
    // before: if the layer added one, a rate written by hand later would no longer outweigh the
    // hints.
    layer.reset();
    const bool says_which =
        readSettings()["cameras"]["S1"].getOptional<Value::Array>("hints_before_fps").has_value();
    EXPECT_EQ(says_which, camera.find("hints") != std::string::npos) << "may be edited again";
  }
}

/// The disk needn't follow an application that repeats its mode with each frame.
TEST_F(ClientLayerTest, SavesAModeOnce) {
  plug({1});
  connect(1, false);
  const auto savedMode = [] {
    return readSettings()["cameras"]["S1"].getOr<std::string>("tracking_mode", "");
  };
  ask<PolicyFlagUpdate>(1, 4, 0, kNone);
  // The save may come some time after the request, so the test waits for it. With the file then
  // removed, a further save would show by creating it again.
  test::waitUntil([&] { return savedMode() == "Hmd"; });
  std::filesystem::remove(settingsFile());
  for (int i = 0; i < 20; ++i) ask<PolicyFlagUpdate>(1, 4, 0, kNone);
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  EXPECT_FALSE(std::filesystem::exists(settingsFile()));
}

TEST_F(ClientLayerTest, SendsFramesAgainWhenACameraComesBack) {
  for (const bool aware : {false, true}) {
    for (ClientId client = 1; client <= 10; ++client) {
      // The device leaves after each frame and the client with it, so each frame goes to one new
      // client. It has to arrive once, for clients that are given a device as well as for those
      // that subscribe.
      plug({1});
      connect(client, aware);
      if (aware) subscribe(client, {"S1"});
      takeNews();
      reportHands(1);
      ASSERT_THAT(takeNews(), ElementsAre(fmt::format("hands [{}] S1", client)));
      plug({});
      ask<ClientDisconnected>(client);
    }
  }
}

/// Whatever clients and cameras do, a device tracks exactly while somebody gets its hands.
TEST_F(ClientLayerTest, TracksExactlyWhatIsWanted) {
  // The seed is fixed, so a failure comes again at the same step of the same program.
  std::mt19937 random(1);
  const auto pick = [&random](uint32_t count) { return static_cast<uint32_t>(random() % count); };
  const auto pickSerials = [&] {
    std::vector<std::string> serials;
    for (uint32_t i = pick(4); i > 0; --i) serials.push_back("S" + std::to_string(1 + pick(4)));
    return serials;
  };

  // The devices that track according to the requests alone, to be compared with the layer's own
  // count of clients.
  std::set<uint32_t> tracking;
  for (int step = 0; step < 2000; ++step) {
    const ClientId client = 1 + pick(6);
    switch (pick(8)) {
      case 0:
        connect(client, pick(2), pick(2), pick(2));
        break;
      case 1:
        ask<ClientDisconnected>(client);
        break;
      case 2:
        subscribe(client, pickSerials());
        break;
      case 3:
        ask<PolicyFlagUpdate>(client, 1 << pick(9), 1 << pick(9), kNone);
        break;
      case 4:
        ask<LegacyPolicyFlagUpdate>(client, random());
        break;
      case 5:
        ask<DeviceHintsUpdate>(client, kNone, pickSerials());
        break;
      case 6:
        ask<DeviceListQuery>(client);
        break;
      case 7:
        std::vector<uint32_t> plugged;
        for (uint32_t id = 1; id <= 4; ++id)
          if (pick(2)) plugged.push_back(id);
        plug(plugged);
        // No stop is expected for an unplugged device, so it is forgotten here, before the
        // requests that the new list caused are read.
        const std::set<uint32_t> old = std::exchange(tracking, {});  // what has gone tracks no more
        for (const uint32_t id : plugged)
          if (old.count(id)) tracking.insert(id);
    }
    // Read in order, so the last request for a device counts. "only recorded" means that no client
    // gets its hands.
    for (const std::string& request : core.takeRequests()) {
      if (request.rfind("start ", 0) == 0) tracking.insert(std::stoi(request.substr(6)));
      if (request.rfind("stop ", 0) == 0) tracking.erase(std::stoi(request.substr(5)));
      if (request.rfind("only recorded ", 0) == 0) tracking.erase(std::stoi(request.substr(14)));
    }
    for (const DeviceSummary& device : layer->get_devices())
      ASSERT_EQ(tracking.count(device.id), device.clients > 0) << "device " << device.id << " at " << step;
  }
}

TEST_F(ClientLayerTest, SendsMeasurementsToThoseWhoWantThem) {
  plug({1});
  // Different origins need different hands, so hands, markers and head poses go out once for each
  // client; the IMU and temperature readings are sent in one event for both.
  connect(1, false, false, /*center=*/true);
  connect(2, false, false, /*center=*/false);
  ask<PolicyFlagUpdate>(1, 2, 0, kNone);
  takeNews();

  const auto image = [] { return ImageEvent(1, FrameInfo(), cv::Mat(), nullptr, nullptr, kNeverStale); };
  reportHands(1);
  report<CoreFiducialEvent>(FiducialEvent(1, {}, TransformSet(), kNeverStale));
  report<CoreHeadPoseEvent>(HeadPoseEvent(1, {}, TransformSet(), kNeverStale));
  report<CoreCalibEvent>(CalibEvent(1, std::make_shared<qm::KbRad4>(std::vector<qm::KbRad4Camera>(2))));
  report<CoreIMUEvent>(IMUEvent(1, ImuSample(), kNeverStale));
  report<CoreImageEvent>(image());
  report<DeviceTemperatureEvent>(1, std::vector<float>{40});
  EXPECT_THAT(takeNews(),
              ElementsAre("hands [1] S1", "hands [2] S1", "markers [1] S1", "markers [2] S1", "head [1] S1",
                          "head [2] S1", "devices [1] S1", "devices [2] S1", "calibration [1] S1",
                          "calibration [2] S1", "imu [1, 2] S1", "image [1] S1", "temperature [1, 2] S1"));

  reportHands(2);  // an unknown device
  report<CoreCalibEvent>(CalibEvent(1, nullptr));
  EXPECT_THAT(takeNews(), IsEmpty());
  // With images forbidden, the event still comes out, but for no client.
  layer->set_images_allowed(false);
  report<CoreImageEvent>(image());
  EXPECT_THAT(takeNews(), ElementsAre("image [] S1"));
}

/// Clients with different origins agree on where a hand is, once they have carried it into the frame of the
/// device's mount or of a camera with what the device list tells them.
TEST_F(ClientLayerTest, ShowsTheSameHandFromEveryOrigin) {
  connect(1, false, false, /*center=*/true);
  connect(2, false, false, /*center=*/false);
  const auto calibration = std::make_shared<qm::KbRad4>(std::vector<qm::KbRad4Camera>(2));
  std::srand(1);  // Eigen's source of random numbers
  const auto randomPose = [] {
    const Eigen::Translation3f offset(100 * Eigen::Vector3f::Random());
    return Matrix4((offset * Eigen::Quaternionf::UnitRandom()).matrix());
  };

  for (int round = 0; round < 30; ++round) {
    DeviceInfo info = device(1);
    info.transforms = {randomPose(), randomPose(), randomPose(), randomPose()};
    // Scales the turn and the offset but leaves the last row at 0 0 0 1, so that the matrix can
    // still be used as a transform.
    info.transforms.deviceTransform.topRows<3>() *= 0.001F;  // to metres
    info.calibration = calibration;
    // One more than the calibration describes, which must limit the list of poses to two.
    info.camera_count = 3;
    report<CoreDeviceList>(std::vector{info});

    const Eigen::Vector3f point = 100 * Eigen::Vector3f::Random();
    const Eigen::Quaternionf turn = Eigen::Quaternionf::UnitRandom();
    TrackingResult result;
    result.event().hand_count = 1;
    VESK_PALM& palm = result.hands()->palm;
    palm.position = palm.velocity = packed(point);
    palm.width = 80;
    result.hands()->arm.rotation = packed(turn);
    const auto show = [&](float scale) {
      ASSERT_TRUE(layer->set_hand_scale_factor(scale));
      report<CoreTrackingEvent>(TrackingEvent(1, result, 0, info.transforms, kNeverStale));
    };

    show(1);
    const Matrix4& mount = info.transforms.deviceTransform;
    const auto hands = last_hands;
    for (const ClientId client : {1, 2}) {
      const VESK_HAND& hand = hands.at(client).hands[0];
      // The client's route: its own view of the point, carried to the mount by the matrix from the
      // device list. The other side of the comparison takes the original point there directly, so
      // both agree whatever origin the client has.
      const Eigen::Affine3f to_mount(*last_device[client].origin_device_transform);
      const Eigen::Vector3f seen = unpacked(hand.palm.position);
      EXPECT_LT((to_mount * seen - Eigen::Affine3f(mount) * point).norm(), 1e-6);
      EXPECT_LT((to_mount.linear() * (unpacked(hand.arm.rotation) * Eigen::Vector3f::UnitX()) -
                 mount.topLeftCorner<3, 3>() * (turn * Eigen::Vector3f::UnitX()))
                    .norm(),
                1e-6);
      const std::vector<Matrix4>& cameras = *last_device[client].camera_extrinsics;
      ASSERT_EQ(cameras.size(), 2U);  // all that the calibration has
      EXPECT_LT(
          (Eigen::Affine3f(cameras[1]) * seen - Eigen::Affine3f(calibration->get_extrinsic_matrix(1)) * point)
              .norm(),
          1e-3);
    }

    show(1.3F);
    for (const ClientId client : {1, 2}) {
      const VESK_HAND& old = hands.at(client).hands[0];
      const VESK_HAND& hand = last_hands.at(client).hands[0];
      // Scaling is about the client's own origin: positions and velocities grow by 1.3, while
      // rotations and the width of 80 stay.
      EXPECT_LT((unpacked(hand.palm.position) - 1.3F * unpacked(old.palm.position)).norm(), 1e-3);
      EXPECT_LT((unpacked(hand.palm.velocity) - 1.3F * unpacked(old.palm.velocity)).norm(), 1e-3);
      EXPECT_TRUE(unpacked(hand.arm.rotation).isApprox(unpacked(old.arm.rotation), 1e-5F));
      EXPECT_EQ(hand.palm.width, old.palm.width);
    }
  }
}

TEST_F(ClientLayerTest, TellsWhereCamerasSitWithTheirCalibration) {
  qm::KbRad4Camera second;
  second.translation = {0.064F, 0, 0};
  const auto upright = std::make_shared<qm::KbRad4>(std::vector{qm::KbRad4Camera(), second});
  const auto turned = std::make_shared<qm::KbRad4>(*upright);
  turned->Rotate180();

  connect(1, true);
  DeviceInfo info = device(1);
  info.calibration = upright;
  info.camera_count = 2;
  report<CoreDeviceList>(std::vector{info});
  subscribe(1, {"S1"});
  takeNews();
  // Begins with turned, since the device was listed with upright: each of the two is a change.
  // Reporting it again brings the calibration but no second device list.
  for (const auto& calibration : {turned, upright}) {
    report<CoreCalibEvent>(CalibEvent(1, calibration));
    report<CoreCalibEvent>(CalibEvent(1, calibration));
    EXPECT_THAT(takeNews(), ElementsAre("devices [1] S1", "calibration [1] S1", "calibration [1] S1"));
    EXPECT_EQ(last_device[1].calibration, calibration);
    EXPECT_EQ(last_device[1].camera_extrinsics->at(1), calibration->get_extrinsic_matrix(1));
  }
}

TEST_F(ClientLayerTest, DescribesDevices) {
  DeviceInfo custom = device(2);
  custom.device_transform_is_set = true;
  report<CoreDeviceList>(std::vector{device(1), custom});
  connect(1, true);
  ask<HeadsetNameUpdate>(1, "VIVE Focus 3");
  ask<DeviceListQuery>(1);
  // Device 2 is the last in the list and has a transform of its own, so the headset's name leaves
  // it at identity. Device 1 has none and gets the default for this headset and hardware.
  EXPECT_EQ(last_device[1].transforms.deviceTransform, Matrix4::Identity());
  plug({1});
  EXPECT_EQ(last_device[1].transforms.deviceTransform,
            qm::DefaultDeviceTransform("VIVE Focus 3", "TQ880").value());

  subscribe(1, {"S1"});
  TrackingStatus status;
  status.device_id = 1;
  status.tracking = true;
  status.camera_orientation = CameraOrientation::FixedInverted;
  report<TrackingStatus>(status);
  EXPECT_EQ(
      layer->get_devices().at(0).to_json(),
      R"({"id":1,"type":"TQ880","clients":1,"streaming":true,"serial_number":"S1", "device_firmware":"1.0"})");
  EXPECT_EQ(layer->get_device_info(1).value().to_json(),
            R"({"device_hardware":"TQ880","device_serial":"S1","device_firmware":"1.0","device_id":1})");
  EXPECT_EQ(layer->get_device_status(1), CameraOrientation::FixedInverted);
  EXPECT_FALSE(layer->get_device_info(2));
  EXPECT_FALSE(layer->get_device_status(2));
}

TEST_F(ClientLayerTest, ChangesSettingsForAllAndSavesThem) {
  // Exposure is on for a start, which makes turning it off a change. The nested key with a slash
  // has to come back unchanged in the saved text.
  start(R"({"auto_exposure_enabled": 1, "low_power": {"a/b": 1}})");
  plug({1, 2});
  TrackingStatus status;
  status.device_id = 1;
  status.tracking_mode = TrackingMode::Desktop;
  report<TrackingStatus>(status);
  connect(1, true);
  ask<PolicyFlagUpdate>(1, 2, 0, kNone);
  subscribe(1, {"S2"});
  core.takeRequests();

  using Lines = std::vector<std::string>;
  struct Case {
    std::function<void(ClientLayer&)> change;
    Lines requests;
  };
  // The changes build on the ones before, and one that alters nothing sends nothing. Images
  // concern device 2, the one with a client; exposure, ISP and subtraction go to both. A mask for
  // device 3, which isn't there, has no effect.
  const std::vector<Case> cases{
      {[](auto& layer) { layer.set_images_allowed(true); }, {}},
      {[](auto& layer) { layer.set_images_allowed(false); }, {"configure 2: images=false"}},
      {[](auto& layer) { layer.set_images_allowed(true); }, {"configure 2: images=true"}},
      {[](auto& layer) { layer.set_camera_orientation(1, CameraOrientation::FixedInverted); },
       {"configure 1: fixed-inverted"}},
      {[](auto& layer) { layer.set_camera_orientation(1, CameraOrientation::Automatic); }, {}},
      {[](auto& layer) {
         layer.set_image_mask(1, {1.5F, 0, 0, 0, 300});
       },
       {"configure 1: mask=1.5"}},
      {[](auto& layer) {
         layer.set_image_mask(3, {1, 0, 0, 0, 0});
       },
       {}},
      {[](auto& layer) { layer.set_autoexposure_enabled(TrackingMode::Desktop, false); },
       {"configure 1: exposure=false", "configure 2: exposure=false"}},
      {[](auto& layer) { layer.set_isp_enabled(true); }, {}},
      {[](auto& layer) { layer.set_isp_enabled(false); },
       {"configure 1: isp=false", "configure 2: isp=false"}},
      {[](auto& layer) { layer.set_frame_subtraction(true); },
       {"configure 1: subtraction=true", "configure 2: subtraction=true"}},
      {[](auto& layer) { layer.set_model_evaluation_paused(true); },
       {"configure 1: paused=true", "configure 2: paused=true"}},
      {[](auto& layer) { layer.set_paused(false); }, {}},
      {[](auto& layer) { layer.set_paused(true); }, {"stop 1", "stop 2"}},
      {[](auto& layer) { layer.set_paused(false); }, {"only recorded 1", "start 2"}},
      {[](auto& layer) { layer.set_hand_scale_factor(1.25F); }, {}},
  };
  for (size_t i = 0; i < cases.size(); ++i) {
    cases[i].change(*layer);
    EXPECT_EQ(core.takeRequests(), cases[i].requests) << "case " << i;
  }
  for (const float factor : {0.0F, -1.0F, NAN, INFINITY}) EXPECT_FALSE(layer->set_hand_scale_factor(factor));
  EXPECT_TRUE(layer->set_frame_rate(2, 90));
  EXPECT_FALSE(layer->set_frame_rate(3, 90));

  // The layer has to be gone before its file is read. One call for Desktop has turned exposure off
  // in all three modes, and device 2's empty list means that no hint was older than its rate.
  layer.reset();
  EXPECT_EQ(readSettings().ToString(),
            "{allow_images:true,allow_pause_resume:true,auto_exposure_desktop_enabled:false,"
            "auto_exposure_hmd_enabled:false,auto_exposure_screentop_enabled:false,cameras:{"
            "S1:{camera_orientation:fixed-inverted,grey_level:300,left_mask_fraction:0.000000,"
            "lower_mask_fraction:1.500000,right_mask_fraction:0.000000,upper_mask_fraction:0.000000},"
            "S2:{camera_orientation:fixed-normal,fps:90.000000,grey_level:0,hints_before_fps:[],"
            "left_mask_fraction:0.000000,lower_mask_fraction:0.000000,right_mask_fraction:0.000000,"
            "upper_mask_fraction:0.000000}},frame_subtraction:true,isp_enabled:false,low_power:{a/b:1},"
            "paused:false,scale_factor:1.250000}");
}

/// The next start gives its serial number to another one.
TEST_F(ClientLayerTest, ForgetsWhatWasSetForAPlayback) {
  start("{}");
  DeviceInfo playback = device(1);
  playback.serial_number = "FAKE-DEVICE-SERIAL-NUMBER-1";
  report<CoreDeviceList>(std::vector{playback});
  layer->set_camera_orientation(1, CameraOrientation::FixedInverted);
  EXPECT_THAT(core.takeRequests(), Contains("configure 1: fixed-inverted"));
  layer.reset();
  EXPECT_FALSE(readSettings()["cameras"].contains(playback.serial_number));

  // An older service has saved it.
  start(R"({"cameras": {"FAKE-DEVICE-SERIAL-NUMBER-1": {"camera_orientation": "fixed-inverted", "fps": 10,
                                                        "lower_mask_fraction": 0.5}}})");
  report<CoreDeviceList>(std::vector{playback});
  EXPECT_THAT(core.takeRequests(), Contains("configure 1: fixed-normal mask=0 exposure=false isp=true"));
}

/// They read it from there.
TEST_F(ClientLayerTest, StoresFrameSubtractionBeforeCamerasAreTold) {
  start("{}");
  plug({1});
  bool stored = false;
  // Runs when the fake is told, and reads the store at that moment. If the store were written
  // afterwards, or the fake not told at all, stored would stay false.
  core.on_subtraction = [&] { stored = store->get(settings::kFrameSubtraction); };
  layer->set_frame_subtraction(true);
  EXPECT_TRUE(stored);
}

/// What makes no sense in a settings file reads as if it weren't there.
TEST_F(ClientLayerTest, ReadsAnySettingsFile) {
  // From nothing and broken JSON through other kinds of value to known keys with senseless values:
  // the layer starts with its defaults. Changing the scale then makes it save, and a foreign key,
  // "own", must survive where the text could be read.
  for (
      const std::string settings :
      {"", "{", "[1]", "5", R"({"cameras": [], "default_hints": "d", "mandatory_hints": {}, "own": 1})",
       R"({"cameras": {"S1": 7}, "scale_factor": 0, "default_camera_orientation": "up", "own": 1})",
       R"({"cameras": {"S1": {"camera_orientation": "up", "fps": "x", "fps_time": "y"}}, "scale_factor": "nan", "own": 1})"}) {
    SCOPED_TRACE(settings);
    start(settings);
    connect(1, false);
    plug({1});
    EXPECT_THAT(core.takeRequests(), AllOf(Contains(HasSubstr("configure 1: fixed-normal")),
                                           IsSupersetOf({"start 1", "hints 1: "})));
    EXPECT_EQ(layer->hand_scale_factor(), 1);
    layer->set_hand_scale_factor(2);
    EXPECT_EQ(readSettings().contains("own"), settings.find("own") != std::string::npos);
  }

  // The defaults are for cameras without an entry: S3 gets both, while S2, which names no mask,
  // gets 0 and not 0.25. The mask of 1.5 is read as 1; capital letters in the mode and spaces in
  // the orientation don't matter.
  start(R"({"default_camera_orientation": "fixed-inverted", "default_lower_mask_fraction": 0.25,
            "cameras": {"S1": {"lower_mask_fraction": 1.5, "tracking_mode": "HMD", "fps": 90, "own": 1},
                        "S2": {"camera_orientation": " fixed - inverted"}}})");
  plug({1, 2, 3});
  connect(1, true);
  subscribe(1, {"S1", "S2", "S3"});
  EXPECT_THAT(core.takeRequests(),
              IsSupersetOf({"configure 1: Hmd fixed-normal mask=1 exposure=false fps=90 isp=true",
                            "configure 2: fixed-inverted mask=0 exposure=false isp=true",
                            "configure 3: fixed-inverted mask=0.25 exposure=false isp=true"}));
  DeviceInfo playback = device(4);
  playback.serial_number = "S1";
  // The playback brings settings of its own. From what is saved for S1 it gets the mask, but
  // neither orientation nor mode nor rate.
  playback.own_settings = {true, true, CameraOrientation::FixedInverted};
  report<CoreDeviceList>(std::vector{playback});
  EXPECT_THAT(core.takeRequests(), Contains("configure 4: mask=1 exposure=false isp=true"));

  layer.reset();
  EXPECT_TRUE(readSettings()["cameras"]["S1"].contains("own"));
  std::filesystem::remove(settingsFile());
  std::filesystem::create_directory(settingsFile());  // can't be read or written
  store.emplace(settingsFile());
  layer.emplace(core, *store);
  // The caller learns that saving failed, but the pause itself holds.
  EXPECT_THAT([&] { layer->set_paused(true); },
              testing::ThrowsMessage<std::runtime_error>(testing::HasSubstr("could not be saved")));
  EXPECT_TRUE(layer->is_paused());
}

TEST(ClientLayer, SavesBeforeItAnswers) {
  const test::UserFolder folder;
  const auto crash = [] {
    FakeCoreLayer core;
    Config store(settingsFile());
    ClientLayer layer(core, store);
    layer.set_paused(true);
    // SIGKILL runs no destructor, so what the file holds afterwards was written before
    // set_paused() returned.
    raise(SIGKILL);
  };
  // The crash happens in a child process that uses the same folder; this process reads the file
  // after it.
  EXPECT_EXIT(crash(), testing::KilledBySignal(SIGKILL), "");
  EXPECT_TRUE(readSettings().getOr("paused", false));
}

TEST(ClientLayer, GivesUpAtTheThirdError) {
  struct : ICoreLayer {
    std::shared_ptr<const CoreEventOut> PopOutputEvent(std::chrono::milliseconds) override {
      ++errors;
      throw std::runtime_error("broken");
    }
    void EndWait() override {}
    void PushInputEvent(std::shared_ptr<const CoreEventIn>) override {}
    std::atomic<int> errors = 0;
  } core;
  Config store("");
  ClientLayer layer(core, store);
  layer.start();
  EXPECT_TRUE(test::waitUntil([&] { return layer.hasFailed(); }));
  // Exactly three: the layer doesn't ask again once it has failed.
  EXPECT_EQ(core.errors, 3);
}

TEST_F(ClientLayerTest, HandsDontWaitForRequestsThatTakeLong) {
  connect(1, false);
  plug({1});
  takeNews();

  // Strings this long need memory of their own, so copying 20000 of them takes a while, and 90
  // such requests keep the layer busy for long.
  const std::vector<std::string> hints(20000, "a hint of more letters than a string has room for");
  const auto slow = std::make_shared<DeviceHintsUpdate>(1, kNone, hints);
  for (int i = 0; i < 90; ++i) layer->PushInputEvent(slow);
  // Last in the queue of requests. If its answer were among the news, the hands would have waited
  // for everything before it.
  layer->PushInputEvent(std::make_shared<DeviceListQuery>(1));
  reportHands(1);
  EXPECT_THAT(takeNews(), Not(Contains(HasSubstr("devices"))));
}

}  // namespace
}  // namespace vesk
