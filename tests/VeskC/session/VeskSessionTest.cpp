/*
 * Follows a session from the login through requests and events to its loss and return, with a
 * service that says what the test dictates. Client::Poll turns the next event or failure into a
 * short text, and Service::Hear returns the requests in the order in which they came, so most
 * tests say something, poll, and compare what was heard. Request numbers, wanted policies and
 * known devices last from step to step, which makes the order within a test matter. Several tests
 * restart the service to see what the client repeats without being asked.
 */
#include <gmock/gmock.h>

#include <random>

#include "Client.h"
#include "ImageMessage.h"
#include "Metrics/Clock.h"

namespace vesk {
namespace {

using namespace test;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

// The cameras stand in two different lists of the same answer, and the client has to report both,
// in this order.
constexpr char kTwoCameras[] = R"(
  kind: Response response { type: Device result: 0
    devices { devices { serial_number: "A" streaming: true } }
    more_devices { devices { serial_number: "B" streaming: true frame_rate: 90 } } })";

constexpr char kFirstCamera[] = R"(
  kind: Response response { type: Device result: 0
    devices { devices { serial_number: "A" streaming: true } } })";

/// A client that has logged in at a service with two cameras.
class LoggedIn : public testing::Test {
 protected:
  // Brings every test to the same point: login and device request are taken out of the queue, and
  // both device events are polled. Request numbers 1 and 2 are used up, so the first numbered
  // request of a test has 3.
  LoggedIn() {
    service.Start();
    client.connection->OpenConnection();
    EXPECT_EQ(client.Poll(), "connection 5");
    EXPECT_THAT(service.Hear(), HasSubstr("type: Authenticate"));
    EXPECT_EQ(service.Hear(), "kind: Request request { type: Device client_id: 7 request_number: 2 }");
    service.Say(kTwoCameras);
    EXPECT_EQ(client.Poll(), "device 1 status 1 @1");
    EXPECT_EQ(client.Poll(), "device 2 status 1 @2");
  }

  Service service;
  Client client;
};

