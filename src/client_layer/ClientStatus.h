#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "DataStructures/TrackingMode.h"
#include "client_layer/events/ClientEvents.h"

namespace vesk {

/// The `eVeskPolicyFlag` bit that stands for a tracking mode, if any.
uint32_t PolicyFlagOf(TrackingMode mode);

/// What a client has asked of a device that it doesn't get yet.
struct WaitingWishes {
  /// What was asked for later counts.
  void add(WaitingWishes later);
  /// What the policy bits ask for, if anything.
  std::optional<TrackingMode> tracking_mode() const;

  uint32_t set_flags = 0;  ///< policy bits that stand for tracking modes
  uint32_t clear_flags = 0;
  std::optional<std::vector<std::string>> hints = {};
  std::optional<std::pair<float, float>> thresholds = {};  ///< to report a new hand, and to keep one
};

/// Where a client has the origin of its coordinates.
enum class ClientOrigin : int32_t { DeviceCenter = 0, PrimaryCamera = 1 };

/// What one client has told of itself, and what it wants of the devices: their images, a tracking mode,
/// hints.
///
/// Kept from the client's connection to its end, also for devices that it doesn't use any more. Clients that
/// don't tell devices apart have one state for all of them. For other clients, the operations below take the
/// state of the device that is named, and the common one when none is; a device that the client has never
/// used nor named has no state: nothing is read and nothing changes.
class ClientStatus {
 public:
  using DeviceId = std::optional<uint32_t>;

  ClientStatus(bool multi_device_aware, bool fiducial_tracking, ClientOrigin origin)
      : multi_device_aware(multi_device_aware), fiducial_tracking(fiducial_tracking), origin(origin) {}

  const bool multi_device_aware;
  const bool fiducial_tracking;
  const ClientOrigin origin;

  /// Gives a device a state. A new one starts with what the client wants of all devices' images.
  void set_device(uint32_t device_id, const std::string& serial);
  /// The device has another id now.
  void move_device(uint32_t device_id, uint32_t new_id);
  std::string serial(DeviceId device_id) const;
  /// Whether there was ever a state for a device with that serial number.
  bool has_used(const std::string& serial) const;

  bool images(DeviceId device_id) const;
  /// Without a device, for all of them.
  void set_images(bool wanted, DeviceId device_id);

  std::vector<std::string> hints(uint32_t device_id) const;
  /// Returns what they replace, if there were any.
  std::optional<std::vector<std::string>> set_hints(DeviceId device_id, std::vector<std::string> hints);
  /// By their turns, the hints of a device's clients follow one another.
  uint64_t hints_turn(uint32_t device_id) const;
  void set_hints_turn(DeviceId device_id, uint64_t turn);

  /// Of the headset that the client runs on; empty when it hasn't said.
  const std::string& get_host_device_name() const { return host_device_name_; }
  void set_host_device_name(std::string name) { host_device_name_ = std::move(name); }

  /// The mode that a change of policy bits asks for, if any.
  std::optional<TrackingMode> requested_tracking_mode(DeviceId device_id, uint32_t set, uint32_t clear) const;
  void apply_tracking_mode_flags(DeviceId device_id, uint32_t set, uint32_t clear);
  /// Whether that changes the policy flags.
  bool set_tracking_mode(DeviceId device_id, TrackingMode mode);

  /// For the device with that serial number; without one, for the first that the client gets.
  WaitingWishes& waiting(const std::optional<std::string>& serial) { return waiting_[serial]; }
  /// All that has waited for the device. What names it goes first.
  WaitingWishes take_waiting(const std::string& serial);

  /// The `eVeskPolicyFlag` bits that the client is told.
  uint32_t policy_flags(DeviceId device_id) const;
  std::shared_ptr<const ClientPolicyFlags> make_policy_flags_event(ClientId client_id, uint32_t extra_flags,
                                                                   DeviceId device_id) const;

 private:
  struct ClientDeviceState {
    std::string serial;
    bool images = false;
    uint32_t mode_flags = 0;  ///< the policy bits that stand for tracking modes
    std::optional<std::vector<std::string>> hints;
    uint64_t hints_turn = 0;
  };

  const ClientDeviceState* find_state(DeviceId device_id) const;
  ClientDeviceState* find_state(DeviceId device_id);

  ClientDeviceState default_state_;
  std::map<uint32_t, ClientDeviceState> device_states_;
  std::string host_device_name_;
  std::map<std::optional<std::string>, WaitingWishes> waiting_;
};

}  // namespace vesk
