// What is left of an application's hands while others mistreat the service, compared with what it gets
// without them in between, and how soon it gets hands again when the service restarts among them. Eight send
// requests without a pause, four log in but don't read, twenty send what nobody understands, read nothing and
// never log in. All of them come back when they are sent away.
#include <benchmark/benchmark.h>
#include <poll.h>

#include <atomic>
#include <functional>

#include "VeskC/VeskC.h"
#include "VeskCProtobuf/vesk_message.pb.h"
#include "VeskSvc/RunningService.h"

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
    int frames = 0;
    double longest_gap = 0;  ///< seconds
    int losses = 0;
  };
  void watch(std::chrono::seconds duration, Outcome& outcome) {
    const auto end = Clock::now() + duration;
    for (auto last = Clock::now(); last < end;) {
      const auto next = waitForHands(end, outcome);
      const std::chrono::duration<double> gap = next - last;
      outcome.longest_gap = std::max(outcome.longest_gap, gap.count());
      last = next;
    }
  }
  /// Answers when they came, at the latest the end.
  Clock::time_point waitForHands(Clock::time_point end, Outcome& outcome) {
    while (Clock::now() < end) {
      VESK_CONNECTION_MESSAGE message;
      if (VeskPollConnection(connection_, 100, &message) != eVeskRS_Success) continue;
      if (message.type == eVeskEventType_ConnectionLost) ++outcome.losses;
      if (message.type != eVeskEventType_Tracking) continue;
      ++outcome.frames;
      return Clock::now();
    }
    return end;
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

/// Those that the argument tells how many requests a second each of the eight sends.
class AllNeighbours {
 public:
  AllNeighbours(const std::filesystem::path& service, double rate)
      : askers_(4, service, login_, repeat(devices_, 100), rate * size(devices_), true),
        deciders_(4, service, login_, repeat(images_, 100), rate * size(images_), true),
        deaf_(4, service, login_ + images_, images_, 0, false),
        strangers_(20, service, "", repeat(frame(8, 5, ""), 125000), 1e6, false) {}

  int lost_flooders() const { return askers_.losses() + deciders_.losses(); }

 private:
  static double size(const std::string& text) { return static_cast<double>(text.size()); }

  const std::string login_ = requestOf(Request::Authenticate);
  const std::string devices_ = requestOf(Request::Device);
  const std::string images_ = requestOf(Request::Policy, [](Request& request) {
    request.set_policy_set(eVeskPolicyFlag_Images);
    request.set_policy_clear(0);
  });
  const Neighbours askers_, deciders_, deaf_, strangers_;
};

/// The argument is how many requests a second each of the eight sends.
void BadNeighbours(benchmark::State& state) {
  test::RunningService service;
  service.start();
  const auto socket = service.folder / "Vesk Tarsis";
  const auto rate = static_cast<double>(state.range(0));
  Application application;
  Application::Outcome ignored, alone, beside;
  application.waitForHands(Clock::now() + 60s, ignored);
  application.watch(2s, ignored);
  const double memory = memoryOf(service.process());

  for (auto _ : state) {
    for (int round = 0; round < 6; ++round) {
      application.watch(3s, alone);
      const AllNeighbours neighbours(socket, rate);
      application.watch(3s, beside);
      state.counters["memory_MB"] = memoryOf(service.process()) - memory;
      state.counters["flooders_lost"] += neighbours.lost_flooders();
    }
    state.counters["memory_after_MB"] = memoryOf(service.process()) - memory;

    const AllNeighbours neighbours(socket, rate);
    double longest_return = 0;
    for (const int end : {SIGTERM, SIGKILL, SIGTERM, SIGKILL}) {
      service.stop(end);
      for (const int losses = ignored.losses; ignored.losses == losses;)
        application.waitForHands(Clock::now() + 1s, ignored);
      service.start();
      const auto start = Clock::now();
      const std::chrono::duration<double> time = application.waitForHands(start + 60s, ignored) - start;
      longest_return = std::max(longest_return, time.count());
      application.watch(2s, ignored);
    }
    state.counters["longest_return_s"] = longest_return;
  }
  state.counters["frames_%"] = 100.0 * beside.frames / alone.frames;
  state.counters["gap_alone_s"] = alone.longest_gap;
  state.counters["gap_beside_s"] = beside.longest_gap;
  state.counters["connections_lost"] = beside.losses;
}
BENCHMARK(BadNeighbours)->Arg(8500)->Arg(1000000)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
}  // namespace vesk
