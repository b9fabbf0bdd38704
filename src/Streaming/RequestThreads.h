#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "platform/Thread.h"

namespace vesk {

/// Threads that work on requests side by side, only a few of them on requests of one kind: however many
/// clients ask for what takes long, threads are left for all the rest.
class RequestThreads {
 public:
  RequestThreads();
  /// Waits for the requests in hand.
  ~RequestThreads();
  RequestThreads(const RequestThreads&) = delete;
  RequestThreads& operator=(const RequestThreads&) = delete;

  /// The request must not throw. Does nothing after `stop`.
  void post(std::string kind, std::function<void()> request);
  /// Begins no further request. Gives those in hand some time to end.
  void stop(std::chrono::milliseconds patience);
  bool areBusy() const;

 private:
  struct Request {
    std::string kind;
    std::function<void()> run;
  };

  void work();
  /// The oldest request that may begin now.
  std::deque<Request>::iterator findNext();

  mutable std::mutex mutex_;        // guards all but the threads
  std::condition_variable posted_;  ///< or stopped
  std::condition_variable ended_;   ///< a request, after `stop`
  std::deque<Request> waiting_;
  std::multiset<std::string> in_hand_;  ///< their kinds
  bool stopped_ = false;
  std::vector<platform::Thread> threads_;  // last, for they use the others
};

}  // namespace vesk
