#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "DataStructures/TrackingMode.h"
#include "client_layer/events/ClientEvents.h"

namespace vesk {

/// The `eVeskPolicyFlag` bit that stands for a tracking mode, if any.
uint32_t PolicyFlagOf(TrackingMode mode);
TrackingMode TrackingModeOf(uint32_t policy);

/// What is asked of a camera's tracking mode, as policy bits. Of each bit, what was told last counts, in
/// whatever order wishes are added.
struct ModeWish {
  ModeWish() = default;
  ModeWish(uint32_t told, uint32_t set, int64_t time);
  /// Whether any of it counts.
  bool add(const ModeWish& other);
  int64_t newest_time() const;

  uint32_t set = 0;
  std::map<uint32_t, int64_t> times;  ///< when each bit was told, if it was
};

/// How sure the network has to be to report a new hand, and to keep one.
struct ThresholdsWish {
  int64_t time;  ///< when it was told
  float init, kill;
};

/// Where a client has the origin of its coordinates.
enum class ClientOrigin : int32_t { DeviceCenter = 0, PrimaryCamera = 1 };

/// What one client has told of itself, what it wants of the cameras, and which it has.
///
/// Kept from the client's connection to its end. Cameras go by their serial numbers, whether they are there
/// or not. Images and hints are the client's own. One that doesn't tell cameras apart wants the same of all;
/// for others, an empty serial number stands for those that they haven't named or used yet.
class ClientStatus {
 public:
  explicit ClientStatus(const ClientConnected& event)
      : multi_device_aware(event.multi_device_aware),
        fiducial_tracking(event.fiducial_tracking),
        origin(event.device_center_origin ? ClientOrigin::DeviceCenter : ClientOrigin::PrimaryCamera) {}

  const bool multi_device_aware;
  const bool fiducial_tracking;
  const ClientOrigin origin;
  std::string headset;                  ///< that it runs on; empty when it hasn't said
  std::set<std::string> subscriptions;  ///< serial numbers, if it tells devices apart
  std::vector<uint32_t> devices;        ///< whose events it gets, the oldest subscription first
  std::set<std::string> unseen;         ///< cameras that it has named before they came
  uint32_t told_policy = 0;             ///< the `PolicyFlag` bits that it has heard or told last

  // What it asks of cameras that it doesn't have yet; without a serial number, of the next one.
  std::map<std::string, ModeWish> waiting_modes;
  std::map<std::string, ThresholdsWish> waiting_thresholds;

  bool isSubscribedTo(uint32_t device_id) const;

  bool images(const std::string& serial) const { return state(serial).images; }
  void set_images(const std::string& serial, bool wanted);

  const std::vector<std::string>& hints(const std::string& serial) const { return state(serial).hints; }
  /// By their turns, the hints of a camera's clients follow one another.
  int64_t hints_turn(const std::string& serial) const { return state(serial).hints_turn; }
  void set_hints(const std::string& serial, std::vector<std::string> hints, int64_t turn);
  /// The client subscribes to the camera. Gives what it has hinted since without naming one, if anything.
  std::optional<std::vector<std::string>> take_common_hints(const std::string& serial, int64_t turn);

 private:
  struct State {
    bool images = false;
    std::vector<std::string> hints = {};
    int64_t hints_turn = 0;
  };

  const State& state(const std::string& serial) const;
  State& state(const std::string& serial);

  std::map<std::string, State> states_{{"", {}}};
};

}  // namespace vesk
