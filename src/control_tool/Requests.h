#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "ControlClient/ControlClient.h"

/// What the commands ask the service.
namespace vesk {

constexpr char kNoResponse[] =
    "Failed to get a response from the server, is the Zorvalith Tracking service running?";
constexpr char kNoDeviceInformation[] = "Failed to get device information. The server did not respond.";

constexpr std::chrono::seconds kPatience{5};
/// For what takes the service as long as its disk does. When the service ends, so does the wait.
constexpr std::chrono::hours kHoweverLong{24 * 365};

/// The answer, which may be an error. Throws `silence` when there is none in time.
JsonMessage Ask(ControlClient& client, const std::string& type, std::optional<Value> payload = {},
                const char* silence = kNoResponse, std::chrono::seconds timeout = kPatience);

/// Throws the error, if the answer is one, with what the user can do about it.
JsonMessage Successful(JsonMessage answer);

/// Both together, for a request that has to succeed.
JsonMessage Demand(ControlClient& client, const std::string& type, std::optional<Value> payload = {},
                   const char* silence = kNoResponse, std::chrono::seconds timeout = kPatience);

/// What the service lists about each device.
Value::Array GetDevices(ControlClient& client);

using ConnectedDevices = std::map<int32_t, std::string>;  ///< serial numbers by device id

ConnectedDevices GetConnectedDevices(ControlClient& client);

}  // namespace vesk
