#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <vector>

#include "platform/Thread.h"

namespace vesk {

/// A few threads that work on requests side by side, so that one which takes long holds up none of the
/// others.
class RequestThreads {
 public:
  RequestThreads();
  /// Waits for the requests in hand.
  ~RequestThreads();
  RequestThreads(const RequestThreads&) = delete;
  RequestThreads& operator=(const RequestThreads&) = delete;

  /// The request must not throw. Does nothing after `stop`.
  void post(std::function<void()> request);
  /// Begins no further request. Gives those in hand some time to end.
  void stop(std::chrono::milliseconds patience);
  bool areBusy() const;

 private:
  void work();

  mutable std::mutex mutex_;  // guards all but the threads
  std::condition_variable changed_;
  std::deque<std::function<void()>> waiting_;
  int in_hand_ = 0;
  bool stopped_ = false;
  std::vector<platform::Thread> threads_;  // last, for they use the others
};

}  // namespace vesk
