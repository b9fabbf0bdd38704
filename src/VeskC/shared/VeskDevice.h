#pragma once

#include <array>
#include <cstdint>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "VeskC/VeskC.h"
#include "VeskC/shared/RefCounter.h"

namespace vesk {

/// A device as an application knows it: what `VESK_DEVICE` points to.
///
/// The session makes one when the service first lists the device and updates it from every later list, on the
/// polling thread. Applications open it and read it from any thread, also after the device has gone.
class VeskDevice : public RefCounter {
 public:
  using Matrix = std::array<float, 16>;  ///< column by column

  struct State {
    // From the first list that has the device.
    std::string serial;
    std::string device_text;
    uint32_t pid = 0;
    uint32_t scaled_a = 0;
    float value_a = 0;
    float value_b = 0;
    uint32_t scaled_b = 0;

    // From the newest one.
    float frame_rate = -1;
    uint8_t camera_count = 2;
    uint32_t image_width = 0;
    uint32_t image_height = 0;
    bool has_rotation = false;  ///< `transform` is complete only with both
    bool has_translation = false;
    Matrix transform{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
    bool transform_available = false;  ///< the service's own word
    std::vector<Matrix> extrinsics;    ///< one per camera, or none
    bool streaming = false;
    bool smudged = false;
    bool robust = false;
    bool low_resource = false;

    uint32_t last_status = 0;  ///< the bits that the application was last told
    eVeskTrackingMode tracking_mode = eVeskTrackingMode_Unknown;

    /// `eVeskDeviceStatus` bits.
    uint32_t status() const {
      return (streaming ? eVeskDeviceStatus_Streaming : 0) | (robust ? eVeskDeviceStatus_Robust : 0) |
             (smudged ? eVeskDeviceStatus_Smudged : 0) | (low_resource ? eVeskDeviceStatus_LowResource : 0);
    }
  };

  explicit VeskDevice(uint32_t id, State state) : id(id), state_(std::move(state)) {}

  static VeskDevice* From(VESK_DEVICE handle) { return reinterpret_cast<VeskDevice*>(handle); }
  VESK_DEVICE handle() { return reinterpret_cast<VESK_DEVICE>(this); }

  State state() const {
    const std::lock_guard lock(mutex_);
    return state_;
  }
  /// Calls `change` with the state, under the device's lock, and returns its result. It must not call back.
  template <typename Change>
  auto Update(Change&& change) {
    const std::lock_guard lock(mutex_);
    return std::forward<Change>(change)(state_);
  }

  const uint32_t id;  ///< within its connection

 private:
  ~VeskDevice() override = default;

  mutable std::mutex mutex_;
  State state_;  // guarded by mutex_
};

}  // namespace vesk
