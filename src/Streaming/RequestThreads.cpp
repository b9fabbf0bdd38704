/*
 * A fixed set of threads serves one queue, and the kinds of the requests being run are kept beside
 * it under the same mutex. `post` queues a request and wakes one thread; `work` takes what
 * `findNext` allows, runs it unlocked and then removes its kind again. `stop` empties the queue
 * and waits for a limited time until nothing is in hand.
 */
#include "Streaming/RequestThreads.h"

#include <algorithm>
#include <utility>

namespace vesk {
namespace {

constexpr int kThreads = 16;
constexpr size_t kMostOfAKind = 3;

}  // namespace

RequestThreads::RequestThreads() {
  try {
    for (int i = 0; i < kThreads; ++i) threads_.emplace_back("control request", [this] { work(); });
  } catch (...) {  // no more threads can start: let the others end
    stop({});
    throw;
  }
}

RequestThreads::~RequestThreads() { stop({}); }

void RequestThreads::post(std::string kind, std::function<void()> request) {
  {
    const std::lock_guard lock(mutex_);
    if (stopped_) return;
    waiting_.push_back({std::move(kind), std::move(request)});
  }
  posted_.notify_one();
}

void RequestThreads::stop(std::chrono::milliseconds patience) {
  std::unique_lock lock(mutex_);
  stopped_ = true;
  waiting_.clear();
  posted_.notify_all();
  ended_.wait_for(lock, patience, [this] { return in_hand_.empty(); });
}

bool RequestThreads::areBusy() const {
  const std::lock_guard lock(mutex_);
  return !in_hand_.empty();
}

std::deque<RequestThreads::Request>::iterator RequestThreads::findNext() {
  // With three requests of kind A in hand, a waiting fourth A is passed over and a B behind it
  // begins.
  return std::find_if(waiting_.begin(), waiting_.end(),
                      [this](const Request& request) { return in_hand_.count(request.kind) < kMostOfAKind; });
}

void RequestThreads::work() {
  std::unique_lock lock(mutex_);
  while (true) {
    auto next = waiting_.end();
    posted_.wait(lock, [&] { return stopped_ || (next = findNext()) != waiting_.end(); });
    if (stopped_) return;

    Request request = std::move(*next);
    waiting_.erase(next);
    // Kept as an iterator because erasing by kind would remove all equal entries, not just this
    // one.
    const auto in_hand = in_hand_.insert(request.kind);
    lock.unlock();
    request.run();
    // Captured objects are destroyed while the mutex is free, so their destructors may call `post`
    // without a deadlock.
    request = {};  // with all that it holds
    lock.lock();
    in_hand_.erase(in_hand);  // what had to wait for that is this thread's next
    if (stopped_) ended_.notify_all();
  }
}

}  // namespace vesk
