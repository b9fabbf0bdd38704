/*
 * Pins down how numbers are read from the start of a text, with the limits and error texts that
 * clients depend on.
 */
#include <gtest/gtest.h>

#include <string>

#include "handlers/NumberFromText.h"
#include "support/ErrorOf.h"

namespace vesk {
namespace {

TEST(NumberFromText, ReadsTheNumberAtTheStart) {
  EXPECT_EQ(UnsignedFromText(" \t+7th"), 7u);
  // A minus sign wraps around in 32 bits, so -1 gives 4294967295. The size is checked before that:
  // -4294967296 is out of range below.
  EXPECT_EQ(UnsignedFromText("-1"), 4294967295u);
  EXPECT_EQ(LongUnsignedFromText("18446744073709551615"), UINT64_MAX);
  EXPECT_EQ(DoubleFromText(" -2.5e1 dB"), -25);
  // A position equal to the length, 7 here, gives an empty text; 8 lies beyond the end and throws
  // below.
  EXPECT_EQ(TextBehind("GetGain", 7), "");
}

TEST(NumberFromText, FailsWithTheTextsThatClientsKnow) {
  const auto unsignedError = [](const char* text) { return test::errorOf([&] { UnsignedFromText(text); }); };
  for (const char* text : {"", " ", "x1", "+-1", "."})
    EXPECT_EQ(unsignedError(text), "invalid stoul argument") << text;
  for (const char* text : {"4294967296", "-4294967296"})
    EXPECT_EQ(unsignedError(text), "stoul argument out of range") << text;

  for (const char* text : {"nan", "-inf", "."})
    EXPECT_EQ(test::errorOf([&] { DoubleFromText(text); }), "invalid stod argument") << text;
  EXPECT_EQ(test::errorOf([] { DoubleFromText("1e999"); }), "stod argument out of range");
  EXPECT_EQ(test::errorOf([] { LongUnsignedFromText("18446744073709551616"); }),
            "stoull argument out of range");
  EXPECT_EQ(test::errorOf([] { TextBehind("GetGain", 8); }), "invalid string position");
}

}  // namespace
}  // namespace vesk
