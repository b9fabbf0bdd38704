#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>

#include "platform/Thread.h"

namespace vesk::platform {
class FileDescriptor;
}

namespace qm {

/// How long the monitor waits.
struct Gen1Delays {
  std::chrono::milliseconds start{15'000};  ///< before anything happens
  std::chrono::milliseconds lock{10'000};   ///< for another service to end
  std::chrono::milliseconds hold{5'000};    ///< before a client is sent away
  std::chrono::milliseconds quiet{30'000};  ///< after a client, in which no other is reported
};

/// Notices what belongs to the generation before, which this service doesn't speak with: another service that
/// holds that generation's lock, and clients that look for one.
///
/// It takes the lock and the socket of such a service. Clients are held for a while, then sent away; nothing
/// is read from them. The callbacks run on the monitor's threads, and not once it is gone.
class Gen1Monitor {
 public:
  Gen1Monitor(std::function<void()> legacy_client_callback, std::function<void()> other_service_callback,
              const Gen1Delays& delays = {});
  ~Gen1Monitor();
  Gen1Monitor(const Gen1Monitor&) = delete;
  Gen1Monitor& operator=(const Gen1Monitor&) = delete;

  /// Once.
  void start();

 private:
  class Clients;

  void run();
  bool signal_ready();
  void wait_for_connections();
  /// Waits that long; false when the monitor ends meanwhile.
  bool pause(std::chrono::milliseconds duration);

  const std::function<void()> legacy_client_callback_;
  const std::function<void()> other_service_callback_;
  const Gen1Delays delays_;

  std::unique_ptr<vesk::platform::FileDescriptor> lock_;  // held from `signal_ready` on
  std::mutex mutex_;
  std::condition_variable stopped_;
  bool running_ = true;  // guarded by mutex_
  vesk::platform::Thread thread_;
};

}  // namespace qm
