#include <gtest/gtest.h>
#include <stdlib.h>

#include <cstring>
#include <optional>
#include <thread>

#include "Calibration/Calibration.h"
#include "Capture/camwright/Simulation.h"
#include "Capture/uvc/KvnCaptureDevice.h"
#include "Capture/uvc/Pause.h"
#include "Firmware/KvnFirmwareImage.h"
#include "support/ErrorOf.h"

namespace vesk::uvc {
namespace {

using camwright::simulation::Access;
using camwright::simulation::Model;
using camwright::simulation::Settings;

/// A camera of the first model in its machine, not open yet.
struct Kvn {
  explicit Kvn(const std::string& firmware = "1.7.0") {
    settings.firmware = firmware;
    plugged = cameras->plug(settings);
    camera.emplace(cameras, CaptureDeviceCharacteristics::CreateDefault(0), settings.path);
  }

  Settings settings = Settings::of(Model::Kvn);
  std::shared_ptr<camwright::simulation::Backend> cameras =
      std::make_shared<camwright::simulation::Backend>();
  std::shared_ptr<camwright::simulation::Camera> plugged;
  std::optional<KvnCaptureDevice> camera;
};

TEST(KvnCaptureDevice, StreamsWithOneBrightnessForExposureAndGain) {
  Kvn it;
  EXPECT_EQ(it.camera->read(), nullptr);
  EXPECT_EQ(it.camera->get_serial_number(), "UNKNOWN");
  EXPECT_TRUE(it.camera->adjust_brightness(0));
  EXPECT_FALSE(it.camera->adjust_brightness(1));

  ASSERT_TRUE(it.camera->open());
  EXPECT_EQ(it.camera->get_serial_number(), it.settings.serial);
  EXPECT_EQ(it.camera->get_image_size(), (ImageResolution{640, 240}));
  EXPECT_EQ(it.camera->get_selection_attributes().framerate.value, 115);
  const auto frame = it.camera->read();
  ASSERT_NE(frame, nullptr);
  EXPECT_EQ(frame->matrix.size(), cv::Size(640, 480));
  EXPECT_GT(it.camera->get_last_frame_time(), 0u);

  const struct {
    float delta;
    double exposure;  // microseconds
    int gain;
  } steps[] = {{0, 511, 31},   {-0.5F, 500, 16}, {0.5F, 511, 23}, {-0.99F, 40, 16},
               {NAN, 511, 31}, {-0.5F, 500, 16}, {1000, 511, 31}};
  for (const auto& [delta, exposure, gain] : steps) {
    EXPECT_TRUE(it.camera->adjust_brightness(delta));
    EXPECT_EQ(it.camera->get_exposure(), exposure * 1000) << delta;
    EXPECT_EQ(it.camera->get_gain(), gain) << delta;
  }
  EXPECT_TRUE(it.camera->set_exposure(10'000, false));
  EXPECT_EQ(it.camera->get_exposure(), 40'000u);
  EXPECT_TRUE(it.camera->set_exposure(10'000, true));
  EXPECT_EQ(it.camera->get_exposure(), 10'000u);
  EXPECT_NEAR(it.camera->gamma_corrected_intensity(0), 0.00036765, 1e-7);
  EXPECT_NEAR(it.camera->gamma_corrected_intensity(1), 0.9998774, 1e-6);
}

TEST(KvnCaptureDevice, TakesAnyFirmwareThatNamesTheRightVersion) {
  const struct {
    const char* stored;
    const char* version;
    bool current;
  } cases[] = {{"1.7.0", "1.7.0", true},
               {"0.1.1", "1.7.0", true},  // the number 17
               {"2.1.7", "2.1.7", true},
               {"0.1.0", "1.6.0", false},
               {"1.6.9", "1.6.9", false}};
  for (const auto& [stored, version, current] : cases) {
    Kvn it(stored);
    EXPECT_EQ(test::errorOf([&] { it.camera->open(); }),
              current ? "" : std::string("Firmware out of date, device contains ") + version);
    EXPECT_EQ(it.camera->get_firmware_version(), version);
    EXPECT_TRUE(it.camera->is_open());
  }
}

TEST(KvnCaptureDevice, TurnsItsCalibrationWithTheCamera) {
  Kvn it;
  it.camera->set_camera_orientation(CameraOrientation::FixedInverted);
  EXPECT_EQ(it.camera->get_calibration(), nullptr);
  ASSERT_TRUE(it.camera->open());

  const Point2 ray(0.3F, -0.2F);
  const auto inverted = it.camera->get_calibration();
  it.camera->set_camera_orientation(CameraOrientation::Automatic);
  EXPECT_EQ(it.camera->get_calibration(), inverted);
  it.camera->set_camera_orientation(CameraOrientation::FixedNormal);
  const auto upright = it.camera->get_calibration();
  const Point2 expected = Point2(639, 239) - upright->RectilinearToPixel(-ray, 1);
  EXPECT_LT((inverted->RectilinearToPixel(ray, 0) - expected).norm(), 0.01);
}

TEST(KvnCaptureDevice, IsOpenWithAllItsSettingsOrNotAtAll) {
  Kvn it;
  int calls = 0;
  int refused = -1;
  it.plugged->intercept([&](Access&) { return calls++ != refused; });
  ASSERT_TRUE(it.camera->open());
  const int all = calls;
  EXPECT_GT(all, 40);

  for (int i = 0; i < all; ++i) {
    it.camera->close();
    refused = i;
    calls = 0;
    bool open = false;
    EXPECT_NO_THROW(open = it.camera->open()) << i;
    EXPECT_EQ(it.camera->is_open(), open) << i;
    EXPECT_TRUE(it.camera->open()) << i;
    EXPECT_EQ(it.camera->get_serial_number(), it.settings.serial) << i;
    EXPECT_EQ(it.camera->get_exposure(), 511'000u) << i;
    EXPECT_EQ(it.camera->get_gain(), 31) << i;
  }
  it.camera->close();
  it.plugged->intercept([](Access& access) {
    const double narrow = 640;
    if (access.write && access.number == camwright::CAP_PROP_FRAME_WIDTH)
      std::memcpy(access.data.data(), &narrow, sizeof narrow);
    return true;
  });
  EXPECT_FALSE(it.camera->open());
}

TEST(KvnCaptureDevice, WritesItsFirmwareWithItsOwnIdentity) {
  setenv("OSTREL_QDAT_DIR", VESK_BUNDLES, 1);
  Kvn it("1.6.0");
  EXPECT_THROW(it.camera->open(), firmware_out_of_date);
  it.plugged->take_journal();
  static_cast<CaptureDevice&>(*it.camera).update_firmware();

  EXPECT_FALSE(it.camera->is_open());
  EXPECT_EQ(it.plugged->firmware(), "1.7.0");
  KvnFirmwareImage written(it.plugged->flash());
  EXPECT_NO_THROW(written.validate());
  EXPECT_EQ(written.data.size() % 256, 0u);
  EXPECT_EQ(test::errorOf([&] { it.camera->validate_firmware(written.data); }),
            "KVN firmware loaded is corrupt.");
}

TEST(KvnCaptureDevice, StopsAnUpdateThatTheCameraDoesNotTake) {
  static int pauses = 0;
  ReplacePause([](std::chrono::milliseconds) { ++pauses; });
  const std::vector<uint8_t> image = [] {
    std::vector<uint8_t> words{'C', 'Y', 0, 0xB0, 32, 0, 0, 0, 0, 0, 0, 0};
    for (int i = 0; i < 14; ++i) words.push_back(std::array{0xDE, 0xAD, 0xBE, 0xEF}[i % 4]);
    words.resize(12 + 32 * 4 + 12);
    return words;
  }();
  Kvn it;
  ASSERT_TRUE(it.camera->open());
  it.plugged->take_journal();

  EXPECT_EQ(test::errorOf([&] {
              it.camera->update_firmware({'C', 'Y'}, {});
            }),
            "Firmware file appears to be corrupt, failed to identify a characteristic magic value");
  EXPECT_TRUE(it.plugged->take_journal().empty());

  it.plugged->intercept(
      [](Access& access) { return access.number != camwright::CAP_PROP_REGISTER_DATA || access.write; });
  EXPECT_EQ(test::errorOf([&] { it.camera->update_firmware(image, {}); }),
            "Firmware update failed, could not reset device.");
  EXPECT_EQ(pauses, 1000);

  it.plugged->intercept([](Access& access) { return access.number != camwright::CAP_PROP_FIRMWARE_WORD; });
  std::this_thread::sleep_for(std::chrono::milliseconds(60));
  ReplacePause(nullptr);
  EXPECT_EQ(test::errorOf([&] { it.camera->update_firmware(image, {}); }),
            "Firmware update failed: failed to write to device memory.");
  EXPECT_TRUE(it.camera->is_open());
}

}  // namespace
}  // namespace vesk::uvc
