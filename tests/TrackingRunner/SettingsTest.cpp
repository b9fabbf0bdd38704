/*
 * Checks which settings reach the camera, and how its motion samples and temperatures are
 * reported. In the first test the device is held up while settings gather, so only the latest of
 * each kind may arrive, in an order that keeps their effect.
 */
#include "TrackingRunner/Fixture.h"

namespace vesk::test {
namespace {

TEST_F(TrackingRunnerTest, BringsTheLatestSettingsToTheDeviceInTheirOrder) {
  std::promise<void> go;
  camera->on_motion = [this, wait = go.get_future().share()]() -> std::optional<ImuSample> {
    diary.write("busy");
    wait.wait();
    return {};
  };
  start();
  track();
  ASSERT_TRUE(diary.has("busy"));
  push<GainMessage>(3);
  push<GainMessage>(7);
  push<ExposureMessage>(Exposure{100, false});
  push<ExposureMessage>(Exposure{200, true});
  push<LedPulseWidthMessage>(50);
  push<ISPEnabledMessage>(true);  // changes the gain of some cameras
  push<GainMessage>(8);
  push<ImagesOnMessage>(true);
  ASSERT_TRUE(diary.has("7 images"));
  resources->exposure_step(0.5f);
  diary.clear();
  go.set_value();
  ASSERT_TRUE(diary.has("brightness 0.5"));
  std::vector<std::string> changes;
  // Leaves out the reports for device 7 and keeps what the device itself was told. Gains 3 and 7
  // and exposure 100 are gone, and gain 8 comes after the ISP change that could have altered it.
  for (const std::string& line : diary.lines())
    if (line.rfind("7 ", 0) != 0 && line != "busy") changes.push_back(line);
  EXPECT_EQ(changes, (std::vector<std::string>{"forced exposure 200", "pulse 50", "isp true", "gain 8",
                                               "brightness 0.5"}));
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
  // A sample read three times is reported once.
  EXPECT_EQ(diary.countOf("7 moves 19"), 1);
}

}  // namespace
}  // namespace vesk::test
