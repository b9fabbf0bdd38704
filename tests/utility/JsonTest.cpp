/*
 * Pins down the reader and writer of JSON: what is accepted beyond the standard, what is refused,
 * and the exact text that is written. Values mostly go from text through Value::parse, ReadJson or
 * ReadValue and back through WriteJson, so a change on either side shows up here. The last test
 * replaces the global locale of the process.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <locale>
#include <sstream>

#include "utility/Json.h"

namespace vesk {
namespace {

// Commas between elements are optional and extra ones are skipped. A number ends after a leading
// zero, so 0123 reads as 0 and 123. Of two equal keys the later wins, an escaped zero character
// cuts the string, and text behind the value is ignored.
TEST(Json, ReadsASupersetOfJson) {
  const struct {
    std::string text;
    std::string written;
    // Index of the alternative that the value holds. Integers take the first kind that fits:
    // 2147483647 gives 6, one more gives 7, 4294967296 gives 9, and one past the 64-bit maximum
    // becomes floating point, 11. Reordering the alternatives changes these numbers.
    size_t kind;
  } cases[] = {
      {" \t\r\n\fnullx", "null", 0},
      {"[ ]", "[]", 1},
      {"[1 2,,3,]", "[1,2,3]", 1},
      {"[0123]", "[0,123]", 1},
      {R"({"b":1 "a":{} , "b":[true,false]})", R"({"a":{},"b":[true,false]})", 2},
      {R"("\"\'\/\\\b\f\n\r\t")", R"("\"'\/\\\b\f\n\r\t")", 3},
      {R"("\u00e9\ud83d\ude00\u20AC\x41\udc00")", "\"\xC3\xA9\xF0\x9F\x98\x80\xE2\x82\xAC\x41\xED\xB0\x80\"",
       3},
      {"\"raw\n\x01\x7F\xFF\"", "\"raw\\n\x01\x7F\xFF\"", 3},
      {R"("cut\u0000here")", R"("cut")", 3},
      {"2147483647", "2147483647", 6},
      {"2147483648", "2147483648", 7},
      {"4294967296", "4294967296", 9},
      {"18446744073709551615", "18446744073709551615", 9},
      {"18446744073709551616", "18446744073709551616.000000", 11},
      {"-2147483648", "-2147483648", 6},
      {"-2147483649", "-2147483649", 8},
      {"-0", "0", 6},
      {"-0.0", "-0.000000", 11},
      {"1.5E+2", "150.000000", 11},
  };
  for (const auto& [text, written, kind] : cases) {
    const Value value = Value::parse(text);
    EXPECT_EQ(WriteJson(value), written) << text;
    EXPECT_EQ(value.data().index(), kind) << text;
  }
}

TEST(Json, HoldsNumbersWithinTheirRange) {
  const Value::Array numbers = Value::parse("[1e999, -1e999, 1e-999]").as<Value::Array>();
  // Numbers too large for a double stop at its largest finite value instead of becoming infinite.
  EXPECT_EQ(numbers.at(0).as<double>(), std::numeric_limits<double>::max());
  EXPECT_EQ(numbers.at(1).as<double>(), std::numeric_limits<double>::lowest());
  EXPECT_EQ(numbers.at(2).as<double>(), 0);
}

TEST(Json, RefusesWhatIsNotJson) {
  const std::string deep(129, '[');
  // The loop deduces one element type, const char*, from this list. That is why deep goes in
  // through c_str(); a std::string among the literals would not compile.
  for (const std::string text : {"",          " ",           "\xEF\xBB\xBF{}",
                                 "/**/1",     "[,1]",        "{,}",
                                 "{1:2}",     R"({"a" 1})",  R"({"a":1)",
                                 "[1",        "1.",          "1e",
                                 "1e+",       ".5",          "+1",
                                 "-",         "tru",         "True",
                                 "\"open",    R"("\q")",     R"("\xg0")",
                                 R"("\u12")", R"("\ud83d")", R"("\ud83d\u0041")",
                                 deep.c_str()}) {
    std::istringstream stream(text);
    // The old content shows that a failed read leaves its target untouched.
    Value value = "kept";
    ReadJson(stream, value);
    EXPECT_EQ(value.ToString(), "kept") << text;
  }
  // 128 brackets remain after substr, closed by 128 more: this depth must still be read.
  EXPECT_FALSE(Value::parse(deep.substr(1) + std::string(128, ']')).isNull());
}