TEST_F(LoggedIn, TurnsMessagesIntoEvents) {
  // The cases share one session and build on each other. The policy 0x104 for B brings a mode
  // event the first time and none when it is repeated. The last point mapping has 5 coordinates
  // where two points need 2 * 3 = 6, so it makes no event, but its removal of id 4 still counts
  // below.
  const struct {
    const char* message;
    std::vector<std::string> events;
  } cases[] = {
      {R"(kind: Response response { type: ConfigChange result: 0 request_number: 9 config_change { keys: "k" } })",
       {"changed 9 true"}},
      {"kind: Response response { type: ConfigChange result: 0 request_number: 9 }", {"changed 9 false"}},
      {R"(kind: Response response { type: Config result: 0 request_number: 8
            config { settings { key: "k" value { bool_value: true } } } })",
       {"config 8 true"}},
      {R"(kind: Response response { type: Config result: 0
            config { settings { key: "k" value { int32_value: -3 } } } })",
       {"config 0 -3"}},
      {R"(kind: Response response { type: Config result: 0
            config { settings { key: "k" value { double_value: 2.5 } } } })",
       {"config 0 2.5"}},
      {R"(kind: Response response { type: Config result: 0
            config { settings { key: "k" value { string_value: "text" } } } })",
       {"config 0 text"}},
      {"kind: Response response { type: Config result: 0 }", {"config 0 nothing"}},
      {R"(kind: Response device_serial: "B" response { type: Policy result: 0 policy: 0x104 })",
       {"policy 104 @2", "mode 2 @2"}},
      {R"(kind: Response device_serial: "B" response { type: Policy result: 0 policy: 0x104 })",
       {"policy 104 @2"}},
      {R"(kind: Response device_serial: "unknown" response { type: Policy result: 0 policy: 4 })",
       {"policy 4"}},  // says nothing about the primary device
      {R"(kind: Event device_serial: "B" event { type: Frame frame { frame_id: 3 timestamp: 100 hands { id: 1 } } })",
       {"frame 3 hands 1 @2"}},
      {R"(kind: Event event { type: Frame frame { frame_id: 4 } })", {}},
      {R"(kind: Event event { type: LogMessage log_message { severity: 2 text: "careful" } })",
       {"log 2 careful"}},
      {R"(kind: Event event { type: LogMessages log_messages {
            messages { severity: 1 text: "one" } messages { severity: 99 text: "" } messages { text: "three" } } })",
       {"logs 1 one 3  0 three"}},
      {"kind: Event event { type: LogMessages }", {}},
      {"kind: Event event { type: DroppedFrame dropped_frame { frame_id: 5 queue: TrackingQueue } }",
       {"dropped 5 queue 1"}},
      {R"(kind: Event event { type: PointMapping point_mapping { frame_id: 6 timestamp: 1 point_ids: [4, 2]
            point_coordinates: [1, 2, 3, 4, 5, 6] components_per_point: 3 points_per_id: 1 } })",
       {"points 2 frame 6"}},
      {R"(kind: Event event { type: PointMapping point_mapping { frame_id: 7 timestamp: 1 removed_ids: 4
            point_ids: [8, 9] point_coordinates: [1, 2, 3, 4, 5] components_per_point: 3 points_per_id: 1 } })",
       {}},
      {R"(kind: Event device_serial: "A" event { type: HeadPose head_pose { head_position { x: 1.5 y: 0 } } })",
       {"head 1.5 @1"}},
      {R"(kind: Event device_serial: "A" event { type: IMUReading imu_reading { capabilities: 3 temperature: 31 } })",
       {"imu 3 31 @1"}},
      {"kind: Event event { type: IMUReading }", {}},
      {R"(kind: Event device_serial: "A" event { type: FiducialUpdate fiducial_update { marker_id: 12 } })",
       {"marker 12 @1"}},
      {"kind: Event event { type: Heartbeat }", {}},
      {"kind: Request request { type: Ping }", {}},
  };
  for (const auto& [message, events] : cases) {
    service.Say(message);
    // This marks the end of a case. An event too many would come before it and fail the
    // comparison, so cases without events need no waiting for a timeout.
    service.Say(R"(kind: Event event { type: LogMessage log_message { text: "end" } })");
    for (const std::string& event : events) EXPECT_EQ(client.Poll(), event) << message;
    EXPECT_EQ(client.Poll(), "log 0 end") << message;
  }

  uint64_t size = 0;
  VESK_POINT_MAPPING points[4];
  // The first call has no room and writes the size it needs, 68 bytes, which the second call then
  // passes back in. The point left is id 2, the second one, with the coordinates 4, 5, 6, hence z
  // = 6.
  EXPECT_EQ(client.connection->GetPointMapping(points, &size), eVeskRS_InsufficientBuffer);
  EXPECT_EQ(size, 64 + 4) << "one point was removed";
  EXPECT_EQ(client.connection->GetPointMapping(points, &size), eVeskRS_Success);
  EXPECT_EQ(points->ids[0], 2u);
  EXPECT_EQ(points->points[0].z, 6);
}

TEST_F(LoggedIn, PassesOverEventsThatItDoesNotKnow) {
  // An event of type 499 about camera A, which the schema of the test can't write either.
  service.Send(1, std::string("\x08\x66\x22\x03\x08\xf3\x03\x2a\x01\x41", 10));
  service.Say(R"(kind: Event event { type: LogMessage log_message { text: "end" } })");
  // The next event is already the log message: the unknown one was passed over without a failure,
  // and the connection still works.
  EXPECT_EQ(client.Poll(), "log 0 end");
}

TEST_F(LoggedIn, SendsNothingThatTheServiceWouldHangUpOn) {
  // One byte more than 1 MiB, which is 1048577.
  const std::string words((1 << 20) + 1, 'x');
  VESK_VARIANT text{};
  text.type = eVeskValueType_String;
  text.string = words.c_str();
  EXPECT_EQ(FailureOf([&] { client.connection->SaveConfigValue("k", text); }), "InvalidArgument");
  // Metadata is accepted only before the connection opens, so this takes a client of its own that
  // has never been opened.
  EXPECT_EQ(Client().connection->SetMetadata('"' + words + '"'), eVeskRS_InvalidArgument);
  client.connection->RequestConfigValue("k");
  // The next thing heard is the small request. So neither of the long texts was sent, and the
  // connection has survived.
  EXPECT_THAT(service.Hear(), HasSubstr("type: Config"));
}

