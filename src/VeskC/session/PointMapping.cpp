/*
 * Merges incoming points into a map by id and copies that map out as one flat block of memory.
 * Update changes the map under the mutex. GetSize and Get use the same size formula, so a caller
 * can ask for the size, allocate and then fetch. The map may grow between those two calls; Get
 * then reports the new size and the caller has to try again.
 */
#include "VeskC/session/PointMapping.h"

#include <cstring>

#include "VeskCProtobuf/vesk_message.pb.h"

namespace vesk {
namespace {

/// The record is followed by the points, then by their ids, both from a multiple of 16 bytes on.
constexpr size_t kPointsOffset = 48;
static_assert(sizeof(VESK_POINT_MAPPING) <= kPointsOffset);

// Adding 15 before the division rounds up to a multiple of 16. If a vector takes 12 bytes, three
// points end at 48 + 36 = 84 and the ids start at 96.
constexpr size_t IdsOffset(size_t points) {
  return (kPointsOffset + points * sizeof(VESK_VECTOR) + 15) / 16 * 16;
}
constexpr size_t SizeOf(size_t points) { return IdsOffset(points) + points * sizeof(uint32_t); }

}  // namespace

std::optional<VESK_POINT_MAPPING_CHANGE_EVENT> PointMapping::Update(
    const Message::PointMapping& message, const qm::TimestampCorrection& correction) {
  const int64_t timestamp = correction.Apply(message.timestamp());
  const std::lock_guard lock(mutex_);
  // Comes before the check below, so a message that is rejected there still removes its ids,
  // though no event tells of it.
  for (const uint32_t id : message.removed_ids()) points_.erase(id);
  // Keeps the loop below inside the coordinate array: ten ids need exactly 30 floats. The product
  // is taken in 64 bits so that it can't overflow.
  if (!message.has_frame_id() || !message.has_timestamp() || message.components_per_point() != 3 ||
      message.points_per_id() != 1 ||
      message.point_coordinates_size() != 3 * int64_t{message.point_ids_size()})
    return std::nullopt;

  const float* next = message.point_coordinates().data();
  for (const uint32_t id : message.point_ids()) {
    points_[id] = {next[0], next[1], next[2]};
    next += 3;
  }
  known_ = true;
  frame_id_ = message.frame_id();
  timestamp_ = timestamp;
  return VESK_POINT_MAPPING_CHANGE_EVENT{frame_id_, timestamp_, static_cast<uint32_t>(points_.size())};
}

eVeskRS PointMapping::GetSize(uint64_t* size) const {
  if (!size) return eVeskRS_InvalidArgument;
  const std::lock_guard lock(mutex_);
  *size = SizeOf(points_.size());
  return eVeskRS_Success;
}

eVeskRS PointMapping::Get(VESK_POINT_MAPPING* buffer, uint64_t* size) const {
  if (!size) return eVeskRS_InvalidArgument;
  const std::lock_guard lock(mutex_);
  if (!known_) return eVeskRS_NotAvailable;
  const uint64_t room = *size;
  *size = SizeOf(points_.size());
  // The needed size is already written, so a call with a null buffer also serves to ask for it.
  if (!buffer || room < *size) return eVeskRS_InsufficientBuffer;

  auto* const bytes = reinterpret_cast<std::byte*>(buffer);
  std::byte* point = bytes + kPointsOffset;
  std::byte* id = bytes + IdsOffset(points_.size());
  // The pointers lead into the caller's own buffer; a block that is copied elsewhere still points
  // to the old place.
  const VESK_POINT_MAPPING header{frame_id_, timestamp_, static_cast<uint32_t>(points_.size()),
                                  reinterpret_cast<VESK_VECTOR*>(point), reinterpret_cast<uint32_t*>(id)};
  std::memcpy(bytes, &header, sizeof header);
  for (const auto& [key, position] : points_) {  // the buffer may stand at any address
    std::memcpy(point, &position, sizeof position);
    std::memcpy(id, &key, sizeof key);
    point += sizeof position;
    id += sizeof key;
  }
  return eVeskRS_Success;
}

}  // namespace vesk
