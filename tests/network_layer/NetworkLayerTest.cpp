/*
 * Runs a real network layer on real sockets, between test clients and a client layer that takes
 * notes. Requests are checked by the notes they leave, news by the frames that reach the clients.
 * Several tests are about load: clients that don't read, read slowly, send too much or vanish must
 * not hold up the others. The last ones cover starting on occupied ports or names, failing, and
 * stopping under traffic.
 */
#include <gmock/gmock.h>

#include <asio/read.hpp>
#include <asio/write.hpp>
#include <thread>

#include "Calibration/KbRad4.h"
#include "Client.h"
#include "FakeClientLayer.h"
#include "VeskProtocol/FlatbufferConversions.h"
#include "VeskProtocol/ImageLayout.h"
#include "network_layer/NetworkLayer.h"
#include "support/WaitUntil.h"
#include "transport/server/TCPAsioServer.h"

namespace vesk {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using Request = Message::Request;

const auto kFresh = FreshEvent::Clock::now() + 1h;  // however slow the test is

// The order of the members matters: the network layer uses those above it, so it is made last and
// destroyed first. It starts in the constructor's body, when everything is there, with no TCP
// servers and just the local one.
struct Service {
  Service() { network.start({}, server); }

  // Builds the news in place and queues it; the network layer fetches it on its own, so the call
  // doesn't wait for delivery.
  template <class News, class... Arguments>
  void tell(Arguments&&... arguments) {
    layer.news.push(std::make_shared<const News>(std::forward<Arguments>(arguments)...));
  }

