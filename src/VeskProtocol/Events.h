/// Tracking results and sensor readings as wire messages, and back into the records that applications see.
///
/// Free functions without state. What a received message lacks reads as zero.
#pragma once

#include <cstdint>

#include "VeskC/VeskC.h"
#include "VeskCProtobuf/vesk_message.pb.h"

namespace vesk::VeskCProtobuf {

/// Fills a new frame message. `hands` is read only when there are any; `device_frame_rate` is what the
/// camera reports.
void TrackingEvent_ToPB(Message::Frame* message, std::int64_t frame_id, std::int64_t timestamp,
                        std::int64_t tracking_frame_id, std::uint32_t hand_count, float frame_rate,
                        float device_frame_rate, const VESK_HAND* hands);
void TrackingEvent_ToPB(Message::Frame* message, const VESK_TRACKING_EVENT& event, float device_frame_rate);

/// Fills a tracking event whose hand count and hand pointer are set and offer room for all hands of the
/// message. With `keep_profiling` the reserved pointer of its header leads to room for the three floats of
/// the profiling statistics, or is null; without, it is cleared.
void TrackingEvent_FromPB(const Message::Frame& message, VESK_TRACKING_EVENT* event, bool keep_profiling);

VESK_HEAD_POSE_EVENT HeadPoseToEvent(const Message::HeadPose& message);
VESK_IMU_EVENT IMUReadingToEvent(const Message::IMUReading& message);
VESK_FIDUCIAL_POSE_EVENT FiducialUpdateToEvent(const Message::FiducialUpdate& message);

}  // namespace vesk::VeskCProtobuf