TEST_F(LoggedIn, SendsRequests) {
  VeskConnection& connection = *client.connection;
  VeskDevice* const camera = connection.FindDevice(2);
  // The list of hints has no count and ends at the null pointer.
  const char* const hints[] = {"one", "two", nullptr};
  VESK_VARIANT number{}, text{}, unknown{};
  number.type = eVeskValueType_Float;
  number.float32 = 0.5;
  text.type = eVeskValueType_String;
  text.string = "words";
  unknown.type = static_cast<eVeskValueType>(7);
  VESK_TELEMETRY_DATA telemetry{1, 2, 3, 4, "five", 6, "seven", 0};

  // Each case starts from the state that the ones before have left. Setting 0xC and clearing 0x4
  // gives 12, as setting wins over clearing; clearing 0x4 for the camera then gives 12 - 4 = 8.
  // Asking for the mode is a policy request that changes nothing. Subscriptions are sent as the
  // full list each time, so adding B names A as well, and an unknown serial leaves the list as it
  // was.
  const std::pair<std::function<void()>, const char*> cases[] = {
      {[&] { connection.RequestConfigValue("k"); }, R"(Config # config_query { keys: "k" })"},
      {[&] { connection.SaveConfigValue("k", number); },
       R"(ConfigChange # config_change { settings { key: "k" value { float_value: 0.5 } } })"},
      {[&] { connection.SaveConfigValue("k", text); },
       R"(ConfigChange # config_change { settings { key: "k" value { string_value: "words" } } })"},
      {[&] { connection.SaveConfigValue("k", unknown); },
       R"(ConfigChange # config_change { settings { key: "k" value { } } })"},
      {[&] { connection.SetPolicyFlags(nullptr, 0xC, 0x4, true); },
       "Policy # policy: 12 policy_set: 12 policy_clear: 4"},
      {[&] { connection.SetPolicyFlags(camera, 0, 0x4, true); },
       "Policy # policy: 8 policy_set: 0 policy_clear: 4 } device_serial: \"B\""},
      {[&] { connection.GetTrackingMode(nullptr); }, "Policy # policy: 8 policy_set: 0 policy_clear: 0"},
      {[&] { connection.SetPause(true); }, "Pipeline pipeline_action: Pause"},
      {[&] { connection.SetClassifierThresholds(camera, 0.25, 1); },
       "ClassifierThresholds # classifier_thresholds { init_threshold: 0.25 kill_threshold: 1 } } "
       "device_serial: \"B\""},
      {[&] { connection.SetDeviceHints(nullptr, hints); },
       R"(DeviceHints # device_hints: "one" device_hints: "two")"},
      {[&] { connection.TelemetryProfiling(telemetry); },
       R"(TelemetryProfiling # telemetry { value_1: 1 value_2: 2 value_3: 3 value_4: 4 text_5: "five" value_6: 6 text_7: "seven" })"},
      {[&] { connection.SubscribeEvents("B"); },
       R"(SubscribedEvents # subscribed_devices: "A" subscribed_devices: "B")"},
      {[&] { connection.UnsubscribeEvents("A"); }, R"(SubscribedEvents # subscribed_devices: "B")"},
      {[&] { connection.SetPrimaryDevice("A", true); }, R"(SubscribedEvents # subscribed_devices: "A")"},
      {[&] { connection.SubscribeEvents("unknown"); }, R"(SubscribedEvents # subscribed_devices: "A")"},
  };
  // Numbers go on from the login (1) and the device request (2). A case without "#", such as the
  // pause, carries no number and doesn't use one up.
  int id = 3;
  for (const auto& [request, sent] : cases) {
    request();
    std::string expected = fmt::format("kind: Request request {{ type: {} }}", sent);
    if (const size_t hash = expected.find('#'); hash != std::string::npos)
      expected.replace(hash, 1, fmt::format("client_id: 7 request_number: {}", id++));
    // Such a case closes the request itself before it names the device, so the " }" that the
    // format has added at the end is two characters too many.
    if (expected.find("} device_serial") != std::string::npos) expected.resize(expected.size() - 2);
    EXPECT_EQ(service.Hear(), expected);
  }
  // FindDevice has handed out a reference, which the caller gives back.
  camera->Release();

  EXPECT_EQ(FailureOf([&] { connection.SetPrimaryDevice("unknown", false); }), "CannotOpenDevice");
  EXPECT_EQ(FailureOf([&] { connection.SetClassifierThresholds(nullptr, NAN, 0); }), "InvalidArgument");
  // The pause in the cases above went through because policy 8 had been asked for. With 8 cleared,
  // the same call fails.
  connection.SetPolicyFlags(nullptr, 0, 8, true);
  EXPECT_EQ(FailureOf([&] { connection.SetPause(true); }), "InvalidArgument");
}