  ykt::net::SocketDirectory directory;
  FakeClientLayer layer;
  std::shared_ptr<ykt::net::Server> server =
      std::make_shared<ykt::net::LocalAsioServer>(ykt::net::startedContext(), "service", true);
  NetworkLayer network{layer, nullptr};
};

Request requestOf(Request::RequestType type) {
  Request request;
  request.set_type(type);
  return request;
}

std::shared_ptr<const Calibration> twoCameras() {
  qm::KbRad4Camera camera{{200, 200, 160, 120, 0, {0.2F, 0.1F, 0, 0}}};
  camera.width = 320;
  camera.height = 240;
  // Copied once the size is set, so the two cameras differ in their position alone.
  qm::KbRad4Camera second = camera;
  second.translation = {-0.064F, 0, 0};
  return std::make_shared<qm::KbRad4>(std::vector{camera, second});
}

// The frame number 7 and the 3 in the palm's position are what SendsNews looks for.
TrackingEvent oneHand() {
  TrackingResult result;
  result.event().info.frame_id = 7;
  result.event().hand_count = 1;
  result.hands()[0].palm.position = {1, 2, 3};
  return {0, result, 90, {}, kFresh};
}

// Both pictures lie in one matrix, the second below the first. Rows are filled with their number
// modulo 251, so with a height of 240 the second picture starts with 240 instead of 0, and swapped
// or shifted pictures are noticed.
ImageEvent images(int width, int height) {
  cv::Mat pixels(2 * height, width, CV_8U);
  for (int row = 0; row < pixels.rows; ++row) pixels.row(row).setTo(row % 251);
  return {0, {12, 3456, false}, pixels, GenerateUndistortionTable(nullptr, true), twoCameras(), kFresh};
}

TEST(NetworkLayer, ServesClientsOfEveryVersion) {
  // Version, result, and whether the client gets calibrations in events and in the device list. A
  // client that is too new is refused with an error but still served like a new one; versions that
  // can't be read, by a missing part or a number too large, are served like old ones.
  const std::tuple<const char*, Message::ResultCode, bool> cases[]{
      {"3.0.9", Message::Success, false},  {"3.1.0", Message::Success, true},
      {"3.7.2-a", Message::Success, true}, {"4.0.0", Message::Error, true},
      {"3.1", Message::Error, false},      {"99999999999.0.0", Message::Error, false}};
  DeviceInfo device;
  device.serial_number = "A";
  // Expected to arrive as 0.
  device.baseline = -1;
  device.camera_count = 2;
  device.calibration = twoCameras();
  device.camera_extrinsics = {Matrix4::Identity()};  // the second is missing
  device.origin_device_transform = Matrix4::Identity();
  DeviceInfo uncalibrated;

  for (const auto& [version, result, calibrated] : cases) {
    // A new service for each case, so the client's number is 1 every time.
    Service service;
    Client client;
    Request request = requestOf(Request::Authenticate);
    auto* authenticate = request.mutable_authenticate();
    authenticate->set_protocol_version(version);
    authenticate->set_capabilities(Message::FiducialTracking);
    authenticate->set_metadata(R"({"headset_name": "Vesk One"})");
    authenticate->set_origin(Message::CamZero);
    authenticate->mutable_ping()->set_timestamp(5);
    client.send(request);

    const Message::Response answer = client.nextMessage().response();
    EXPECT_EQ(answer.type(), Message::Response::Authenticate);
    EXPECT_EQ(answer.result(), result) << version;
    EXPECT_EQ(answer.authenticate().client_id(), 1);
    EXPECT_EQ(answer.authenticate().protocol_version(), "3.1.0");
    EXPECT_EQ(answer.authenticate().heartbeat().ping().timestamp(), 5);
    // One login leaves four notes in this order. The markers come from the capabilities, the
    // camera from the origin, and the name from the metadata.
    EXPECT_THAT(service.layer.diary.first(4), ElementsAre("1 connected markers camera", "1 headset Vesk One",
                                                          "1 devices", "1 policy +0 -0 all"));

    // Has no calibration, so it must not lead to a message. The next thing to arrive is the
    // calibration of A for newer clients, and the device list for the others.
    service.tell<ClientCalibEvent>(std::vector{1}, CalibEvent(0, nullptr), "B");
    service.tell<ClientCalibEvent>(std::vector{1}, CalibEvent(0, device.calibration), "A");
    service.tell<ClientDeviceList>(1, std::vector{device, uncalibrated});
    if (calibrated) {
      EXPECT_EQ(client.nextMessage().event().type(), Message::Event::Calibration) << version;
    }
    const Message::DeviceList list = client.nextMessage().event().devices();
    ASSERT_EQ(list.devices_size(), 2) << version;
    EXPECT_EQ(list.devices(0).baseline(), 0);
    EXPECT_EQ(list.devices(0).has_calibration(), calibrated);
    EXPECT_EQ(list.devices(0).extrinsics().extrinsics_size(), calibrated ? 1 : 0);
    EXPECT_FALSE(list.devices(1).has_calibration());
  }
}

// Nobody logs in here: requests are passed on under the client's number even so.
TEST(NetworkLayer, PassesRequestsOn) {
  Service service;
  Client client;
  Request policy = requestOf(Request::Policy);
  policy.set_policy(3);
  // Flags to set without flags to clear don't make the newer kind of request, so this one is noted
  // as "legacy policy 3".
  policy.set_policy_set(4);
  client.send(policy);
  // With both fields present the newer kind wins, although the old field is still filled in.
  policy.set_policy_clear(2);
  client.send(policy, "A");
  // The ping's time is taken as the time of the request, which the notes show as "long ago".
  policy.mutable_ping()->set_timestamp(kLongAgo);
  client.send(policy, "A");
  client.send(requestOf(Request::Device));
  // Without an action this asks for a pause.
  Request pause = requestOf(Request::Pipeline);
  client.send(pause);
  pause.set_pipeline_action(Message::Resume);
  client.send(pause);
  // None of these may leave a note, or the list below would shift.
  for (const char* undefined : {"\x08\x64\x12\x06\x08\xdb\x01\xd8\x0d\x03",  // a pause action
                                "\x08\x64\x12\x03\x08\xe8\x01",              // a request
                                "\x08\x64"})                                 // one without content
    client.sendBytes(undefined);
  client.send(requestOf(Request::PauseResume));  // isn't the one for that
  Request subscription = requestOf(Request::SubscribedEvents);
  subscription.add_subscribed_devices("B");
  subscription.add_subscribed_devices("A");
  client.send(subscription);
  Request hints = requestOf(Request::DeviceHints);
  hints.add_device_hints("fast");
  client.send(hints, "A");
  Request thresholds = requestOf(Request::ClassifierThresholds);
  // The other threshold isn't set and is noted as 0.
  thresholds.mutable_classifier_thresholds()->set_init_threshold(0.5F);
  client.send(thresholds);
  EXPECT_THAT(service.layer.diary.first(9),
              ElementsAre("1 legacy policy 3", "1 policy +4 -2 A", "1 policy +4 -2 A long ago", "1 devices",
                          "1 pause true", "1 pause false", "1 subscribe B,A", "1 hints A fast",
                          "1 thresholds all 0.5 0"));
}

TEST(NetworkLayer, SendsNews) {
  Service service;
  Client client;
  // There is no client 99. Its number must not keep the news from the one that exists.
  const std::vector clients{client.authenticate("3.1.0"), 99};
  service.tell<ClientTrackingEvent>(clients, oneHand(), "A");
  Message::Message message = client.nextMessage();
  EXPECT_EQ(message.device_serial(), "A");
  EXPECT_EQ(message.event().frame().frame_id(), 7);
  EXPECT_EQ(message.event().frame().hands(0).palm().position().z(), 3);

  // Values differ from field to field, so that mixed-up ones are noticed.
  const ImuSample sample{1, 2, {1, 2, 3}, {4, 5, 6}, 7};
  service.tell<ClientIMUEvent>(clients, IMUEvent(0, sample, kFresh), "A");
  const Message::IMUReading reading = client.nextMessage().event().imu_reading();
  EXPECT_EQ(reading.device_timestamp(), 2);
  EXPECT_EQ(reading.accelerometer().x(), 1);
  EXPECT_EQ(reading.gyroscope().z(), 6);
  EXPECT_EQ(reading.temperature(), 7);

  service.tell<ClientHeadPoseEvent>(
      clients, HeadPoseEvent(0, {5, {1, 2, 3}, {4, 5, 6, 7}, {8, 9, 10}, {11, 12, 13}}, {}, kFresh), "A");
  const Message::HeadPose pose = client.nextMessage().event().head_pose();
  EXPECT_EQ(pose.head_orientation().w(), 7);
  EXPECT_EQ(pose.vector_5().x(), 11);

  const qm::fiducial::Data marker{3, 4, 0.5, {1, 2, 3, 4}, {5, 6, 7}};
  service.tell<ClientFiducialEvent>(clients, FiducialEvent(0, {marker, marker}, {}, kFresh), "A");
  // Two markers in one event make two messages, and neither names the device.
  for (int i = 0; i < 2; ++i) {
    message = client.nextMessage();
    EXPECT_FALSE(message.has_device_serial());
    EXPECT_EQ(message.event().fiducial_update().marker_id(), 3);
    EXPECT_EQ(message.event().fiducial_update().rotation().w(), 4);
    EXPECT_EQ(message.event().fiducial_update().translation().y(), 6);
  }

  service.tell<ClientDeviceTemperature>(clients, 2U, std::vector{30.0F, 31.0F}, "A");
  message = client.nextMessage();
  EXPECT_EQ(message.device_serial(), "A");
  EXPECT_EQ(message.response().device_temperature().temperatures(1), 31);

  service.tell<ClientPolicyFlags>(clients[0], 6U, "A");
  message = client.nextMessage();
  EXPECT_EQ(message.device_serial(), "A");
  EXPECT_EQ(message.response().policy(), 6);
}

// An image comes as seven frames: a header, two pictures, two halves of the undistortion table, a
// description, and an empty frame that marks the end.
TEST(NetworkLayer, SendsImagesInParts) {
  Service service;
  const ImageEvent event = images(320, 240);
  for (const char* version : {"3.0.9", "3.1.0"}) {
    Client client;
    service.tell<ClientImageEvent>(std::vector{client.authenticate(version)}, event, "A");
    std::vector<Client::Frame> frames;
    while (frames.empty() || !frames.back().payload.empty()) frames.push_back(client.next());
    ASSERT_EQ(frames.size(), 7);
    // The header and the raw data have type 2, the description and the end type 4.
    for (std::size_t i = 0; i < frames.size(); ++i) EXPECT_EQ(frames[i].type, i < 5 ? 2 : 4);

    const std::string& header = frames[0].payload;
    const auto layout = ReadImageLayout(reinterpret_cast<const uint8_t*>(header.data()), header.size());
    ASSERT_TRUE(layout);
    // The header's entries begin with the first picture, one frame after the header, hence the
    // shift by one.
    for (std::size_t i = 0; i < 3; ++i) EXPECT_EQ(layout->entries[i].size, frames[i + 1].payload.size());
    // Put together again, the two frames must give the 153600 bytes of the matrix.
    EXPECT_EQ(frames[1].payload + frames[2].payload,
              std::string(reinterpret_cast<const char*>(event.image.data), 2 * 320 * 240));
    EXPECT_EQ(frames[3].payload + frames[4].payload,
              std::string(reinterpret_cast<const char*>(event.undistortion->data()), 65536));

    const std::string& description = frames[5].payload;
    // Verified first, because the accessors below read through offsets without checking them.
    flatbuffers::Verifier verifier(reinterpret_cast<const uint8_t*>(description.data()), description.size());
    ASSERT_TRUE(FlatBuffers::VerifyMessageBuffer(verifier));
    const auto* message = FlatBuffers::GetMessage(description.data());
    EXPECT_EQ(message->serial()->str(), "A");
    EXPECT_EQ(message->event()->type(), 419);
    EXPECT_EQ(message->event()->image_frame()->frame_id(), 12);
    const auto& sent = *message->event()->image_frame()->images();
    EXPECT_EQ(sent[1]->timestamp(), 3456);
    // Equals the second picture's place among the frames.
    EXPECT_EQ(sent[1]->buffer_index(), 2);
    EXPECT_EQ(sent[1]->properties()->height(), 240);
    const auto calibration = calib_from_fb({sent[0]->calibration(), sent[1]->calibration()});
    // Older clients find the calibration in each image. Newer ones get it in an event of its own,
    // as ServesClientsOfEveryVersion shows, so it is left out here.
    EXPECT_EQ(calibration != nullptr, version == std::string("3.0.9"));
    if (calibration) {
      EXPECT_EQ(calibration->as_vector(), event.calibration->as_vector());
    }
  }
}

// First the slow client pauses briefly and catches up, missing just the stale frame. Then it stops
// for so long that the service drops it. The good client gets its news both times.
TEST(NetworkLayer, WaitsForNoClient) {
  Service service;
  Client slow, good;
  const std::vector clients{slow.authenticate("3.1.0"), good.authenticate("3.1.0")};
  const auto skipImage = [](Client& client) {
    while (!client.next().payload.empty()) continue;
  };

  // The slow client's observer now waits for this lock, so what the service sends piles up.
  auto stopped = slow.stopReading();
  // These are 4,000,000 bytes of pixels, so that the slow client's copy is still under way when
  // the next news comes.
  service.tell<ClientImageEvent>(clients, images(2000, 1000), "A");
  skipImage(good);
  std::this_thread::sleep_for(200ms);
  // Goes to both, but must be gone from the slow client's queue by the time it reads again.
  service.tell<ClientTrackingEvent>(clients, oneHand(), "A");
  EXPECT_EQ(good.nextMessage().event().type(), Message::Event::Frame);
  // An answer, unlike a frame, must not be left out.
  service.tell<ClientPolicyFlags>(clients[0], 6U, std::nullopt);
  std::this_thread::sleep_for(200ms);
  stopped.unlock();
  skipImage(slow);
  EXPECT_EQ(slow.nextMessage().response().policy(), 6) << "what has become stale is left out";

  stopped.lock();
  service.tell<ClientImageEvent>(clients, images(2000, 1000), "A");
  // Each of the two logins left three notes, so the seventh is the first thing to happen after
  // them. The lock is held until then, or the client might catch up.
  EXPECT_THAT(service.layer.diary.first(7).back(), std::to_string(clients[0]) + " disconnected");
  service.tell<ClientTrackingEvent>(clients, oneHand(), "A");
  skipImage(good);
  EXPECT_EQ(good.nextMessage().event().type(), Message::Event::Frame);
  stopped.unlock();
}

// A second login follows a subscription. The notes must show both logins with the subscription
// between them, and the answers must come in the order of the requests.
TEST(NetworkLayer, HandlesRequestsInTheirOrder) {
  Service service;
  Client client;
  Request login = requestOf(Request::Authenticate);
  login.mutable_authenticate()->set_origin(Message::CamZero);
  client.send(login);
  client.send(requestOf(Request::SubscribedEvents));
  // The origin isn't a defined one, so the second login is noted with the camera origin of the
  // first.
  client.sendBytes("\x08\x64\x12\x08\x08\xc8\x01\xc2\x0c\x02\x70\x05");  // origin 5: the old one stays
  client.send(requestOf(Request::Ping));
  EXPECT_THAT(service.layer.diary.first(7),
              ElementsAre("1 connected camera", "1 devices", "1 policy +0 -0 all", "1 subscribe ",
                          "1 connected camera", "1 devices", "1 policy +0 -0 all"));
  for (const auto answer :
       {Message::Response::Authenticate, Message::Response::Authenticate, Message::Response::Heartbeat})
    EXPECT_EQ(client.nextMessage().response().type(), answer);
}

TEST(NetworkLayer, ReadsNoMoreWhileAHundredRequestsWait) {
  // Just collects the requests instead of handling them, so that they pile up until the test takes
  // them out.
  struct : FakeClientLayer {
    void PushInputEvent(std::shared_ptr<const ClientEventIn> event) override { requests.push(event); }
    EventQueue<const ClientEventIn> requests{"client_in"};
  } layer;
  ykt::net::SocketDirectory directory;
  NetworkLayer network(layer, nullptr);
  network.start({}, std::make_shared<ykt::net::LocalAsioServer>(ykt::net::startedContext(), "service", true));
  Client eager, patient;
  Request hints = requestOf(Request::DeviceHints);
  // Of 100,000 bytes, these weigh more than a short request, so fewer of them may wait at a time.
  hints.add_device_hints(std::string(100000, 'x'));
  for (int i = 0; i < 50; ++i) eager.send(hints);
  for (int i = 0; i < 1000; ++i) eager.send(requestOf(Request::Device));
  std::this_thread::sleep_for(100ms);
  EXPECT_LE(layer.requests.size(), 11) << "long requests count as several";
  // One eager client must not keep another from being heard.
  patient.send(requestOf(Request::Device));
  // The count is 50 long and 1000 short requests of the eager client and one of the patient one;
  // none may be lost while reading pauses.
  for (int handled = 0; handled < 1051; ++handled) {
    // By now the long requests are behind, and the pause gives the service time to read as many
    // short ones as it will. The bound of 200 allows a hundred for each of the two clients.
    if (handled == 500) std::this_thread::sleep_for(100ms);
    EXPECT_LE(layer.requests.size(), 200);
    ASSERT_TRUE(layer.requests.pop(20s)) << handled;
  }
}

TEST(NetworkLayer, KeepsEverybodyWhoLogsInAndReads) {
  Service service;
  // One never logs in, the other logs in and then says nothing. After some six seconds just the
  // first may have been cut off.
  Client silent, idle;
  const ClientId idleId = idle.authenticate("3.1.0");

  // Reads 150 kB a second, while there are images for 5 MB.
  asio::io_context io;
  // A bare socket instead of a Client, because a Client reads as fast as it can and the pace
  // matters here.
  asio::local::stream_protocol::socket slow(io);
  slow.connect((service.directory.path / "service").string());
  // The length is given because the bytes contain zeros, at which a plain C string would end.
  const std::string login{"\1\1\0\0\7\0\0\0\x08\x64\x12\x03\x08\xc8\x01", 15};
  asio::write(slow, asio::buffer(login));
  // Six notes are two logins of three each, so the slow client is known before images are sent to
  // it.
  service.layer.diary.first(6);
  const auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < 600; ++i) {
    // Every third round, so 200 images of 160,000 bytes in all, far more than the 900,000 bytes
    // read. The slow client came right after the idle one and has the next number.
    if (i % 3 == 0) service.tell<ClientImageEvent>(std::vector{idleId + 1}, images(400, 200), "A");
    std::array<char, 1500> bytes;
    asio::error_code lost;
    // Returns when all 1500 bytes are there, or with an error if the service has hung up.
    asio::read(slow, asio::buffer(bytes), lost);
    ASSERT_FALSE(lost) << "after " << i << " reads";
    // Counted from the start, so that delays of single rounds don't add up.
    std::this_thread::sleep_until(start + i * 10ms);
  }
  EXPECT_TRUE(idle.isConnected());
  EXPECT_FALSE(silent.isConnected());
}

