/*
 * Asks the service for its version and then for its devices, and lends the result to the
 * application as a C record. An answer is built completely before the mutex is taken, and is then
 * filed under the address of its own record, which is also the key that gives it back. A failure
 * on the way returns early and leaves `*status` and the filed answers as they were.
 */
#include "VeskC/session/VeskServerStatus.h"

#include <string>
#include <vector>

#include "ControlClient/ControlClient.h"
#include "log/Log.h"
#include "utility/Json.h"

namespace vesk {

/// One answer, and the C record that leads into it. Doesn't move: applications hold pointers to its texts.
class ServerStatus {
 public:
  struct Device {
    std::string serial_number;
    std::string type;
  };

  explicit ServerStatus(std::string version) : server_version_(std::move(version)) {}
  ServerStatus(const ServerStatus&) = delete;
  ServerStatus& operator=(const ServerStatus&) = delete;

  void AddDevice(Device device) { devices_.push_back(std::move(device)); }

  /// Ends the adding of devices.
  VESK_SERVER_STATUS* GetCStatus() {
    // The version pointer doubles as the mark that the record is filled: a second call returns the
    // same record and doesn't list the devices twice.
    if (c_status_.version) return &c_status_;
    // The records point to the strings instead of copying them, so `devices_` must not grow
    // afterwards: a reallocation would move the strings and leave the pointers behind.
    for (const Device& device : devices_)
      c_devices_.push_back({device.serial_number.c_str(), device.type.c_str()});
    c_status_ = {server_version_.c_str(), static_cast<uint32_t>(c_devices_.size()), c_devices_.data()};
    return &c_status_;
  }

 private:
  const std::string server_version_;
  std::vector<Device> devices_;
  std::vector<VESK_SERVER_STATUS_DEVICE> c_devices_;
  VESK_SERVER_STATUS c_status_{};
};

VeskServerStatusManager& VeskServerStatusManager::Instance() {
  static VeskServerStatusManager& manager = *new VeskServerStatusManager;
  return manager;
}

eVeskRS VeskServerStatusManager::GetVeskServerStatus(int64_t timeout, VESK_SERVER_STATUS** status) {
  if (!status) return eVeskRS_InvalidArgument;
  const std::chrono::milliseconds wait(timeout);
  ControlClient client;

  const auto info = client.Request(JsonMessage("GetServerInfo"), wait);
  if (!info) return eVeskRS_Timeout;
  const Value* const version = info->getPayload().find("server_version");
  if (!version) {
    VESK_LOG_ERROR(console, "Missing server info fields, got: {}", WriteJson(info->getPayload()));
    return eVeskRS_UnknownError;
  }
  const auto answer = std::make_shared<ServerStatus>(version->ToString());

  const auto devices = client.Request(JsonMessage("GetDevices"), wait);
  if (!devices) return eVeskRS_Timeout;
  if (!devices->getPayload().is<Value::Array>()) {
    VESK_LOG_ERROR(console, "Unexpected payload format, got: {}", WriteJson(devices->getPayload()));
    return eVeskRS_UnknownError;
  }
  for (const Value& device : devices->getPayload().asArray()) {
    const Value* const serial = device.find("serial_number");
    const Value* const type = device.find("type");
    // One incomplete device fails the whole answer; the application never gets a partial list.
    if (!serial || !type) {
      VESK_LOG_ERROR(console, "Missing device fields, got: {}", WriteJson(device));
      return eVeskRS_UnknownError;
    }
    answer->AddDevice({serial->ToString(), type->ToString()});
  }

  const std::lock_guard lock(mutex_);
  *status = answer->GetCStatus();
  answers_.emplace(*status, answer);
  return eVeskRS_Success;
}

eVeskRS VeskServerStatusManager::Release(const VESK_SERVER_STATUS* status) {
  const std::lock_guard lock(mutex_);
  // Only the address is compared, so null, an unknown record or a second release finds nothing and
  // is an invalid argument.
  return answers_.erase(status) ? eVeskRS_Success : eVeskRS_InvalidArgument;
}

}  // namespace vesk
