/*
 * Builds camera records word by word and checks that loading them, as bytes or as JSON, gives the
 * right fields or an error. The float words hold an eighth of their index, so an expected value
 * tells which word a field came from. Later tests write a loaded record as JSON, read it again and
 * damage its text.
 */
#include <gmock/gmock.h>

#include <cstring>
#include <numeric>
#include <sstream>

#include "Calibration/CalibrationRecord.h"
#include "Calibration/KbRad4.h"

namespace vesk {
namespace {

/// A record as a camera holds it: word 0 is 'C', 'A', version, score; then words 1 to 37; then their sum.
std::array<std::uint32_t, 39> RecordWords(std::uint32_t version) {
  std::array<std::uint32_t, 39> words{};
  words[0] = 'C' | 'A' << 8 | version << 16 | 9U << 24;
  words[1] = 1'700'000'000;
  for (std::size_t i = 2; i < 38; ++i) {
    const float number = 0.125F * static_cast<float>(i);
    std::memcpy(&words[i], &number, sizeof(number));
  }
  // The sum wraps at 32 bits and leaves out its own word.
  words[38] = std::accumulate(words.begin(), words.end() - 1, 0U);
  return words;
}

SerializedCalibration Load(const std::string& bytes) {
  std::istringstream stream(bytes);
  return loadCalibrationRecord(stream);
}

SerializedCalibration Load(const std::array<std::uint32_t, 39>& words) {
  return Load(std::string(reinterpret_cast<const char*>(words.data()), sizeof(words)));
}

TEST(CalibrationRecord, LoadsWhatCamerasStore) {
  const SerializedCalibration record = Load(RecordWords(2));
  EXPECT_TRUE(verifyCalibrationChecksum(record));
  EXPECT_EQ(record.version, 2);
  EXPECT_EQ(record.score, 9);
  EXPECT_EQ(record.timestamp, 1'700'000'000);
  EXPECT_EQ(record.baseline, 0.25F);
  EXPECT_EQ(record.cameras[0].intrinsics.f, 0.5F);
  EXPECT_EQ(record.cameras[0].intrinsics.radial[5], 0.125F * 14);
  // Words 35 to 37: 35 / 8 = 4.375, 36 / 8 = 4.5 and 37 / 8 = 4.625. In version 3 below, the same
  // words are the second camera's translation.
  EXPECT_EQ(record.cameras[1].extrinsics.rotation, (std::array<float, 3>{0.125F * 35, 4.5F, 0.125F * 37}));

  const qm::KbRad4 radial(640, 480, Load(RecordWords(3)));
  const qm::KbRad4Camera& second = radial.cameras()[1];
  EXPECT_EQ(second.intrinsics.fx, 0.125F * 21);
  EXPECT_EQ(second.intrinsics.fy, 0.125F * 24);
  EXPECT_EQ(second.intrinsics.k, (std::array<float, 4>{3.5F, 0.125F * 29, 3.75F, 0.125F * 31}));
  EXPECT_EQ(second.translation, (std::array<float, 3>{0.125F * 35, 4.5F, 0.125F * 37}));

  SerializedCalibration damaged = record;
  damaged.cameras[1].extrinsics.x0 += 1;
  EXPECT_FALSE(verifyCalibrationChecksum(damaged));
}

TEST(CalibrationRecord, SurvivesItsJsonFile) {
  const SerializedCalibration record = Load(RecordWords(2));
  std::ostringstream file;
  writeCalibrationJson(file, record);
  EXPECT_EQ(Load(file.str()), record);
}

TEST(CalibrationRecord, RefusesIncompleteFiles) {
  std::ostringstream file;
  writeCalibrationJson(file, Load(RecordWords(2)));
  const std::string good = file.str();
  // Changes the first match in a copy. If the part isn't there, replace throws out_of_range, which
  // no check here expects, so a changed layout can't pass unnoticed.
  const auto with = [&](const std::string& part, const std::string& replacement) {
    return std::string(good).replace(good.find(part), part.size(), replacement);
  };

  // Just the low byte of the version counts: 258 - 256 = 2. Text converts like a number, and 1e30,
  // beyond 64 bits, reads as 0.
  EXPECT_EQ(Load(with("\"Version\": 2", "\"Version\": 258")).version, 2);
  EXPECT_EQ(Load(with("\"Version\": 2", "\"Version\": \"3\"")).version, 3);
  EXPECT_EQ(Load(with("\"Version\": 2", "\"Version\": 1e30")).version, 0);
  EXPECT_THROW(Load(with("\"radial\": [", "\"radial\": [0,")), std::runtime_error);
  for (const char* key : {"timestamp", "left", "extrinsics", "rotation", "offset"})
    EXPECT_THROW(Load(with(key, "other")), std::runtime_error) << key;
  // The 200 blanks are longer than a 156-byte record, so length alone must not be enough.
  for (const std::string& text :
       {std::string(), good.substr(0, 100), good.substr(0, 400), std::string(200, ' ')})
    EXPECT_THROW(Load(text), std::runtime_error) << text;
}

}  // namespace
}  // namespace vesk
