// What is left of an application's hands while others mistreat the service: eight that send requests without
// a pause, four that log in but don't read, twenty that send what nobody understands, read nothing and never
// log in. All of them come back when they are sent away.
#include <benchmark/benchmark.h>
#include <poll.h>

#include <atomic>
#include <functional>

#include "VeskSvc/RunningService.h"
#include "VeskC/VeskC.h"
#include "VeskCProtobuf/vesk_message.pb.h"

namespace vesk {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using Request = Message::Request;

/// One message on the wire. Type 1 carries requests to the service.
std::string frame(char type, char request_id, const std::string& payload) {
  const auto size = static_cast<uint32_t>(payload.size());
  std::string bytes{1, type, 0, request_id};
  bytes.append(reinterpret_cast<const char*>(&size), sizeof size);
  return bytes + payload;
}

std::string requestOf(Request::RequestType type, const std::function<void(Request&)>& fill = {}) {
  Message::Message message;
  message.set_kind(Message::Message::Request);
  message.mutable_request()->set_type(type);
  if (fill) fill(*message.mutable_request());
  return frame(1, 0, message.SerializeAsString());
}

std::string repeat(const std::string& text, size_t times) {
  std::string all;
  for (size_t i = 0; i < times; ++i) all += text;
  return all;
}

/// A connection that writes without ever waiting.
class Socket {
 public:
  explicit Socket(const std::filesystem::path& path)
      : socket_(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0)) {
    sockaddr_un address{AF_UNIX, {}};
    path.native().copy(address.sun_path, sizeof address.sun_path - 1);
    connected_ = ::connect(socket_.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
  }

  bool isConnected() {
    pollfd state{socket_.get(), 0, 0};
    return connected_ && ::poll(&state, 1, 0) >= 0 && (state.revents & (POLLHUP | POLLERR)) == 0;
  }
  /// Answers how much was written.
  size_t write(const std::string& bytes, size_t from = 0) {
    const ssize_t written =
        ::send(socket_.get(), bytes.data() + from, bytes.size() - from, MSG_NOSIGNAL | MSG_DONTWAIT);
    return written > 0 ? static_cast<size_t>(written) : 0;
  }
  void readAll() {
    char bytes[65536];
    while (::recv(socket_.get(), bytes, sizeof bytes, MSG_DONTWAIT) > 0) continue;
  }

 private:
  const platform::FileDescriptor socket_;
  bool connected_ = false;
};

/// Bad neighbours of one kind. Each connects again whenever it is disconnected.
class Neighbours {
 public:
  /// Sends `hello`, then `requests` again and again, so many of their bytes a second.
  Neighbours(int count, const std::filesystem::path& service, std::string hello, std::string requests,
             double bytes_per_second, bool reads) {
    for (int i = 0; i < count; ++i)
      threads_.emplace_back([=] {
        while (!stopped_) {
          Socket socket(service);
          socket.write(hello);
          size_t position = 0;
          double sent = 0;
          const auto start = Clock::now();
          while (!stopped_ && socket.isConnected()) {
            const std::chrono::duration<double> time = Clock::now() - start;
            while (sent < time.count() * bytes_per_second) {
              const size_t written = socket.write(requests, position);
              if (written == 0) break;
              sent += static_cast<double>(written);
              position = (position + written) % requests.size();
            }
            if (reads) socket.readAll();
            std::this_thread::sleep_for(2ms);
          }
          ++losses_;
          std::this_thread::sleep_for(20ms);
        }
      });
  }
  ~Neighbours() {
    stopped_ = true;
    for (std::thread& thread : threads_) thread.join();
  }

  int losses() const { return losses_; }

 private:
  std::atomic<bool> stopped_ = false;
  std::atomic<int> losses_ = 0;
  std::vector<std::thread> threads_;
};

/// An ordinary application.
class Application {
 public:
  Application() {
    VESK_CONNECTION_CONFIG config{};
    config.size = sizeof config;
    config.server_settings = test::RunningService::kClientSettings;
    VeskCreateConnection(&config, &connection_);
    VeskOpenConnection(connection_);
  }
  ~Application() { VeskDestroyConnection(connection_); }

  struct Outcome {
    double frames_per_second = 0;
    double longest_gap = 0;  ///< seconds
    int losses = 0;
  };
  Outcome watch(std::chrono::seconds duration) {
    Outcome outcome;
    const auto start = Clock::now();
    auto last = start;
    int frames = 0;
    while (Clock::now() < start + duration) {
      VESK_CONNECTION_MESSAGE message;
      if (VeskPollConnection(connection_, 100, &message) != eVeskRS_Success) continue;
      if (message.type == eVeskEventType_ConnectionLost) ++outcome.losses;
      if (message.type != eVeskEventType_Tracking) continue;
      const std::chrono::duration<double> gap = Clock::now() - last;
      outcome.longest_gap = std::max(outcome.longest_gap, gap.count());
      last = Clock::now();
      ++frames;
    }
    const std::chrono::duration<double> rest = Clock::now() - last;
    outcome.longest_gap = std::max(outcome.longest_gap, rest.count());
    outcome.frames_per_second = frames / std::chrono::duration<double>(duration).count();
    return outcome;
  }

 private:
  VESK_CONNECTION connection_{};
};

double memoryOf(pid_t process) {  // MB
  std::ifstream status("/proc/" + std::to_string(process) + "/statm");
  double size = 0, resident = 0;
  status >> size >> resident;
  return resident * 4096 / 1e6;
}

/// The argument is how many requests a second each of the eight sends.
void BadNeighbours(benchmark::State& state) {
  test::RunningService service;
  service.start();
  const auto socket = service.folder / "Vesk Tarsis";
  Application application;
  while (application.watch(1s).frames_per_second < 20) continue;
  const auto before = application.watch(5s);
  const double memory = memoryOf(service.process());

  const std::string login = requestOf(Request::Authenticate);
  const std::string devices = requestOf(Request::Device);
  const std::string images = requestOf(Request::Policy, [](Request& request) {
    request.set_policy_set(eVeskPolicyFlag_Images);
    request.set_policy_clear(0);
  });
  const auto rate = static_cast<double>(state.range(0));
  Application::Outcome beside;
  for (auto _ : state) {
    const auto size = [](const std::string& text) { return static_cast<double>(text.size()); };
    Neighbours askers(4, socket, login, repeat(devices, 100), rate * size(devices), true);
    Neighbours deciders(4, socket, login, repeat(images, 100), rate * size(images), true);
    Neighbours deaf(4, socket, login + images, images, 0, false);
    Neighbours strangers(20, socket, "", repeat(frame(8, 5, ""), 125000), 1e6, false);
    beside = application.watch(20s);
    state.counters["memory_MB"] = memoryOf(service.process()) - memory;
    state.counters["flooders_lost"] = askers.losses() + deciders.losses();
  }
  std::this_thread::sleep_for(1s);
  state.counters["memory_after_MB"] = memoryOf(service.process()) - memory;
  state.counters["frames_%"] = 100 * beside.frames_per_second / before.frames_per_second;
  state.counters["longest_gap_s"] = beside.longest_gap;
  state.counters["connections_lost"] = beside.losses;
}
BENCHMARK(BadNeighbours)->Arg(8500)->Arg(1000000)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
}  // namespace vesk
