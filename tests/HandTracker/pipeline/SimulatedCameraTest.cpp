/*
 * Runs pictures from a simulated camera through HandTracker with a small test model, and checks
 * what comes out at the far end. A test calls start() once to connect camera, tracker and
 * evaluator, then next() for each frame. One test moves a disc of light and expects the palm to
 * follow it; the other feeds the tracker's exposure steps back to the camera until the exposure
 * settles.
 */
#include <gmock/gmock.h>

#include <opencv2/imgproc.hpp>

#include "../../Capture/uvc/Cameras.h"
#include "../../Evaluator/Models.h"
#include "Evaluator/Evaluator.h"
#include "HandTracker/pipeline/HandTracker.h"
#include "ScriptedEvaluator.h"

namespace vesk::uvc {
namespace {

/// The whole way from a simulated camera to hands.
class HandTrackerWithCamera : public WithCameras {
 protected:
  // Returns void because the ASSERT macros need that; a failure leaves only this function.
  void start(TrackingMode mode) {
    configure("{}");
    camera = plug(Model::Tq880);
    ASSERT_TRUE(camera->open());
    // The callback keeps just the latest step, and it writes to this fixture, so the fixture must
    // outlive the tracker's use of it.
    tracker = HandTracker::create(
        camera, mode, [&](float step) { exposure_step = step; }, Config(""));
    const PoseData hands = poseOf(ScriptedHand{}, ScriptedHand{});
    TestModelOptions options;
    options.leftJoints = hands.leftJoints();
    options.rightJoints = hands.rightJoints();
    // Taken from the camera's own calibration, so that the model's input has the length the
    // evaluator will fill.
    options.calibrationSize = static_cast<int>(camera->get_calibration()->as_vector().size());
    auto model =
        Evaluator::create(camera->get_calibration(),
                          modelOf({writeTestModel(options)}, "\"image_resolution\": [384, 384]"), {}, false);
    ASSERT_TRUE(model);
    tracker->set_evaluator(std::move(model));
  }

  // Takes one frame the whole way: preprocess() works on the frame itself, so it has to run before
  // process() sees the same frame. The frame index goes up by one per call.
  TrackingResult next() {
    const std::shared_ptr<ImageFrame> frame = camera->read();
    info.frame_index += 1;
    info.timestamp = static_cast<int64_t>(camera->get_last_frame_time());
    tracker->preprocess(*frame);
    return tracker->process(info, {frame}, nullptr).at(0);
  }

  std::shared_ptr<OV580CaptureDevice> camera;
  std::shared_ptr<HandTracker> tracker;
  float exposure_step = 0;
  FrameInfo info;
};

TEST_F(HandTrackerWithCamera, FollowsTheLight) {
  start(TrackingMode::Hmd);
  // The palm lies up to 15 cm to the side where the first camera sees the light.
  const auto palmAt = [&](double place, eVeskHandType type) {
    // Captures by copy, because the scene is still drawn after palmAt has returned. The other
    // cameras see black.
    simulated->set_scene([=](int camera, cv::Size size, double) {
      cv::Mat view = cv::Mat::zeros(size, CV_8U);
      if (camera == 0)
        cv::circle(view, cv::Point2d(place * size.width, size.height / 2), size.height / 5, 80, cv::FILLED);
      return view;
    });
    next();  // perhaps still the old scene
    const TrackingResult result = next();
    EXPECT_EQ(result.event().hand_count, 1u);
    // Adding 0 passes a plain value instead of the field itself, since EXPECT_EQ binds its
    // arguments by reference.
    EXPECT_EQ(result.hands()[0].type + 0, type);
    return result.hands()[0].palm.position.x + 0;
  };
  const float left = palmAt(0.3, eVeskHandType_Left);
  const float middle = palmAt(0.5, eVeskHandType_Left);
  const float right = palmAt(0.7, eVeskHandType_Left);
  // Equal steps of 0.2 of the image's width must move the palm by equal distances, about 60 mm.
  EXPECT_NEAR(middle - left, 60, 5);
  EXPECT_NEAR(right - middle, 60, 5);

  // With the camera upside down, the same light in the middle must now give a right hand; palmAt
  // checks that, and its result is not needed.
  tracker->set_camera_orientation(CameraOrientation::FixedInverted, camera);
  palmAt(0.5, eVeskHandType_Right);
}

TEST_F(HandTrackerWithCamera, SettlesTheExposure) {
  start(TrackingMode::Desktop);
  ASSERT_TRUE(tracker->is_auto_exposure_enabled());
  // One start lies far below and one far above the 500'000 at which both must end, to within a
  // tenth.
  for (const uint64_t exposure : {10'000, 1'000'000}) {
    camera->set_led_pulse_width(exposure);
    camera->set_exposure(exposure, false);
    std::vector<uint64_t> exposures;
    for (int i = 0; i < 45; ++i) {
      // Cleared before each frame, so that a frame for which the tracker asks no change does not
      // repeat the step of the last one.
      exposure_step = 0;
      next();
      camera->adjust_brightness(exposure_step);
      exposures.push_back(camera->get_exposure());
    }
    // After 30 frames to settle, the last 15 must agree exactly, which rules out swinging around
    // the goal.
    EXPECT_THAT(std::vector(exposures.end() - 15, exposures.end()), testing::Each(exposures.back()));
    EXPECT_NEAR(exposures.back(), 500'000, 50'000) << "from " << exposures.front();
  }
}

}  // namespace
}  // namespace vesk::uvc
