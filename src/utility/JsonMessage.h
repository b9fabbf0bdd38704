#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "utility/Value.h"

namespace vesk {

/// One message of the control channel: a request, its answer or a notification. Service, client library and
/// control tool share this form: {"payload":...,"status":0,"type":"GetVersion"}. A plain value; an answer
/// usually starts as a copy of its request.
class JsonMessage {
 public:
  explicit JsonMessage(std::string type) : type_(std::move(type)) {}

  /// Throws std::invalid_argument for a text that is no message.
  static JsonMessage parse(const std::string& text);
  std::string toString() const;

  const std::string& getType() const { return type_; }

  bool isError() const { return status_ != 0; }
  /// Empty unless the message is an error.
  const std::string& getError() const { return error_; }
  /// Marks the message as an error. The first text stays.
  void setError(std::string text);

  bool hasPayload() const { return payload_.has_value(); }
  /// Throws when there is none.
  const Value& getPayload() const;
  const std::optional<Value>& getOptionalPayload() const { return payload_; }
  void setPayload(Value payload) { payload_ = std::move(payload); }
  /// Writes numbers exactly, for a payload that is read back as floats. Others have six decimals.
  void setExact() { exact_ = true; }

 private:
  int32_t status_ = 0;  // 1 for an error
  std::string type_;
  std::string error_;
  std::optional<Value> payload_;
  bool exact_ = false;
};

}  // namespace vesk
