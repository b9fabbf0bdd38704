/*
 * Checks a line fitted through the last 32 pairs of nanoseconds and microseconds: what it gives
 * with too few samples, how exact it stays over millions of them, and that extreme values do no
 * harm.
 */
#include <gtest/gtest.h>

#include <limits>

#include "VeskClock/ClockFit.h"

namespace vesk {
namespace {

TEST(ClockFit, FollowsTheLineThroughTheLastSamples) {
  ClockFit fit;
  EXPECT_EQ(fit.Convert(5'000'000), 5'000);
  fit.Add(1'000'000, 10);
  // A single sample fixes only the offset, and the slope stays at 1/1000: 10 + 2,000,000 / 1000 =
  // 2,010.
  EXPECT_EQ(fit.Convert(3'000'000), 2'010);
  fit.Add(1'000'000, 10);
  EXPECT_EQ(fit.Convert(3'000'000), 2'010) << "one moment gives no line";

  fit = {};
  fit.Add(1'000'000, 10);
  fit.Add(2'000'000, 20);
  EXPECT_EQ(fit.Convert(1'500'000), 15);
  EXPECT_TRUE(fit.IsNewest(2'000'000, 20));
  EXPECT_FALSE(fit.IsNewest(2'000'000, 21));

  for (int i = 0; i < 32; ++i) fit.Add(i, 3 * i + 7);
  EXPECT_EQ(fit.Convert(1000), 3007) << "the first two are forgotten";
  EXPECT_EQ(fit.size(), 32u);
}

TEST(ClockFit, StaysExactHoweverLongItRuns) {
  // Nanoseconds since 1970 and a clock that runs 50 millionths faster, read 5,000 times a second for ten
  // minutes.
  const int64_t epoch = 1'800'000'000'000'000'000;
  // The epoch is subtracted while still an integer, since doubles of this size are 256 apart.
  const auto microseconds = [&](int64_t nanoseconds) { return (nanoseconds - epoch) / 1000 * 1.00005; };
  ClockFit fit;
  for (int64_t time = epoch; time < epoch + 600'000'000'000; time += 200'000)
    fit.Add(time, static_cast<int64_t>(microseconds(time)));
  // This lies 11.2 ms after the last sample, while 32 samples span only 6.2 ms, so a small error
  // in the slope would show.
  const int64_t next = epoch + 600'000'000'000 + 11'000'000;
  EXPECT_NEAR(static_cast<double>(fit.Convert(next)), microseconds(next), 2);
}

TEST(ClockFit, SurvivesAnyReadings) {
  ClockFit fit;
  // Differences between these overflow int64_t. No result is expected, the calls only have to
  // return.
  const int64_t extremes[] = {std::numeric_limits<int64_t>::min(), 0, 1, std::numeric_limits<int64_t>::max()};
  for (const int64_t from : extremes) {
    for (const int64_t to : extremes) {
      fit.Add(from, to);
      for (const int64_t time : extremes) fit.Convert(time);
    }
  }
}

}  // namespace
}  // namespace vesk
