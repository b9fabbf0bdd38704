#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace vesk {

/// A device that the service has listed at some time.
struct KnownDevice {
  uint32_t id = 0;             ///< for the application, until the device leaves
  std::optional<bool> images;  ///< whether they are wanted of this one, if the application has said so
};

/// What an application wants of the service's devices, and which ones it knows.
///
/// Kept by the connection over all sessions. Whoever changes a wish holds the mutex until the service has
/// been told, so that it hears last what was wanted last; the polling thread holds it while it takes over a
/// list of devices.
struct Wishes {
  /// A device by its serial number, or none in particular.
  using Serial = std::optional<std::string>;

  /// Takes over what the policy bits say about images.
  void WantImages(const Serial& serial, uint64_t set, uint64_t clear);
  bool WantsImages(const std::string& serial) const;
  /// The service forgets with each session what it was told.
  void BeginSession();

  struct Mode {
    Serial serial;
    uint32_t set, clear;  ///< policy bits
    int64_t time;         ///< when it was told
  };
  /// Takes over what the policy bits say about the tracking mode.
  void WantMode(const Serial& serial, uint64_t set, uint64_t clear, int64_t time);
  /// The application has these devices: what it has told without a name is for them, if there are any, and
  /// the service keeps what was told for them until `saved`. To be called before they change.
  void NoteUse(const std::set<std::string>& devices, int64_t saved);

  std::mutex mutex;  // guards all below; taken before any other
  std::map<std::string, KnownDevice> devices;
  std::vector<Mode> modes;    ///< that the service may not have saved, the oldest first
  uint32_t last_device = 0;   ///< the newest id
  uint32_t policy_flags = 0;  ///< that the application has set last
  bool images = false;        ///< whether they are wanted of all other devices
  bool images_told = false;   ///< what the service believes of devices that it wasn't told about
};

}  // namespace vesk
