/*
 * Checks one camera model from the firmware check at opening through its controls, calibration and
 * image corrections to its automatic exposure. Most tests open a simulated camera, shape its
 * replies or its scene through `simulated`, and then judge the controls sent or the pixels read.
 * written() empties the log it returns, so expectations depend on the calls made since the last
 * one. Gain and exposure are also compared with what the frames report, which is why several tests
 * count reads. The last test drives the exposure algorithm alone, without a camera.
 */
#include <algorithm>
#include <cstring>
#include <opencv2/calib3d.hpp>
#include <opencv2/imgproc.hpp>
#include <tuple>

#include "Calibration/Calibration.h"
#include "Cameras.h"

namespace vesk::uvc {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::Ge;
using testing::IsEmpty;
using testing::Le;

cv::Mat Uniform(cv::Size size, double brightness) { return cv::Mat(size, CV_32F, brightness); }

class Vesk2 : public WithCameras {
 protected:
  // Expects an opening that neither fails nor throws; the firmware test therefore plugs and opens
  // its camera itself.
  std::shared_ptr<OV580CaptureDevice> open(const Settings& settings, const std::string& config = "") {
    configure(config);
    auto camera = plug(settings);
    EXPECT_TRUE(camera->open());
    return camera;
  }
};

// The exception tells which firmware was found and which is needed, and forcing the older
// calibration does not avoid it. The camera is nevertheless left open and readable.
TEST_F(Vesk2, IsOnlyUsedWithCurrentFirmware) {
  Settings settings = Settings::of(Model::Vesk2);
  settings.firmware = "3.8.6";
  configure(R"({"vesk2_force_vesk_calibration": true})");
  const auto camera = plug(settings);
  try {
    camera->open();
    FAIL();
  } catch (const firmware_out_of_date& error) {
    EXPECT_EQ(error.contained, "3.8.6");
    EXPECT_EQ(error.required, "3.8.7");
  }
  EXPECT_TRUE(camera->is_open());
  EXPECT_TRUE(camera->read());  // as the destructor does
  // Needed before the second attempt, since open() on an open camera succeeds without going
  // through the check again.
  camera->close();
  setenv("OSTREL_DISABLE_FIRMWARE_UPDATE", "", 1);
  EXPECT_TRUE(camera->open());
}

TEST_F(Vesk2, ConfiguresTheCamera) {
  const auto camera = open(Settings::of(Model::Vesk2), R"({"frame_subtraction": true})");
  // The two ovt packets and 14 belong together: they are sent again as a group when the gain has
  // to be restored below.
  EXPECT_THAT(written(), ElementsAre("5=120", "3=1024", "4=512", "102=92", "5=120", "3=1024", "4=512",
                                     "ovt 2: 02 00 10 18 80 7a", "ovt 2: 02 00 18 18 80 7a", "14=2",
                                     "vesk 3: 02", "vesk 4: 81 00 00 a0"));
  bool dark = false;
  // Dark frames come between the lit ones when subtraction is on; the limit of 20 reads keeps the
  // test from running forever without one.
  for (int i = 0; i < 20 && !dark; ++i) dark = camera->read()->dark;
  EXPECT_TRUE(dark);
  EXPECT_THAT(camera->get_temperatures(), ElementsAre(31, 33));
  simulated->intercept([](Access& access) {
    // Temperatures are signed bytes, and the last byte is reported first: 0xFF is -1, and 0xC1 is
    // 193 - 256 = -63.
    if (access.target == Access::QmUnit) access.data = {0, 0xC1, 0, 0xFF};
    return true;
  });
  EXPECT_THAT(camera->get_temperatures(), ElementsAre(-1, -63));

  uint8_t reading[4] = {};
  EXPECT_TRUE(camera->get_xu(2, 5, reading, 4));
  EXPECT_FALSE(camera->get_xu(0, 5, reading, 4));
  EXPECT_FALSE(camera->get_xu(3, 5, reading, 4));

  // A camera that restarts forgets its gain: here it takes another one than it was sent.
  for (const int gain : {2, 9}) {
    // Swaps the gain for 15 on its way to the camera, so the driver believes in 2 or 9 while the
    // frames report 15.
    simulated->intercept([](Access& access) {
      const double power_on = 15;
      if (access.write && access.number == camwright::CAP_PROP_GAIN)
        std::memcpy(access.data.data(), &power_on, sizeof power_on);
      return true;
    });
    EXPECT_TRUE(camera->set_gain(gain));
    simulated->intercept({});
    written();
    // Two frames with another gain are put up with, as they may have been under way when it was
    // set. The third one causes the gain to be sent again, and then there is peace. The second
    // round shows that the counting starts over.
    for (int late = 0; late < 2; ++late) EXPECT_TRUE(camera->read());
    EXPECT_THAT(written(), IsEmpty());
    EXPECT_TRUE(camera->read());
    EXPECT_THAT(written(), ElementsAre("ovt 2: 02 00 10 18 80 7a", "ovt 2: 02 00 18 18 80 7a",
                                       fmt::format("14={}", gain)));
    EXPECT_TRUE(camera->read());
    EXPECT_THAT(written(), IsEmpty());
    EXPECT_EQ(camera->get_gain(), gain);
  }
  EXPECT_FALSE(camera->set_gain(1000));
  EXPECT_TRUE(camera->set_gain(7));
  EXPECT_EQ(camera->get_gain(), 7) << "before a frame tells it";
  written();
  // Five frames are more than the three that would cause a repeat, so silence here means that the
  // camera reports the 7 it was sent.
  for (int i = 0; i < 5; ++i) EXPECT_TRUE(camera->read());
  EXPECT_EQ(camera->get_gain(), 7);
  EXPECT_THAT(written(), IsEmpty());
}

// Values outside the range are moved to its ends, and a value already in force is not sent twice.
// Exposures go out divided by 1000: 10'000 is raised to 132'000 and sent as 132. The second
// argument lifts the upper end from 1086 to 5000. A negative pulse width is refused instead of
// being raised.
TEST_F(Vesk2, KeepsExposureAndPulseWidthInTheirRange) {
  const auto camera = open(Settings::of(Model::Vesk2));
  written();
  EXPECT_TRUE(camera->set_exposure(10'000, false));
  EXPECT_TRUE(camera->set_exposure(10'000, false));
  EXPECT_EQ(camera->get_exposure(), 132'000u);
  EXPECT_TRUE(camera->set_exposure(5'000'000, false));
  EXPECT_TRUE(camera->set_exposure(5'000'000, true));
  EXPECT_TRUE(camera->set_led_pulse_width(1));
  EXPECT_TRUE(camera->set_led_pulse_width(2));
  EXPECT_FALSE(camera->set_led_pulse_width(-1));
  EXPECT_TRUE(camera->set_led_pulse_width(5'000'000));
  EXPECT_EQ(camera->get_led_pulse_width(), 1'000'000u);
  EXPECT_THAT(written(), ElementsAre("15=132", "15=1086", "15=5000", "103=162", "103=16130"));

  // A frame that was on its way still reports the exposure before.
  simulated->intercept([](Access& access) {
    const double before = 5000;
    if (access.write && access.number == camwright::CAP_PROP_EXPOSURE)
      std::memcpy(access.data.data(), &before, sizeof before);
    return true;
  });
  EXPECT_TRUE(camera->set_exposure(200'000, true));
  EXPECT_TRUE(camera->read());
  simulated->intercept({});
  written();
  // The last frame already reported 5000, but 200'000 was requested since. The new request must be
  // compared with that one and be sent; trusting the frame would drop it.
  EXPECT_TRUE(camera->set_exposure(5'000'000, true));
  EXPECT_THAT(written(), ElementsAre("15=5000"));

  EXPECT_TRUE(camera->is_valid_fps(119.9));
  // 65'566 is 65'536 + 30, so a rate cut down to 16 bits would pass for a valid 30.
  for (const double fps : {14.9, 120.5, 65'566.0}) EXPECT_FALSE(camera->is_valid_fps(fps)) << fps;
  EXPECT_NEAR(camera->gamma_corrected_intensity(0), 0.0003676, 1e-6);
  EXPECT_NEAR(camera->gamma_corrected_intensity(1), 0.99987745, 1e-6);
}

TEST_F(Vesk2, TurnsItsCalibrationWithTheMount) {
  const auto camera = open(Settings::of(Model::Vesk2));
  const Point2 ray(0.3F, -0.5F);
  const auto pixel = [&] { return camera->get_calibration()->RectilinearToPixel(ray, 0); };
  // Projects the ray with OpenCV's fisheye model from the published matrix and coefficients, as an
  // independent check of RectilinearToPixel. The cv::Mat only refers to the vector's memory, so
  // `matrix` has to live until the call is over.
  const auto reference = [&] {
    const auto calibration = camera->get_calibration();
    const std::vector<float> matrix = calibration->get_camera_matrix(0);
    const std::vector<float> distortion = calibration->get_distortion_coefficients(0);
    std::vector<cv::Point2f> pixels;
    cv::fisheye::projectPoints(std::vector<cv::Point3f>{{ray.x(), ray.y(), 1}}, pixels, cv::Vec3d(),
                               cv::Vec3d(), cv::Mat(3, 3, CV_32F, const_cast<float*>(matrix.data())),
                               distortion);
    return Point2(pixels[0].x, pixels[0].y);
  };
  const Point2 upright = pixel();
  EXPECT_LT((upright - reference()).norm(), 1e-3);

  const auto before = camera->get_calibration();
  camera->set_camera_orientation(CameraOrientation::Automatic);
  camera->set_camera_orientation(CameraOrientation::FixedNormal);
  // Compares the pointers, not the contents: without a real change of mount the same object stays
  // in use.
  EXPECT_EQ(camera->get_calibration(), before);
  camera->set_camera_orientation(CameraOrientation::FixedInverted);
  const auto inverted = camera->get_calibration();
  EXPECT_NE(inverted, before);
  camera->set_camera_orientation(CameraOrientation::Automatic);
  // Automatic keeps whatever mount was in force, here the inverted one.
  EXPECT_EQ(camera->get_calibration(), inverted);

  camera->close();
  ASSERT_TRUE(camera->open());
  // The mount belongs to the device object and survives closing and opening.
  EXPECT_EQ(camera->image_turn(), ImageTurn::Half);
  camera->set_camera_orientation(CameraOrientation::FixedNormal);
  EXPECT_EQ(camera->image_turn(), ImageTurn::None);
  // Exactly equal, without tolerance: turning there and back must leave no rounding behind.
  EXPECT_EQ(pixel(), upright);
}

// Each image gets two garbled pairs, a black row followed by a bright one, at 100 and 300. Only
// the pair at row 100 of the lower image, frame row 612, is mended, to 9 between its neighbours of
// 10. The others must come through untouched.
TEST_F(Vesk2, MendsOnePairOfGarbledRows) {
  const auto camera = open(Settings::of(Model::Vesk2), R"({"isp_enabled": false})");
  simulated->set_scene([](int, cv::Size size, double) {
    cv::Mat scene = Uniform(size, 10);
    for (const int row : {100, 300}) {
      scene.row(row).setTo(0);
      scene.row(row + 1).setTo(200);
    }
    return scene;
  });
  camera->set_exposure(500'000, true);
  const cv::Mat image = camera->read()->image();
  // Returns the row before a pair, the pair itself and the row after it, from one column.
  const auto rows = [&](int row) {
    return std::vector<int>{image.at<uint8_t>(row - 1, 99), image.at<uint8_t>(row, 99),
                            image.at<uint8_t>(row + 1, 99), image.at<uint8_t>(row + 2, 99)};
  };
  EXPECT_THAT(rows(100), ElementsAre(10, 0, 200, 10));
  EXPECT_THAT(rows(512 + 100), ElementsAre(10, 9, 9, 10));
  EXPECT_THAT(rows(512 + 300), ElementsAre(10, 0, 200, 10));
}

/// A spot that the lens shows at one place has to appear where the new calibration expects it.
TEST_F(Vesk2, MakesImagesLikeThoseOfOlderCameras) {
  const Point2 ray(0.6F, -0.4F);
  for (const int usb_speed : {2, 3}) {
    SCOPED_TRACE(usb_speed);
    cameras = std::make_shared<camwright::simulation::Backend>();
    Settings settings = Settings::of(Model::Vesk2);
    settings.usb_speed = usb_speed;
    const auto camera = open(settings, R"({"vesk2_force_vesk_calibration": true, "isp_enabled": false})");
    // Painted at 512x512 and then scaled to the size asked for, so the spot keeps its relative
    // place at either USB speed. The ray has length 0.721 and angle 0.625, which is 123 pixels
    // from the centre at 256 / 1.3 pixels per radian, so the spot lies near (357.9, 187.3).
    simulated->set_scene([&](int, cv::Size size, double) {
      cv::Mat scene = cv::Mat::zeros(512, 512, CV_8U);
      const Point2 place = ray.normalized() * std::atan(ray.norm()) * 256 / 1.3F + Point2(255.5F, 255.5F);
      cv::circle(scene, cv::Point2f(place.x(), place.y()), 12, 255, cv::FILLED);
      cv::resize(scene, scene, size, 0, 0, cv::INTER_AREA);
      return scene;
    });
    const auto frame = camera->read();
    for (const int image : {0, 1}) {
      // Rows are counted from the start of the cut, so both centres are relative to their own
      // image, as the calibration expects.
      const cv::Moments spot = cv::moments(frame->image().rowRange(384 * image, 384 * (image + 1)));
      const Point2 centre(spot.m10 / spot.m00, spot.m01 / spot.m00);
      const Point2 expected = camera->get_calibration()->RectilinearToPixel(ray, image);
      EXPECT_LT((centre - expected).norm(), 1)
          << centre.transpose() << " instead of " << expected.transpose();
      // Going to the pixel and back must return the ray, also far from the axis: (-1, 3) lies
      // about 72 degrees off it.
      for (const Point2& wide : {ray, Point2(2, 0), Point2(-1, 3)}) {
        const Point2 pixel = camera->get_calibration()->RectilinearToPixel(wide, image);
        EXPECT_LT((camera->get_calibration()->PixelToRectilinear(pixel, image) - wide).norm(), 1e-3);
      }
    }
    EXPECT_EQ(camera->get_calibration()->get_baseline(), 64'000);
  }
}

TEST_F(Vesk2, TakesNoFrameThatIsTooSmall) {
  // The text is spliced into the JSON object ahead of another entry, which is why it brings its
  // own trailing comma. 100 pixels are too few only in combination with the forced calibration.
  for (const auto& [size, config] : {std::pair<uint8_t, const char*>{20, ""},  // for the metadata
                                     {100, R"("vesk2_force_vesk_calibration": true, )"}}) {
    cameras = std::make_shared<camwright::simulation::Backend>();
    const Settings settings = Settings::of(Model::Vesk2);
    configure(std::string("{") + config + R"("resolution_fps_from_device": true})");
    const auto camera = plug(settings);
    // Set before opening, because the camera's list of resolutions is read there.
    simulated->intercept([size = size](Access& access) {
      if (access.number != camwright::CAP_PROP_VESK_XU_RESOLUTION_CONFIGS) return true;
      // Width and height take two bytes each, low byte first, so a size of 20 is sent as 20, 0,
      // 20, 0.
      const std::array<uint8_t, 4> width_and_height{size, 0, size, 0};
      std::copy(width_and_height.begin(), width_and_height.end(), access.data.begin() + 40);
      return true;
    });
    EXPECT_TRUE(camera->open());
    // Opening succeeds with such a size; it is the reading that must yield no frame.
    EXPECT_FALSE(camera->read());
  }
}

TEST_F(Vesk2, CutsAndTurnsImagesForAnOldCalibration) {
  Settings settings = Settings::of(Model::Vesk2);
  settings.calibration_version = 0;
  const auto camera = open(settings, R"({"isp_enabled": false})");
  simulated->set_scene([](int, cv::Size size, double) {  // bright at the top
    cv::Mat scene = Uniform(size, 0);
    scene.rowRange(0, 100).setTo(200);
    return scene;
  });
  const cv::Mat image = camera->read()->image();
  for (const int camera : {0, 1}) {
    // The two rows lie equally far from the edges, 10 from the top and 383 - 10 = 373, so an image
    // left upside down would fail both checks.
    EXPECT_EQ(image.at<uint8_t>(384 * camera + 10, 192), 200);
    EXPECT_EQ(image.at<uint8_t>(384 * camera + 373, 192), 0);
  }
}

/// Measured as the auto exposure does, through the response curve, 38 to 42 is 92 to 98 as the camera sees
/// it.
TEST_F(Vesk2, ExposesEvenlyWithoutLeds) {
  for (const auto& [usb_speed, brightness] : {std::pair(3, 1.0), {3, 250.0}, {2, 20.0}}) {
    cameras = std::make_shared<camwright::simulation::Backend>();
    Settings settings = Settings::of(Model::Vesk2);
    settings.firmware = "4.0.5";
    settings.usb_speed = usb_speed;
    const auto camera = open(settings);
    simulated->set_scene(
        [brightness = brightness](int, cv::Size size, double) { return Uniform(size, brightness); });
    camera->set_fps(90);
    std::shared_ptr<ImageFrame> frame;
    // The exposure moves in steps and needs a number of frames to settle; only the last one is
    // judged.
    for (int i = 0; i < 60; ++i) frame = camera->read();
    EXPECT_THAT(cv::mean(frame->image())[0], AllOf(Ge(91), Le(99))) << brightness;
    EXPECT_FALSE(frame->dark);
    EXPECT_FALSE(camera->is_isp_enabled());
  }
}

// Walks the whole range of exposure and gain in single steps and compares chosen rungs, so a
// change to the ladder or to the timing of updates shows here.
TEST(Vesk2AutoExposure, ClimbsAnEvenLadder) {
  Vesk2AutoExposure::Settings settings;
  // Without the curve, the brightness of the test images is compared with the target as it is.
  settings.response_curve = false;
  Vesk2AutoExposure exposure(settings);
  // One round is six equal images. The first five must not lead to an adjustment; whatever the
  // sixth gives is returned.
  const auto update = [&](int brightness) {
    std::optional<Vesk2AutoExposure::Adjustment> adjustment;
    for (int i = 0; i < 6; ++i) {
      EXPECT_FALSE(adjustment);
      adjustment = exposure.update(cv::Mat(40, 20, CV_8U, cv::Scalar(brightness)));
    }
    return adjustment;
  };
  // Both ends of the accepted band, 38 and 42, count as good enough and change nothing.
  EXPECT_FALSE(update(38));
  EXPECT_FALSE(update(42));
  // Five rounds of full brightness reach the bottom of the ladder, an exposure of 1'000, which is
  // the start for the count below.
  for (int i = 0; i < 4; ++i) update(255);
  EXPECT_EQ(update(255)->exposure, 1'000u);

  // The entry for rung 0 is a filler, so that the index equals the number of rounds climbed.
  std::vector<uint64_t> exposures{0};
  std::vector<int> gains{0};
  for (int rung = 1; rung <= 300; ++rung) {
    // 37 is just below the band, and so makes the smallest step upwards.
    const auto adjustment = update(37);
    exposures.push_back(adjustment->exposure / 1000);
    gains.push_back(adjustment->fine_gain);
  }
  // Exposure grows alone up to rung 181 with the gain at 16. From 182 on the gain climbs instead,
  // to 255 by rung 270, and after that exposure grows again. In that last stretch a rung is about
  // 3 percent: 3615 * 1.03^30 is close to 8798.
  for (const auto& [rung, exposure, gain] : {std::tuple(33, 34, 16),
                                             {34, 36, 16},
                                             {50, 68, 16},
                                             {120, 662, 16},
                                             {160, 2200, 16},
                                             {181, 4108, 16},
                                             {182, 3809, 17},
                                             {200, 4105, 28},
                                             {255, 3890, 152},
                                             {270, 3615, 255},
                                             {300, 8798, 255}}) {
    EXPECT_EQ(exposures[rung], exposure) << rung;
    EXPECT_EQ(gains[rung], gain) << rung;
  }
  // Rung 300 is the top: even a black image cannot push the exposure beyond it, though an
  // adjustment is still returned.
  EXPECT_EQ(update(0)->exposure, 8'798'000u);
}

}  // namespace
}  // namespace vesk::uvc
