#include "handlers/RequestHandler.h"

#include <utility>

#include "log/Log.h"

namespace vesk {

RequestHandler::RequestHandler(std::string name, std::map<std::string, Answer> answers)
    : name_(std::move(name)), answers_(std::move(answers)) {}

std::optional<JsonMessage> RequestHandler::HandleMessage(const JsonMessage& request) {
  if (!name_.empty()) VESK_LOG_DEBUG(console, "{} received {}", name_, request.toString());

  const auto found = answers_.find(request.getType());
  if (found == answers_.end()) return std::nullopt;

  JsonMessage answer = request;
  found->second(answer);
  return answer;
}

}  // namespace vesk
