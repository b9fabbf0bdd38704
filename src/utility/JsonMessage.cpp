/*
 * Converts control messages to and from JSON objects. `parse` demands a hash with a type and takes
 * over error and payload; `toString` writes the error only for failed messages and the payload
 * only if set.
 */
#include "utility/JsonMessage.h"

#include <stdexcept>

#include "utility/Json.h"

namespace vesk {

JsonMessage JsonMessage::parse(const std::string& text) {
  const Value object = Value::parse(text);
  // Unreadable text arrives as null, so this test catches it along with arrays and scalars.
  if (!object.is<Value::Hash>())
    throw std::invalid_argument("Malformed request, invalid JSON: '" + text + "'");

  const Value* type = object.find("type");
  if (!type)
    throw std::invalid_argument("Malformed request, could not find 'type' in message: '" + WriteJson(object) +
                                "'");

  JsonMessage message(type->ToString());
  // Any status but 0 becomes 1 through `setError`; the original number is not kept.
  if (object.getOr<int32_t>("status", 0) != 0)
    message.setError(object.getOr<std::string>("error", "Unknown Error"));
  message.payload_ = object.getOptional<Value>("payload");
  return message;
}

std::string JsonMessage::toString() const {
  Value::Hash object{{"type", type_}, {"status", status_}};
  if (payload_) object["payload"] = *payload_;
  if (isError()) object["error"] = error_;
  JsonFormat format;
  format.exact = exact_;
  return WriteJson(std::move(object), format);
}

void JsonMessage::setError(std::string text) {
  // Keeps the first error.
  if (isError()) return;
  status_ = 1;
  error_ = std::move(text);
}

const Value& JsonMessage::getPayload() const {
  if (!payload_) throw std::runtime_error("Requested payload for '" + type_ + "' but payload was not set");
  return *payload_;
}

}  // namespace vesk
