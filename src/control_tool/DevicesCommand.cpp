/*
 * Prints a block of facts about each device that is connected to the service. The device list
 * fills the first part of each report; two further requests per device add serial number, firmware
 * version and orientation. All reports are gathered before the first block is printed, because an
 * answer may belong to another device than the one just asked about.
 */
#include <algorithm>
#include <initializer_list>
#include <iostream>
#include <utility>
#include <vector>

#include "control_tool/Commands.h"
#include "control_tool/Requests.h"

namespace vesk {
namespace {

// The texts here are what the user sees for a device when the service refuses the request for
// them.
struct DeviceReport {
  int32_t id = -1;
  std::string type = "UNKNOWN";
  std::string firmware_version = "UNKNOWN";
  std::string serial_number = "UNKNOWN";
  bool tracking = false;
  std::string orientation = "UNKNOWN";
  int32_t clients = -1;
};

DeviceReport ReadReport(const Value& device) {
  DeviceReport report;
  device.get("device_id", report.id);
  device.get("type", report.type);
  device.get("clients", report.clients);
  device.get("streaming", report.tracking);
  return report;
}

using TextField = std::pair<const char*, std::string DeviceReport::*>;

/// Asks about one device and copies the fields of the answer. They go to the device that the answer names: it
/// is another one when that one's answer came late. A refusal changes nothing.
void Complete(std::vector<DeviceReport>& reports, ControlClient& client, int32_t id, const char* request,
              const char* silence, std::initializer_list<TextField> fields) {
  const JsonMessage answer = Ask(client, request, Value::Hash{{"device_id", id}}, silence);
  if (answer.isError()) return;
  const Value& payload = answer.getPayload();
  const auto report = std::find_if(reports.begin(), reports.end(), [&](const DeviceReport& candidate) {
    return candidate.id == payload.getOr<int32_t>("device_id", 0);
  });
  if (report == reports.end()) return;
  // Once an answer is accepted, a field that it lacks becomes an empty text and no longer reads
  // "UNKNOWN".
  for (const auto& [name, field] : fields) (*report).*field = payload.getOr<std::string>(name, "");
}

std::ostream& PrintDeviceBlock(std::ostream& out, const DeviceReport& device) {
  return out << "Type:             " << device.type << '\n'
             << "Firmware version: " << device.firmware_version << '\n'
             << "Serial number:    " << device.serial_number << '\n'
             << "Tracking:         " << (device.tracking ? "true" : "false") << '\n'
             << "Orientation:      " << device.orientation << '\n'
             << "Client count:     " << device.clients << '\n';
}

}  // namespace

void RunDevicesCommand() {
  ControlClient client;
  std::vector<DeviceReport> reports;
  for (const Value& device : GetDevices(client)) reports.push_back(ReadReport(device));
  if (reports.empty()) std::cout << "No devices connected to the service.\n";

  // `Complete` writes into the vector that this loop walks through. It may change fields, but must
  // not add or remove reports, or the loop's reference and iterators would dangle.
  for (const DeviceReport& report : reports) {
    Complete(reports, client, report.id, "GetDeviceInfo", kNoDeviceInformation,
             {{"device_serial", &DeviceReport::serial_number},
              {"device_firmware", &DeviceReport::firmware_version}});
    Complete(reports, client, report.id, "GetCameraOrientation",
             "Failed to get device orientation. The server did not respond.",
             {{"camera_orientation", &DeviceReport::orientation}});
  }
  // A loop of its own: a late answer can still fill in a device that was asked about earlier. It
  // also means that an exception during the requests ends the command with no block printed.
  for (const DeviceReport& report : reports) {
    std::cout << "==== Device " << report.id << " ====\n";
    PrintDeviceBlock(std::cout, report) << '\n';
  }
}

}  // namespace vesk
