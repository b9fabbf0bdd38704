#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>

#include "VeskC/VeskC.h"
#include "VeskC/shared/TimestampCorrection.h"

namespace vesk {

namespace Message {
class PointMapping;
}

/// The points in space that the service has told. Lives in a session, whose polling thread updates it; any
/// thread may ask.
class PointMapping {
 public:
  /// Empty when no points came.
  std::optional<VESK_POINT_MAPPING_CHANGE_EVENT> Update(const Message::PointMapping& message,
                                                        const qm::TimestampCorrection& correction);

  eVeskRS GetSize(uint64_t* size) const;
  eVeskRS Get(VESK_POINT_MAPPING* buffer, uint64_t* size) const;

 private:
  mutable std::mutex mutex_;  // guards all below
  std::map<uint32_t, VESK_VECTOR> points_;
  bool known_ = false;
  int64_t frame_id_ = 0;
  int64_t timestamp_ = 0;
};

}  // namespace vesk
