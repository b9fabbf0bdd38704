// The layout that applications were compiled against. Nothing here may change.
#include <assert.h>
#include <stddef.h>

#include "VeskC/VeskC.h"

static_assert(sizeof(VESK_VECTOR) == 12 && offsetof(VESK_VECTOR, x) == 0 && offsetof(VESK_VECTOR, y) == 4 &&
                  offsetof(VESK_VECTOR, z) == 8,
              "VESK_VECTOR has changed its layout");

static_assert(sizeof(VESK_QUATERNION) == 16 && offsetof(VESK_QUATERNION, x) == 0 &&
                  offsetof(VESK_QUATERNION, y) == 4 && offsetof(VESK_QUATERNION, z) == 8 &&
                  offsetof(VESK_QUATERNION, w) == 12,
              "VESK_QUATERNION has changed its layout");

static_assert(sizeof(VESK_BONE) == 44 && offsetof(VESK_BONE, prev_joint) == 0 &&
                  offsetof(VESK_BONE, next_joint) == 12 && offsetof(VESK_BONE, width) == 24 &&
                  offsetof(VESK_BONE, rotation) == 28,
              "VESK_BONE has changed its layout");

static_assert(sizeof(VESK_DIGIT) == 184 && offsetof(VESK_DIGIT, finger_id) == 0 &&
                  offsetof(VESK_DIGIT, bones) == 4 && offsetof(VESK_DIGIT, metacarpal) == 4 &&
                  offsetof(VESK_DIGIT, proximal) == 48 && offsetof(VESK_DIGIT, intermediate) == 92 &&
                  offsetof(VESK_DIGIT, distal) == 136 && offsetof(VESK_DIGIT, is_extended) == 180,
              "VESK_DIGIT has changed its layout");

static_assert(sizeof(VESK_PALM) == 80 && offsetof(VESK_PALM, position) == 0 &&
                  offsetof(VESK_PALM, stabilized_position) == 12 && offsetof(VESK_PALM, velocity) == 24 &&
                  offsetof(VESK_PALM, normal) == 36 && offsetof(VESK_PALM, width) == 48 &&
                  offsetof(VESK_PALM, direction) == 52 && offsetof(VESK_PALM, orientation) == 64,
              "VESK_PALM has changed its layout");

static_assert(sizeof(VESK_HAND) == 1084 && offsetof(VESK_HAND, id) == 0 && offsetof(VESK_HAND, flags) == 4 &&
                  offsetof(VESK_HAND, type) == 8 && offsetof(VESK_HAND, confidence) == 12 &&
                  offsetof(VESK_HAND, visible_time) == 16 && offsetof(VESK_HAND, pinch_distance) == 24 &&
                  offsetof(VESK_HAND, grab_angle) == 28 && offsetof(VESK_HAND, pinch_strength) == 32 &&
                  offsetof(VESK_HAND, grab_strength) == 36 && offsetof(VESK_HAND, palm) == 40 &&
                  offsetof(VESK_HAND, digits) == 120 && offsetof(VESK_HAND, arm) == 1040,
              "VESK_HAND has changed its layout");

static_assert(sizeof(VESK_FRAME_HEADER) == 24 && offsetof(VESK_FRAME_HEADER, reserved) == 0 &&
                  offsetof(VESK_FRAME_HEADER, frame_id) == 8 && offsetof(VESK_FRAME_HEADER, timestamp) == 16,
              "VESK_FRAME_HEADER has changed its layout");

static_assert(sizeof(VESK_TRACKING_EVENT) == 48 && offsetof(VESK_TRACKING_EVENT, info) == 0 &&
                  offsetof(VESK_TRACKING_EVENT, tracking_frame_id) == 24 &&
                  offsetof(VESK_TRACKING_EVENT, hand_count) == 32 &&
                  offsetof(VESK_TRACKING_EVENT, hands) == 36 &&
                  offsetof(VESK_TRACKING_EVENT, frame_rate) == 44,
              "VESK_TRACKING_EVENT has changed its layout");

static_assert(sizeof(VESK_HEAD_POSE_EVENT) == 60 && offsetof(VESK_HEAD_POSE_EVENT, timestamp) == 0 &&
                  offsetof(VESK_HEAD_POSE_EVENT, head_position) == 8 &&
                  offsetof(VESK_HEAD_POSE_EVENT, head_orientation) == 20 &&
                  offsetof(VESK_HEAD_POSE_EVENT, vector_4) == 36 &&
                  offsetof(VESK_HEAD_POSE_EVENT, vector_5) == 48,
              "VESK_HEAD_POSE_EVENT has changed its layout");

static_assert(sizeof(VESK_IMU_EVENT) == 48 && offsetof(VESK_IMU_EVENT, timestamp) == 0 &&
                  offsetof(VESK_IMU_EVENT, device_timestamp) == 8 && offsetof(VESK_IMU_EVENT, flags) == 16 &&
                  offsetof(VESK_IMU_EVENT, accelerometer) == 20 &&
                  offsetof(VESK_IMU_EVENT, gyroscope) == 32 && offsetof(VESK_IMU_EVENT, temperature) == 44,
              "VESK_IMU_EVENT has changed its layout");

static_assert(sizeof(VESK_FIDUCIAL_POSE_EVENT) == 56 && offsetof(VESK_FIDUCIAL_POSE_EVENT, id) == 0 &&
                  offsetof(VESK_FIDUCIAL_POSE_EVENT, timestamp) == 16 &&
                  offsetof(VESK_FIDUCIAL_POSE_EVENT, estimated_error) == 24 &&
                  offsetof(VESK_FIDUCIAL_POSE_EVENT, translation) == 28 &&
                  offsetof(VESK_FIDUCIAL_POSE_EVENT, rotation) == 40,
              "VESK_FIDUCIAL_POSE_EVENT has changed its layout");
