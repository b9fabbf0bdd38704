/*
 * Checks how versions are parsed, printed, ordered, judged compatible and packed into a word of
 * decimal digits.
 */
#include <gtest/gtest.h>

#include <sstream>

#include "DataStructures/SemVersion.h"

using vesk::SemVersion;

TEST(SemVersion, ReadsAndPrintsEveryForm) {
  struct Case {
    const char* text;
    const char* string;
    const char* streamed;
  };
  // The number behind the patch is the build: ToString sets it off with a plus sign, the stream
  // with a dot, and the stream leaves previews out. A lone number is taken as a build, so 42
  // becomes 0.0.0+42, but a trailing space spoils it.
  for (const auto& [text, string, streamed] : {
           Case{"1.2.3", "1.2.3", "1.2.3"},
           Case{"1.2.3.4", "1.2.3+4", "1.2.3.4"},
           Case{"1.2.3-rc1+7", "1.2.3-rc1+7", "1.2.3.7"},
           Case{"1.2.3-rc.1", "1.2.3-rc.1", "1.2.3"},
           Case{"1.2.3-", "1.2.3", "1.2.3"},
           Case{"1.2.3-rc1++7", "1.2.3-rc1", "1.2.3"},
           Case{"v1.2.3", "0.2.3", "0.2.3"},
           Case{"42", "0.0.0+42", "0.0.0.42"},
           Case{"42 ", "Unknown", "0.0.0"},
           Case{"1.2.3+7-x", "Unknown", "0.0.0"},
           Case{"1.2", "Unknown", "0.0.0"},
           Case{"", "Unknown", "0.0.0"},
       }) {
    std::ostringstream stream;
    stream << SemVersion(text);
    EXPECT_EQ(SemVersion(text).ToString(), string) << text;
    EXPECT_EQ(stream.str(), streamed) << text;
  }
}

TEST(SemVersion, OrdersReleasesAndPreviews) {
  // A preview sorts before its release, and previews compare as text: rc10 comes before rc9
  // because the character 1 is less than 9.
  const char* ascending[] = {"0.9.9", "1.2.3-beta", "1.2.3-rc", "1.2.3-rc10", "1.2.3-rc9",
                             "1.2.3", "1.2.4-a",    "1.3.0",    "2.0.0"};
  for (std::size_t a = 0; a < std::size(ascending); ++a) {
    for (std::size_t b = 0; b < std::size(ascending); ++b) {
      const SemVersion left(ascending[a]), right(ascending[b]);
      EXPECT_EQ(left < right, a < b) << left << " and " << right;
      EXPECT_EQ(left <= right, a <= b) << left << " and " << right;
      EXPECT_EQ(left == right, a == b) << left << " and " << right;
    }
  }
  // The build number has no say in equality.
  EXPECT_EQ(SemVersion("1.2.3.5"), SemVersion("1.2.3"));
}

TEST(SemVersion, StandsInForAnOlderMinorVersion) {
  EXPECT_TRUE(SemVersion("1.3.0").IsCompatibleWith(SemVersion("1.2.9")));
  EXPECT_FALSE(SemVersion("1.1.0").IsCompatibleWith(SemVersion("1.2.0")));
  EXPECT_FALSE(SemVersion("2.3.0").IsCompatibleWith(SemVersion("1.2.0")));
  // With major version 0 a newer minor version does not stand in for an older one.
  EXPECT_FALSE(SemVersion("0.3.0").IsCompatibleWith(SemVersion("0.2.0")));
}

TEST(SemVersion, PacksIntoTheCamerasWord) {
  // The major version takes two digits, minor and patch one each: 12, 3 and 4 give 0x1234.
  EXPECT_EQ(SemVersion(12, 3, 4).ToBCD(), 0x1234);
  EXPECT_EQ(SemVersion::FromBCD(0x1234), SemVersion(12, 3, 4));
  // A is no decimal digit, so the whole word is refused and the default version comes back.
  EXPECT_EQ(SemVersion::FromBCD(0x12A4), SemVersion());
  EXPECT_EQ(SemVersion::ForBCD(99, 9, 9).ToBCD(), 0x9999);
  EXPECT_THROW(SemVersion::ForBCD(100, 0, 0), std::runtime_error);
  EXPECT_THROW(SemVersion::ForBCD(0, 10, 0), std::runtime_error);
  EXPECT_THROW(SemVersion::ForBCD(0, 0, 10), std::runtime_error);
}
