#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string>
#include <type_traits>
#include <vector>

#include "VeskC/VeskC.h"

namespace vesk {

/// The one event that a poll hands out, with the record that the application gets to see. Stays until the
/// next poll. Touched by the polling thread only.
class PendingEvent {
 public:
  template <typename Record>
  void Raise(eVeskEventType type, uint32_t device_id, const Record& record) {
    static_assert(std::is_trivially_copyable_v<Record> && sizeof(Record) <= kRoom);
    Raise(type, device_id);
    std::memcpy(record_.data(), &record, sizeof record);
  }
  /// An event without a record.
  void Raise(eVeskEventType type, uint32_t device_id) {
    record_.fill({});
    type_ = type;
    device_id_ = device_id;
  }

  void Clear() {
    type_ = eVeskEventType_None;
    text.clear();
    items.clear();
  }

  eVeskEventType type() const { return type_; }
  explicit operator bool() const { return type_ != eVeskEventType_None; }

  void Describe(VESK_CONNECTION_MESSAGE* message) const {
    message->type = type_;
    message->event = *this ? record_.data() : nullptr;
    message->device_id = *this ? device_id_ : 0;
  }

  // What the record points to.
  std::string text;
  std::vector<VESK_LOG_EVENT> items;

 private:
  static constexpr size_t kRoom = 160;

  eVeskEventType type_ = eVeskEventType_None;
  uint32_t device_id_ = 0;
  alignas(std::max_align_t) std::array<std::byte, kRoom> record_{};
};

}  // namespace vesk
