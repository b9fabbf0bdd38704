// The layout that applications were compiled against. Nothing here may change.
#include <assert.h>
#include <stddef.h>

#include "VeskC/VeskC.h"

// The compiler evaluates these checks, so a failed one stops the build and nothing is left to run.
// Size and offsets are both needed: swapping y and z would keep the 12 bytes but move the members.
static_assert(sizeof(VESK_VECTOR) == 12 && offsetof(VESK_VECTOR, x) == 0 && offsetof(VESK_VECTOR, y) == 4 &&
                  offsetof(VESK_VECTOR, z) == 8,
              "VESK_VECTOR has changed its layout");

static_assert(sizeof(VESK_QUATERNION) == 16 && offsetof(VESK_QUATERNION, x) == 0 &&
                  offsetof(VESK_QUATERNION, y) == 4 && offsetof(VESK_QUATERNION, z) == 8 &&
                  offsetof(VESK_QUATERNION, w) == 12,
              "VESK_QUATERNION has changed its layout");

// Two vectors of 12 bytes, a float and a quaternion of 16 make 44. This size is also the step
// between the bones of a finger.
static_assert(sizeof(VESK_BONE) == 44 && offsetof(VESK_BONE, prev_joint) == 0 &&
                  offsetof(VESK_BONE, next_joint) == 12 && offsetof(VESK_BONE, width) == 24 &&
                  offsetof(VESK_BONE, rotation) == 28,
              "VESK_BONE has changed its layout");

// `bones` and `metacarpal` share offset 4 because the array and the named bones are one union.
// Each further bone lies 44 bytes on, so bones[2] and `intermediate` are both at 4 + 2 * 44 = 92.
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

// The nested records add up here: the palm's 80 bytes end at 120, five digits of 184 take 920
// more, and the arm starts at 1040. A change to a bone, digit or palm therefore shows up here,
// too.
static_assert(sizeof(VESK_HAND) == 1084 && offsetof(VESK_HAND, id) == 0 && offsetof(VESK_HAND, flags) == 4 &&
                  offsetof(VESK_HAND, type) == 8 && offsetof(VESK_HAND, confidence) == 12 &&
                  offsetof(VESK_HAND, visible_time) == 16 && offsetof(VESK_HAND, pinch_distance) == 24 &&
                  offsetof(VESK_HAND, grab_angle) == 28 && offsetof(VESK_HAND, pinch_strength) == 32 &&
                  offsetof(VESK_HAND, grab_strength) == 36 && offsetof(VESK_HAND, palm) == 40 &&
                  offsetof(VESK_HAND, digits) == 120 && offsetof(VESK_HAND, arm) == 1040,
              "VESK_HAND has changed its layout");

// `frame_id` at 8 means that the pointer before it takes 8 bytes, so this file compiles only for
// targets with 64-bit pointers.
static_assert(sizeof(VESK_FRAME_HEADER) == 24 && offsetof(VESK_FRAME_HEADER, reserved) == 0 &&
                  offsetof(VESK_FRAME_HEADER, frame_id) == 8 && offsetof(VESK_FRAME_HEADER, timestamp) == 16,
              "VESK_FRAME_HEADER has changed its layout");

// The pointer `hands` stands at 36, which is no multiple of 8. Without the packing in VeskC.h a
// 64-bit compiler would usually move it to 40 and make the record longer.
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

// `id` takes 4 bytes and `reserved` 12, which puts the timestamp at 16. Removing the reserved
// bytes would shift everything after them.
static_assert(sizeof(VESK_FIDUCIAL_POSE_EVENT) == 56 && offsetof(VESK_FIDUCIAL_POSE_EVENT, id) == 0 &&
                  offsetof(VESK_FIDUCIAL_POSE_EVENT, timestamp) == 16 &&
                  offsetof(VESK_FIDUCIAL_POSE_EVENT, estimated_error) == 24 &&
                  offsetof(VESK_FIDUCIAL_POSE_EVENT, translation) == 28 &&
                  offsetof(VESK_FIDUCIAL_POSE_EVENT, rotation) == 40,
              "VESK_FIDUCIAL_POSE_EVENT has changed its layout");

