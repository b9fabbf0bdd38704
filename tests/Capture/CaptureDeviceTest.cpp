/*
 * Checks what the capture base types do by themselves. PlainCamera supplies the bare minimum of a
 * camera, so the selection attributes and change callback seen here come from the base class.
 */
#include <gmock/gmock.h>

#include "PlainCamera.h"

namespace vesk {
namespace {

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
  // The Mat has 960 rows of 640 bytes and holds two images, so the second one starts 480 rows
  // down, at byte 307,200.
  EXPECT_EQ(frame.images()[1], frame.begin() + 640 * 480);
  EXPECT_EQ(frame.end() - frame.begin(), frame.width() * frame.height());

  frame.image().at<uint8_t>(0, 0) = 42;
  EXPECT_EQ(*frame.begin(), 42);

  EXPECT_TRUE(ImageFrame(frame.image()).images().empty());
}

TEST(SelectionAttribute, TheFirstHintWins) {
  // The value 90 starts out unlocked, so the hint 60 may replace it. That locks the attribute: 60
  // is still accepted because it changes nothing, while 90 is refused although it is an option.
  SelectionAttribute<double> framerate{{60, 90}, 90, false};
  EXPECT_FALSE(trySet(framerate, 30.0)) << "not an option";
  EXPECT_TRUE(trySet(framerate, 60.0)) << "the current value is no lock";
  EXPECT_TRUE(trySet(framerate, 60.0));
  EXPECT_FALSE(trySet(framerate, 90.0));
  EXPECT_EQ(framerate.value, 60.0);
}

}  // namespace
}  // namespace vesk
