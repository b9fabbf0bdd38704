#pragma once

#include <optional>
#include <string>

#include "utility/JsonMessage.h"

namespace vesk {

/// Answers some of the control channel's requests. Handlers are asked in the order of their registration, on
/// the control server's one thread; the first answer wins, an empty one leaves the request to the next. An
/// exception becomes an error answer. A slow handler holds up every client.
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
