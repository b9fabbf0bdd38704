/*
 * Checks one camera model by the exact controls it is sent, and by the calibration and motion data
 * it returns. written() yields what was sent since the previous call and starts afresh, so each
 * expectation covers just the steps since the last one, and a bare call discards what came before.
 * Matching with ElementsAre fixes the order and rules out extra writes, while IsSupersetOf picks a
 * few out of the longer list from opening. Replies are altered by an interceptor that edits the
 * data of an access and lets it pass.
 */
#include <cstring>
#include <limits>

#include "Calibration/VeskCalibration.h"
#include "Cameras.h"

namespace vesk::uvc {
namespace {

using testing::ElementsAre;
using testing::FloatNear;
using testing::IsEmpty;
using testing::IsSupersetOf;

class Sorrel : public WithCameras {
 protected:
  // Configures before opening, because the settings take effect there. The writes of the opening
  // stay in the log for the test. EXPECT is used since ASSERT cannot return from a function that
  // has a result.
  std::shared_ptr<OV580CaptureDevice> open(const std::string& config = "") {
    configure(config);
    auto camera = plug(Model::Tq880);
    EXPECT_TRUE(camera->open());
    return camera;
  }
};

// A new rate needs the light aligned again: going to 30 sends the rate first, then 107 with its
// old value and 221 with a new one, 1409 instead of 463.
TEST_F(Sorrel, AlignsItsLightToEveryFrameRate) {
  const auto camera = open(R"({"ir_alignment_optimised": true, "frame_subtraction": true})");
  EXPECT_THAT(written(), IsSupersetOf({"107=2550", "221=463", "103=16130", "vesk 3: 02"}));

  EXPECT_TRUE(camera->set_fps(30));
  EXPECT_THAT(written(), ElementsAre("vesk 18: 15 16 05", "107=2550", "221=1409"));
  EXPECT_EQ(camera->get_fps(), 30);

  // NaN compares false with any limit, so a check that only looks for too low or too high would
  // let it through. A refused rate must leave the current one in force and send nothing.
  for (const double impossible : {0.0, -30.0, 1e-6, 1e9, 200.0, std::numeric_limits<double>::quiet_NaN()})
    EXPECT_FALSE(camera->set_fps(impossible)) << impossible;
  EXPECT_EQ(camera->get_fps(), 30);
  EXPECT_THAT(written(), IsEmpty());

  // Replaces the frame duration that the camera reports. The alignment then has no room for the
  // pulse, so set_fps fails after the rate itself has been sent, and neither 107 nor 221 follows.
  simulated->intercept([](Access& access) {
    const double cycles = 1000;  // shorter than a pulse
    if (access.number == camwright::CAP_PROP_OVT_FRAME_DURATION_CYCLES)
      std::memcpy(access.data.data(), &cycles, sizeof cycles);
    return true;
  });
  EXPECT_FALSE(camera->set_fps(60));
  EXPECT_THAT(written(), ElementsAre("vesk 18: 0a 8b 02"));
}

// A change of 0.005 is too small to send, yet counts as done. A change of 0.5 takes the pulse from
// 100'000 to 150'000, sent as 2420 since 1'000'000 is 16130 (0.15 * 16130 = 2419.5), and the
// exposure follows. Resetting returns both to their values from opening.
TEST_F(Sorrel, BrightensByPulseWidthAndExposure) {
  const auto camera = open();
  EXPECT_THAT(written(), IsSupersetOf({"221=0", "107=0", "15=1086", "vesk 3: 00"}));
  EXPECT_TRUE(camera->set_led_pulse_width(100'000));
  written();
  EXPECT_TRUE(camera->adjust_brightness(0.005F));
  EXPECT_THAT(written(), IsEmpty());
  EXPECT_TRUE(camera->adjust_brightness(0.5F));
  EXPECT_THAT(written(), ElementsAre("103=2420", "15=247"));
  EXPECT_EQ(camera->get_led_pulse_width(), 150'000u);
  camera->reset_exposure();
  EXPECT_THAT(written(), ElementsAre("103=16130", "15=1086"));
}

TEST_F(Sorrel, LeavesTheLightAloneWhenToldTo) {
  const auto camera = open(R"({"use_current_sorrel_settings": "yes", "ir_alignment_optimised": true})");
  EXPECT_FALSE(camera->supports_auto_exposure());
  // Only the format and 102 are sent. The light, exposure and subtraction controls that opening
  // writes in the other tests are absent.
  EXPECT_THAT(written(), ElementsAre("5=90", "3=768", "4=384", "102=1", "5=90", "3=768", "4=384"));
  camera->reset_exposure();
  SelectionAttributes attributes = camera->get_selection_attributes();
  EXPECT_TRUE(camera->applySelectionAttributes(attributes));
  EXPECT_THAT(written(), IsEmpty());

  // Unless somebody asks for it, and until then.
  attributes.frameSubtraction.value = true;
  attributes.framerate.value = 45;
  EXPECT_TRUE(camera->applySelectionAttributes(attributes));
  EXPECT_THAT(written(), ElementsAre("vesk 18: 0e 64 03", "221=0", "107=0", "vesk 3: 02"));
  // The attributes read back do not ask for the subtraction that was just switched on, so applying
  // them switches it off.
  attributes = camera->get_selection_attributes();
  EXPECT_TRUE(camera->applySelectionAttributes(attributes));
  EXPECT_THAT(written(), ElementsAre("vesk 3: 00"));
}

TEST_F(Sorrel, TakesWhatTheModelSelectionChose) {
  const auto camera = open();
  SelectionAttributes attributes = camera->get_selection_attributes();
  EXPECT_THAT(attributes.framerate.options, ElementsAre(30, 45, 60, 90));
  EXPECT_EQ(attributes.resolution.value, (Resolution{384, 384}));
  written();
  attributes.frameSubtraction.value = true;
  // A rate outside the options is passed over rather than refused, and the other attributes still
  // apply.
  attributes.framerate.value = 200;
  EXPECT_TRUE(camera->applySelectionAttributes(attributes)) << "the model doesn't need that rate";
  EXPECT_THAT(written(), ElementsAre("vesk 3: 02"));
  attributes.framerate.value = 45;
  EXPECT_TRUE(camera->applySelectionAttributes(attributes));
  EXPECT_THAT(written(), ElementsAre("vesk 18: 0e 64 03", "221=0", "107=0", "vesk 3: 02"));
}

TEST_F(Sorrel, FitsAnOldCalibrationToItsImages) {
  Settings settings = Settings::of(Model::Tq880);
  settings.calibration_version = 2;
  settings.image_offsets = {10, 20, 30, 40};
  const auto camera = plug(settings);
  ASSERT_TRUE(camera->open());
  // Fetches the calibration anew each time, as a change of mount may replace the object.
  const auto offsets = [&] {
    return std::dynamic_pointer_cast<VeskCalibration>(camera->get_calibration())->img_offset();
  };
  EXPECT_THAT(offsets(), ElementsAre(10 - 383.5F, 30 - 383.5F, 20 - 383.5F, 40 - 383.5F));
  camera->set_camera_orientation(CameraOrientation::FixedInverted);
  // Turning exchanges the two images and negates their offsets before 383.5 is subtracted: 20
  // leads as -20 - 383.5 = -403.5. Turning back must restore the first values, so turns do not add
  // up.
  EXPECT_THAT(offsets(), ElementsAre(-20 - 383.5F, -40 - 383.5F, -10 - 383.5F, -30 - 383.5F));
  camera->set_camera_orientation(CameraOrientation::FixedNormal);
  EXPECT_THAT(offsets(), ElementsAre(10 - 383.5F, 30 - 383.5F, 20 - 383.5F, 40 - 383.5F));
}

TEST_F(Sorrel, ReadsItsMotionSensors) {
  const auto camera = open();
  // An open camera is not enough: both calls stay empty until OpenImu().
  EXPECT_FALSE(camera->GetImuCalibration());
  EXPECT_FALSE(camera->get_imu_sample());
  EXPECT_TRUE(camera->OpenImu());

  const auto sample = camera->get_imu_sample();
  ASSERT_TRUE(sample);
  EXPECT_THAT(sample->accelerometer.z(), FloatNear(9.806F, 0.001F));
  EXPECT_THAT(sample->temperature, FloatNear(35, 0.001F));

  const auto calibration = camera->GetImuCalibration();
  ASSERT_TRUE(calibration);
  EXPECT_THAT(calibration->accelerometer, ElementsAre(1, 0, 0, 0, 1, 0, 0, 0, 1, 0.01F, -0.02F, 0.03F));
  EXPECT_THAT(calibration->gyroscope[11], -0.003F);

  // What a camera may send instead, in one packet.
  const std::string twelve = R"({"0": [1,2,3,4,5,6,7,8,9,10,11,12]})";
  // A length of -1 announces the true length of the text; other values are announced as they
  // stand, whatever the text is.
  const struct {
    int length, count;
    std::string text;
    bool good;
  } cases[] = {
      {-1, 1, R"({"accelerometer": )" + twelve + R"(, "gyroscope": )" + twelve + "}", true},
      {-1, 1, R"({"accelerometer": )" + twelve + R"(, "gyroscope": {"0": [1,2,3,4,5,6,7,8,9,10,11]}})",
       false},
      {-1, 1, R"({"accelerometer": )" + twelve + R"(, "gyroscope": {}})", false},
      {-1, 1, R"({"accelerometer": )" + twelve + "}", false},
      {-1, 1, R"({"accelerometer": )", false},
      {-1, 0, "{}", false},
      {-1, 19, "{}", false},
      {153, 1, "{}", false},
      {0xFFFF, 255, "{}", false},
  };
  for (const auto& [length, count, text, good] : cases) {
    // Structured bindings cannot be captured directly in C++17, so they are copied under their own
    // names.
    simulated->intercept([&, length = length, count = count, text = text](Access& access) {
      if (access.number != camwright::CAP_PROP_IMU_CALIBRATION) return true;
      const int announced = length < 0 ? static_cast<int>(text.size()) : length;
      // The header is the length with its low byte first, the count and a zero. Of 156 bytes, 152
      // remain for text, so an announced 153 is the first length that cannot fit.
      access.data = {uint8_t(announced), uint8_t(announced >> 8), uint8_t(count), 0};
      access.data.insert(access.data.end(), text.begin(), text.end());
      access.data.resize(156);
      return true;
    });
    EXPECT_EQ(camera->GetImuCalibration().has_value(), good) << text;
  }
}

}  // namespace
}  // namespace vesk::uvc
