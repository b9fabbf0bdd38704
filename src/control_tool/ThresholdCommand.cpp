#include <iostream>
#include <stdexcept>

#include "control_tool/Commands.h"
#include "control_tool/Requests.h"

namespace vesk {

void RunThresholdCommand(const Thresholds& thresholds) {
  ControlClient client;
  const ConnectedDevices devices = GetConnectedDevices(client);
  if (devices.empty())
    throw std::runtime_error("Cannot set thresholds, no devices connected to the service.");

  for (const auto& [id, serial] : devices) {
    JsonMessage request("SetClassifierThresholds");
    request.setPayload(Value::Hash{{"device_id", id},
                                   {"acquire_confidence", thresholds.first},
                                   {"release_confidence", thresholds.second}});
    const auto answer = client.Request(request, kPatience);
    if (answer && answer->isError()) std::cout << "Error: " << answer->getError() << '\n';
  }
}

}  // namespace vesk
