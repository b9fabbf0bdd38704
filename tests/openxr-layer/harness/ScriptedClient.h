#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "VeskC/VeskC.h"
#include "harness/Scene.h"

/// What the client library that the layer loads in tests does, and what it was asked to do.
///
/// The library has the service's cameras look at the hands of the scene, 120 times a second.
struct ClientScript {
  struct Device {
    std::string serial;
    scene::Pose pose;  ///< seen from the head
  };
  struct Hands {
    float pinch = 0;
    float grab = 0;
    bool left = true;
    bool right = true;
    float speed = 0;         ///< along x, in metres per second
    bool facesHead = false;  ///< the palm
    uint32_t losses = 0;     ///< how often the camera has lost the hands and found them anew
  };

  /// The service starts, or starts again, with these devices.
  void Connect(std::vector<Device> newDevices) {
    const std::lock_guard lock(mutex);
    if (!devices.empty()) events.emplace_back(eVeskEventType_ConnectionLost, 0);
    devices = std::move(newDevices);
    events.emplace_back(eVeskEventType_Connection, 0);
    for (uint32_t id = 1; id <= devices.size(); ++id) events.emplace_back(eVeskEventType_Device, id);
    changed.notify_all();
  }
  void SetHands(const Hands& newHands) {
    const std::lock_guard lock(mutex);
    hands = newHands;
  }

  std::mutex mutex;
  std::condition_variable changed;
  // All guarded by the mutex.
  std::vector<Device> devices;
  std::deque<std::pair<eVeskEventType, uint32_t>>
      events;  ///< still to be polled: the kind and the device's id
  Hands hands;
  VESK_VERSION service{6, 2, 0};
  std::string metadata;
  std::map<std::string, std::vector<std::string>> hints;  ///< by serial number
  int openConnections = 0;
  int openDevices = 0;
  std::map<std::string, eVeskTrackingMode> modes;

  std::atomic<int64_t> frames = 0;        ///< that were polled
  std::atomic<int64_t> handlingTime = 0;  ///< from one poll to the next, all frames together, in nanoseconds
};

extern "C" VESK_EXPORT ClientScript* VeskTestScript();