TEST_F(LoggedIn, GetsImagesOnlyWhenItWantsThem) {
  // Nobody has asked for images yet and the service hasn't confirmed policy 2, so this one is
  // dropped without an event. The same message after the answer does arrive.
  ImageMessage().Send(service);
  service.Say("kind: Response response { type: Policy result: 0 policy: 2 }");
  EXPECT_EQ(client.Poll(), "policy 2");
  EXPECT_EQ(client.Poll(), "mode 0") << "known from now on";
  ImageMessage().Send(service);
  EXPECT_EQ(client.Poll(), "event 265 @1");

  // An application that didn't poll for long gets the next image and not the old ones, but all other news.
  ImageMessage().Send(service);
  service.Say(R"(kind: Event device_serial: "A" event { type: Frame frame { frame_id: 3 } })");
  service.Say(R"(kind: Event event { type: LogMessage log_message { text: "news" } })");
  ImageMessage().Send(service);
  std::this_thread::sleep_for(std::chrono::milliseconds(2100));
  // Of the two images and the frame that wait, a single image comes out, while the log message
  // sent between them is kept and follows. After 2.1 s without a poll the client also sends one
  // ping and doesn't make up for the seconds it has missed.
  EXPECT_EQ(client.Poll(0), "event 265 @1") << "all of its parts wait";
  EXPECT_THAT(service.Hear(), HasSubstr("type: Ping")) << "one for all the seconds";
  EXPECT_EQ(client.Poll(10), "log 0 news");
  EXPECT_EQ(client.Poll(10), "none");
}

TEST_F(LoggedIn, SurvivesDamagedMessages) {
  const char* const messages[] = {
      R"(kind: Event event { type: Device devices { devices { serial_number: "A" baseline: 64 info_value_c: 1e30
           camera_count: 2 image_width: 640 image_height: 480 calibration { type: 3 data: "{}" }
           transform_translation { x: 1 y: 2 } extrinsics { extrinsics { } } } } })",
      R"(kind: Event device_serial: "A" event { type: Frame frame { frame_id: 3 timestamp: 100 hands { id: 1 }
           pointables { id: 11 hand_id: 1 kind: Finger } device_frame_rate: 90 devices { serial_number: "B" } } })",
      R"(kind: Event event { type: PointMapping point_mapping { frame_id: 6 timestamp: 1 point_ids: [4, 2]
           point_coordinates: [1, 2, 3, 4, 5, 6] components_per_point: 3 points_per_id: 1 } })",
      R"(kind: Response response { type: Heartbeat result: 0 heartbeat { timestamp: 5 ping { timestamp: 4 } } })",
      R"(kind: Response response { type: Config result: 0 config { settings { key: "k" value { bool_value: true } } } })",
      R"(kind: Event event { type: LogMessages log_messages { messages { severity: 1 text: "one" } } })",
  };
  // The fixed seed makes the damage the same in each run, so a failure can be repeated.
  std::mt19937 random(1);
  const WireText wire;
  for (int round = 0; round < 300; ++round) {
    for (const char* const message : messages) {
      std::string bytes = wire.Encode(message);
      // Up to three bytes change, as a position may be hit twice. One message in four or so is
      // also cut, possibly down to nothing.
      for (int i = 0; i < 3; ++i) bytes[random() % bytes.size()] = static_cast<char>(random());
      if (random() % 4 == 0) bytes.resize(random() % bytes.size());
      service.Send(1, bytes);
    }
    service.Say(R"(kind: Event event { type: LogMessage log_message { text: "end" } })");
    std::string event;
    // Damaged messages may bring events or failures, and these are passed over. The loop also ends
    // at "none" and "lost", so that a session which didn't survive fails the check instead of
    // polling forever.
    do event = client.Poll();
    while (event != "log 0 end" && event != "none" && event != "lost");
    ASSERT_EQ(event, "log 0 end");
  }
}

