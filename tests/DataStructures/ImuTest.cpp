/*
 * Checks how calibration matrices correct points and how vectors compare.
 */
#include <gtest/gtest.h>

#include "DataStructures/ImuCalibration.h"
#include "DataStructures/RecordEquality.h"

using namespace vesk;

TEST(ImuCalibration, CorrectsEachSensor) {
  const ImuCalibration calibration{{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12},
                                   {1, 0, 0, 0, 1, 0, 0, 0, 1, 1, 2, 3}};
  // Three numbers make a column, and the last three are the offset: 1*1 + 4*10 + 7*100 + 10 = 751.
  EXPECT_TRUE(TransformPoint(calibration, 0, {1, 10, 100}) == (VESK_VECTOR{751, 863, 975}));
  EXPECT_TRUE(TransformPoint(calibration, 5, {0, 0, 0}) == (VESK_VECTOR{1, 2, 3}));
  // This comparison tells 0 from -0, which == on floats would not.
  EXPECT_TRUE((VESK_VECTOR{0, 0, 0}) != (VESK_VECTOR{-0.f, 0, 0}));
}
