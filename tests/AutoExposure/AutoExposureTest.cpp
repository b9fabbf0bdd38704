/*
 * Feeds the exposure controller painted frames, masks and hand patches and checks the step it
 * hands to its callback. Each test builds a controller from settings and a plain camera, calls
 * update and compares what the callback caught. The outcome depends on the brightness against the
 * goal, on which pixels count and on the frame number.
 */
#include <gmock/gmock.h>

#include <limits>

#include "../Capture/PlainCamera.h"
#include "AutoExposure/AutoExposureController.h"

namespace vesk {
namespace {

constexpr float kNan = std::numeric_limits<float>::quiet_NaN();

/// A tenth of the image is bright, the rest has the other level.
ImageFrame frameOf(int bright, int rest) {
  cv::Mat image(80, 80, CV_8U, cv::Scalar(rest));
  // rowRange shares the image's pixels, so this paints rows 0 to 7 of the 80.
  image.rowRange(0, 8).setTo(bright);
  return ImageFrame(image);
}

TEST(AutoExposure, StepsTowardsTheGoal) {
  const auto camera = std::make_shared<PlainCamera>();
  // The default goal is level 204.
  constexpr float kFromHalf = 0.349f, kFromWhite = -0.062f, kFromBlack = 12.62f;
  const struct {
    const char* what;
    int bright, rest;
    std::vector<float> patch;  // the middle, white around it
    const char* settings;
    bool is_hmd;
    float step;
  } cases[] = {
      {"at the goal", 205, 0, {}, "{}", false, 0},
      {"too dark", 103, 0, {}, "{}", false, kFromHalf},
      {"too bright", 255, 0, {}, R"({"image_intensity_percentile": 1})", false, kFromWhite},
      {"black", 0, 0, {}, "{}", false, kFromBlack},
      {"few bright pixels count on a desktop", 205, 103, {}, "{}", false, 0},
      {"but not on a head", 205, 103, {}, "{}", true, kFromHalf},
      {"unless set", 205, 103, {}, R"({"hmd_image_intensity_percentile": 0.95})", true, 0},
      {"a bright hand", 0, 0, {102, 204, 3, 4}, R"({"patch_intensity_percentile": 1})", false, 0},
      {"its middling pixels",
       0,
       0,
       {102, 204, 3, 4},
       R"({"patch_intensity_percentile": 0.5})",
       false,
       kFromHalf},
      {"no numbers", 0, 0, {kNan, 102, -kNan, kNan}, "{}", false, kFromHalf},
      {"beyond white", 0, 0, {256, 1e9f, 300, 511}, "{}", false, kFromWhite},
      {"another goal", 103, 0, {}, R"({"goal_radiance": 0.4})", false, 0},
  };
  for (const auto& [what, bright, rest, patch, settings, is_hmd, step] : cases) {
    std::vector<float> pixels(4 * 4, 255);
    std::vector<Tensor> patches;
    if (!patch.empty()) {
      // The indexes come to 5, 6, 9 and 10, the inner 2 x 2 of the 4 x 4 patch. The rim stays 255,
      // so a controller that looked at it would see white.
      for (const int i : {0, 1, 2, 3}) pixels[5 + i % 2 + i / 2 * 4] = patch[i];
      patches.emplace_back(pixels.data(), std::vector<int32_t>{1, 4, 4, 1}, TensorType::Float32);
      patches.emplace_back(pixels.data(), std::vector<int32_t>{1, 1, 1, 1},
                           TensorType::Float32);  // has no middle
    }
    // Starts as NaN, which is near no number, so a controller that doesn't call back fails the
    // case.
    float asked = kNan;
    AutoExposureController(
        camera, [&](float s) { asked = s; }, Value::parse(settings), is_hmd)
        .update(frameOf(bright, rest), {}, patches, 0);
    EXPECT_NEAR(asked, step, 0.01f) << what;
  }
}

TEST(AutoExposure, LeavesOutWhatIsPaintedOver) {
  cv::Mat mask(80, 80, CV_8U, cv::Scalar(255));
  // Hides the rows that frameOf paints bright, so the visible rest of 103 decides; the white patch
  // must not change that either.
  mask.rowRange(0, 8).setTo(0);
  std::vector<float> white(4 * 4, 255);  // of a hand that reaches under the mask
  const std::vector<Tensor> hand{{white.data(), std::vector<int32_t>{1, 4, 4, 1}, TensorType::Float32}};
  for (const std::vector<Tensor>& patches : {std::vector<Tensor>(), hand}) {
    float asked = kNan;
    AutoExposureController(
        std::make_shared<PlainCamera>(), [&](float s) { asked = s; }, Value::Hash(), false)
        .update(frameOf(255, 103), mask, patches, 0);
    EXPECT_NEAR(asked, 0.349f, 0.01f);
  }
}

TEST(AutoExposure, LooksAtSomeFrames) {
  // An interval of -4 works like 4, and 0 means every frame; without a setting each third one
  // counts.
  const struct {
    const char* settings;
    std::vector<int64_t> frames;
  } cases[] = {{"{}", {0, 3, 6}},
               {R"({"run_interval": -4})", {0, 4}},
               {R"({"run_interval": 0})", {0, 1, 2, 3, 4, 5, 6}}};
  for (const auto& [settings, frames] : cases) {
    std::vector<int64_t> looked_at;
    int64_t frame = 0;
    // One controller sees the whole run of frames. The callback runs within update, so the frame
    // it captures by reference is the one just looked at.
    const AutoExposureController controller(
        std::make_shared<PlainCamera>(),  // which goes at once
        [&](float) { looked_at.push_back(frame); }, Value::parse(settings), false);
    for (; frame < 7; ++frame) controller.update(frameOf(9, 9), {}, {}, frame);
    EXPECT_EQ(looked_at, frames) << settings;
  }
}

}  // namespace
}  // namespace vesk
