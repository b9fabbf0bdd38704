#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <sstream>
#include <thread>

#include "Capture/camwright/RegisterKnock.h"
#include "Capture/camwright/Simulation.h"
#include "Firmware/KvnFirmwareImage.h"
#include "Firmware/LoadFirmware.h"
#include "Firmware/release/KvnDigest.h"
#include "resource_bundle/Sha1.h"
#include "resource_bundle/VeskResource.h"
#include "support/ErrorOf.h"

namespace vesk {
namespace {

using Bytes = std::vector<uint8_t>;
using testing::HasSubstr;

const std::string kBundles = VESK_FIRMWARE_BUNDLES;

VeskResource resource(const std::string& type, const std::string& version,
                      const std::string& data = "image") {
  VeskResource resource;
  resource.type = type;
  resource.version = SemVersion(version);
  resource.source_stream = std::make_shared<std::istringstream>(data);
  return resource;
}

/// A bundle file for one test.
class Bundle {
 public:
  explicit Bundle(std::vector<VeskResource> resources) {
    close(mkstemp(path.data()));
    VeskResourceFile list;
    list.resources = std::move(resources);
    list.UpdateSizes();
    std::ofstream file(path, std::ios::binary);
    write_resource_file(file, list);
  }
  ~Bundle() { std::remove(path.c_str()); }

