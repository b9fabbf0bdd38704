#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <random>
#include <shared_mutex>
#include <string>
#include <vector>

#include "common/LayerInstance.h"
#include "hand-tracking/TrackingTimeFit.h"
#include "hand-tracking/ZorvalithTrackingDevice.h"
#include "platform/Thread.h"

namespace Zorvalith::OpenXR {

/// Drops frames in bursts, as the settings say, to see how an application bears it.
class FrameDropTest {
 public:
  bool ShouldDrop();

 private:
  std::mt19937 generator_;
  int left_ = 0;  ///< of the current burst
};

/// The layer's one road to the tracking service. Polls the client library on a thread of its own and keeps
/// the devices that the service has.
///
/// Shared by everybody who needs hands, and gone with the last of them. None of them lives on the message
/// thread, which therefore can be joined.
class ZorvalithTrackingConnection {
 public:
  /// The process's connection, made anew where there is none. Throws ZorvalithTrackingError.
  static std::shared_ptr<ZorvalithTrackingConnection> Get(const LayerInstance& instance);
  /// The connection when there is one, or null.
  static std::shared_ptr<ZorvalithTrackingConnection> Current();
  /// Ends the connection for good, because the process ends or the layer is unloaded. Whoever still holds it
  /// finds no devices any more.
  static void EndForever();

  explicit ZorvalithTrackingConnection(const LayerInstance& instance);
  ~ZorvalithTrackingConnection() { Stop(); }
  ZorvalithTrackingConnection(const ZorvalithTrackingConnection&) = delete;
  ZorvalithTrackingConnection& operator=(const ZorvalithTrackingConnection&) = delete;

  /// The device that hands are taken from, or null.
  std::shared_ptr<ZorvalithTrackingDevice> FirstDevice() const;

  /// Tells every device what the application is doing, where that has changed.
  void UpdateTrackingHints();

  TrackingTimeFit timeFit;

 private:
  using Device = std::shared_ptr<ZorvalithTrackingDevice>;
  using Devices = std::map<uint32_t, Device>;

  void Stop();
  void ServiceMessageLoop();
  void Dispatch(const VESK_CONNECTION_MESSAGE& message);
  void DeviceAdded(const VESK_DEVICE_EVENT& event);
  void DeviceLost(uint32_t id);
  void ForgetDevices();
  void TrackingFrameReceived(uint32_t deviceId, const VESK_TRACKING_EVENT& event);
  void TrackingModeChanged(uint32_t deviceId, const VESK_TRACKING_MODE_EVENT& event);
  void DeviceTransformChanged(uint32_t deviceId);

  Device FindDevice(uint32_t id) const;
  std::vector<std::string> GetTrackingHints() const;

  const LayerInstance& instance_;
  std::shared_ptr<ClientConnection> client_;  ///< the devices refer to it weakly
  FrameDropTest frameDropTest_;

  mutable std::shared_mutex mutex_;
  Devices devices_;  // guarded by mutex_

  std::mutex hintsMutex_;  ///< held while hints are sent, so that the newest arrive last

  std::atomic<bool> running_ = true;
  vesk::platform::Thread thread_;
};

}  // namespace Zorvalith::OpenXR
