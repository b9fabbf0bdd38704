#pragma once

#include <optional>
#include <string>

#include "utility/JsonMessage.h"

namespace vesk {

/// Answers some of the control channel's requests. Handlers are asked in the order of their registration; the
/// first answer wins, an empty one leaves the request to the next. An exception becomes an error answer.
/// Several threads ask at once, each for another client: requests that take long hold up only those of their
/// type.
class IMessageHandler {
 public:
  virtual ~IMessageHandler() = default;
  virtual std::optional<JsonMessage> HandleMessage(const JsonMessage& request) = 0;
};

/// The same for plain-text commands.
class IRawMessageHandler {
 public:
  virtual ~IRawMessageHandler() = default;
  virtual std::optional<std::string> HandleMessage(const std::string& text) = 0;
};

}  // namespace vesk
