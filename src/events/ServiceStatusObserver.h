#pragma once

#include <cstdint>

namespace vesk {

/// Hears what happens in the service. Whoever builds the service may give it one, which must outlive it. The
/// layers call it on their own threads, and wait while it works.
class ServiceStatusObserver {
 public:
  virtual ~ServiceStatusObserver() = default;

  virtual void onServerStarting() {}
  virtual void onServerStopping() {}
  virtual void onDeviceAdded() {}
  virtual void onDeviceRemoved() {}
  /// Frames arrive again.
  virtual void onVideoStreamResumed(uint32_t /*device_id*/) {}
  /// Frames stay away although the device is open.
  virtual void onVideoStreamError(uint32_t /*device_id*/) {}
  virtual void clientConnected() {}
  virtual void clientDisconnected() {}
};

}  // namespace vesk
