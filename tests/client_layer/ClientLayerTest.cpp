#include <fmt/ranges.h>
#include <gmock/gmock.h>
#include <signal.h>
#include <stdlib.h>

#include <fstream>
#include <random>
#include <set>

#include "Calibration/KbRad4.h"
#include "FakeCoreLayer.h"
#include "client_layer/ClientLayer.h"
#include "config/Config.h"
#include "geometry/Rotations.h"
#include "support/TemporaryFolder.h"

namespace vesk {
namespace {

using std::chrono::milliseconds;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::IsSupersetOf;

constexpr auto kNone = std::nullopt;
const auto kNeverStale = std::chrono::steady_clock::now() + std::chrono::hours(1);

const std::filesystem::path& settingsFile() {
  static const test::TemporaryFolder folder;
  static const std::filesystem::path path = folder / "hand_tracker_config.json";
  setenv("OSTREL_CONFIG_DIR", folder.c_str(), 1);
  return path;
}

/// The layer between a fake core layer and this fixture, which stands in for the network layer. Requests and
/// news are compared as text. Everything is handled when a call returns.
class ClientLayerTest : public testing::Test, private IClientEventOutHandler {
 protected:
  ClientLayerTest() { start("{}"); }

  void start(const std::string& settings) {
    layer.reset();
    std::ofstream(settingsFile()) << settings;
    layer.emplace(core);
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

  void connect(ClientId id, bool aware, bool markers = false, bool center = true) {
    ask<ClientConnected>(id, aware, markers, center);
  }
  void subscribe(ClientId id, const std::vector<std::string>& serials) {
    ask<DeviceSubscriptions>(id, serials);
  }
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
    return info;
  }
  void reportHands(uint32_t device_id) {
    report<CoreTrackingEvent>(TrackingEvent(device_id, TrackingResult(), 0, TransformSet(), kNeverStale));
  }

  std::vector<std::string> takeNews() { return std::exchange(news_, {}); }

  FakeCoreLayer core;
  std::optional<ClientLayer> layer;
  std::map<ClientId, DeviceInfo> last_device;  ///< of the list that the client got last
  std::map<ClientId, TrackingEvent> last_hands;

 private:
  static constexpr uint32_t kMark = 1000;

