#include "Gen1Monitor/Gen1Monitor.h"

#include <fcntl.h>
#include <sys/file.h>

#include <cerrno>
#include <exception>
#include <filesystem>
#include <system_error>

#include "log/Log.h"
#include "platform/FileDescriptor.h"
#include "transport/LocalSocketPaths.h"
#include "transport/server/LocalAsioServer.h"

namespace qm {
namespace {

using vesk::platform::FileDescriptor;
using Clock = std::chrono::steady_clock;

constexpr const char* kLock = "lk-Vesk Service";
constexpr const char* kReady = "evt-Vesk Service";
constexpr const char* kSocket = "Vesk Service";

/// A file beside the sockets of the services. Throws when it can't be made.
std::unique_ptr<FileDescriptor> openBesideSockets(const char* name) {
  for (const auto& path : ykt::net::localSocketPaths(name)) {
    std::error_code ignored;
    std::filesystem::create_directories(path.parent_path(), ignored);
    auto file = std::make_unique<FileDescriptor>(::open(path.c_str(), O_RDONLY | O_CREAT | O_CLOEXEC, 0644));
    if (*file) return file;
  }
  throw std::system_error(errno, std::generic_category(), name);
}

}  // namespace

/// Called on the io thread of the socket. While it holds a client there, the next ones wait.
class Gen1Monitor::Clients : public ykt::net::ServerListener {
 public:
  explicit Clients(Gen1Monitor& monitor) : monitor_(monitor) {}

  void onClientConnected(const std::shared_ptr<ykt::net::Server>&,
                         const std::shared_ptr<ykt::net::Connection>& connection) override {
    const auto now = Clock::now();
    if (now >= quiet_until_ && monitor_.legacy_client_callback_) monitor_.legacy_client_callback_();
    quiet_until_ = now + monitor_.delays_.quiet;
    monitor_.pause(monitor_.delays_.hold);
    connection->close();
  }

 private:
  Gen1Monitor& monitor_;
  Clock::time_point quiet_until_;
};

Gen1Monitor::Gen1Monitor(std::function<void()> legacy_client_callback,
                         std::function<void()> other_service_callback, const Gen1Delays& delays)
    : legacy_client_callback_(std::move(legacy_client_callback)),
      other_service_callback_(std::move(other_service_callback)),
      delays_(delays) {
  if (!legacy_client_callback_ || !other_service_callback_)
    VESK_LOG_ERROR(console, "LegacyConnectionServer must be instanciated with a valid callback.");
}

Gen1Monitor::~Gen1Monitor() {
  {
    const std::lock_guard lock(mutex_);
    running_ = false;
  }
  stopped_.notify_all();
  thread_.join();
}

void Gen1Monitor::start() {
  thread_ = vesk::platform::Thread("gen1 monitor", [this] { run(); });
}

bool Gen1Monitor::pause(std::chrono::milliseconds duration) {
  std::unique_lock lock(mutex_);
  return !stopped_.wait_for(lock, duration, [this] { return !running_; });
}

void Gen1Monitor::run() {
  if (!pause(delays_.start)) return;
  VESK_LOG_INFO(console, "Starting Gen1 Monitor");
  try {
    if (signal_ready()) wait_for_connections();
  } catch (const std::exception& error) {
    VESK_LOG_ERROR(console, "Gen1 Monitor, failed: {}.", error.what());
  }
  VESK_LOG_INFO(console, "Gen1 Monitor Completed");
}

/// Takes the lock, which the system gives back when a process ends, whatever its end.
bool Gen1Monitor::signal_ready() {
  lock_ = openBesideSockets(kLock);
  const auto deadline = Clock::now() + delays_.lock;
  while (::flock(lock_->get(), LOCK_EX | LOCK_NB) != 0) {
    if (errno != EWOULDBLOCK && errno != EINTR)
      throw std::system_error(errno, std::generic_category(), kLock);
    if (Clock::now() >= deadline) {
      VESK_LOG_INFO(console, "Failed to lock {} - Gen1 service may already be running", kLock);
      if (other_service_callback_) other_service_callback_();
      return false;
    }
    if (!pause(std::chrono::milliseconds(50))) return false;
  }
  openBesideSockets(kReady);
  VESK_LOG_INFO(console, "Gen1 Monitor, signalled ready for connections");
  return true;
}

void Gen1Monitor::wait_for_connections() {
  Clients clients(*this);
  const auto context = std::make_shared<ykt::net::AsioContext>();
  context->start();
  const auto server = std::make_shared<ykt::net::LocalAsioServer>(context, kSocket, true);
  server->addListener(&clients);
  try {
    server->start();
  } catch (const std::exception& error) {
    VESK_LOG_ERROR(console, "The Gen1 Monitor failed to create a named pipe {} Last Error: {}", kSocket,
                   error.what());
    return;
  }
  {
    std::unique_lock lock(mutex_);
    stopped_.wait(lock, [this] { return !running_; });
  }
  server->stop();
  server->removeListener(&clients);

  std::error_code ignored;
  for (const auto& path : ykt::net::localSocketPaths(kReady)) std::filesystem::remove(path, ignored);
}

}  // namespace qm
