// What the client library costs an application: until a frame arrives, and while nothing happens.
#include <benchmark/benchmark.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <ctime>
#include <filesystem>
#include <future>
#include <vector>

#include "VeskC/session/VeskConnection.h"
#include "VeskProtocol/Events.h"
#include "transport/Envelope.h"
#include "transport/server/LocalAsioServer.h"

namespace vesk {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

/// Answers a login, lists one camera and keeps the client's connection.
struct Service : ykt::net::ServerListener, ykt::net::MessageObserver {
  // The listener is added before the server starts, so no client can connect unnoticed.
  Service() {
    context->start();
    server->addListener(this);
    server->start();
  }
  // Stopped here, while the members that the callbacks use still exist.
  ~Service() { server->stop(); }

  void onClientConnected(const std::shared_ptr<ykt::net::Server>&,
                         const std::shared_ptr<ykt::net::Connection>& connection) override {
    connection->addMessageObserver(1, this);
  }
  // Answers two kinds of request, the login with client id 1 and the device list with one camera.
  // Others return without an answer.
  void onMessage(const std::shared_ptr<ykt::net::Connection>& connection, uint16_t,
                 ykt::net::ByteView payload) override {
    Message::Message request, answer;
    request.ParseFromArray(payload.data(), static_cast<int>(payload.size()));
    answer.set_kind(Message::Message::Response);
    answer.mutable_response()->set_result(Message::Success);
    if (request.request().type() == Message::Request::Authenticate) {
      answer.mutable_response()->set_type(Message::Response::Authenticate);
      answer.mutable_response()->mutable_authenticate()->set_client_id(1);
    } else if (request.request().type() == Message::Request::Device) {
      answer.mutable_response()->set_type(Message::Response::Device);
      answer.mutable_response()->mutable_devices()->add_devices()->set_serial_number("camera");
    } else {
      return;
    }
    SendEnvelope(connection, answer);
    // Hands the connection to the benchmark's thread once the device list has been sent. A promise
    // takes one value, so a service serves one client that asks for its devices once.
    if (answer.response().has_devices()) client.set_value(connection);
  }

  static void SendEnvelope(const std::shared_ptr<ykt::net::Connection>& connection,
                           const Message::Message& envelope) {
    connection->send(static_cast<uint16_t>(TransportMessageType::Envelope), envelope.SerializeAsString());
  }

  // Declared before the server, whose initializer uses it, and so destroyed after it.
  const std::shared_ptr<ykt::net::AsioContext> context = std::make_shared<ykt::net::AsioContext>();
  const std::shared_ptr<ykt::net::LocalAsioServer> server =
      std::make_shared<ykt::net::LocalAsioServer>(context, "bench", true);
  std::promise<std::shared_ptr<ykt::net::Connection>> client;
};

/// A folder for the sockets of one run.
struct SocketFolder : std::filesystem::path {
  // The variable has to be set before a service or a connection looks for its socket, so the
  // benchmarks declare this first. That also makes the removal of the folder come last.
  SocketFolder() : path(std::filesystem::temp_directory_path() / ("vesk-bench-" + std::to_string(getpid()))) {
    setenv("VESK_SOCKET_DIRECTORY", c_str(), 1);
  }
  ~SocketFolder() { std::filesystem::remove_all(*this); }
};

std::shared_ptr<VeskConnection> OpenConnection(const char* settings) {
  const auto connection = std::make_shared<VeskConnection>(Value::parse(settings), 0, 0);
  connection->OpenConnection();
  return connection;
}
// The name has to be the one that Service gives to its server.
constexpr char kBenchService[] = R"({"tracking_server_pipe_name": "bench"})";

/// From the service's write to the poll that returns the frame, 120 times a second.
void FrameWithTwoHands(benchmark::State& state) {
  const SocketFolder folder;
  Service service;
  const auto connection = OpenConnection(kBenchService);
  // The type starts at zero, and the loop polls until the device event shows that login and device
  // list are done. Neither is then part of a measured frame.
  VESK_CONNECTION_MESSAGE message{};
  while (message.type != eVeskEventType_Device) connection->Poll(1000, &message);
  // Waits if needed: the service sends the device list before it fulfils the promise, so the event
  // can get here first.
  const auto client = service.client.get_future().get();

  const VESK_HAND hands[2] = {};
  std::vector<double> milliseconds;
  auto next = Clock::now();
  for (auto _ : state) {
    // The envelope is filled before the clock starts; turning it into bytes happens in
    // SendEnvelope() and counts.
    Message::Message envelope;
    envelope.set_kind(Message::Message::Event);
    envelope.set_device_serial("camera");
    envelope.mutable_event()->set_type(Message::Event::Frame);
    VeskCProtobuf::TrackingEvent_ToPB(envelope.mutable_event()->mutable_frame(), 1,
                                      static_cast<int64_t>(milliseconds.size()), 1, 2, 90, 90, hands);
    std::atomic<Clock::time_point> sent;
    // Writing from a second thread lets this one already wait in Poll() when the frame comes, as
    // an application would. The thread also moves next forward, which is free of races because it
    // is joined before the next iteration starts.
    std::thread writing([&] {
      std::this_thread::sleep_until(next += 8333us);
      sent = Clock::now();
      Service::SendEnvelope(client, envelope);
    });
    do connection->Poll(1000, &message);
    while (message.type != eVeskEventType_Tracking);
    // Taken before the join, so the end of the writing thread doesn't count.
    const Clock::time_point received = Clock::now();
    writing.join();
    const std::chrono::duration<double> time = received - sent.load();
    state.SetIterationTime(time.count());
    milliseconds.push_back(1000 * time.count());
  }
  std::sort(milliseconds.begin(), milliseconds.end());
  // With 1200 iterations this is element 1188 of the sorted times, which leaves 11 above it.
  state.counters["p99_ms"] = milliseconds[milliseconds.size() * 99 / 100];
}
BENCHMARK(FrameWithTwoHands)->Iterations(1200)->UseManualTime()->Unit(benchmark::kMillisecond);

/// The share of a core that polling with one millisecond takes.
void PollIdly(benchmark::State& state, const std::shared_ptr<VeskConnection>& connection) {
  // std::clock() counts the processor time of the whole process, so the threads behind the
  // connection are included, and in Idle those of the service too.
  const auto cpu_seconds = [] { return static_cast<double>(std::clock()) / CLOCKS_PER_SEC; };
  VESK_CONNECTION_MESSAGE message{};
  for (auto _ : state) {
    const double before = cpu_seconds();
    for (const auto end = Clock::now() + 3s; Clock::now() < end;) connection->Poll(1, &message);
    // Processor time over the 3 seconds of polling: 0.03 seconds of it would give 1 percent.
    state.counters["core_percent"] = 100 * (cpu_seconds() - before) / 3;
  }
}

// Waits for the device event first, so that the share is that of a settled connection and not of
// the login.
void Idle(benchmark::State& state) {
  const SocketFolder folder;
  const Service service;
  const auto connection = OpenConnection(kBenchService);
  VESK_CONNECTION_MESSAGE message{};
  while (message.type != eVeskEventType_Device) connection->Poll(1000, &message);
  PollIdly(state, connection);
}
// One iteration already lasts 3 seconds, so a single one is enough.
BENCHMARK(Idle)->Iterations(1)->Unit(benchmark::kMillisecond);

// No Service runs here and the settings name no pipe, so this shows what polling takes while no
// server of this benchmark answers.
void WithoutService(benchmark::State& state) {
  const SocketFolder folder;
  PollIdly(state, OpenConnection("{}"));
}
BENCHMARK(WithoutService)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace vesk
