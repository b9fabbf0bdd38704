/*
 * Wraps the service's message exchange so that commands deal in values and exceptions instead of
 * checking answers. Ask turns silence into an exception, Successful does so with an error answer,
 * and Demand chains the two; the device queries build on Demand.
 */
#include "control_tool/Requests.h"

#include <stdexcept>
#include <utility>

namespace vesk {

JsonMessage Ask(ControlClient& client, const std::string& type, std::optional<Value> payload,
                const char* silence, std::chrono::seconds timeout) {
  JsonMessage request(type);
  if (payload) request.setPayload(*std::move(payload));
  auto answer = client.Request(request, timeout);
  if (!answer) throw std::runtime_error(silence);
  return *std::move(answer);
}

JsonMessage Successful(JsonMessage answer) {
  if (!answer.isError()) return answer;
  std::string error = answer.getError();
  // The hint is chosen by the wording of the service's error, so the two must match. "Could not
  // find tracking runner with id 7" becomes "Could not find tracking runner with id 7. 'veskctl
  // devices' lists the ids."
  if (error.find("Could not find tracking runner with id") != std::string::npos)
    error += ". 'veskctl devices' lists the ids.";
  throw std::runtime_error(error);
}

JsonMessage Demand(ControlClient& client, const std::string& type, std::optional<Value> payload,
                   const char* silence, std::chrono::seconds timeout) {
  return Successful(Ask(client, type, std::move(payload), silence, timeout));
}

Value::Array GetDevices(ControlClient& client) {
  const JsonMessage answer = Demand(client, "GetDevices", {}, kNoDeviceInformation);
  if (!answer.getPayload().is<Value::Array>()) throw std::runtime_error("Type is not array");
  return answer.getPayload().asArray();
}

ConnectedDevices GetConnectedDevices(ControlClient& client) {
  ConnectedDevices devices;
  for (const Value& device : GetDevices(client)) {
    // An entry without an id is skipped, since nothing could address it; a repeated id keeps the
    // later serial number.
    if (const auto id = device.getOptional<int32_t>("device_id"))
      devices[*id] = device.getOr<std::string>("serial_number", "Unknown serial number");
  }
  return devices;
}

}  // namespace vesk