// The short form for the remaining records, with size and members checked one by one so that the
// message names what has moved. The first member needs no check, as C places it at offset 0.
#define HAS_SIZE(record, size) static_assert(sizeof(record) == (size), #record " has changed its size")
#define IS_AT(record, member, offset) \
  static_assert(offsetof(record, member) == (offset), #record "::" #member " has moved")

// C leaves the size of an enumeration to the compiler. Functions return this one by value, so
// library and application must agree on its width.
HAS_SIZE(eVeskRS, 4);

// The caller tells in `size` how much it has filled in, so the offsets decide what counts as
// given. With a size of 16 the record ends just before `tracking_origin`, which then counts as 0,
// the device's center.
HAS_SIZE(VESK_CONNECTION_CONFIG, 20);
IS_AT(VESK_CONNECTION_CONFIG, flags, 4);
IS_AT(VESK_CONNECTION_CONFIG, server_settings, 8);
IS_AT(VESK_CONNECTION_CONFIG, tracking_origin, 16);

HAS_SIZE(VESK_CONNECTION_INFO, 8);
IS_AT(VESK_CONNECTION_INFO, status, 4);

// `event` at 8 also proves that the enumeration `type` takes 4 bytes; a narrower one would pull
// the pointer forward.
HAS_SIZE(VESK_CONNECTION_MESSAGE, 20);
IS_AT(VESK_CONNECTION_MESSAGE, type, 4);
IS_AT(VESK_CONNECTION_MESSAGE, event, 8);
IS_AT(VESK_CONNECTION_MESSAGE, device_id, 16);

// Three pointers of 8 bytes, two of them to functions.
HAS_SIZE(VESK_ALLOCATOR, 24);
IS_AT(VESK_ALLOCATOR, deallocate, 8);
IS_AT(VESK_ALLOCATOR, state, 16);

HAS_SIZE(VESK_VERSION, 12);
IS_AT(VESK_VERSION, minor, 4);

// 64-bit members and pointers follow 32-bit ones here, as with `value_2` at 4 and `text_7` at 36,
// so the offsets hold only while the record is packed.
HAS_SIZE(VESK_TELEMETRY_DATA, 48);
IS_AT(VESK_TELEMETRY_DATA, value_2, 4);
IS_AT(VESK_TELEMETRY_DATA, value_3, 12);
IS_AT(VESK_TELEMETRY_DATA, value_4, 20);
IS_AT(VESK_TELEMETRY_DATA, text_5, 24);
IS_AT(VESK_TELEMETRY_DATA, value_6, 32);
IS_AT(VESK_TELEMETRY_DATA, text_7, 36);

// Applications pass this record by value and in arrays, where the second entry starts at byte 12.
// It is also embedded in the device events below.
HAS_SIZE(VESK_DEVICE_REF, 12);
IS_AT(VESK_DEVICE_REF, id, 8);

// `pid` at 12 leaves room for the reserved word at 8, which has no check of its own.
HAS_SIZE(VESK_DEVICE_INFO, 44);
IS_AT(VESK_DEVICE_INFO, status, 4);
IS_AT(VESK_DEVICE_INFO, pid, 12);
IS_AT(VESK_DEVICE_INFO, scaled_a, 16);
IS_AT(VESK_DEVICE_INFO, serial_length, 20);
IS_AT(VESK_DEVICE_INFO, serial, 24);
IS_AT(VESK_DEVICE_INFO, value_a, 32);
IS_AT(VESK_DEVICE_INFO, value_b, 36);
IS_AT(VESK_DEVICE_INFO, scaled_b, 40);

// The union starts at 4 and is as large as its largest member, the 8-byte pointer. Checking
// `string` is enough for the others, since all members of a union start at the same place.
HAS_SIZE(VESK_VARIANT, 12);
IS_AT(VESK_VARIANT, string, 4);

HAS_SIZE(VESK_POINT_MAPPING, 36);
IS_AT(VESK_POINT_MAPPING, timestamp, 8);
IS_AT(VESK_POINT_MAPPING, point_count, 16);
IS_AT(VESK_POINT_MAPPING, points, 20);
IS_AT(VESK_POINT_MAPPING, ids, 28);

HAS_SIZE(VESK_CONNECTION_EVENT, 4);
HAS_SIZE(VESK_CONNECTION_LOST_EVENT, 4);

// The reference takes 12 bytes after the flags, so `status` comes at 4 + 12 = 16.
HAS_SIZE(VESK_DEVICE_EVENT, 20);
IS_AT(VESK_DEVICE_EVENT, device, 4);
IS_AT(VESK_DEVICE_EVENT, status, 16);

HAS_SIZE(VESK_DEVICE_FAILURE_EVENT, 20);
IS_AT(VESK_DEVICE_FAILURE_EVENT, device, 4);
IS_AT(VESK_DEVICE_FAILURE_EVENT, status, 16);

// Unlike the two events above, this one has no flags: the device comes first, and the two states
// follow at 12 and 16.
HAS_SIZE(VESK_DEVICE_STATUS_CHANGE_EVENT, 20);
IS_AT(VESK_DEVICE_STATUS_CHANGE_EVENT, last_status, 12);
IS_AT(VESK_DEVICE_STATUS_CHANGE_EVENT, status, 16);

HAS_SIZE(VESK_POLICY_EVENT, 8);
IS_AT(VESK_POLICY_EVENT, current_policy, 4);

HAS_SIZE(VESK_TRACKING_MODE_EVENT, 8);
IS_AT(VESK_TRACKING_MODE_EVENT, current_tracking_mode, 4);

// This is also the step through the array in VESK_LOG_EVENTS, whose second entry starts at byte
// 20.
HAS_SIZE(VESK_LOG_EVENT, 20);
IS_AT(VESK_LOG_EVENT, timestamp, 4);
IS_AT(VESK_LOG_EVENT, message, 12);

HAS_SIZE(VESK_LOG_EVENTS, 12);
IS_AT(VESK_LOG_EVENTS, events, 4);

HAS_SIZE(VESK_CONFIG_RESPONSE_EVENT, 16);
IS_AT(VESK_CONFIG_RESPONSE_EVENT, value, 4);

// A 4-byte id and a single bool make 5 bytes, with no padding at the end.
HAS_SIZE(VESK_CONFIG_CHANGE_EVENT, 5);
IS_AT(VESK_CONFIG_CHANGE_EVENT, status, 4);

HAS_SIZE(VESK_DROPPED_FRAME_EVENT, 12);
IS_AT(VESK_DROPPED_FRAME_EVENT, queue, 8);

HAS_SIZE(VESK_IMAGE_PROPERTIES, 36);
IS_AT(VESK_IMAGE_PROPERTIES, format, 4);
IS_AT(VESK_IMAGE_PROPERTIES, bytes_per_pixel, 8);
IS_AT(VESK_IMAGE_PROPERTIES, width, 12);
IS_AT(VESK_IMAGE_PROPERTIES, height, 16);
IS_AT(VESK_IMAGE_PROPERTIES, x_scale, 20);
IS_AT(VESK_IMAGE_PROPERTIES, y_scale, 24);
IS_AT(VESK_IMAGE_PROPERTIES, x_offset, 28);
IS_AT(VESK_IMAGE_PROPERTIES, y_offset, 32);

// The properties take the first 36 bytes, so the 64-bit version and both pointers stand at
// addresses that are no multiple of 8.
HAS_SIZE(VESK_IMAGE, 64);
IS_AT(VESK_IMAGE, matrix_version, 36);
IS_AT(VESK_IMAGE, distortion_matrix, 44);
IS_AT(VESK_IMAGE, data, 52);
IS_AT(VESK_IMAGE, offset, 60);

// After the header of 24 bytes come two images of 64 each: the right one starts at 88, and the
// record ends at 152.
HAS_SIZE(VESK_IMAGE_EVENT, 152);
IS_AT(VESK_IMAGE_EVENT, image, 24);

HAS_SIZE(VESK_POINT_MAPPING_CHANGE_EVENT, 20);
IS_AT(VESK_POINT_MAPPING_CHANGE_EVENT, timestamp, 8);
IS_AT(VESK_POINT_MAPPING_CHANGE_EVENT, point_count, 16);

// Handed to VeskRecordingOpen by value, so its size is part of how that function is called.
HAS_SIZE(VESK_RECORDING_PARAMETERS, 4);
HAS_SIZE(VESK_RECORDING_STATUS, 4);

HAS_SIZE(VESK_SERVER_STATUS_DEVICE, 16);
IS_AT(VESK_SERVER_STATUS_DEVICE, type, 8);

// The pointer `version` takes 8 bytes and the count 4, which puts `devices` at 12; each entry that
// it points to takes 16.
HAS_SIZE(VESK_SERVER_STATUS, 20);
IS_AT(VESK_SERVER_STATUS, device_count, 8);
IS_AT(VESK_SERVER_STATUS, devices, 12);
