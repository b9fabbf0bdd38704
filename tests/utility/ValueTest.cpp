/*
 * Fixes how a Value converts between its kinds and how members and elements are reached, including
 * which accessors fall back and which throw. The conversion table runs every row through the same
 * five conversions; the other tests use small hashes and arrays, and one assigns a value to its
 * own parts.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "utility/Lookup.h"
#include "utility/Value.h"

namespace vesk {
namespace {

// Text converts by its leading number: "-1e2x" is -1 as an integer, which stops at the e, but -100
// as a double. Narrow integers wrap, so 65537 becomes 1 and -7 becomes 65529 in 16 bits, while
// 1e30, too large for any integer here, gives 0. As truth, only "", "0" and "false" among these
// texts are false; "False" is true.
TEST(Value, ConvertsEveryKindToEveryScalar) {
  const struct {
    Value value;
    bool truth;
    int32_t integer;
    uint16_t small;
    double number;
    std::string text;
  } cases[] = {
      {{}, false, 0, 0, 0, "null"},
      {Value::Array{}, true, 0, 0, 0, "[]"},
      {Value::Array{1, "a", Value::Array{}}, true, 0, 0, 0, "[1,a,[]]"},
      {Value::Hash{{"b", 1}, {"B", "x"}, {"a", true}}, true, 0, 0, 0, "{B:x,a:true,b:1}"},
      {Value::TimePoint(), true, 0, 0, 0, "\"1970-01-01T00:00:00Z\""},
      {"", false, 0, 0, 0, ""},
      {"0", false, 0, 0, 0, "0"},
      {"false", false, 0, 0, 0, "false"},
      {"False", true, 0, 0, 0, "False"},
      {" 12abc", true, 12, 12, 12, " 12abc"},
      {"3.9", true, 3, 3, 3.9, "3.9"},
      {"-1e2x", true, -1, 65535, -100, "-1e2x"},
      {"--1", true, 0, 0, 0, "--1"},
      {"inf", true, 0, 0, 0, "inf"},
      {true, true, 1, 1, 1, "true"},
      {65537, true, 65537, 1, 65537, "65537"},
      {4294967295u, true, -1, 65535, 4294967295.0, "4294967295"},
      {-7LL, true, -7, 65529, -7, "-7"},
      {-3.9, true, -3, 65533, -3.9, "-3.900000"},
      {1e30, true, 0, 0, 1e30, "1000000000000000019884624838656.000000"},
      {-0.0, false, 0, 0, 0, "-0.000000"},
  };
  for (const auto& [value, truth, integer, small, number, text] : cases) {
    SCOPED_TRACE(text);
    EXPECT_EQ(value.as<bool>(), truth);
    EXPECT_EQ(value.as<int32_t>(), integer);
    EXPECT_EQ(value.as<uint16_t>(), small);
    EXPECT_EQ(value.as<double>(), number);
    EXPECT_EQ(value.ToString(), text);
  }
  EXPECT_TRUE(Value(std::nan("")).as<bool>());
  // 2 to the power of 63 is one more than a signed 64-bit integer holds, so a conversion by way of
  // int64_t would not do.
  EXPECT_EQ(Value(0x1p63).as<uint64_t>(), 1ull << 63);
  EXPECT_EQ(Value(0.1f).as<double>(), double{0.1f});
}

TEST(Value, ReachesTheMembersOfAHash) {
  Value hash = Value::Hash{{"null", {}}, {"two", "2"}};
  // A member that is null still counts as present: it converts to 0, and the fallback of 5 is for
  // missing keys.
  EXPECT_EQ(hash.getOr("null", 5), 0);
  EXPECT_EQ(hash.getOr("missing", 5), 5);
  EXPECT_EQ(hash.getOptional<float>("two"), 2);
  EXPECT_EQ(hash.getOptional<float>("missing"), std::nullopt);
  EXPECT_EQ(hash.getArray("missing", {1}).size(), 1);
  // The fallback does not cover a member of the wrong kind; "two" holds text here, so this throws.
  EXPECT_ANY_THROW(hash.getArray("two", {}));

  EXPECT_TRUE(hash.set("two", 3));
  int two = 0;
  EXPECT_TRUE(hash.get("two", two));
  EXPECT_EQ(two, 3);
  EXPECT_FALSE(hash.get("missing", two));
  // Indexing a hash with a new key inserts a null member, as the next line confirms; get and
  // contains on other keys do not rely on that.
  EXPECT_TRUE(hash["new"].isNull());
  EXPECT_TRUE(hash.contains("new"));

  Value text = "text";
  EXPECT_FALSE(text.set("key", 1));
  EXPECT_FALSE(text.contains("key"));
  // On a value that is no hash, get gives null, whereas indexing throws.
  EXPECT_TRUE(text.get("key").isNull());
  EXPECT_THROW(text["key"], std::runtime_error);
  EXPECT_THROW(text.asHash(), std::bad_variant_access);
  EXPECT_ANY_THROW(text.getHash());

  EXPECT_EQ(Lookup(hash.asHash(), "two").as<int>(), 3);
  try {
    Lookup(hash.asHash(), "missing");
    FAIL();
  } catch (const std::out_of_range& error) {
    EXPECT_STREQ(error.what(), "invalid map<K, T> key");
  }
}

TEST(Value, MayBeAssignedToItsPartsAndFromThem) {
  // The name has 23 characters, too many for the usual inline string buffers, so its memory is
  // really released when its owner is.
  Value value = Value::parse(R"({"child": {"child": {"name": "a long name on the heap"}}})");
  const std::string child = value["child"].ToString();
  // The right side contains the member being assigned, so it must be copied whole before that
  // member changes.
  value["again"] = value;
  EXPECT_EQ(value["again"]["child"].ToString(), child);
  // The source lives inside the target. Releasing the old content first would destroy the source
  // before it is taken over.
  value = value["child"];
  EXPECT_EQ(value.ToString(), child);
}

TEST(Value, ReachesTheElementsOfAnArray) {
  const unsigned char bytes[] = {7, 8};
  const Value array = ArrayToValue(bytes);
  EXPECT_EQ(array.size(), 2);
  // Bytes are stored as 32-bit integers, not as characters.
  EXPECT_TRUE(array[1].is<int32_t>());
  EXPECT_EQ(array[1].as<int>(), 8);
  // An index past the end gives out_of_range, while indexing a null value gives runtime_error.
  // Neither type derives from the other.
  EXPECT_THROW(array[2], std::out_of_range);
  EXPECT_THROW(Value()[0], std::runtime_error);
  EXPECT_THROW(Value().size(), std::runtime_error);
  EXPECT_ANY_THROW(Value().asArray());
}

}  // namespace
}  // namespace vesk
