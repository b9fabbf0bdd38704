#include "transport/AsioContext.h"

#include <asio/executor_work_guard.hpp>
#include <atomic>
#include <condition_variable>
#include <mutex>
#include <set>
#include <string>
#include <system_error>
#include <utility>

#include "log/Log.h"
#include "platform/Process.h"
#include "platform/Thread.h"

namespace ykt::net {
struct AsioContext::Loop {
  enum class State {
    Stopped,   // nobody runs tasks
    Borrowed,  // a caller of `run` stands in for the io thread
    Running,
    Stopping,  // the io thread finishes what was posted before the stop
  };

  asio::io_context io;
  std::atomic<std::thread::id> thread{};  // the one that may run tasks now

  std::mutex mutex;  // guards `state`, `worker` and what `signal` changes
  std::condition_variable changed;
  State state = State::Stopped;
  vesk::platform::Thread worker;  // the io thread

  std::string lastFailure;  // touched by the io thread only

  void set(State next, std::thread::id runner) {
    {
      std::lock_guard lock(mutex);
      state = next;
      thread = runner;
    }
    changed.notify_all();
  }

  void runUntilStopped() {
    thread = std::this_thread::get_id();
    const auto work = asio::make_work_guard(io);
    while (!io.stopped()) {
      try {
        io.run();
      } catch (const std::exception& error) {
        // A client that finds a stranger on a port hears the same from it again and again.
        if (std::exchange(lastFailure, error.what()) != error.what())
          VESK_LOG_ERROR(console, "A task of the transport failed: {}", error.what());
      } catch (...) {
        VESK_LOG_ERROR(console, "A task of the transport failed");
      }
    }
    set(State::Stopped, {});
  }
};

/// The loops of this process. Their threads end before the static objects that they use: an application may
/// exit with an open connection.
class AsioContext::Loops {
 public:
  static Loops& Instance() {
    static auto& loops = *new Loops;
    static const struct AtExit {
      ~AtExit() { loops.end(); }
    } atExit;
    return loops;
  }

  /// False when the process exits: no thread may start any more.
  bool add(const std::shared_ptr<Loop>& loop) {
    std::lock_guard lock(mutex_);
    if (exiting_) return false;
    for (auto old = loops_.begin(); old != loops_.end();) old = old->expired() ? loops_.erase(old) : ++old;
    loops_.insert(loop);
    return true;
  }

 private:
  void end() {
    if (vesk::platform::ProcessId() != process_) return;  // a fork has none of the threads
    {
      std::lock_guard lock(mutex_);
      exiting_ = true;
    }
    for (const auto& one : loops_) {
      const auto loop = one.lock();
      if (!loop) continue;
      std::unique_lock lock(loop->mutex);
      loop->io.stop();
      const auto hasStopped = [&] { return loop->state == Loop::State::Stopped; };
      if (loop->changed.wait_for(lock, std::chrono::seconds(1), hasStopped)) loop->worker.join();
    }
  }

  const int process_ = vesk::platform::ProcessId();
  std::mutex mutex_;  // guards the rest until the process exits
  std::set<std::weak_ptr<Loop>, std::owner_less<>> loops_;
  bool exiting_ = false;
};

AsioContext::AsioContext() : loop_(std::make_shared<Loop>()) {}

AsioContext::~AsioContext() {
  if (!isIoThread()) {
    stop();
  } else {
    stopIoContext();
    std::lock_guard lock(loop_->mutex);
    if (loop_->worker.joinable()) loop_->worker.detach();
  }
}

bool AsioContext::start() {
  std::unique_lock lock(loop_->mutex);
  if (loop_->state == Loop::State::Running) return false;
  loop_->changed.wait(lock, [this] { return loop_->state == Loop::State::Stopped; });

  loop_->worker.join();  // has left its loop
  if (!Loops::Instance().add(loop_)) return false;
  loop_->io.restart();
  loop_->worker = vesk::platform::Thread("vesk network", [loop = loop_] { loop->runUntilStopped(); });
  loop_->state = Loop::State::Running;
  return true;
}

bool AsioContext::stopIoContext() {
  std::lock_guard lock(loop_->mutex);
  if (loop_->state != Loop::State::Running) return false;
  loop_->state = Loop::State::Stopping;
  // What was under way when its connection closed may be queued once more before it ends. Left in the queue,
  // it would keep the connection, and with it this context, for ever.
  asio::post(loop_->io, [&io = loop_->io] { asio::post(io, [&io] { io.stop(); }); });
  return true;
}

bool AsioContext::stop() {
  const bool stopped = stopIoContext();
  if (isIoThread())
    throw std::system_error(std::make_error_code(std::errc::resource_deadlock_would_occur), "stop");

  std::unique_lock lock(loop_->mutex);
  loop_->changed.wait(lock, [this] { return loop_->state == Loop::State::Stopped; });
  loop_->worker.join();
  return stopped;
}

bool AsioContext::isIoThread() const { return loop_->thread == std::this_thread::get_id(); }

asio::io_context& AsioContext::ioContext() { return loop_->io; }

bool AsioContext::ifRunning(const std::function<void()>& enqueue) {
  std::lock_guard lock(loop_->mutex);
  if (loop_->state != Loop::State::Running) return false;
  enqueue();
  return true;
}

void AsioContext::runOrPost(std::function<void()> job) {
  const auto loop = loop_;  // the job may release this object
  std::unique_lock lock(loop->mutex);
  loop->changed.wait(
      lock, [&] { return loop->state == Loop::State::Running || loop->state == Loop::State::Stopped; });
  if (loop->state == Loop::State::Running) {
    asio::post(loop->io, std::move(job));  // under the lock, so that no stop gets ahead of it
    return;
  }

  loop->state = Loop::State::Borrowed;
  loop->thread = std::this_thread::get_id();
  lock.unlock();
  job();
  loop->set(Loop::State::Stopped, {});
}

bool AsioContext::waitUntil(std::chrono::steady_clock::time_point deadline,
                            const std::function<bool()>& ready) {
  std::unique_lock lock(loop_->mutex);
  loop_->changed.wait_until(lock, deadline, [&] { return ready() || loop_->state == Loop::State::Stopped; });
  return ready();
}

void AsioContext::signal(const std::function<void()>& change) {
  {
    std::lock_guard lock(loop_->mutex);
    change();
  }
  loop_->changed.notify_all();
}

std::chrono::steady_clock::time_point deadlineAfter(std::chrono::milliseconds timeout) {
  using Clock = std::chrono::steady_clock;
  const auto now = Clock::now();
  const auto longest = std::chrono::duration_cast<std::chrono::milliseconds>(Clock::time_point::max() - now);
  return timeout < longest ? now + std::max(timeout, std::chrono::milliseconds::zero())
                           : Clock::time_point::max();
}

}  // namespace ykt::net