TEST_F(LoggedIn, NoticesAtOnceThatTheServiceHasGone) {
  EXPECT_EQ(client.connection->GetConnectionStatus(), eVeskConnectionStatus_Connected);
  // The service stops in another thread, so that the loss can reach a poll that is already
  // waiting. A client that noticed it only at its timeout would take a minute.
  std::thread stopping([this] { service.Stop(); });
  EXPECT_EQ(client.Poll(60000), "lost");
  stopping.join();
  EXPECT_EQ(client.connection->GetConnectionStatus(), eVeskConnectionStatus_NotConnected);
  EXPECT_EQ(FailureOf([&] { client.connection->SetPause(true); }), "NotConnected");
  EXPECT_EQ(client.Poll(20), "none");

  // The client comes back by itself, without another call of OpenConnection.
  service.Start();
  EXPECT_EQ(client.Poll(), "connection 5");
  client.connection->OpenConnection();
  VESK_VERSION version;
  // Opening an open connection must not begin a new login. If it did, the version of the service
  // could be unknown again at this moment.
  EXPECT_EQ(client.connection->GetVersion(eVeskVersionPart_ServerLibrary, &version), eVeskRS_Success)
      << "it was open already";
  client.connection->CloseConnection();
  // After a close, a poll fails at once. That differs from a lost connection, where it waits and
  // reports "none" while the client keeps trying.
  EXPECT_EQ(client.Poll(), "NotConnected");
  client.connection->OpenConnection();
  EXPECT_EQ(client.Poll(), "connection 5");
}

TEST(VeskSession, LogsInAsTheApplicationWants) {
  Service service;
  Client client(eVeskClientCapability_FiducialTracking);
  // A long text, to see that the login carries the metadata uncut.
  const std::string notes(20000, 'x');
  EXPECT_EQ(client.connection->SetMetadata("{\"notes\": \"" + notes + "\"}"), eVeskRS_Success);
  // The calls fail because there is no connection, yet the wishes are kept. After the login they
  // go out together as policy 2 | 4 = 6, where just the 2 is named as set.
  EXPECT_EQ(FailureOf([&] { client.connection->SetPolicyFlags(nullptr, 2, 0, true); }), "NotConnected");
  EXPECT_EQ(FailureOf([&] { client.connection->SetPolicyFlags(nullptr, 4, 0, true); }), "NotConnected");
  EXPECT_EQ(client.Poll(), "NotConnected");

  client.connection->OpenConnection();
  EXPECT_EQ(client.connection->SetMetadata("{}"), eVeskRS_Unsupported);
  // The client has been opened, but nobody listens yet. In this state metadata can no longer be
  // changed, and the version is unknown until a login has been answered.
  EXPECT_EQ(client.Poll(30), "none");
  VESK_VERSION version{};
  EXPECT_EQ(client.connection->GetVersion(eVeskVersionPart_ServerLibrary, &version),
            eVeskRS_HandshakeIncomplete);
  service.Start();
  EXPECT_EQ(client.Poll(), "connection 5");
  EXPECT_EQ(client.connection->GetVersion(eVeskVersionPart_ServerLibrary, &version), eVeskRS_Success);
  EXPECT_THAT((std::vector<int>{version.major, version.minor, version.patch}), ElementsAre(6, 2, 1));

  const std::string login = service.Hear();
  EXPECT_THAT(login, HasSubstr("client_value_a: 9999 client_value_b: 111 client_kind: \"vesk_client\" "
                               "app_name: \"client_session_test\" protocol_version: \"3.1.0\" "
                               "software_version: \"6.2.0\""));
  EXPECT_THAT(login, HasSubstr("capabilities: 2 ping {"));
  EXPECT_THAT(login, HasSubstr(notes));
  EXPECT_THAT(login, HasSubstr("origin: VeskLegacy"));
  // The kept policy goes out ahead of the device request and therefore takes number 2, which the
  // device request has when nothing was wanted.
  EXPECT_THAT(service.Hear(), HasSubstr("request_number: 2 policy: 6 policy_set: 2 policy_clear: 0"));
  EXPECT_THAT(service.Hear(), HasSubstr("type: Device"));
}

TEST(VeskSession, TellsWhyItWasRefused) {
  Service service(R"(kind: Response response { type: Authenticate result: -1
                     authenticate { client_id: 7 protocol_version: "2.x" } })");
  service.Start();
  Client client;
  client.connection->OpenConnection();
  // The client tries again after a refusal, and each attempt reports the failure first and then
  // the reason as a log message.
  for (int twice = 0; twice < 2; ++twice) {
    EXPECT_EQ(client.Poll(), "ProtocolError");
    EXPECT_EQ(client.Poll(),
              "log 1 The authentication failed. Client and server protocol versions are not compatible. \n"
              "Server protocol version:2.x\nClient protocol version:3.1.0");
  }
  // This answer succeeds but has no client id, which is a failure of its own. The running client
  // picks up each new answer with its next attempt, without being reopened.
  service.AnswerLogins("kind: Response response { type: Authenticate result: 0 authenticate { } }");
  EXPECT_EQ(client.Poll(), "InvalidClientID");
  service.AnswerLogins(Service::kWelcome);
  EXPECT_EQ(client.Poll(), "connection 5");
}