TEST(NetworkLayer, StartsOnTheFirstFreePort) {
  FakeClientLayer layer;
  const auto context = ykt::net::startedContext();
  // Derived from the process number, so that tests running side by side rarely meet. Steps of two
  // leave room for the port after it: process 5003 gets 10006 and 10007.
  const auto port = static_cast<std::uint16_t>(10000 + 2 * (getpid() % 5000));
  const auto tcpServer = [&](int offset) {
    return std::make_shared<ykt::net::TCPAsioServer>(
        context, asio::ip::tcp::endpoint(asio::ip::address_v4::loopback(), port + offset));
  };
  const auto other = tcpServer(0);
  other->start();
  {
    NetworkLayer network(layer, nullptr);
    // An empty entry is passed over, and the port left is taken, so there is nowhere to start.
    EXPECT_FALSE(network.start({nullptr, tcpServer(0)}, nullptr));
  }
  NetworkLayer network(layer, nullptr);
  // The first port is taken, the second is free and ends the search. The client below shows that
  // it is really the second that listens.
  EXPECT_TRUE(network.start({tcpServer(0), tcpServer(1), tcpServer(0)}, nullptr));
  const auto client = std::make_shared<ykt::net::TCPAsioConnection>(context);
  EXPECT_TRUE(client->connectBlocking({asio::ip::address_v4::loopback(), static_cast<uint16_t>(port + 1)}));
  client->close();
}

