#pragma once

#include <cstddef>
#include <memory>
#include <string>
#include <thread>
#include <utility>

namespace vesk::platform {

/// Room for signal handlers of the calling thread, so that a crash can be reported even when it comes from a
/// full stack. Ends on the thread that made it.
class SignalStack {
 public:
  SignalStack();
  ~SignalStack();
  SignalStack(const SignalStack&) = delete;
  SignalStack& operator=(const SignalStack&) = delete;

 private:
  std::unique_ptr<std::byte[]> memory_;
  void* previous_ = nullptr;  ///< sanitizers bring their own, and want it back
  size_t previous_size_ = 0;
};

/// A thread that runs one function, with a signal stack of its own. `top` and debuggers show its name, of
/// which the system keeps the first 15 characters. Whoever lets the function end lets go of the thread after
/// that: the destructor waits for it. Not thread-safe itself.
class Thread {
 public:
  Thread() = default;
  template <class Work>
  Thread(std::string name, Work work)
      : thread_([name = std::move(name), work = std::move(work)]() mutable {
          SetName(name);
          const SignalStack stack;
          work();
        }) {}
  ~Thread() { join(); }
  Thread(Thread&&) = default;
  /// Waits for the function that ran here before.
  Thread& operator=(Thread&& other) {
    join();
    thread_ = std::move(other.thread_);
    return *this;
  }

  /// Returns at once when nothing was started, or after the first call.
  void join();
  /// Lets the function run on by itself.
  void detach() { thread_.detach(); }
  /// True from the start of the function until `join` or `detach`, also when the function has ended.
  bool joinable() const { return thread_.joinable(); }

 private:
  static void SetName(const std::string& name);

  std::thread thread_;
};

}  // namespace vesk::platform
