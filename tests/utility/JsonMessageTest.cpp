/*
 * Checks how JsonMessage turns text into a message and back, which errors it reports, and how the
 * payload is written. The tables compare whole strings, so the order of keys, the escaping of
 * slashes and the wording of errors are part of what is fixed here.
 */
#include <gmock/gmock.h>

#include <string>

#include "utility/JsonMessage.h"

namespace vesk {
namespace {

// The status comes back as 0 or 1: "7" becomes 1, while 0.5 counts as 0 and takes the error text
// with it. A failed message without a text gets "Unknown Error", and members such as "other" are
// dropped.
TEST(JsonMessage, KeepsWhatMattersOfAMessage) {
  const struct {
    std::string text, again;
  } cases[] = {
      {R"({"type":"A"})", R"({"status":0,"type":"A"})"},
      {R"({"type":"A","status":1})", R"({"error":"Unknown Error","status":1,"type":"A"})"},
      {R"({"type":"A","status":"7","error":"x"})", R"({"error":"x","status":1,"type":"A"})"},
      {R"({"type":"A","status":0.5,"error":"x"})", R"({"status":0,"type":"A"})"},
      {R"({"type":5,"payload":null,"other":1})", R"({"payload":null,"status":0,"type":"5"})"},
      {R"({"type":"A","payload":{"path":"a/b"}})", R"({"payload":{"path":"a\/b"},"status":0,"type":"A"})"},
  };
  for (const auto& [text, again] : cases) EXPECT_EQ(JsonMessage::parse(text).toString(), again) << text;
}

TEST(JsonMessage, SaysWhatIsWrongWithAText) {
  const struct {
    std::string text, error;
  } cases[] = {
      {"hello", "Malformed request, invalid JSON: 'hello'"},
      {"[1,2]", "Malformed request, invalid JSON: '[1,2]'"},
      {R"({ "kind": "A" })", R"(Malformed request, could not find 'type' in message: '{"kind":"A"}')"},
  };
  for (const auto& [text, error] : cases) {
    try {
      JsonMessage::parse(text);
      // Reached only if parse returns. Unlike FAIL, this lets the loop go on to the remaining
      // rows.
      ADD_FAILURE() << text;
    } catch (const std::invalid_argument& caught) {
      EXPECT_EQ(caught.what(), error);
    }
  }
}

TEST(JsonMessage, KeepsTheFirstErrorAndMissesAPayload) {
  JsonMessage message("GetGain");
  message.setError("first");
  message.setError("second");
  EXPECT_EQ(message.getError(), "first");
  EXPECT_THROW(message.getPayload(), std::runtime_error);
}

TEST(JsonMessage, WritesExactNumbersOnRequest) {
  JsonMessage message("GetDeviceInfo");
  // Six decimals round this float to 0.001000. The exact form needs twelve to keep its nine
  // significant digits.
  message.setPayload(0.000999999931f);
  EXPECT_EQ(message.toString(), R"({"payload":0.001000,"status":0,"type":"GetDeviceInfo"})");
  message.setExact();
  EXPECT_EQ(message.toString(), R"({"payload":0.000999999931,"status":0,"type":"GetDeviceInfo"})");
}

}  // namespace
}  // namespace vesk
