#include "TrackingRunner/Fixture.h"

namespace vesk::test {
namespace {

TEST_F(TrackingRunnerTest, BringsTheLatestSettingsToTheDevice) {
  std::promise<void> go;
  camera->on_motion = [this, wait = go.get_future().share()]() -> std::optional<ImuSample> {
    diary.write("busy");
    wait.wait();
    return {};
  };
  start();
  track();
  ASSERT_TRUE(diary.has("busy"));
  runner->setGain(3);
  runner->setGain(7.9);
  runner->setExposure(100, false);
  runner->setExposure(200, true);
  runner->setLedPulseWidth(50);
  resources->exposure_step(0.5f);
  go.set_value();
  for (const char* line : {"gain 7", "forced exposure 200", "pulse 50", "brightness 0.5"})
    EXPECT_TRUE(diary.has(line)) << line;
  EXPECT_EQ(diary.countOf("gain 3") + diary.countOf("exposure 100"), 0);

  runner->setGain(1e30);
  EXPECT_TRUE(diary.has("gain 2147483647"));
  EXPECT_FALSE(runner->setGain(std::nan("")));
}

TEST_F(TrackingRunnerTest, ReportsMotionAndTemperatures) {
  camera->on_motion = [time = 0]() mutable {
    ImuSample sample;
    sample.device_time = ++time / 3;  // each comes three times
    sample.accelerometer.x() = static_cast<float>(sample.device_time);
    return std::optional(sample);
  };
  start({{"temperature_query_interval_ms", 20}});
  EXPECT_TRUE(diary.has("7 temperature", 2));
  EXPECT_EQ(diary.countOf("7 moves 3"), 0) << "idle";
  track();
  EXPECT_TRUE(diary.has("7 moves 21")) << "calibrated";
  EXPECT_EQ(diary.countOf("7 moves 19"), 1);
}

}  // namespace
}  // namespace vesk::test