TEST(Json, LeavesTheStreamBehindTheValue) {
  // Each read must stop right behind its value, or the next would start in the wrong place. The 12
  // ends with the input, which may set the end-of-file flag but not the fail flag.
  std::istringstream stream("{} [1] 12");
  EXPECT_TRUE(ReadValue(stream).is<Value::Hash>());
  EXPECT_TRUE(ReadValue(stream).is<Value::Array>());
  EXPECT_EQ(ReadValue(stream).as<int>(), 12);
  EXPECT_FALSE(stream.fail());
}

TEST(Json, WritesDocumentsIndented) {
  const Value document =
      Value::Hash{{"path", "a/b"}, {"empty", Value::Hash{}}, {"rows", Value::Array{Value::Array{1}, 2}}};
  EXPECT_EQ(WriteJson(document, kIndentedJson), R"({
  "empty": {
  },
  "path": "a\/b",
  "rows": [
    [
      1
    ],
    2
  ]
})");
  // With the first two options off, there are no line breaks and the slash stays unescaped.
  EXPECT_EQ(WriteJson(document, {false, false}), R"({"empty":{},"path":"a/b","rows":[[1],2]})");
}

TEST(Json, WritesNumbersExactlyOnRequest) {
  for (const float number : {0.1f, 1e-7f, 123.456789f, 0.0012345678f, 3e38f}) {
    // The exact form must give back the very same float, even for 1e-7f, of which the default six
    // decimals leave nothing.
    EXPECT_EQ(Value::parse(WriteJson(number, {true, false, true})).as<float>(), number);
  }
  EXPECT_EQ(WriteJson(1e-7f), "0.000000");
  EXPECT_EQ(WriteJson(0.5, {true, false, true}), "0.500000");
  // JSON has no notation for NaN or infinity, so both are written as null.
  EXPECT_EQ(WriteJson(std::nan("")), "null");
  EXPECT_EQ(WriteJson(-INFINITY), "null");
}

TEST(Json, ReadsTimePointsBack) {
  const auto read = [](const std::string& text) {
    std::istringstream stream(text);
    return ReadTimePoint(stream);
  };
  const Value time = read("2024-02-29T23:59:58Z");
  // The count is in steps of 100 ns: 1709251198 seconds times ten million.
  EXPECT_EQ(time.as<Value::TimePoint>().time_since_epoch().count(), 17092511980000000);
  EXPECT_EQ(WriteJson(time), "\"2024-02-29T23:59:58Z\"");
  // Month 14 is carried over into the next year instead of being refused.
  EXPECT_EQ(read("2023-14-01T00:00:00Z").ToString(), "\"2024-02-01T00:00:00Z\"");
  for (const char* text :
       {"", "2024-02-29", "2024-02-29 23:59:58Z", "2024-02-29T23:59:58", "999999999999-1-1T0:0:0Z"}) {
    EXPECT_ANY_THROW(read(text)) << text;
  }
}

// The client library lives in applications that set a locale of their own.
TEST(Json, IgnoresTheLocaleOfTheApplication) {
  struct CommaDecimals : std::numpunct<char> {
    char do_decimal_point() const override { return ','; }
    char do_thousands_sep() const override { return '.'; }
    std::string do_grouping() const override { return "\3"; }
  };
  // Streams take the global locale when they are constructed, so it must be set before the calls
  // below. The locale object owns the facet and deletes it.
  std::locale::global(std::locale(std::locale::classic(), new CommaDecimals));
  // Under the locale's rules these would read 1,500000 and 1.234.567.
  EXPECT_EQ(WriteJson(Value::parse("[1.5,1234567]")), "[1.500000,1234567]");
  EXPECT_EQ(Value("1234.5").as<double>(), 1234.5);
  EXPECT_EQ(Value::parse("1.5").as<float>(), 1.5f);
}

}  // namespace
}  // namespace vesk
