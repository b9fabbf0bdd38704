/*
 * Checks a queue of shared events that drops what has expired when something new is pushed, and
 * delivers the rest in order. The tests cover expiry and its counter, the cost of a push, closing,
 * and several producers feeding one consumer.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "events/EventQueue.h"

namespace vesk {
namespace {

using namespace std::chrono_literals;

// An event whose validity a test can change while it waits in the queue, as the test and the queue
// share the same object.
struct Numbered : Event {
  explicit Numbered(int number, std::chrono::nanoseconds validity = 1h)
      : number(number), validity(validity) {}
  std::chrono::nanoseconds remainingValidity() const override { return validity; }
  const int number;
  std::atomic<std::chrono::nanoseconds> validity;
};

TEST(EventQueue, DropsAndCountsWhatIsStale) {
  EventQueue<Numbered> queue("test");
  auto& dropped = StatsCounterSet::instance().counter("queue::test::dropped_events");

  const auto first = std::make_shared<Numbered>(1), second = std::make_shared<Numbered>(2);
  queue.push(first);
  queue.push(second);
  queue.push(std::make_shared<Numbered>(3, 0ns));
  EXPECT_EQ(dropped, 1u) << "stale on arrival";

  // The oldest waiting event expires, so pushing 4 removes it and leaves 2 and 4.
  first->validity = -1ns;
  queue.push(std::make_shared<Numbered>(4));
  EXPECT_EQ(dropped, 2u);

  second->validity = 0ns;
  EXPECT_EQ(queue.pop(0ms)->number, 2) << "only a push drops";
  EXPECT_EQ(queue.pop(0ms)->number, 4);
  EXPECT_EQ(queue.pop(0ms), nullptr);
}

TEST(EventQueue, PushesAtTheSamePriceHoweverManyWait) {
  struct Counted : Event {
    // Counts how often the queue asks; the comma operator then yields an hour, so nothing here
    // goes stale.
    std::chrono::nanoseconds remainingValidity() const override { return ++questions, 1h; }
    mutable int questions = 0;
  };
  EventQueue<Counted> queue("test");
  const auto oldest = std::make_shared<Counted>(), second = std::make_shared<Counted>();
  queue.push(oldest);
  queue.push(second);
  for (int i = 0; i < 1000; ++i) queue.push(std::make_shared<Counted>());
  // There are 1002 pushes in all, so this permits one question for each of them, the event's own
  // included.
  EXPECT_LE(oldest->questions, 1002);
  EXPECT_LE(second->questions, 1) << "only the oldest can be stale";
}

TEST(EventQueue, RefusesEventsOnceClosed) {
  EventQueue<Numbered> queue("test");
  queue.push(std::make_shared<Numbered>(1));
  queue.close();
  queue.push(std::make_shared<Numbered>(2));
  // Closing keeps what was already waiting, and a pop from the emptied queue gives null.
  EXPECT_EQ(queue.pop(0ms)->number, 1);
  EXPECT_EQ(queue.pop(1ms), nullptr);
}

TEST(EventQueue, DeliversEveryEventOfManyProducers) {
  constexpr int kProducers = 4, kEvents = 2000;
  EventQueue<Numbered> queue("test");
  std::vector<std::thread> producers;
  for (int p = 0; p < kProducers; ++p)
    producers.emplace_back([&queue] {
      for (int i = 1; i <= kEvents; ++i) queue.push(std::make_shared<Numbered>(i));
    });

  int64_t sum = 0;
  for (int i = 0; i < kProducers * kEvents; ++i) {
    const auto event = queue.pop(10s);
    ASSERT_TRUE(event);
    sum += event->number;
  }
  // Each producer adds 1 to 2000, which makes 2001000, so four give 8004000; a lost event would
  // already have failed the wait above.
  EXPECT_EQ(sum, int64_t{kProducers} * kEvents * (kEvents + 1) / 2);
  for (auto& producer : producers) producer.join();
}

}  // namespace
}  // namespace vesk
