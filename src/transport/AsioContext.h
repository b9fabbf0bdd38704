#pragma once

#include <asio/io_context.hpp>
#include <asio/post.hpp>
#include <chrono>
#include <functional>
#include <future>
#include <memory>
#include <type_traits>
#include <utility>

#include "platform/Thread.h"

namespace ykt::net {

/// An io context and the one thread that runs it, the io thread.
///
/// A server or client shares it with all its connections: their streams and registrations are touched on the
/// io thread only. Every operation may be called from any thread. An exception that escapes a task is logged
/// and the io thread goes on. A stopped context can be started again.
class AsioContext {
 public:
  AsioContext();
  /// Stops the context. The last owner may be a task of the io thread, which then ends by itself.
  ~AsioContext();
  AsioContext(const AsioContext&) = delete;
  AsioContext& operator=(const AsioContext&) = delete;

  /// Starts the io thread; false when it is running already.
  bool start();
  /// Lets the io thread end behind everything posted so far, without waiting for it; false when not running.
  /// Close the connections first: an open one stays for ever.
  bool stopIoContext();
  /// As `stopIoContext`, then waits for the io thread's end; an error on the io thread itself.
  bool stop();

  bool isIoThread() const;
  asio::io_context& ioContext();

  /// Queues a task for the io thread, also when called there. False, and the task is gone, while stopped.
  template <class Task>
  bool post(Task&& task) {
    return ifRunning([&] { asio::post(ioContext(), std::forward<Task>(task)); });
  }

  /// Runs a task on the io thread and returns its result or exception: at once when called there, otherwise
  /// behind everything posted before. While the context is stopped, the caller stands in for the io thread.
  /// Never call this with a lock held that a callback of the io thread takes.
  template <class Task>
  std::invoke_result_t<Task&> run(Task task) {
    if (isIoThread()) return task();

    const auto job = std::make_shared<std::packaged_task<std::invoke_result_t<Task&>()>>(std::move(task));
    auto result = job->get_future();
    runOrPost([job] { (*job)(); });
    return result.get();
  }

  /// Waits off the io thread until `ready` holds, the deadline passes or the io thread ends; returns `ready`.
  /// What `ready` reads is written by tasks of the io thread inside `signal`.
  bool waitUntil(std::chrono::steady_clock::time_point deadline, const std::function<bool()>& ready);
  void signal(const std::function<void()>& change);

 private:
  struct Loop;
  class Loops;

  bool ifRunning(const std::function<void()>& enqueue);
  void runOrPost(std::function<void()> job);

  const std::shared_ptr<Loop> loop_;  // shared with the io thread, which may outlive this object
};

/// The steady clock's time after a time-out, at most the latest time it can tell.
std::chrono::steady_clock::time_point deadlineAfter(std::chrono::milliseconds timeout);

}  // namespace ykt::net
