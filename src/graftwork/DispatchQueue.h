#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <type_traits>
#include <utility>
#include <vector>

namespace graftwork {

/// A piece of work.
class DispatchThunkBase {
 public:
  DispatchThunkBase() = default;
  virtual ~DispatchThunkBase() = default;
  DispatchThunkBase(const DispatchThunkBase&) = delete;
  DispatchThunkBase& operator=(const DispatchThunkBase&) = delete;

  virtual void operator()() = 0;

 private:
  friend class DispatchQueue;
  std::unique_ptr<DispatchThunkBase> m_next;  // in the queue's ready list
};

/// Calls a function object and ignores what it returns.
template <typename F>
class DispatchThunk final : public DispatchThunkBase {
 public:
  explicit DispatchThunk(F function) : function_(std::move(function)) {}
  void operator()() override { function_(); }

 private:
  F function_;
};

template <typename F>
std::unique_ptr<DispatchThunkBase> MakeThunk(F&& function) {
  return std::make_unique<DispatchThunk<std::decay_t<F>>>(std::forward<F>(function));
}

/// Work that must not begin before its time.
struct DelayedThunk {
  std::chrono::steady_clock::time_point due;
  std::unique_ptr<DispatchThunkBase> thunk;
};

/// A queue of work that any thread adds to and other threads take from. Each piece runs on the thread that
/// took it, outside the queue's lock, so it may use the queue itself.
///
/// Any thread may use a queue, except while it is destroyed or moved from. Work that is left then is dropped.
class DispatchQueue {
 public:
  using Clock = std::chrono::steady_clock;

  /// `capacity` limits what `Add` accepts.
  explicit DispatchQueue(size_t capacity = 1024) : m_capacity(capacity) {}
  /// These two take over the other queue's work.
  DispatchQueue(DispatchQueue&& other);
  DispatchQueue& operator=(DispatchQueue&& other);
  virtual ~DispatchQueue();

  /// False when the queue is full or aborted; the work is then dropped.
  template <typename F>
  bool Add(F&& function) {
    return AddThunk(MakeThunk(std::forward<F>(function)));
  }
  void AddDelayed(DelayedThunk delayed);

  /// Runs the first piece of work that is ready; false when there is none. What the work throws comes out of
  /// this and all others that run work.
  bool DispatchEvent();
  /// Until nothing is ready. Returns how many ran.
  uint32_t DispatchAll();
  /// Work that throws stays the first in the queue.
  bool DispatchEventOrRequeue();
  /// Removes the next piece of work without running it, be it ready or not; false when there is none.
  bool DropOne();

  /// Waits for a piece of work and runs it. Ends without one after `WakeAllWaiters`. These throw when the
  /// queue is aborted.
  void WaitForEvent();
  /// False when the time is up.
  bool WaitForEvent(std::chrono::milliseconds timeout);
  bool WaitForEvent(Clock::time_point deadline);
  void WakeAllWaiters();

  /// Waits until all work that was ready before has been taken out, by others, and run or dropped. Throws
  /// when the queue is aborted.
  void Barrier();
  /// False when the time is up. With a time of zero it only tells whether nothing is ready.
  bool Barrier(std::chrono::nanoseconds timeout);

  /// Drops all work and refuses new work from now on.
  void Abort();
  /// The same, but runs what is ready.
  void DrainAndAbort();

  /// Called when the queue is aborted, with its lock held. Set it before the queue is shared.
  void SetAbortCallback(std::function<void()> callback) { m_abortCallback = std::move(callback); }

 protected:
  /// Called with the queue's lock for each piece of work that has become ready by being added. May unlock.
  virtual void OnThunkQueued(std::unique_lock<std::mutex>&) {}

 private:
  using Lock = std::unique_lock<std::mutex>;
  using Thunk = std::unique_ptr<DispatchThunkBase>;
  /// Work that has left the queue because that was aborted.
  struct Remains {
    Thunk first;
    std::vector<DelayedThunk> delayed;
  };

  bool AddThunk(Thunk thunk);
  static Thunk Pop(Thunk& first);
  void RunFirst(Lock lock);
  Remains Close();
  std::future<void> QueueMarker(const char* error_if_aborted);
  void ThrowIfAborted(const char* error);

  // All with the lock held.
  void Append(Thunk thunk);
  void Enqueue(Lock& lock, Thunk thunk);
  void PushDelayed(DelayedThunk delayed);
  DelayedThunk PopDelayed();
  bool HasReady();
  bool WaitForReady(Lock& lock, Clock::time_point deadline, const uint64_t* generation);

  std::function<void()> m_abortCallback;
  size_t m_capacity;
  std::atomic<size_t> m_readyCount = 0;  // also read without the lock
  uint64_t m_wakeGeneration = 1;
  Thunk m_first;  // the ready list
  DispatchThunkBase* m_last = nullptr;
  std::vector<DelayedThunk> m_delayed;  // a heap with the earliest on top
  bool m_aborted = false;
  std::mutex m_lock;  // guards all above
  std::condition_variable m_changed;
};

}  // namespace graftwork
