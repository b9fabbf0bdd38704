/*
 * These tests check the shared named counters under concurrent use and the rate computed from
 * event times. The counters live in one instance for the whole process, whereas each rate meter
 * stands alone and is fed explicit times, so no test has to wait.
 */
#include <gtest/gtest.h>

#include <thread>

#include "Metrics/EventRateMeter.h"
#include "Metrics/StatsCounterSet.h"

using namespace vesk;

TEST(StatsCounterSet, CountsFromEveryThread) {
  // The lookup by name is repeated for each step, so finding the counter is tested for races as
  // well as raising it.
  const auto count = [] {
    for (int i = 0; i < 1000; ++i) ++StatsCounterSet::instance().counter("frames");
  };
  std::thread other(count);
  count();
  other.join();
  EXPECT_EQ(StatsCounterSet::instance().counter("frames"), 2000u);
}

TEST(EventRateMeter, FollowsTheLastEvents) {
  EventRateMeter<3> meter;
  meter.add(0);
  meter.add(1'000'000'000);
  meter.add(1'000'000'000);
  EXPECT_EQ(meter.rate(), 0);
  meter.add(1'500'000'000);
  EXPECT_EQ(meter.rate(), 2);
  // Times are in nanoseconds, so events 100'000'000 apart come ten times a second.
  for (std::int64_t i = 0; i < 7; ++i) meter.add(2'000'000'000 + i * 100'000'000);
  EXPECT_FLOAT_EQ(meter.rate(), 10);

  // The clock jumps back from 9 to 5, which must give 0 and not a negative or infinite rate.
  EventRateMeter<3> turned_back;
  for (const std::int64_t time : {5, 9, 5}) turned_back.add(time);
  EXPECT_EQ(turned_back.rate(), 0);
}
