#include "Capture/uvc/PropertyKnocker.h"

#include <fmt/format.h>

namespace vesk::uvc {
namespace {

constexpr auto kAddress = camwright::CAP_PROP_REGISTER_ADDRESS;
constexpr auto kData = camwright::CAP_PROP_REGISTER_DATA;

}  // namespace

uint8_t PropertyKnocker::read(uint32_t address) {
  uint8_t value = 0;
  read(address, &value, 1);
  return value;
}

void PropertyKnocker::read(uint32_t address, uint8_t* buffer, size_t count) {
  const std::lock_guard lock(mutex_);
  for (uint8_t* byte = buffer; byte != buffer + count; ++byte, ++address) {
    if (!camera_->set(kAddress, address))
      throw UvcPropertyKnockingException(fmt::format("Failed to read value from address: {}", address));
    int value = static_cast<int>(camera_->get(kData));
    // A call that fails answers 0 too, and half an identifier would pass for a whole one.
    if (value == 0) value = static_cast<int>(camera_->get(kData));
    *byte = static_cast<uint8_t>(value);
  }
}

void PropertyKnocker::write(uint32_t address, const uint8_t* data, size_t count) {
  const std::lock_guard lock(mutex_);
  for (const uint8_t* byte = data; byte != data + count; ++byte, ++address) {
    if (!camera_->set(kAddress, address))
      throw UvcPropertyKnockingException(fmt::format("Failed to write to address: {}", address));
    if (!camera_->set(kData, *byte))
      throw UvcPropertyKnockingException(
          fmt::format("Failed to write value: {} to address: {}", *byte, address));
  }
}

}  // namespace vesk::uvc
