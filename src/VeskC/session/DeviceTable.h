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
/// When it returns, it is a new device. Id 0 is no device. The application may choose and subscribe to any
/// device that the connection knows, listed or not.
class DeviceTable {
 public:
  /// What a device list has changed.
  struct Change {
    enum Kind { Attached, Status, Transform, Lost } kind;
    Reference<VeskDevice> device;
  };

  explicit DeviceTable(ConnectionContext& context) : context_(context) {}

  /// Takes over the complete list of devices, with the mutex of the wishes held. Throws
  /// `eVeskRS_ProtocolError` and changes nothing when one of them can't be read.
  std::vector<Change> Update(const std::vector<const Message::Device*>& list);
  void Remove(uint32_t id);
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

  // These are called with the mutex of the wishes held.
  /// Throws `eVeskRS_CannotOpenDevice` for an unknown device.
  void SetPrimary(const std::string& serial);
  /// The device that the application has chosen, if any.
  std::optional<std::string> chosen() const;
  /// Unknown devices can't be subscribed to.
  void Subscribe(const std::string& serial, bool unsubscribe_others);
  void Unsubscribe(const std::string& serial);
  std::set<std::string> subscriptions() const;
  /// Those that the application gets, as far as is known.
  std::set<std::string> used() const;

 private:
  struct Entry {
    std::string serial;
    Reference<VeskDevice> device;
    bool listed = true;
    std::shared_ptr<const CalibrationInfo> calibration;
    std::optional<std::vector<float>> temperatures;
  };

  // With the mutex held.
  /// 0 unless the service lists it.
  uint32_t FindListed(const std::string& serial) const;
  void UpdateDevice(const Message::Device& record, std::vector<Change>* changes);
  void DropUnlisted(std::vector<Change>* changes);
  void ChoosePrimary();

  ConnectionContext& context_;
  std::atomic<uint32_t> primary_ = 0;

  mutable std::mutex mutex_;  // guards all below; taken before that of a device
  std::map<uint32_t, Entry> devices_;
  uint32_t source_ = 0;                            ///< whose frame came last
  std::unordered_map<std::string, uint32_t> ids_;  // of the newest device with each serial
  std::set<std::string> subscribed_;
  std::optional<std::string> chosen_;  // to be the primary one, when it's there
};

}  // namespace vesk