TEST(VeskSession, TellsOfTheConnectionBeforeItsLoss) {
  Service service;
  // The answer and the hang-up arrive almost together. The client still has to report the
  // connection before the loss, and again for each of its own reconnections.
  service.hangs_up = true;
  service.Start();
  Client client;
  client.connection->OpenConnection();
  for (int i = 0; i < 5; ++i) {
    EXPECT_EQ(client.Poll(), "connection 5");
    EXPECT_EQ(client.Poll(), "lost");
  }
}

/// The service hears last what was wanted last, whatever the moment.
TEST(VeskSession, BeginsWithWhatIsWantedByThen) {
  for (const bool images : {true, false}) {
    Service service("");  // lets logins wait
    service.Start();
    Client client;
    const auto want_images = [&](bool wanted) {
      EXPECT_EQ(FailureOf([&] {
                  client.connection->SetPolicyFlags(nullptr, wanted ? 2 : 0, wanted ? 0 : 2, true);
                }),
                "NotConnected");
    };
    // The opposite wish comes first, before the connection opens, and is taken back while the
    // login waits for its answer. What the service hears must follow the second wish.
    want_images(!images);
    client.connection->OpenConnection();
    EXPECT_EQ(client.Poll(20), "none");
    EXPECT_THAT(service.Hear(), HasSubstr("type: Authenticate"));
    want_images(images);
    service.Say(Service::kWelcome);
    EXPECT_EQ(client.Poll(), "connection 5");
    // Without images there is nothing to ask for, so the device request comes directly after the
    // login. A leftover of the first wish would be heard in its place and fail the check below.
    if (images) {
      EXPECT_THAT(service.Hear(), HasSubstr("policy_set: 2 policy_clear: 0"));
    }
    EXPECT_THAT(service.Hear(), HasSubstr("type: Device "));
  }
}

TEST_F(LoggedIn, PausesOnlyWhereTheServiceLetsIt) {
  VeskConnection& connection = *client.connection;
  // As long as the service hasn't stated its policy, the client's own wish for 8 is enough to
  // pause.
  connection.SetPolicyFlags(nullptr, 8, 0, true);
  EXPECT_EQ(FailureOf([&] { connection.SetPause(true); }), "") << "the service hasn't told yet";
  // Once the service has answered, its word counts: after policy 0 the pause is refused even
  // though 8 is asked for again, and after policy 8 it is allowed.
  for (const auto& [policy, failure] : {std::pair("0", "InvalidArgument"), {"8", ""}}) {
    service.Say(fmt::format("kind: Response response {{ type: Policy result: 0 policy: {} }}", policy));
    while (client.Poll() != fmt::format("policy {}", policy)) continue;
    connection.SetPolicyFlags(nullptr, 8, 0, true);
    EXPECT_EQ(FailureOf([&] { connection.SetPause(true); }), failure);
  }
}

