#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>

#include "platform/Thread.h"
#include "transport/Buffers.h"

namespace ykt::net {

/// A thread that handles frames one by one, in order. While it is stopped, frames wait.
class DispatchWorker {
 public:
  explicit DispatchWorker(std::function<void(const FrameBuffer&)> handle) : handle_(std::move(handle)) {}
  ~DispatchWorker() { stop(); }

  /// Started and stopped by one thread, which is not the worker. Stopping waits for the frame in hand.
  void start();
  void stop();
  void push(FrameBuffer frame);

 private:
  void work();

  const std::function<void(const FrameBuffer&)> handle_;
  vesk::platform::Thread thread_;
  std::mutex mutex_;  // guards `frames_` and `running_`
  std::condition_variable changed_;
  std::deque<FrameBuffer> frames_;
  bool running_ = false;
};

}  // namespace ykt::net
