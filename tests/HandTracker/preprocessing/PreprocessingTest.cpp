/*
 * Checks the operations that prepare camera images for the model: turning, swapping, masking and
 * noise filtering. One matrix holds the images of two cameras, one above the other, which is why
 * heights are doubled and expectations are built per half. The helpers make random images, run an
 * operation on a copy and compare pixels exactly. The noise test calls its filter directly
 * instead, because there the order of the frames matters.
 */
#include <gtest/gtest.h>

#include <limits>
#include <opencv2/imgproc.hpp>

#include "Calibration/FlatCalibration.h"
#include "HandTracker/preprocessing/ImageMask.h"
#include "HandTracker/preprocessing/NoiseCorrection.h"
#include "HandTracker/preprocessing/Orientation.h"

namespace vesk {
namespace {

// The upper bound of randu is exclusive, so 256 lets the value 255 occur.
cv::Mat noise(int rows, int columns) {
  cv::Mat image(rows, columns, CV_8U);
  cv::randu(image, 0, 256);
  return image;
}

// Works on a clone, so that the caller can still compare with the untouched image.
cv::Mat apply(IPreProcessingOperation& operation, const cv::Mat& image) {
  ImageFrame frame(image.clone());
  operation.apply(frame);
  return frame.matrix;
}

// The sizes are compared first because cv::norm throws when they differ. The largest difference is
// zero only if every pixel matches.
bool equal(const cv::Mat& a, const cv::Mat& b) {
  return a.size() == b.size() && cv::norm(a, b, cv::NORM_INF) == 0;
}

TEST(Preprocessing, PutsImagesUpright) {
  const cv::Mat image = noise(60, 37);
  cv::Mat turned, swapped;
  cv::rotate(image, turned, cv::ROTATE_180);
  cv::vconcat(image.rowRange(30, 60), image.rowRange(0, 30), swapped);
  Reorient reorient(true);
  ImageSwap swap(true);
  EXPECT_TRUE(equal(apply(reorient, image), turned));
  EXPECT_TRUE(equal(apply(swap, image), swapped));
}

/// A camera whose images lie on their sides.
class TurnedCalibration : public FlatCalibration {
 public:
  TurnedCalibration() : FlatCalibration({}, "flat") {}
  // In the test below, the mask's top edge lands on the right of the image for the value 2 and on
  // the left for 1.
  int get_camera_rotation(int camera) const override { return camera == 0 ? 2 : 1; }
};

TEST(ImageMask, PaintsOverTheBorders) {
  constexpr float kNan = std::numeric_limits<float>::quiet_NaN();
  const struct {
    cv::Size size;
    // The fractions are bottom, top, left and right, then the grey. In the second case 0.2 of 240
    // rows takes 48 from the top and 0.1 takes 24 from the bottom, which leaves 168; 0.25 and 0.5
    // of 640 columns leave 160 from x = 160. Negative and NaN fractions count as 0, borders that
    // meet cover everything, and a grey of 999 becomes 255.
    MaskConfig mask;
    cv::Rect kept;  // of each image
    int grey;
  } cases[] = {
      {{100, 100}, {0.1f, 0, 0, 0, 0}, {0, 0, 100, 90}, 0},
      {{640, 240}, {0.1f, 0.2f, 0.25f, 0.5f, 128}, {160, 48, 160, 168}, 128},
      {{30, 20}, {0, 0, 0, 0, 128}, {0, 0, 30, 20}, 0},
      {{30, 20}, {0.7f, 0.7f, 0, 0, 999}, {}, 255},
      {{30, 20}, {-1, kNan, 2, 0, 5}, {}, 5},
      {{30, 20}, {-1, kNan, 0, kNan, 5}, {0, 0, 30, 20}, 0},
  };
  for (const auto& [size, config, kept, grey] : cases) {
    const cv::Mat image = noise(2 * size.height, size.width);
    cv::Mat expected(image.size(), CV_8U, cv::Scalar(grey));
    for (const int top : {0, size.height}) {
      const cv::Rect place = kept + cv::Point(0, top);
      // If nothing is kept, the expected image stays grey all over.
      if (!kept.empty()) image(place).copyTo(expected(place));
    }

    ImageMask mask(size, 2);
    mask.setMask(config, nullptr);
    EXPECT_TRUE(equal(apply(mask, image), expected)) << size << kept;
  }
}

TEST(ImageMask, TurnsWithTheImages) {
  const auto calibration = std::make_shared<TurnedCalibration>();
  const cv::Mat white(80, 40, CV_8U, cv::Scalar(255));
  ImageMask mask({40, 40}, 2);
  mask.setMask({0, 0.25f, 0, 0, 0}, calibration);  // the top of what people see
  cv::Mat expected = white.clone();
  cv::rectangle(expected, {30, 0, 10, 40}, 0, cv::FILLED);
  cv::rectangle(expected, {0, 40, 10, 40}, 0, cv::FILLED);
  EXPECT_TRUE(equal(apply(mask, white), expected));

  // An oblong image keeps its mask unturned: half of 20 rows is blackened at the top, where a mask
  // turned onto a side would leave white pixels.
  ImageMask oblong({40, 20}, 2);
  oblong.setMask({0, 0.5f, 0, 0, 0}, calibration);
  EXPECT_EQ(cv::countNonZero(apply(oblong, white.rowRange(0, 40)).rowRange(0, 10)), 0);
  // The mask was made for two images of 20 rows, so 80 rows do not fit.
  EXPECT_THROW(apply(oblong, white), cv::Exception);

  // With the default configuration the same 80 rows pass unchanged, so their size no longer
  // matters.
  oblong.setMask({}, calibration);
  EXPECT_TRUE(equal(apply(oblong, white), white));
}

TEST(NoiseCorrection, StillsSmallChanges) {
  // One pixel for each pair of an old and a new value; the three extra pixels repeat the old value
  // 0 with 0, 1 and 2.
  constexpr int kPairs = 256 * 256;
  const auto before = [](int i) { return i / 256 % 256; };
  const auto after = [](int i) { return i % 256; };
  cv::Mat images[3];
  for (cv::Mat& image : images) image.create(1, kPairs + 3, CV_8U);  // not a whole number of vectors
  for (int i = 0; i < images[0].cols; ++i) {
    images[0].at<uint8_t>(i) = before(i) < 128 ? 255 : 0;  // from there every value passes unchanged
    images[1].at<uint8_t>(i) = before(i);
    images[2].at<uint8_t>(i) = after(i);
  }
  NoiseCorrection filter(true);
  for (const cv::Mat& image : images) {
    // The frame shares its pixels with the image, so the filtered values can be read from
    // images[2] afterwards.
    ImageFrame frame(image);
    filter.apply(frame);
  }
  for (int i = 0; i < images[2].cols; ++i) {
    const int p = before(i), c = after(i), change = std::abs(c - p);
    // Changes up to 4 are dropped, up to 8 are halved with rounding up, and larger ones pass: from
    // 10, a 14 stays 10, a 16 becomes 13 and a 19 stays 19.
    ASSERT_EQ(images[2].at<uint8_t>(i), change > 8   ? c
                                        : change > 4 ? (p + c + 1) / 2
                                                     : p)
        << p << " to " << c;
  }

  // The filter must cope with a new size. The frame before left 0 in its first three pixels, so 3
  // is held at 0, 6 becomes (0 + 6 + 1) / 2 = 3 and 20 passes.
  ImageFrame smaller((cv::Mat_<uint8_t>(1, 3) << 3, 6, 20));
  filter.apply(smaller);
  EXPECT_TRUE(equal(smaller.matrix, (cv::Mat_<uint8_t>(1, 3) << 0, 3, 20)));
}

}  // namespace
}  // namespace vesk