  void settle() {
    // What is handled after the first mark has been there before the second.
    for (int i = 0; i < 2; ++i) core.report<DeviceTemperatureEvent>(kMark, std::vector<float>());
    for (marks_ = 0; marks_ < 2;) {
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
  EXPECT_THAT(takeNews(), ElementsAre("policy [1] 12 -", "devices [1] S1 S3"));
  EXPECT_THAT(core.takeRequests(), ElementsAre("configure 1: fixed-normal", "configure 3: fixed-normal",
                                               "configure 3: fixed-normal mask=0 images=false markers=false",
                                               "start 3", "hints 3: "));

  connect(2, true, /*markers=*/true);
  subscribe(2, {"S3", "S1", "S3", "unknown"});
  EXPECT_THAT(core.takeRequests(),
              ElementsAre("configure 1: fixed-normal mask=0 images=false markers=true", "start 1",
                          "hints 1: ", "configure 3: markers=true", "hints 3: "));
  connect(2, false);  // a second time
  subscribe(1, {"S1"});
  EXPECT_THAT(core.takeRequests(), IsEmpty());

  ask<ClientDisconnected>(2);
  EXPECT_THAT(core.takeRequests(),
              ElementsAre("stop 1", "configure 1: markers=false", "configure 3: markers=false"));
  plug({1, 3, 4});  // a client that knows one device only moves to the newest
  EXPECT_THAT(core.takeRequests(), ElementsAre("configure 4: fixed-normal", "stop 3",
                                               "configure 4: fixed-normal mask=0 images=false markers=false",
                                               "start 4", "hints 4: "));

  ask<PauseUpdate>(1, true);
  ask<PauseUpdate>(1, false);
  EXPECT_THAT(core.takeRequests(), ElementsAre("stop 4", "start 4"));
}

TEST_F(ClientLayerTest, GivesClientsWhatTheirPolicyAsksFor) {
  constexpr uint32_t kImages = 2, kHmd = 4, kProfiling = 16, kScreentop = 256;
  connect(1, false);
  ask<PolicyFlagUpdate>(1, kScreentop, 0, kNone);  // kept until there is a device
  ask<PolicyFlagUpdate>(1, 0, 0, kNone);
  plug({7});
  connect(2, true);
  subscribe(2, {"S7"});
  core.takeRequests();
  EXPECT_THAT(takeNews(),
              ElementsAre("policy [1] 8 -", "policy [1] 12 -", "devices [1] S7", "policy [2] 12 S7"));

  using Lines = std::vector<std::string>;
  struct Case {
    ClientId client;
    uint32_t set, clear;
    std::optional<std::string> serial;
    Lines requests, news;
  };
  for (const auto& [client, set, clear, serial, requests, news] : std::vector<Case>{
           {2, kImages, 0, "S7", {"configure 7: images=true"}, {"policy [2] 14 S7"}},
           {1, kImages | kProfiling, 0, kNone, {"configure 7: images=true"}, {"policy [1] 14 -"}},
           {1, 0, kImages, kNone, {}, {"policy [1] 12 -"}},  // the other one wants them still
           {2, 0, kImages, kNone, {"configure 7: images=false"}, {"policy [2] 8 -"}},
           {2, kHmd | kScreentop, 0, "S7", {"configure 7: Hmd"}, {}},
           {2, 0, kHmd, "S7", {"configure 7: Screentop"}, {}},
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

  ask<LegacyPolicyFlagUpdate>(1, 264);  // as it is
  EXPECT_THAT(core.takeRequests(), IsEmpty());
  ask<LegacyPolicyFlagUpdate>(1, 0);
  EXPECT_THAT(core.takeRequests(), ElementsAre("configure 7: Desktop images=false"));
  EXPECT_THAT(takeNews(), ElementsAre("policy [1] 264 -", "policy [1] 8 -"));
}

TEST_F(ClientLayerTest, CollectsTheHintsOfADevice) {
  start(R"({"mandatory_hints": ["m"], "default_hints": ["d", 5, true]})");
  plug({1, 2});
  connect(1, true);
  subscribe(1, {"S1", "S2"});
  connect(2, true);
  subscribe(2, {"S2"});
  EXPECT_THAT(core.takeRequests(), IsSupersetOf({"hints 1: m d 5 true", "hints 2: m d 5 true"}));

  const std::vector<std::string> a{"a"}, b{"b", "b"};
  ask<DeviceHintsUpdate>(1, "S2", a);
  ask<DeviceHintsUpdate>(2, kNone, b);
  ask<DeviceHintsUpdate>(1, "S2", a);
  ask<DeviceHintsUpdate>(1, kNone, a);  // its first device
  ask<DeviceHintsUpdate>(2, "S1", b);   // not its device
  ask<DeviceHintsUpdate>(3, kNone, b);
  ask<ClientDisconnected>(1);
  EXPECT_THAT(core.takeRequests(),
              ElementsAre("hints 2: m a", "hints 2: m a b b", "hints 2: m b b a", "hints 1: m a",
                          "hints 1: m d 5 true", "stop 1", "hints 2: m b b"));

  ask<ClassifierThresholdsUpdate>(2, kNone, 0.5F, 0.25F);
  ask<ClassifierThresholdsUpdate>(2, "S1", 0.5F, 0.25F);
  EXPECT_THAT(core.takeRequests(), ElementsAre("thresholds 2: 0.5 0.25"));
}

TEST_F(ClientLayerTest, SendsFramesAgainWhenACameraComesBack) {
  for (const bool aware : {false, true}) {
    for (ClientId client = 1; client <= 10; ++client) {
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
  std::mt19937 random(1);
  const auto pick = [&random](uint32_t count) { return static_cast<uint32_t>(random() % count); };
  const auto pickSerials = [&] {
    std::vector<std::string> serials;
    for (uint32_t i = pick(4); i > 0; --i) serials.push_back("S" + std::to_string(1 + pick(4)));
    return serials;
  };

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
        const std::set<uint32_t> old = std::exchange(tracking, {});  // what has gone tracks no more
        for (const uint32_t id : plugged)
          if (old.count(id)) tracking.insert(id);
    }
    for (const std::string& request : core.takeRequests()) {
      if (request.rfind("start ", 0) == 0) tracking.insert(std::stoi(request.substr(6)));
      if (request.rfind("stop ", 0) == 0) tracking.erase(std::stoi(request.substr(5)));
    }
    for (const DeviceSummary& device : layer->get_devices())
      ASSERT_EQ(tracking.count(device.id), device.clients > 0) << "device " << device.id << " at " << step;
  }
}

}  // namespace
}  // namespace vesk