/// Each device's last mode goes with the time when it was told: the service knows which are outdated.
TEST(VeskSession, TellsARestartedServiceWhatItMayNotKnow) {
  Service service;
  service.Start();
  Client client(eVeskClientCapability_MultiDeviceAware);
  VeskConnection& connection = *client.connection;
  connection.OpenConnection();
  EXPECT_EQ(client.Poll(), "connection 5");
  service.Say(kTwoCameras);
  EXPECT_EQ(client.Poll(), "device 1 status 1 @1");
  VeskDevice* const a = connection.FindDevice(1);
  VeskDevice* const b = connection.FindDevice(2);
  // Drops what was heard until a message contains the text, and returns that message from there
  // on.
  const auto hear = [&service](const char* what) {
    std::string heard;
    while (heard.find(what) == std::string::npos) heard = service.Hear();
    return heard.substr(heard.find(what));
  };
  // Waits for the loss before starting again, so that the new connection can't be mistaken for the
  // old one. Ends with the login taken out of the queue, so the next thing heard is what the
  // client repeats.
  const auto restart = [&] {
    service.Stop();
    while (client.Poll() != "lost") continue;
    service.Start();
    EXPECT_EQ(client.Poll(), "connection 5");
    hear("type: Authenticate");
  };

  connection.SubscribeEvents("A");
  connection.SetPolicyFlags(nullptr, 2, 0, true);
  connection.SetPolicyFlags(b, 0, 2, true);
  connection.SetPolicyFlags(nullptr, 4, 0x100, true);
  VeskDevice::State state;
  state.serial = "C";
  // A device that the connection doesn't list. Requests for it still carry its serial, and its
  // mode has to be repeated like the others.
  const auto foreign = Reference<VeskDevice>::Adopt(new VeskDevice(9, state));
  for (VeskDevice* const device : {a, b, &*foreign}) {
    // Two opposite modes for each device, of which the second must be the one repeated.
    connection.SetPolicyFlags(device, 4, 0x100, true);
    connection.SetPolicyFlags(device, 0x100, 4, true);
    connection.SetClassifierThresholds(device, 0, 1);
  }
  // The service reports 4, the mode that was given up. This must not replace the last wish: after
  // the restart the client still asks for 0x100.
  service.Say("kind: Response response { type: Policy result: 0 policy: 4 }");
  while (client.Poll() != "policy 4") continue;
  // Waits for the last request of the loop, so that nothing from before the restart is left in the
  // queue.
  hear("kill_threshold: 1 } } device_serial: \"C\"");

  restart();
  connection.SubscribeEvents("A");
  // 258 is 0x100 | 2. The modes of the three devices come first, then the device request. The wish
  // for images from A follows only after the new subscription.
  const std::string mode = "policy: 258 policy_set: 256 policy_clear: 4 } device_serial: ";
  for (const std::string& request : {mode + "\"A\"", mode + "\"B\"", mode + "\"C\"",
                                     std::string("type: Device "), std::string("subscribed_devices: \"A\""),
                                     std::string("policy_set: 2 policy_clear: 0 } device_serial: \"A\"")})
    EXPECT_THAT(service.Hear(), HasSubstr(request));

  // A mode without a name is for the devices that the application had by then, which the service keeps, or
  // else for the next one.
  const auto repeated = [&] {
    restart();
    std::string requests;
    while (requests.find("type: Device ") == std::string::npos) requests += service.Hear();
    return requests;
  };
  service.Say(kTwoCameras);
  EXPECT_EQ(client.Poll(), "device 1 status 1 @1");
  // Given while A is subscribed, this mode belongs to A. It clears 0x104 = 260, and that number
  // shows whether it is wrongly repeated without a name. The next mode is given with no device
  // subscribed and so waits for one to come.
  connection.SetPolicyFlags(nullptr, 0, 0x104, true);
  connection.UnsubscribeEvents("A");
  connection.SetPolicyFlags(nullptr, 4, 0x100, true);
  // The "kind" of the next message directly behind the brace proves that no device_serial follows,
  // so the mode is meant for no particular device.
  const auto next_one = HasSubstr("policy_set: 4 policy_clear: 256 }kind");
  EXPECT_THAT(repeated(), AllOf(next_one, Not(HasSubstr("policy_clear: 260"))));
  connection.SubscribeEvents("B");  // which the service doesn't list
  EXPECT_THAT(repeated(), next_one);

  service.Say(kTwoCameras);
  EXPECT_EQ(client.Poll(), "device 1 status 1 @1");
  // Now A is both listed and subscribed, so the waiting mode has found its device. It must not be
  // repeated after that, even though A is unsubscribed again.
  connection.SubscribeEvents("A");
  connection.UnsubscribeEvents("A");
  EXPECT_THAT(repeated(), Not(HasSubstr("policy_set: 4")));
  a->Release();
  b->Release();
}

