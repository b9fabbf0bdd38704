// What it takes to bring each frame to four local clients, 120 times a second, as the service does.
#include <benchmark/benchmark.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <filesystem>
#include <thread>
#include <vector>

#include "VeskProtocol/Events.h"
#include "transport/Envelope.h"
#include "transport/LocalAsioConnection.h"
#include "transport/server/LocalAsioServer.h"

namespace ykt::net {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t kClients = 4;

struct Clients : ServerListener {
  void onClientConnected(const std::shared_ptr<Server>&,
                         const std::shared_ptr<Connection>& connection) override {
    connections.push_back(connection);
    ++count;
  }
  std::vector<std::shared_ptr<Connection>> connections;
  std::atomic<std::size_t> count{0};
};

template <class Send>
void sendToClients(benchmark::State& state, Send send) {
  const auto directory = std::filesystem::temp_directory_path() / ("vesk-bench-" + std::to_string(getpid()));
  setenv("VESK_SOCKET_DIRECTORY", directory.c_str(), 1);
  const auto serverContext = std::make_shared<AsioContext>(), clientContext = std::make_shared<AsioContext>();
  serverContext->start();
  clientContext->start();
  Clients clients;
  const auto server = std::make_shared<LocalAsioServer>(serverContext, "bench", true);
  server->addListener(&clients);
  server->start();
  for (std::size_t i = 0; i < kClients; ++i)
    std::make_shared<LocalAsioConnection>(clientContext)->connect("bench");
  while (clients.count < kClients) std::this_thread::sleep_for(1ms);

  std::vector<double> milliseconds;
  auto next = std::chrono::steady_clock::now();
  for (auto _ : state) {
    std::this_thread::sleep_until(next += 8333us);
    const auto start = std::chrono::steady_clock::now();
    for (const auto& client : clients.connections)
      if (!send(*client)) state.SkipWithError("a client was lost");
    const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
    state.SetIterationTime(time.count());
    milliseconds.push_back(1000 * time.count());
  }
  std::sort(milliseconds.begin(), milliseconds.end());
  state.counters["p99_ms"] = milliseconds[milliseconds.size() * 99 / 100];

  server->stop();
  std::filesystem::remove_all(directory);
}

void TwoHands(benchmark::State& state) {
  VESK_HAND hands[2] = {};
  sendToClients(state, [&](Connection& client) {
    vesk::Message::Message envelope;
    envelope.set_kind(vesk::Message::Message::Event);
    envelope.mutable_event()->set_type(vesk::Message::Event::Frame);
    vesk::VeskCProtobuf::TrackingEvent_ToPB(envelope.mutable_event()->mutable_frame(), 1, 1, 1, 2, 90, 90,
                                            hands);
    return vesk::SendEnvelope(client, envelope);
  });
}
BENCHMARK(TwoHands)->Iterations(1200)->UseManualTime()->Unit(benchmark::kMillisecond);

void Image(benchmark::State& state) {
  const DataBuffer image(400000);
  sendToClients(state, [&](Connection& client) { return client.send(2, image); });
}
BENCHMARK(Image)->Iterations(1200)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace ykt::net
