#include "TrackingRunner/Fixture.h"
#include "support/ErrorOf.h"

namespace vesk::test {
namespace {

TEST_F(TrackingRunnerTest, StartsIdleTracksWhenAskedAndStops) {
  start();
  EXPECT_TRUE(diary.has("7 idle"));
  EXPECT_EQ(errorOf([this] { runner->start(); }), "Tried to start a runner that was already started");

  push<ControlMessage<Message::StartTracking>>();
  EXPECT_TRUE(diary.has("device status 1"));
  EXPECT_TRUE(diary.has("7 tracking"));
  EXPECT_TRUE(diary.has("7 hands", 3));
  EXPECT_TRUE(diary.has("7 image", 3));
  EXPECT_TRUE(runner->status().tracking);

  push<ControlMessage<Message::StopTracking>>();
  EXPECT_TRUE(diary.has("device status 0"));
  EXPECT_TRUE(diary.has("7 idle", 2));
  EXPECT_FALSE(runner->status().tracking);

  runner->stop();
  EXPECT_EQ(diary.countOf("7 ended"), 1);
}

}  // namespace
}  // namespace vesk::test
