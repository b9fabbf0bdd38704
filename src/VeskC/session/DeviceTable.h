#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

#include "VeskC/VeskC.h"
#include "VeskC/session/CalibrationInfo.h"
#include "VeskC/session/ConnectionContext.h"
#include "VeskC/shared/VeskDevice.h"

namespace vesk {

namespace Message {
class Calibration;
class Device;
class Frame;
}  // namespace Message

/// The devices of the service as a session knows them: their objects, calibrations and temperatures, which of
/// them is the primary one and which are subscribed to.
///
/// Lives in its session. The polling thread changes it by what the service tells; any thread asks. A device
/// that is no longer listed is leaving, and stays until the application has been told and `Remove` is called.
/// When it returns, it is a new device. Id 0 is no device.
class DeviceTable {
 public:
  /// What a device list has changed.
  struct Change {
    enum Kind { Attached, Status, Transform, Lost } kind;
    Reference<VeskDevice> device;
  };

  explicit DeviceTable(ConnectionContext& context)
      : numbers_(context.numbers), chooses_primary_(!context.multi_device()) {}

  /// Takes over the complete list of devices. Throws `eVeskRS_ProtocolError` and changes nothing when one of
  /// them can't be read.
  std::vector<Change> Update(const std::vector<const Message::Device*>& list);
  /// True when the subscriptions have become fewer.
  bool Remove(uint32_t id);
  /// Takes over the frame rates that come with a frame of a device, which may become the primary one.
  void FrameArrived(uint32_t id, const Message::Frame& frame);

  /// A new id for applications goes with each calibration, but not with one that the device already has.
  void SetCalibration(uint32_t id, const Message::Calibration& message);
  void SetCalibration(uint32_t id, std::shared_ptr<const Calibration> calibration,
                      std::vector<uint8_t> source);
  void SetTemperatures(uint32_t id, std::vector<float> temperatures);

  uint32_t FindId(const std::string& serial) const;
  /// Empty when there is no such device.
  Reference<VeskDevice> Find(uint32_t id) const;
  std::vector<uint32_t> ids() const;
  /// Of the primary device when there is none.
  uint32_t IdOf(const VeskDevice* device) const { return device ? device->id : primary_.load(); }
  uint32_t primary() const { return primary_; }

  std::shared_ptr<const CalibrationInfo> GetCalibrationInfo(uint32_t id) const;
  std::optional<std::vector<float>> GetTemperatures(uint32_t id) const;

  /// Throws `eVeskRS_CannotOpenDevice` for an unknown device.
  void SetPrimary(const std::string& serial);
  /// Changes the subscriptions and returns them all. Unknown devices can't be subscribed to.
  std::set<std::string> Subscribe(const std::string& serial, bool unsubscribe_others);
  std::set<std::string> Unsubscribe(const std::string& serial);
  std::set<std::string> subscriptions() const;

 private:
  struct Entry {
    std::string serial;
    Reference<VeskDevice> device;
    bool listed = true;
    std::shared_ptr<const CalibrationInfo> calibration;
    std::optional<std::vector<float>> temperatures;
  };

  // With the mutex held.
  uint32_t NewId(const std::string& serial);
  void UpdateDevice(const Message::Device& record, std::vector<Change>* changes);
  void DropUnlisted(std::vector<Change>* changes);
  void ChoosePrimary();
  void ForgetPrimary(uint32_t id);

  DeviceNumbers& numbers_;  // polling thread only
  const bool chooses_primary_;
  std::atomic<uint32_t> primary_ = 0;

  mutable std::mutex mutex_;  // guards all below; taken before that of a device
  std::map<uint32_t, Entry> devices_;
  std::unordered_map<std::string, uint32_t> ids_;  // of the newest device with each serial
  std::set<std::string> subscribed_;
  bool primary_by_application_ = false;
};

}  // namespace vesk
