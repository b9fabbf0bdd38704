/*
 * Checks that Apply shifts a time by the mean of the last hundred differences between the first
 * two arguments of Update, and that one far-off pair can't drag that mean along.
 */
#include <gtest/gtest.h>

#include <limits>

#include "VeskC/shared/TimestampCorrection.h"

namespace qm {
namespace {

TEST(TimestampCorrection, AveragesTheLastHundredDifferences) {
  TimestampCorrection correction;
  EXPECT_EQ(correction.Apply(1000), 1000);
  const std::pair<int64_t, int64_t> updates[] = {{10, 10}, {20, 15}, {31, 20}};  // difference, mean
  for (const auto& [difference, mean] : updates) {
    correction.Update(5000 + difference, 5000, 500);
    EXPECT_EQ(correction.Apply(1000), 1000 + mean);
  }
  // With the three before, a hundred differences add up to 61, and the mean of 0.61 is cut to 0.
  for (int i = 0; i < 97; ++i) correction.Update(5000, 5000, 500);
  EXPECT_EQ(correction.Apply(1000), 1000);
  for (int i = 0; i < 2; ++i) correction.Update(4900, 5000, 500);  // the first two leave: (31 - 200) / 100
  EXPECT_EQ(correction.Apply(1000), 999);

  correction.Update(0, std::numeric_limits<int64_t>::min(), 500);
  correction.Apply(std::numeric_limits<int64_t>::max());
}

TEST(TimestampCorrection, SurvivesAnAnswerThatCameLate) {
  TimestampCorrection correction;
  correction.Update(5000, 5000, 100);
  correction.Update(5000, 5'005'000, 5'000'000);  // the service stood still for ten seconds
  correction.Update(5000, 5000, 100);
  // A plain mean of 0, -5,000,000 and 0 would shift the time by more than a million, not by 100.
  EXPECT_EQ(correction.Apply(1000), 900);
}

}  // namespace
}  // namespace qm