TEST_F(LoggedIn, RepeatsAModeOfTheLastSecondForTheCameraThatGotIt) {
  const auto restart = [this] {
    // A frame from B tells the client which camera the service has chosen. That has to be known
    // before the stop, as the mode was given without a name and is repeated with this one's
    // serial.
    service.Say(R"(kind: Event device_serial: "B" event { type: Frame frame { frame_id: 3 } })");
    while (client.Poll() != "frame 3 hands 0 @2") continue;  // the service has chosen this one
    service.Stop();
    EXPECT_EQ(client.Poll(), "lost");
    service.Start();
    EXPECT_EQ(client.Poll(), "connection 5");
    while (service.Hear().find("type: Authenticate") == std::string::npos) continue;
    return service.Hear();
  };
  client.connection->SetPolicyFlags(nullptr, 4, 0x100, true);
  // Taken right after the call. The repeated request has to carry the time of the wish, so its
  // timestamp can't be later than this; the time of the repetition would be.
  const int64_t told = GetNowMicroseconds();
  service.Say(kTwoCameras);  // while nobody knows yet which of them it is for
  const std::string repeated = restart();
  EXPECT_THAT(repeated, HasSubstr("policy_clear: 256 } device_serial: \"B\""));
  // 11 is the length of "timestamp: ", and stoll stops behind the digits.
  EXPECT_LE(std::stoll(repeated.substr(repeated.find("timestamp: ") + 11)), told);

  service.Say(kTwoCameras);
  // The mode is now more than a second old and isn't repeated, so the device request comes first
  // after the login.
  std::this_thread::sleep_for(std::chrono::milliseconds(1100));
  EXPECT_THAT(restart(), HasSubstr("type: Device "));
}

/// An application that doesn't tell devices apart hears of a mode exactly when it's another one, or that of a
/// device which has just come.
TEST_F(LoggedIn, TellsOfAnotherMode) {
  // Expects the policy event as the very next one. A needless mode event left over from the call
  // before would be polled here and fail.
  const auto say = [this](const char* policy) {
    service.Say(fmt::format("kind: Response response {{ type: Policy result: 0 policy: {} }}", policy));
    EXPECT_EQ(client.Poll(), fmt::format("policy {}", policy));
  };
  // In these tests policy 4 reads as mode 1, 0x104 as mode 2 and 0 as mode 0.
  say("4");
  EXPECT_EQ(client.Poll(), "mode 1");
  service.Say(R"(kind: Event device_serial: "B" event { type: Frame frame { frame_id: 3 } })");
  EXPECT_EQ(client.Poll(), "frame 3 hands 0 @2") << "the service has chosen another device";
  say("4");
  say("0");
  EXPECT_EQ(client.Poll(), "mode 0");
  // Having asked for the mode, the application is told the answer even though it is the same as
  // before.
  client.connection->GetTrackingMode(nullptr);
  say("0");
  EXPECT_EQ(client.Poll(), "mode 0");
  service.Say("kind: Response response { type: Device result: 0 }");
  while (client.Poll() != "device 2 gone @2") continue;
  // Camera A returns as a new device with id 3 instead of its former 1. The unchanged mode 0 is
  // therefore told once more.
  service.Say(kFirstCamera);
  EXPECT_EQ(client.Poll(), "device 3 status 1 @3");
  say("0");
  EXPECT_EQ(client.Poll(), "mode 0");
}

/// To those that tell devices apart, a null device is the primary one.
TEST(VeskSession, NamesThePrimaryDevice) {
  Service service;
  service.Start();
  Client client(eVeskClientCapability_MultiDeviceAware);
  VeskConnection& connection = *client.connection;
  connection.OpenConnection();
  EXPECT_EQ(client.Poll(), "connection 5");
  service.Say(kTwoCameras);
  EXPECT_EQ(client.Poll(), "device 1 status 1 @1");
  // An empty list, with nothing but its end. The request is still sent.
  const char* const hints[] = {nullptr};
  const auto ask = [&] {
    // Four calls with a null device, and each sends one request, so the loops below listen four
    // times.
    connection.SetPolicyFlags(nullptr, 4, 0, true);
    connection.GetTrackingMode(nullptr);
    connection.SetClassifierThresholds(nullptr, 0, 1);
    connection.SetDeviceHints(nullptr, hints);
  };
  for (int i = 0; i < 2; ++i) service.Hear();  // the login and what follows it
  ask();
  for (int i = 0; i < 4; ++i) EXPECT_THAT(service.Hear(), testing::Not(HasSubstr("device_serial")));
  // The choice of a primary device is itself sent to the service. That request is taken out of the
  // queue before the four calls are repeated, now with the serial of B.
  connection.SetPrimaryDevice("B", false);
  service.Hear();
  ask();
  for (int i = 0; i < 4; ++i) EXPECT_THAT(service.Hear(), HasSubstr("device_serial: \"B\""));
}

}  // namespace
}  // namespace vesk
