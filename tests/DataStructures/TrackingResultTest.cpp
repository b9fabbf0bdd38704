/*
 * Checks that the pointer to the hands inside an event follows its own TrackingResult through
 * copy, move and assignment, and that the hands lie directly behind the event.
 */
#include <gtest/gtest.h>

#include <utility>

#include "DataStructures/TrackingResult.h"

namespace vesk {
namespace {

TEST(TrackingResult, PointsAtItsOwnHands) {
  TrackingResult first;
  first.event().hand_count = 1;
  first.hands()[0].id = 7;

  const TrackingResult copy = first;
  EXPECT_TRUE(copy.event().hands == copy.hands());  // the member is misaligned: no reference to it
  EXPECT_EQ(copy.hands()[0].id, 7u);

  TrackingResult moved = std::move(first);
  EXPECT_TRUE(moved.event().hands == moved.hands());
  // Assignment has to set the pointer anew as well; taken over as it is, it would point into copy.
  moved = copy;
  EXPECT_TRUE(moved.event().hands == moved.hands());
  EXPECT_EQ(reinterpret_cast<const char*>(moved.hands()) - reinterpret_cast<const char*>(&moved.records),
            static_cast<std::ptrdiff_t>(sizeof(VESK_TRACKING_EVENT)))
      << "the records lie right behind the event";
}

}  // namespace
}  // namespace vesk
