#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <utility>

#include "Streaming/MessageHandler.h"

namespace vesk {

/// A handler of JSON requests as a table: each type of request that it answers, with a short function.
///
///   void getGain(CoreLayer& core, JsonMessage& answer) { … }
///
///   GainHandler::GainHandler(CoreLayer& core) : RequestHandler("Gain handler", core, {{"GetGain", getGain}})
///   {}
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
  /// The same for functions that work on a layer, which must outlive the handler.
  template <typename Layer>
  RequestHandler(std::string name, Layer& layer,
                 const std::map<std::string, void (*)(Layer& layer, JsonMessage& answer)>& answers)
      : RequestHandler(std::move(name), bind(layer, answers)) {}

 private:
  template <typename Layer, typename Functions>
  static std::map<std::string, Answer> bind(Layer& layer, const Functions& functions) {
    std::map<std::string, Answer> answers;
    for (const auto& [type, function] : functions)
      answers[type] = [&layer, function = function](JsonMessage& answer) { function(layer, answer); };
    return answers;
  }

  const std::string name_;
  const std::map<std::string, Answer> answers_;
};

/// The device that a request names, 0 without one. Throws when the request has no payload.
inline int32_t DeviceIdOf(const JsonMessage& request) {
  return request.getPayload().getOr<int32_t>("device_id", 0);
}

}  // namespace vesk
