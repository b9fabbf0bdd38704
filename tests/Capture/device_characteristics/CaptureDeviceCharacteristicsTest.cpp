/*
 * Checks the records that describe a type of camera: the built-in ones, chosen by number, those
 * read from a JSON file, and the rule for setting a frame rate. Wrong numbers and a missing file
 * give an empty record, while a damaged file throws.
 */
#include <gtest/gtest.h>
#include <stdlib.h>

#include <cmath>
#include <filesystem>
#include <fstream>
#include <set>
#include <utility>

#include "Capture/device_characteristics/CaptureDeviceCharacteristics.h"
#include "support/TemporaryFolder.h"

namespace vesk {
namespace {

TEST(CaptureDeviceCharacteristics, KnowsFiveCameraTypesByTheirIdentity) {
  std::set<std::pair<int, int>> identities;
  for (int type = 0; type < 5; ++type) {
    const auto record = CaptureDeviceCharacteristics::CreateDefault(type);
    EXPECT_EQ(record.captureBackend, "uvc");
    // emplace reports false for a pair that is already in the set, so two types can't share an
    // identity.
    EXPECT_TRUE(identities.emplace(record.vendor_id, record.product_id).second) << type;
  }
  for (int type : {-1, 5}) EXPECT_EQ(CaptureDeviceCharacteristics::CreateDefault(type).captureBackend, "");
}

TEST(CaptureDeviceCharacteristics, ReadsARecordFromAFile) {
  const test::TemporaryFolder folder;
  const std::string file = folder / "device.json";
  const auto read = [&](const char* text) {
    std::ofstream(file) << text;
    return CaptureDeviceCharacteristics::CreateFromFile(file, ResourceLocation::Root);
  };

  EXPECT_EQ(CaptureDeviceCharacteristics::CreateFromFile(file, ResourceLocation::Root).frameWidth, 0);

  // Numbers and truth values may be written as text, and absent fields keep their defaults.
  // isStereo wins over imageCount, so false gives one image in spite of the 4. A rate from a file
  // fills fps but doesn't count as set; setFps() does that.
  const auto record = read(R"({"captureBackend": "uvc", "frameWidth": 640, "fps": "90", "vendor_id": 7,
                               "centeringImage": "false", "isStereo": false, "imageCount": 4})");
  EXPECT_EQ(record.captureBackend, "uvc");
  EXPECT_EQ(record.frameWidth, 640);
  EXPECT_EQ(record.frameHeight, 0);
  EXPECT_EQ(record.fps, 90);
  EXPECT_EQ(record.vendor_id, 7);
  EXPECT_FALSE(record.centeringImage);
  EXPECT_EQ(record.imageCount, 1);
  EXPECT_FALSE(record.fpsIsSet);

  EXPECT_EQ(read(R"({"isStereo": true})").imageCount, 2);
  EXPECT_EQ(read(R"({"imageCount": 4})").imageCount, 4);
  EXPECT_NE(read("{}").captureBackend, "uvc");
  for (const char* text : {"", "[]", "{\"fps\""}) EXPECT_THROW(read(text), std::runtime_error) << text;
}

TEST(CaptureDeviceCharacteristics, TakesAFrameRateAboveZeroOnly) {
  CaptureDeviceCharacteristics record;
  // NaN compares false with everything, so a test for fps <= 0 alone would let it through.
  for (double fps : {0.0, -30.0, std::nan("")}) record.setFps(fps);
  EXPECT_FALSE(record.fpsIsSet);
  record.setFps(45);
  EXPECT_TRUE(record.fpsIsSet);
  EXPECT_EQ(record.fps, 45);
}

}  // namespace
}  // namespace vesk