TEST(NetworkLayer, TriesAgainWhereItCouldNotStart) {
  FakeClientLayer layer;
  ykt::net::SocketDirectory directory;
  const auto context = ykt::net::startedContext();
  const auto localServer = [&] {
    return std::make_shared<ykt::net::LocalAsioServer>(context, "service", true);
  };
  const auto other = localServer();
  other->start();
  NetworkLayer network(layer, nullptr);
  // Port 0 lets the system choose a free one.
  const asio::ip::tcp::endpoint anyPort(asio::ip::address_v4::loopback(), 0);
  // The local name is still taken, but one server that listens is enough to start.
  ASSERT_TRUE(network.start({std::make_shared<ykt::net::TCPAsioServer>(context, anyPort)}, localServer()));
  other->stop();
  const auto giveUp = std::chrono::steady_clock::now() + 20s;
  // The name is free now, and the network layer must take it without being asked again. A new
  // client is made for each try, since each connects just once, on construction.
  while (!Client().isConnected() && std::chrono::steady_clock::now() < giveUp)
    std::this_thread::sleep_for(50ms);
  // Connecting alone wouldn't show who listens; an answer with a number does. Without one, the
  // number would be 0.
  Client client;
  EXPECT_EQ(client.authenticate("3.1.0") > 0, true);
}

