#pragma once

#include "core_layer/Fixture.h"
#include "handlers/RequestHandler.h"
#include "support/ErrorOf.h"

namespace vesk::test {

/// What clients get for a request, as the control server writes it; in front of an exception stands "!".
template <typename Handler>
std::string ask(Handler& handler, const std::string& request) {
  std::string text;
  const std::string error = errorOf([&] {
    if constexpr (std::is_base_of_v<IRawMessageHandler, Handler>) {
      text = handler.HandleMessage(request).value_or("none");
    } else {
      const auto answer = handler.HandleMessage(JsonMessage::parse(request));
      text = answer ? answer->toString() : "none";
    }
  });
  return error.empty() ? text : "!" + error;
}

struct Exchange {
  const char* request;
  const char* answer;
};

/// Asks everything in its order.
template <typename Handler>
void expectAnswers(Handler&& handler, std::initializer_list<Exchange> exchanges) {
  for (const auto& [request, answer] : exchanges) EXPECT_EQ(ask(handler, request), answer) << request;
}

}  // namespace vesk::test
