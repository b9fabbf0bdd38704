/*
 * The records in which tracking results reach an application.
 *
 * The tracking service fills them, the client library hands them out, and both share this header. It is
 * plain C. Every record is packed: no padding anywhere, so a 64-bit member may stand at any address. Copy
 * such members, take no pointers or references to them.
 *
 * Positions and widths are in millimetres, velocities in millimetres per second, times in microseconds,
 * angles in radians.
 */
#ifndef VESK_C_H
#define VESK_C_H

#include <stdint.h>

#pragma pack(push, 1)

typedef struct VESK_VECTOR {
  float x;
  float y;
  float z;
} VESK_VECTOR;

typedef struct VESK_QUATERNION {
  float x;
  float y;
  float z;
  float w;
} VESK_QUATERNION;

/* A bone runs from the joint nearer to the body to the next one. */
typedef struct VESK_BONE {
  VESK_VECTOR prev_joint;
  VESK_VECTOR next_joint;
  float width;
  VESK_QUATERNION rotation;
} VESK_BONE;

/* A finger, its bones from the palm to the tip. */
typedef struct VESK_DIGIT {
  uint32_t finger_id; /* 0 thumb to 4 pinky */
  union {
    VESK_BONE bones[4];
    __extension__ struct {
      VESK_BONE metacarpal;
      VESK_BONE proximal;
      VESK_BONE intermediate;
      VESK_BONE distal;
    };
  };
  uint32_t is_extended; /* 1 when the finger is stretched out, else 0 */
} VESK_DIGIT;

typedef struct VESK_PALM {
  VESK_VECTOR position;
  VESK_VECTOR stabilized_position;
  VESK_VECTOR velocity;
  VESK_VECTOR normal; /* unit length, out of the palm */
  float width;
  VESK_VECTOR direction; /* unit length, towards the fingers */
  VESK_QUATERNION orientation;
} VESK_PALM;

typedef enum eVeskHandType { eVeskHandType_Left = 0, eVeskHandType_Right = 1 } eVeskHandType;

typedef struct VESK_HAND {
  uint32_t id; /* stays the same while the hand is tracked */
  uint32_t flags;
  uint32_t type;    /* eVeskHandType */
  float confidence; /* 0 to 1 */
  uint64_t visible_time;
  float pinch_distance; /* between thumb and index finger */
  float grab_angle;     /* how far the fingers are curled, 0 to pi */
  float pinch_strength; /* 0 to 1 */
  float grab_strength;  /* 0 to 1 */
  VESK_PALM palm;
  VESK_DIGIT digits[5]; /* thumb to pinky */
  VESK_BONE arm;
} VESK_HAND;

typedef struct VESK_FRAME_HEADER {
  void* reserved;
  int64_t frame_id;
  int64_t timestamp;
} VESK_FRAME_HEADER;

/* The hands of one frame. */
typedef struct _VESK_TRACKING_EVENT {
  VESK_FRAME_HEADER info;
  int64_t tracking_frame_id;
  uint32_t hand_count;
  VESK_HAND* hands; /* the first of hand_count records */
  float frame_rate; /* frames per second */
} VESK_TRACKING_EVENT;

typedef struct VESK_HEAD_POSE_EVENT {
  int64_t timestamp;
  VESK_VECTOR head_position;
  VESK_QUATERNION head_orientation;
  VESK_VECTOR vector_4;
  VESK_VECTOR vector_5;
} VESK_HEAD_POSE_EVENT;

typedef struct VESK_IMU_EVENT {
  int64_t timestamp;
  uint64_t device_timestamp; /* on the device's own clock */
  uint32_t flags;            /* what was measured: 1 accelerometer, 2 gyroscope, 4 temperature */
  VESK_VECTOR accelerometer;
  VESK_VECTOR gyroscope;
  float temperature;
} VESK_IMU_EVENT;

/* Where a marker was seen. */
typedef struct VESK_FIDUCIAL_POSE_EVENT {
  int32_t id;
  uint8_t reserved[12];
  int64_t timestamp;
  float estimated_error;
  VESK_VECTOR translation;
  VESK_QUATERNION rotation;
} VESK_FIDUCIAL_POSE_EVENT;

#pragma pack(pop)

#endif
