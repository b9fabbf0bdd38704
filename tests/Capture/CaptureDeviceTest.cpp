#include <gmock/gmock.h>

#include "Capture/CaptureDevice.h"

namespace vesk {
namespace {

/// Offers nothing beyond what every camera must.
class PlainCamera : public CaptureDevice {
 public:
  bool open() override { return true; }
  void close() override {}
  bool is_open() const override { return true; }
  std::shared_ptr<ImageFrame> read() override { return nullptr; }
  double get_fps() const override { return 90; }
  bool set_fps(double) override { return false; }
  bool is_valid_fps(double) const override { return false; }
  ImageResolution get_resolution() const override { return {1280, 480}; }
  ImageResolution get_image_size() const override { return {1280, 240}; }
  uint64_t get_last_frame_time() const override { return 0; }
  uint8_t get_camera_count() const override { return 2; }
  uint64_t get_exposure() const override { return 0; }
  bool set_exposure(uint64_t, bool) override { return false; }
  int get_gain() const override { return 0; }
  bool set_gain(int) override { return false; }
  bool adjust_brightness(float) override { return false; }
  std::shared_ptr<Calibration> get_calibration() const override { return nullptr; }
  std::string get_calibration_type() const override { return {}; }
  std::string get_device_type() const override { return {}; }
  void set_camera_orientation(CameraOrientation) override {}
  TrackingMode default_tracking_mode() const override { return TrackingMode::Desktop; }

  using CaptureDevice::notify_device_change;
};

TEST(CaptureDevice, OffersItsOneImageSizeAndCameraCount) {
  PlainCamera camera;
  const SelectionAttributes attributes = camera.get_selection_attributes();
  EXPECT_THAT(attributes.resolution.options, testing::ElementsAre(Resolution{1280, 240}));
  EXPECT_EQ(attributes.resolution.value, (Resolution{1280, 240}));
  EXPECT_THAT(attributes.cameraCount.options, testing::ElementsAre(2));
  EXPECT_EQ(attributes.cameraCount.value, 2);
  EXPECT_TRUE(attributes.framerate.options.empty());
}

TEST(CaptureDevice, TellsItsHolderOfChanges) {
  PlainCamera camera;
  int calls = 0;
  camera.set_on_device_change_callback([&] { ++calls; });
  EXPECT_TRUE(camera.notify_device_change());
  camera.clear_on_device_change_callback();
  EXPECT_FALSE(camera.notify_device_change());
  EXPECT_EQ(calls, 1);
}

TEST(ImageFrame, PointsAtEachImageOfTheStack) {
  const ImageFrame frame(cv::Mat(960, 640, CV_8UC1), 1, 2, 3, 4, false, 2, {1, 1}, {1, 1}, {0, 0});
  ASSERT_EQ(frame.images().size(), 2u);
  EXPECT_EQ(frame.images()[0], frame.begin());
  EXPECT_EQ(frame.images()[1], frame.begin() + 640 * 480);
  EXPECT_EQ(frame.end() - frame.begin(), frame.width() * frame.height());

  frame.image().at<uint8_t>(0, 0) = 42;
  EXPECT_EQ(*frame.begin(), 42);

  EXPECT_TRUE(ImageFrame(frame.image()).images().empty());
}

TEST(SelectionAttribute, TheFirstHintWins) {
  SelectionAttribute<double> framerate{{60, 90}, 90, false};
  EXPECT_FALSE(trySet(framerate, 30.0)) << "not an option";
  EXPECT_TRUE(trySet(framerate, 60.0)) << "the current value is no lock";
  EXPECT_TRUE(trySet(framerate, 60.0));
  EXPECT_FALSE(trySet(framerate, 90.0));
  EXPECT_EQ(framerate.value, 60.0);
}

}  // namespace
}  // namespace vesk
