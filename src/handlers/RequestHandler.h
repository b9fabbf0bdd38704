#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>

#include "Streaming/MessageHandler.h"

namespace vesk {

/// A handler of JSON requests as a table: each type of request that it answers, with a short function.
///
///   GainHandler::GainHandler(CoreLayer& core)
///       : RequestHandler("Gain handler", {{"GetGain", [&core](JsonMessage& answer) { … }}}) {}
///
/// Types are compared exactly; all others are left to the next handler.
class RequestHandler : public IMessageHandler {
 public:
  std::optional<JsonMessage> HandleMessage(const JsonMessage& request) final;

 protected:
  /// Makes the answer out of a copy of the request: replaces the payload or sets an error. Left alone, the
  /// copy is the answer.
  using Answer = std::function<void(JsonMessage& answer)>;

  /// Requests are logged under the name; without one they aren't.
  RequestHandler(std::string name, std::map<std::string, Answer> answers);

 private:
  const std::string name_;
  const std::map<std::string, Answer> answers_;
};

}  // namespace vesk
