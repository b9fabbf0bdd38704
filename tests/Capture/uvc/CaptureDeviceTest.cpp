#include <gmock/gmock.h>
#include <stdlib.h>

#include <cmath>
#include <filesystem>

#include "Capture/camwright/Simulation.h"
#include "Capture/uvc/CaptureDevice.h"
#include "resource_manager/ResourceManager.h"
#include "support/UserFolder.h"

namespace vesk::uvc {
namespace {

using camwright::simulation::Model;
using camwright::simulation::Settings;
using testing::StartsWith;

/// A model that adds nothing to the base.
class PlainCamera : public CaptureDevice {
 public:
  using CaptureDevice::CaptureDevice;
  using CaptureDevice::update_firmware;

  std::shared_ptr<ImageFrame> read() override { return nullptr; }
  uint64_t get_exposure() const override { return 0; }
  bool set_exposure(uint64_t, bool) override { return false; }
  bool adjust_brightness(float) override { return false; }
  std::shared_ptr<Calibration> get_calibration() const override { return nullptr; }
  void set_camera_orientation(CameraOrientation) override {}
  std::string get_serial_number() override { return "A"; }

  std::string firmware_file_name() const override { return bundle; }
  std::string firmware_file_version() const override { return "3.8.6"; }
  void update_firmware(const std::vector<uint8_t>& image, std::optional<SemVersion> version) override {
    written = image;
    written_version = version;
  }

  std::string bundle = "TQ880_v3.8.6.qdat";
  std::vector<uint8_t> written;
  std::optional<SemVersion> written_version;
};

class CaptureDeviceTest : public testing::Test {
 protected:
  CaptureDeviceTest() { setenv("OSTREL_QDAT_DIR", VESK_BUNDLES, 1); }

  std::shared_ptr<PlainCamera> camera_at(const std::string& path) const {
    return std::make_shared<PlainCamera>(cameras, CaptureDeviceCharacteristics::CreateDefault(1), path);
  }

  const test::UserFolder folder;
  std::shared_ptr<camwright::simulation::Backend> cameras =
      std::make_shared<camwright::simulation::Backend>();
};

TEST_F(CaptureDeviceTest, OpensTheCameraAtItsPathWhateverElseIsAttached) {
  const auto first = cameras->plug(Settings::of(Model::Vesk2));
  cameras->plug(Settings::of(Model::Tq880));
  const auto camera = camera_at(Settings::of(Model::Tq880).path);
  first->unplug();

  EXPECT_FALSE(camera->is_open());
  EXPECT_TRUE(std::isnan(camera->get_fps()));
  EXPECT_EQ(camera->get_image_size(), ImageResolution{});
  EXPECT_FALSE(camera->set_gain(5));

  ASSERT_TRUE(camera->open());
  EXPECT_NEAR(camera->get_fps(), 90, 0.01);
  EXPECT_EQ(camera->get_resolution(), (ImageResolution{384, 768}));
  EXPECT_EQ(camera->get_image_size(), (ImageResolution{384, 384}));

  EXPECT_FALSE(camera_at(Settings::of(Model::Vesk2).path)->open());
}

TEST_F(CaptureDeviceTest, CanBeOpenedAgainWhenItIsReleased) {
  const std::string path = Settings::of(Model::Tq880).path;
  cameras->plug(Settings::of(Model::Tq880));
  auto camera = camera_at(path);
  ASSERT_TRUE(camera->open());
  EXPECT_FALSE(camera_at(path)->open());

  int released = 0;
  camera->set_on_release_callback([&] {
    ++released;
    EXPECT_TRUE(camera_at(path)->open());
  });
  camera.reset();
  EXPECT_EQ(released, 1);
}

TEST_F(CaptureDeviceTest, TellsWhenItsTransformChanges) {
  cameras->plug(Settings::of(Model::Tq880));
  const auto camera = camera_at(Settings::of(Model::Tq880).path);
  int changes = 0;
  camera->set_on_device_change_callback([&] { ++changes; });
  ASSERT_TRUE(camera->open());
  const Eigen::Matrix4f centre = Eigen::Matrix4f::Identity();
  EXPECT_EQ(camera->get_device_transform(centre), Eigen::Matrix4f::Identity());
  EXPECT_FALSE(camera->has_device_transform());

  const Eigen::Matrix4f transform = Eigen::Matrix4f::Random();
  EXPECT_TRUE(camera->set_device_transform(transform, {}));
  EXPECT_EQ(camera->get_device_transform(centre), transform);
  EXPECT_TRUE(camera->has_device_transform() && camera->has_custom_device_transform());
  EXPECT_TRUE(camera->unset_device_transform());
  EXPECT_EQ(camera->get_device_transform(centre), Eigen::Matrix4f::Identity());
  EXPECT_EQ(changes, 2);
}

TEST_F(CaptureDeviceTest, WritesTheFirmwareOfItsBundle) {
  cameras->plug(Settings::of(Model::Tq880));
  const auto camera = camera_at(Settings::of(Model::Tq880).path);
  const auto error = [&] {
    try {
      static_cast<CaptureDevice&>(*camera).update_firmware();
    } catch (const std::runtime_error& error) {
      return std::string(error.what());
    }
    return std::string("none");
  };
  EXPECT_EQ(error(), "update_firmware() called without an open device");
  ASSERT_TRUE(camera->open());
  camera->bundle = "missing.qdat";
  EXPECT_EQ(error(), "File does not exist: " VESK_BUNDLES "/firmware/missing.qdat");
  camera->bundle = "vesk2_v3.8.7.qdat";
  EXPECT_THAT(error(), StartsWith("Could not load QDAT from: "));
  EXPECT_TRUE(camera->written.empty());

  camera->bundle = "TQ880_v3.8.6.qdat";
  EXPECT_EQ(error(), "none");
  EXPECT_EQ(std::string(camera->written.begin(), camera->written.begin() + 4), "OVTI");
  EXPECT_EQ(camera->written_version, SemVersion("3.8.6"));
}

TEST(FormatFirmwareVersion, PutsADotBetweenTheDigits) {
  EXPECT_EQ(format_firmware_version(0x386), "3.8.6");
  EXPECT_EQ(format_firmware_version(5), "5");
  EXPECT_EQ(format_firmware_version(0x1234), "1.2.3.4");
}

}  // namespace
}  // namespace vesk::uvc
