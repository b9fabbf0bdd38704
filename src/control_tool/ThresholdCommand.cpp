/*
 * Sends one pair of classifier thresholds to every connected device in turn, going on after a
 * device that fails and reporting the failure at the end.
 */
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

  bool failed = false;
  for (const auto& [id, serial] : devices) {
    try {
      Demand(client, "SetClassifierThresholds",
             Value::Hash{{"device_id", id},
                         {"acquire_confidence", thresholds.first},
                         {"release_confidence", thresholds.second}});
    } catch (const std::exception& error) {  // the other devices follow
      std::cout << "Error: " << error.what() << '\n';
      failed = true;
    }
  }
  // The errors are already printed above, so this type makes main return 1 without printing
  // another message.
  if (failed) throw ReportedFailure();
}

}  // namespace vesk
