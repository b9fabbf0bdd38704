// How long the hands of two cameras take from the client layer to the last of four clients, 120 times a
// second. Two of the clients get the images, too.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <thread>

#include "../tests/network_layer/FakeClientLayer.h"
#include "network_layer/NetworkLayer.h"

namespace vesk {
namespace {

using namespace std::chrono_literals;

constexpr int kClients = 4;

/// Notes when each tracking event has been sent to everybody: the network layer then asks for the next.
struct TimedLayer : FakeClientLayer {
  std::shared_ptr<const ClientEventOut> PopOutputEvent(std::chrono::milliseconds timeout) override {
    if (const auto* tracking = dynamic_cast<const ClientTrackingEvent*>(inHand.get())) {
      const std::chrono::duration<double, std::milli> delay =
          FreshEvent::Clock::now() - tracking->payload.created;
      delays.push_back(delay.count());
    }
    return inHand = FakeClientLayer::PopOutputEvent(timeout);
  }

  std::shared_ptr<const ClientEventOut> inHand;
  std::vector<double> delays;  // milliseconds
};

struct ClientCounter : ServiceStatusObserver {
  void clientConnected() override { ++count; }
  std::atomic<int> count{0};
};

void TwoCameras(benchmark::State& state) {
  const ykt::net::SocketDirectory directory;
  TimedLayer layer;
  ClientCounter clients;
  NetworkLayer network(layer, &clients);
  network.start({}, std::make_shared<ykt::net::LocalAsioServer>(ykt::net::startedContext(), "service", true));
  std::vector<std::shared_ptr<ykt::net::LocalAsioConnection>> connections;
  for (int i = 0; i < kClients; ++i) {
    connections.push_back(std::make_shared<ykt::net::LocalAsioConnection>(ykt::net::startedContext()));
    connections.back()->connect("service");
  }
  while (clients.count < kClients) std::this_thread::sleep_for(1ms);

  TrackingResult hands;
  hands.event().hand_count = 2;
  const cv::Mat pixels(2 * 400, 640, CV_8U, cv::Scalar(50));
  const auto undistortion = GenerateUndistortionTable(nullptr, true);
  auto next = FreshEvent::Clock::now();
  for (auto _ : state) {
    std::this_thread::sleep_until(next += 8333us);
    for (const uint32_t device : {0, 1}) {
      layer.news.push(std::make_shared<const ClientTrackingEvent>(
          std::vector{1, 2, 3, 4}, TrackingEvent(device, hands, 120, {}), "A"));
      layer.news.push(std::make_shared<const ClientImageEvent>(
          std::vector{1, 2}, ImageEvent(device, {}, pixels, undistortion, nullptr), "A"));
    }
  }
  network.stop();

  std::sort(layer.delays.begin(), layer.delays.end());
  state.counters["p99_ms"] = layer.delays[layer.delays.size() * 99 / 100];
  state.counters["longest_ms"] = layer.delays.back();
  state.counters["dropped"] =
      static_cast<double>(StatsCounterSet::instance().counter("queue::client_out::dropped_events").load());
}
BENCHMARK(TwoCameras)->Iterations(1200)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace vesk
