#pragma once

#include <cstddef>
#include <cstdint>
#include <mutex>
#include <stdexcept>

#include "Capture/camwright/VideoCapture.h"

namespace vesk::uvc {

/// The registers of the first camera model. They lie behind two video properties: one selects an address, the
/// other is the byte there.
///
/// Belongs to a camera and ends with it. Any thread may call it; a run of registers is read or written
/// without others in between, up to the first one that the camera refuses.
class PropertyKnocker {
 public:
  class UvcPropertyKnockingException : public std::runtime_error {
   public:
    using std::runtime_error::runtime_error;
  };

  explicit PropertyKnocker(camwright::VideoCapture* camera) : camera_(camera) {}

  uint8_t read(uint32_t address);
  void read(uint32_t address, uint8_t* buffer, size_t count);
  void write(uint32_t address, const uint8_t* data, size_t count);

 private:
  camwright::VideoCapture* const camera_;
  std::mutex mutex_;  // keeps address and byte together
};

}  // namespace vesk::uvc