TEST(NetworkLayer, TellsThatItHasFailed) {
  struct : FakeClientLayer {
    // Thrown where the network layer fetches its news. It must be caught there and reported by
    // hasFailed, not end the program.
    std::shared_ptr<const ClientEventOut> PopOutputEvent(std::chrono::milliseconds) override {
      throw std::runtime_error("no news");
    }
  } layer;
  ykt::net::SocketDirectory directory;
  NetworkLayer network(layer, nullptr);
  EXPECT_FALSE(network.hasFailed());
  network.start({}, std::make_shared<ykt::net::LocalAsioServer>(ykt::net::startedContext(), "service", true));
  // The failure happens on another thread, so it may take a moment to show.
  EXPECT_TRUE(test::waitUntil([&] { return network.hasFailed(); }));
}

// Repeated twenty times, since what it looks for depends on the timing of threads.
TEST(NetworkLayer, StopsWhileClientsComeAndGo) {
  for (int round = 0; round < 20; ++round) {
    Service service;
    std::atomic<bool> stopped = false;
    std::vector<std::thread> clients;
    for (int i = 0; i < 4; ++i)
      clients.emplace_back([&, i] {
        while (!stopped) {
          Client client;
          // Depending on the thread, 0, 50, 100 or 150 equal bytes come in place of a proper
          // request.
          client.sendBytes(std::string(static_cast<std::size_t>(i) * 50, '\x08'));
          client.send(requestOf(Request::Authenticate));
          client.send(requestOf(Request::Ping));
          // Half of the threads read briefly, the others leave without reading, so connections end
          // at different stages.
          if (i % 2 == 0) client.next(1ms);
        }
      });
    for (int i = 0; i < 5; ++i) {
      // Numbers may belong to clients that have left or haven't come yet.
      service.tell<ClientImageEvent>(std::vector{1, 2, 3, 4, 5, 6, 7, 8}, images(320, 240), "A");
      std::this_thread::sleep_for(1ms);
    }
    // Stopped before the threads are told to end, so that clients still connect and send
    // meanwhile. They are joined before the service and the flag they use go out of scope.
    service.network.stop();
    stopped = true;
    for (auto& client : clients) client.join();
  }
}

}  // namespace
}  // namespace vesk
