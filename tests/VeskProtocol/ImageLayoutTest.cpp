/*
 * Checks that a layout header read from bytes is written back as the same bytes, and that damaged
 * headers are refused. The bad cases start from one good header: one word at a time is changed,
 * then the end is cut off at each length.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <tuple>

#include "VeskProtocol/ImageLayout.h"

namespace vesk {
namespace {

/// Two images of 640 x 240 pixels and a distortion table in one block.
constexpr uint32_t kImage = 640 * 240, kTable = 32768;
// Word 2 counts the groups and word 5 the entries; each entry is a group, an offset and a size.
// The sizes add up to word 4: 2 * 153600 + 32768 = 339968.
const std::vector<uint32_t> kWords{0x73A94127, 0x00010034, 1, 1,          2 * kImage + kTable,
                                   3,          0,          0, kImage,     0,
                                   kImage,     kImage,     0, 2 * kImage, kTable};

std::vector<uint8_t> bytesOf(const std::vector<uint32_t>& words) {
  std::vector<uint8_t> bytes(4 * words.size());
  std::memcpy(bytes.data(), words.data(), bytes.size());
  return bytes;
}

TEST(ImageLayout, SurvivesItsBytes) {
  const std::vector<uint8_t> bytes = bytesOf(kWords);
  const auto layout = ReadImageLayout(bytes.data(), bytes.size());
  ASSERT_TRUE(layout);
  EXPECT_EQ(layout->entries[2].offset, 2 * kImage);
  EXPECT_EQ(WriteImageLayout(*layout), bytes);
}

TEST(ImageLayout, IsRefusedWhenAnyPartMakesNoSense) {
  // The last case tests for wrap-around: in 32 bits, 307200 + 0xFFFFFFFF is 307199, which would
  // seem to fit.
  const std::tuple<const char*, std::size_t, uint32_t> cases[]{
      {"another kind of part", 0, 0x73A94126},
      {"another length", 1, 0x00010030},
      {"not the first part", 1, 0x00020034},
      {"no group", 2, 0},
      {"too many groups", 2, 0xFFFFFFFF},
      {"too many entries", 5, 0xFFFFFFFF},
      {"an unknown group", 6, 1},
      {"a part behind its group", 7, 2 * kImage + kTable},
      {"a part that leaves its group", 13, 2 * kImage + 1},
      {"a part without end", 14, 0xFFFFFFFF}};
  for (const auto& [what, word, value] : cases) {
    std::vector<uint32_t> words = kWords;
    words[word] = value;
    const std::vector<uint8_t> bytes = bytesOf(words);
    EXPECT_FALSE(ReadImageLayout(bytes.data(), bytes.size())) << what;
  }
  const std::vector<uint8_t> bytes = bytesOf(kWords);
  // The copy has just the size given, so a read past it leaves the allocation.
  for (std::size_t size = 0; size < bytes.size(); ++size)
    EXPECT_FALSE(ReadImageLayout(std::vector(bytes.begin(), bytes.begin() + size).data(), size)) << size;
}

}  // namespace
}  // namespace vesk
