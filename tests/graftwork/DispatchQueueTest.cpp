/*
 * Exercises a bounded work queue with delayed entries: order, capacity, exceptions, waiting,
 * aborting and moving. Most tests queue closures that append a number to a shared list, so the
 * list shows what ran and in which order. The last one races waiting, dropping and aborting
 * threads, and hangs if a wake-up is lost.
 */
#include <gmock/gmock.h>

#include <stdexcept>
#include <string>
#include <thread>

#include "graftwork/DispatchQueue.h"
#include "support/ErrorOf.h"

namespace graftwork {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using vesk::test::errorOf;
using Clock = DispatchQueue::Clock;

class DispatchQueueTest : public testing::Test {
 protected:
  auto note(int number) {
    return [this, number] { ran.push_back(number); };
  }
  // A negative delay makes work that is already due.
  void addDelayed(Clock::duration delay, int number) {
    queue.AddDelayed({Clock::now() + delay, MakeThunk(note(number))});
  }

  // Declared before the queue and so destroyed after it, as queued closures point here.
  std::vector<int> ran;
  DispatchQueue queue{4};
};

TEST_F(DispatchQueueTest, RunsWorkInOrderUpToItsCapacity) {
  EXPECT_FALSE(queue.DispatchEvent());
  addDelayed(-1ms, 6);
  addDelayed(-1h, 5);
  addDelayed(1h, 7);
  // Four fill the queue: the three delayed entries don't count towards its capacity.
  for (int i = 1; i <= 4; ++i) EXPECT_TRUE(queue.Add(note(i)));
  const auto refused = std::make_shared<int>();
  EXPECT_FALSE(queue.Add([refused] {}));
  // Refused work is destroyed at once, which releases what it captured.
  EXPECT_EQ(refused.use_count(), 1);
  EXPECT_TRUE(queue.DispatchEvent());
  EXPECT_TRUE(queue.Add(note(0)));

  // The six are 2, 3, 4 and 0, then 5 and 6 by due time. Only 7 is left, an hour away, and DropOne
  // removes it although it isn't due.
  EXPECT_EQ(queue.DispatchAll(), 6u);
  EXPECT_THAT(ran, ElementsAre(1, 2, 3, 4, 0, 5, 6)) << "late work waits until nothing else is ready";
  EXPECT_TRUE(queue.DropOne());
  EXPECT_FALSE(queue.DropOne());
}

TEST_F(DispatchQueueTest, RequeuesWorkThatThrows) {
  int attempts = 0;
  queue.Add([&] {
    if (++attempts < 3) throw std::logic_error("again");
  });
  queue.Add(note(1));
  // The failed work goes back to the front, so the next dispatch meets it again before note(1).
  // That one is a plain DispatchEvent, which discards what throws; hence a single entry remains
  // and the third attempt never comes.
  EXPECT_EQ(errorOf([&] { queue.DispatchEventOrRequeue(); }), "again");
  EXPECT_FALSE(queue.Barrier(0ns));
  EXPECT_EQ(errorOf([&] { queue.DispatchEvent(); }), "again");
  EXPECT_TRUE(queue.DispatchEventOrRequeue());
  EXPECT_FALSE(queue.DispatchEventOrRequeue());
  EXPECT_TRUE(queue.Barrier(0ns));
  EXPECT_THAT(ran, ElementsAre(1));
}

TEST_F(DispatchQueueTest, WaitsForWork) {
  addDelayed(1h, 0);
  EXPECT_FALSE(queue.WaitForEvent(1ms));
  addDelayed(5ms, 1);
  // Sleeps until the delayed work is due, then runs it on this thread.
  queue.WaitForEvent();
  std::thread other([&] { queue.Add(note(2)); });
  // The longest duration can't simply be added to the current time, as that would overflow; it has
  // to work as a wait without end.
  EXPECT_TRUE(queue.WaitForEvent(std::chrono::milliseconds::max()));
  other.join();
  EXPECT_THAT(ran, ElementsAre(1, 2));

  std::atomic<bool> woken = false;
  // A wake-up must end the wait even without work. It is repeated below, as one sent before this
  // thread waits would be missed.
  std::thread waiter([&] {
    queue.WaitForEvent();
    woken = true;
  });
  while (!woken) queue.WakeAllWaiters();
  waiter.join();
}

TEST_F(DispatchQueueTest, EndsWithOrWithoutItsWork) {
  int aborted = 0;
  queue.SetAbortCallback([&] { ++aborted; });
  queue.Add(note(1));
  queue.Add([] { throw std::runtime_error("ignored"); });
  queue.Add(note(2));
  queue.Add([] { throw std::logic_error("ends the rest"); });
  queue.Add(note(3));
  addDelayed(-1s, 4);
  // Draining passes over the runtime_error but stops at the logic_error, so neither 3 nor the
  // overdue 4 runs.
  queue.DrainAndAbort();
  EXPECT_THAT(ran, ElementsAre(1, 2));
  EXPECT_EQ(aborted, 1);
  EXPECT_FALSE(queue.Add(note(5)));
  EXPECT_TRUE(queue.Barrier(0ns));
  EXPECT_EQ(errorOf([&] { queue.WaitForEvent(); }),
            "Dispatch queue was aborted prior to waiting for an event");
  EXPECT_EQ(errorOf([&] { queue.Barrier(); }), "Dispatch queue was aborted while a barrier was invoked");
  EXPECT_EQ(errorOf([&] { queue.Barrier(1ms); }),
            "Dispatch queue was aborted before a timed wait was attempted");

  DispatchQueue dropped;
  dropped.Add(note(6));
  // Aborting without draining discards the waiting work.
  dropped.Abort();
  EXPECT_FALSE(dropped.DispatchEvent());
  EXPECT_THAT(ran, ElementsAre(1, 2));
}

TEST_F(DispatchQueueTest, MovesItsWork) {
  queue.Add(note(1));
  addDelayed(-1s, 3);
  DispatchQueue other;
  other.Add(note(0));
  // Move assignment adds to what the target already holds, so 0 stays in front of 1. The delayed 3
  // moves along and still runs after the 2 added later.
  other = std::move(queue);
  DispatchQueue last(std::move(other));
  EXPECT_TRUE(last.Add(note(2)));
  EXPECT_EQ(last.DispatchAll(), 4u);
  EXPECT_THAT(ran, ElementsAre(0, 1, 2, 3));
  EXPECT_FALSE(queue.DispatchEvent());
}

/// Each round ends only if every waiting thread is woken.
TEST(DispatchQueueThreads, LeaveNobodyWaiting) {
  for (int round = 0; round < 300; ++round) {
    DispatchQueue queue;
    // Needs no lock: the worker reads it and also runs the work that sets it.
    bool stop = false;
    std::thread worker([&] {
      while (!stop) queue.WaitForEvent();
    });
    std::thread dropper([&] {
      for (int i = 0; i < 20; ++i) queue.DropOne();
    });
    for (int i = 0; i < 3; ++i) {
      queue.Add([] {});
      // The dropper may take away the very work this waits for, and the barrier still has to
      // return.
      queue.Barrier();
    }
    EXPECT_TRUE(queue.Barrier(1h));
    // Must be finished before the stop is queued, or it could drop it and leave the worker waiting
    // forever.
    dropper.join();
    queue.Add([&] { stop = true; });
    worker.join();

    std::thread waiter([&] {
      // Only the abort's exception leaves the endless loop. Its wording depends on whether the
      // abort comes before or during a wait, so just the start is compared.
      EXPECT_THAT(errorOf([&] {
                    for (;;) queue.WaitForEvent();
                  }),
                  testing::StartsWith("Dispatch queue was aborted "));
    });
    std::thread barrier([&] {
      EXPECT_THAT(errorOf([&] {
                    for (;;) queue.Barrier(1h);
                  }),
                  testing::StartsWith("Dispatch queue was aborted "));
    });
    round % 2 ? queue.Abort() : queue.DrainAndAbort();
    waiter.join();
    barrier.join();
  }
}

}  // namespace
}  // namespace graftwork
