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

/// What a client asks of a camera for everybody: a tracking mode or thresholds.
struct CameraWish {
  /// What the policy bits make of the mode that the camera has: one that is set names another.
  TrackingMode tracking_mode(TrackingMode present) const;
  /// Whether that is the same for each.
  bool names_mode() const {
    return tracking_mode(TrackingMode::Hmd) == tracking_mode(TrackingMode::Screentop);
  }

  int64_t turn = 0;        ///< when it was told; the newest wish counts
  std::string serial;      ///< empty for the camera that the client has, or gets next
  uint32_t set_flags = 0;  ///< policy bits that stand for tracking modes
  uint32_t clear_flags = 0;
  std::optional<std::pair<float, float>> thresholds = {};  ///< to report a new hand, and to keep one
};

/// Where a client has the origin of its coordinates.
enum class ClientOrigin : int32_t { DeviceCenter = 0, PrimaryCamera = 1 };

/// A hint and when it was told first, and not just repeated.
struct ClientHint {
  std::string text;
  int64_t turn = 0;
};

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
        origin(event.device_center_origin ? ClientOrigin::DeviceCenter : ClientOrigin::PrimaryCamera),
        identity(event.identity) {}

  const bool multi_device_aware;
  const bool fiducial_tracking;
  const ClientOrigin origin;
  const uint64_t identity;  ///< that it has again when it comes back; after a restart the lower half
  std::string headset;      ///< that it runs on; empty when it hasn't said
  std::set<std::string> subscriptions;  ///< serial numbers, if it tells devices apart
  std::vector<uint32_t> devices;        ///< whose events it gets, the oldest subscription first
  std::set<std::string> unseen;         ///< cameras that it has named before they came
  uint32_t told_policy = 0;             ///< the `PolicyFlag` bits that it has heard or told last

  bool isSubscribedTo(uint32_t device_id) const;

  bool images(const std::string& serial) const { return state(serial).images; }
  void set_images(const std::string& serial, bool wanted);

  const std::vector<ClientHint>& hints(const std::string& serial) const { return state(serial).hints; }
  /// By their turns, the hints of a camera's clients follow one another.
  int64_t hints_turn(const std::string& serial) const { return state(serial).hints_turn; }
  void set_hints(const std::string& serial, std::vector<ClientHint> hints, int64_t turn);
  /// The client subscribes to the camera. Gives what it has hinted since without naming one, if anything.
  std::optional<std::vector<ClientHint>> take_common_hints(const std::string& serial, int64_t turn);

  /// Keeps a wish until the client gets the camera.
  void keep_waiting(CameraWish wish);
  /// The client gets the camera: all that has waited for it, the oldest wish first.
  std::vector<CameraWish> take_waiting(const std::string& serial);

 private:
  struct State {
    bool images = false;
    std::vector<ClientHint> hints = {};
    int64_t hints_turn = 0;
  };

  const State& state(const std::string& serial) const;
  State& state(const std::string& serial);

  std::map<std::string, State> states_{{"", {}}};
  std::vector<CameraWish> waiting_;
};

}  // namespace vesk