  std::string path = testing::TempDir() + "firmware.XXXXXX";
};

KvnFirmwareImage releasedImage() {
  Bytes payload;
  EXPECT_TRUE(firmware::load_qdat(kBundles + "CyAlder-1.7.0.qdat", payload, "1.7.0"));
  EXPECT_EQ(sha1(payload.data(), payload.size()).ToHex(), firmware::kKvnDigest);
  return KvnFirmwareImage(payload);
}

TEST(LoadFirmware, ReleaseHoldsTheFirmwareOfEachBridge) {
  const std::pair<const char*, const char*> bundles[] = {{"vesk2_v3.8.7.qdat", "3.8.7"},
                                                         {"TQ880_v3.8.6.qdat", "3.8.6"}};
  for (const auto& [name, version] : bundles) {
    Bytes image;
    ASSERT_TRUE(firmware::load_qdat(kBundles + name, image, version));
    EXPECT_NO_THROW(firmware::check_ov580_magic(image));
    EXPECT_LT(image.size(), 98'304u);
  }
  EXPECT_EQ(test::errorOf([] {
              firmware::check_ov580_magic({'O', 'V', 'T'});
            }),
            "Firmware payload has incorrect magic header value");
}

TEST(LoadFirmware, TakesOneResourceOfTheRightTypeAndVersion) {
  const struct {
    std::vector<VeskResource> resources;
    std::optional<std::string> version;
    bool taken;
  } cases[] = {{{resource("firmware", "1.7.0")}, "1.7.0", true},
               {{resource("firmware", "1.7.0")}, std::nullopt, true},
               {{resource("firmware", "1.7.1")}, "1.7.0", false},
               {{resource("model", "1.7.0")}, "1.7.0", false},
               {{resource("firmware", "1.7.0"), resource("model", "1.7.0")}, "1.7.0", false}};
  for (const auto& [resources, version, taken] : cases) {
    Bytes image;
    EXPECT_EQ(firmware::load_qdat(Bundle(resources).path, image, version), taken);
    EXPECT_EQ(std::string(image.begin(), image.end()), taken ? "image" : "");
  }
  Bytes image;
  EXPECT_ANY_THROW(firmware::load_qdat("/no such bundle", image, {}));
}

TEST(LoadFirmware, EncryptedFirmwareNeedsTheKeySetting) {
  auto secret = resource("firmware", "1.0.0");
  secret.encryption = VeskResource::EncryptionType::Aes256Cfc;
  secret.encryption_key = sha1_key("open sesame");
  const Bundle bundle({secret});
  const auto load = [&] {
    Bytes image;
    firmware::load_qdat(bundle.path, image, {});
    return std::string(image.begin(), image.end());
  };
  const char* setting = "VESK_FIRMWARE_RESOURCE_KEY";
  // The setting is read once in a process, so each look at it gets a new one.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(
      {
        unsetenv(setting);
        std::exit(test::errorOf(load).find("without the key") == std::string::npos);
      },
      testing::ExitedWithCode(0), "");
  EXPECT_EXIT(
      {
        setenv(setting, "open sesame", 1);
        std::exit(load() != "image");
      },
      testing::ExitedWithCode(0), "");
}

TEST(KvnFirmwareImage, CarriesIdentifierAndVariant) {
  const std::pair<const char*, uint32_t> cases[] = {{"KVN0000000001", 0x9},
                                                    {"DEV-03-0001", 0},
                                                    {"DEV-04-0001", 0x1},
                                                    {"DEV-05-0001", 0xF},
                                                    {"DEV-06-000001", 0xB}};
  for (const auto& [identifier, flags] : cases) {
    auto image = releasedImage();
    EXPECT_NO_THROW(image.validate());
    image.setUniqueIdentifier(identifier);
    EXPECT_NO_THROW(image.validate());

    const std::string text(image.data.begin(), image.data.end());
    const size_t place = text.find(identifier);
    ASSERT_NE(place, std::string::npos);
    uint32_t stored;
    std::memcpy(&stored, &image.data[place + 97], sizeof stored);
    EXPECT_EQ(stored, flags) << identifier;

    image.data[place] ^= 1;
    EXPECT_EQ(test::errorOf([&] { image.validate(); }), "Firmware checksum appears to be invalid");
  }
}

TEST(KvnFirmwareImage, RefusesWhatWouldReachBeyondIt) {
  const auto marked = [](size_t tail) {
    Bytes data{'C', 'Y', 0, 0xB0};
    for (int i = 0; i < 14; ++i) data.push_back(Bytes{0xDE, 0xAD, 0xBE, 0xEF}[i % 4]);
    data.resize(data.size() + tail);
    return data;
  };
  const auto patch = [](const Bytes& data, const char* identifier) {
    return test::errorOf([&] { KvnFirmwareImage(data).setUniqueIdentifier(identifier); });
  };
  EXPECT_THAT(patch(marked(86), "A"),
              HasSubstr("appears to be corrupt"));  // the flags end one byte behind the image
  EXPECT_THAT(patch(marked(87), "A"), HasSubstr("Buffer overrun"));  // this far it fits, but has no sections
  EXPECT_THAT(patch(marked(87), "fifteen letters"), HasSubstr("appears to be corrupt"));
  EXPECT_THAT(patch(marked(87), ""), HasSubstr("does not include a unique identifier"));

  const auto unpack = [](const Bytes& payload) {
    return test::errorOf([&] { KvnFirmwareImage(payload).validate(); });
  };
  EXPECT_THAT(unpack({1}), HasSubstr("appears to be corrupt"));
  EXPECT_THAT(unpack({0, 0, 0, 0xFF, 1, 0, 0, 0, 0}), HasSubstr("appears to be corrupt"));
  EXPECT_THAT(unpack({9, 0, 0, 0, 2, 0, 0, 0, 0}), HasSubstr("appears to be corrupt"));
  EXPECT_THAT(unpack({9, 0, 0, 0, 0, 0, 0, 0}), HasSubstr("appears to be invalid"));
  EXPECT_THAT(unpack({9, 0, 0, 0, 1, 0, 0, 0, 0}), HasSubstr("appears to be invalid"));
}

TEST(KvnFirmwareImage, CameraStartsWithIt) {
  using namespace camwright;
  auto settings = simulation::Settings::of(simulation::Model::Kvn);
  settings.firmware = "1.6.0";
  const auto cameras = std::make_shared<simulation::Backend>();
  const auto camera = cameras->plug(settings);
  VideoCapture capture(cameras);
  ASSERT_TRUE(capture.open(0));
  const auto command = [&](uint32_t word) {
    for (uint32_t i = 0; i < 4; ++i) {
      capture.set(CAP_PROP_REGISTER_ADDRESS, knock::kCommandRegister + i);
      capture.set(CAP_PROP_REGISTER_DATA, word >> 8 * i & 0xFF);
    }
  };

  auto image = releasedImage();
  image.setUniqueIdentifier(settings.serial);
  image.data.resize((image.data.size() / 256 + 1) * 256);
  command(knock::kStartUpdate);
  std::this_thread::sleep_for(std::chrono::milliseconds(60));
  for (size_t i = 0; i < image.data.size(); i += 2) {
    ASSERT_TRUE(capture.set(CAP_PROP_FIRMWARE_WORD, image.data[i] + 256 * image.data[i + 1]));
  }
  command(knock::kRestart);
  EXPECT_EQ(camera->firmware(), "1.7.0");
}

}  // namespace
}  // namespace vesk
