/*
 * Keeps work in two places under one lock: a linked list of ready thunks, taken from the head, and
 * a heap of delayed ones that join the list once they are due. Dispatching threads pop a thunk,
 * sleeping on a condition variable if they have to wait, and run it with the lock released. A
 * barrier queues an empty thunk and waits until that is gone. Closing is final: it takes all work
 * out, sets the capacity to 0 and makes waiters throw. `m_readyCount` is kept apart from the list,
 * so code that adds or removes ready work must adjust it too.
 */
#include "graftwork/DispatchQueue.h"

#include <cxxabi.h>

#include <algorithm>
#include <stdexcept>

namespace graftwork {
namespace {

/// As far ahead as the clock can tell, for a longer timeout.
template <typename Duration>
DispatchQueue::Clock::time_point DeadlineAfter(Duration timeout) {
  using Clock = DispatchQueue::Clock;
  const Clock::time_point now = Clock::now();
  const auto longest = std::chrono::duration_cast<Duration>(Clock::time_point::max() - now);
  // Compared before adding, because `now + timeout` could overflow. A negative timeout counts as
  // zero.
  return timeout < longest ? now + std::max(timeout, Duration::zero()) : Clock::time_point::max();
}

// A standard heap has its greatest element in front. Ordering by the later time turns that round:
// of the times 5, 2 and 9, 2 comes out first. Equal times come out in no fixed order.
bool Later(const DelayedThunk& a, const DelayedThunk& b) { return a.due > b.due; }

}  // namespace

DispatchQueue::DispatchQueue(DispatchQueue&& other) : DispatchQueue() { *this = std::move(other); }

// Puts the other queue's work behind this one's own. Only this queue's lock is taken, so no other
// thread may be using `other`.
DispatchQueue& DispatchQueue::operator=(DispatchQueue&& other) {
  // Without this the loop below would pop and append the same thunks forever.
  if (this == &other) return *this;

  Lock lock(m_lock);
  m_abortCallback = std::move(other.m_abortCallback);
  // An abort on either side sticks; with capacity 0 `AddThunk` then refuses new work.
  m_aborted = m_aborted || other.m_aborted;
  m_capacity = m_aborted ? 0 : other.m_capacity;
  while (other.m_first) Append(Pop(other.m_first));
  m_readyCount += other.m_readyCount.exchange(0);
  while (!other.m_delayed.empty()) PushDelayed(other.PopDelayed());
  m_changed.notify_all();
  OnThunkQueued(lock);
  return *this;
}

DispatchQueue::~DispatchQueue() {
  while (m_first) Pop(m_first);  // one by one: a long list would otherwise be destroyed recursively
}

bool DispatchQueue::AddThunk(Thunk thunk) {
  Lock lock(m_lock);
  // Markers and delayed work that has come due enter without this check, so the count can exceed
  // the capacity.
  if (m_readyCount >= m_capacity) return false;
  Enqueue(lock, std::move(thunk));
  return true;
}

void DispatchQueue::AddDelayed(DelayedThunk delayed) {
  const std::lock_guard lock(m_lock);
  PushDelayed(std::move(delayed));
  m_changed.notify_all();  // whoever waits may have to wake up earlier
}

// ---- The lists ----

DispatchQueue::Thunk DispatchQueue::Pop(Thunk& first) {
  Thunk thunk = std::move(first);
  // Cutting the link keeps the rest of the list alive when the thunk is destroyed. `m_last` goes
  // stale when the list runs empty; it means something only while `m_first` is set.
  first = std::move(thunk->m_next);
  return thunk;
}

void DispatchQueue::Append(Thunk thunk) {
  DispatchThunkBase* const last = thunk.get();
  (m_first ? m_last->m_next : m_first) = std::move(thunk);
  m_last = last;
}

void DispatchQueue::Enqueue(Lock& lock, Thunk thunk) {
  // Waiters sleep only while the list is empty, so a thunk added behind others needs no wake-up.
  const bool was_empty = !m_first;
  ++m_readyCount;
  Append(std::move(thunk));
  OnThunkQueued(lock);
  if (was_empty) m_changed.notify_all();
}

void DispatchQueue::PushDelayed(DelayedThunk delayed) {
  m_delayed.push_back(std::move(delayed));
  std::push_heap(m_delayed.begin(), m_delayed.end(), Later);
}

DelayedThunk DispatchQueue::PopDelayed() {
  std::pop_heap(m_delayed.begin(), m_delayed.end(), Later);
  DelayedThunk delayed = std::move(m_delayed.back());
  m_delayed.pop_back();
  return delayed;
}

/// Delayed work becomes ready only when nothing else is.
bool DispatchQueue::HasReady() {
  if (m_first || m_delayed.empty()) return m_first != nullptr;
  const Clock::time_point now = Clock::now();
  while (!m_delayed.empty() && m_delayed.front().due < now) {
    Append(PopDelayed().thunk);
    ++m_readyCount;
  }
  return m_first != nullptr;
}

// ---- Running work ----

void DispatchQueue::RunFirst(Lock lock) {
  const Thunk thunk = Pop(m_first);
  --m_readyCount;
  // Unlocked first, so that the thunk may use the queue itself. It is no longer counted while it
  // runs, and is lost if it throws.
  lock.unlock();
  (*thunk)();
}

bool DispatchQueue::DispatchEvent() {
  Lock lock(m_lock);
  if (!HasReady()) return false;
  RunFirst(std::move(lock));
  return true;
}

uint32_t DispatchQueue::DispatchAll() {
  uint32_t count = 0;
  while (DispatchEvent()) ++count;
  return count;
}

// A thunk that throws goes back to the head, before anything queued meanwhile. It stays counted
// while it runs, which also holds its place against the capacity.
bool DispatchQueue::DispatchEventOrRequeue() {
  Lock lock(m_lock);
  if (!HasReady()) return false;
  Thunk thunk = Pop(m_first);
  lock.unlock();
  try {
    (*thunk)();
  } catch (...) {
    lock.lock();
    // The list may have run empty meanwhile; the returning thunk is then its last as well.
    if (!m_first) m_last = thunk.get();
    thunk->m_next = std::move(m_first);
    m_first = std::move(thunk);
    throw;
  }
  --m_readyCount;
  return true;
}

bool DispatchQueue::DropOne() {
  Thunk dropped;  // outlives the lock
  const std::lock_guard lock(m_lock);
  if (m_first) {
    dropped = Pop(m_first);
    --m_readyCount;
  } else if (!m_delayed.empty()) {
    // Taken even if not yet due. Delayed work was never counted, so the count stays.
    dropped = PopDelayed().thunk;
  }
  return dropped != nullptr;
}

// ---- Waiting ----

/// False when the time is up, or when `generation` is given and no longer the current one.
bool DispatchQueue::WaitForReady(Lock& lock, Clock::time_point deadline, const uint64_t* generation) {
  if (m_aborted) throw std::runtime_error("Dispatch queue was aborted prior to waiting for an event");
  while (!m_first) {
    const Clock::time_point wake = m_delayed.empty() ? deadline : std::min(deadline, m_delayed.front().due);
    if (wake == Clock::time_point::max())
      m_changed.wait(lock);
    else
      m_changed.wait_until(lock, wake);

    if (m_aborted) throw std::runtime_error("Dispatch queue was aborted while waiting for an event");
    if (HasReady()) return true;
    // Checked after `HasReady`, so work that is ready wins over a deadline that has passed. A
    // spurious wake-up just goes round again.
    if (Clock::now() >= deadline || (generation && *generation != m_wakeGeneration)) return false;
  }
  return true;
}

void DispatchQueue::WaitForEvent() {
  Lock lock(m_lock);
  // Read under the lock, which is released only by waiting, so no call of `WakeAllWaiters` can
  // slip in between unnoticed.
  const uint64_t generation = m_wakeGeneration;
  if (WaitForReady(lock, Clock::time_point::max(), &generation)) RunFirst(std::move(lock));
}

bool DispatchQueue::WaitForEvent(std::chrono::milliseconds timeout) {
  return WaitForEvent(DeadlineAfter(timeout));
}

bool DispatchQueue::WaitForEvent(Clock::time_point deadline) {
  if (deadline == Clock::time_point::max()) {
    WaitForEvent();
    return true;
  }
  Lock lock(m_lock);
  if (!WaitForReady(lock, deadline, nullptr)) return false;
  RunFirst(std::move(lock));
  return true;
}

void DispatchQueue::WakeAllWaiters() {
  const std::lock_guard lock(m_lock);
  ++m_wakeGeneration;
  m_changed.notify_all();
}

/// The future is ready as soon as the marker has gone, be it run or dropped: that ends the promise inside.
std::future<void> DispatchQueue::QueueMarker(const char* error_if_aborted) {
  std::promise<void> marker;
  std::future<void> gone = marker.get_future();
  Thunk thunk = MakeThunk([marker = std::move(marker)] {});
  Lock lock(m_lock);
  if (m_aborted) throw std::runtime_error(error_if_aborted);
  // Goes past the capacity, so a barrier works on a full queue too.
  Enqueue(lock, std::move(thunk));
  return gone;
}

void DispatchQueue::ThrowIfAborted(const char* error) {
  const std::lock_guard lock(m_lock);
  if (m_aborted) throw std::runtime_error(error);
}

void DispatchQueue::Barrier() {
  constexpr char kAborted[] = "Dispatch queue was aborted while a barrier was invoked";
  // The marker goes once all work before it has been taken, though another thread may still be
  // running some. A thread that alone runs the work would wait for itself here.
  QueueMarker(kAborted).wait();
  ThrowIfAborted(kAborted);
}

bool DispatchQueue::Barrier(std::chrono::nanoseconds timeout) {
  if (timeout == timeout.zero()) return m_readyCount == 0;
  const auto deadline = DeadlineAfter(timeout);
  const auto status =
      QueueMarker("Dispatch queue was aborted before a timed wait was attempted").wait_until(deadline);
  // An abort drops the marker and so readies the future as well; only the flag tells the two
  // apart.
  ThrowIfAborted("Dispatch queue was aborted during a timed wait");
  return status == std::future_status::ready;
}

// ---- Ending ----

DispatchQueue::Remains DispatchQueue::Close() {
  const std::lock_guard lock(m_lock);
  if (m_abortCallback) m_abortCallback();
  m_capacity = 0;
  m_aborted = true;
  m_changed.notify_all();
  // Handed out so that the callers run or destroy the work without the lock. The count is left to
  // them, to be lowered thunk by thunk.
  return {std::move(m_first), std::exchange(m_delayed, {})};
}

void DispatchQueue::Abort() {
  Remains remains = Close();
  while (remains.first) {
    Pop(remains.first);
    --m_readyCount;
  }
}

void DispatchQueue::DrainAndAbort() {
  Remains remains = Close();
  remains.delayed.clear();
  bool run = true;
  while (remains.first) {
    const Thunk thunk = Pop(remains.first);
    try {
      if (run) (*thunk)();
    } catch (const std::runtime_error&) {  // spoils only the work that threw it
    } catch (const abi::__forced_unwind&) {
      throw;  // the thread was cancelled: that mustn't be stopped
    } catch (...) {
      // The rest is still popped and counted down, but not run. If the first of three thunks
      // throws a `runtime_error` and the second a `logic_error`, only the third is skipped.
      run = false;
    }
    --m_readyCount;
  }
}

}  // namespace graftwork
