/*
 * The client library of the Vesk hand tracking service, as applications see it.
 *
 * An application creates a connection, opens it and polls it; each poll gives one event: a frame of hands, a
 * camera that came or went, an image. The first polls connect, and a lost connection is made anew by later
 * ones.
 *
 *   VESK_CONNECTION connection;
 *   VESK_CONNECTION_MESSAGE message;
 *   VeskCreateConnection(NULL, &connection);
 *   VeskOpenConnection(connection);
 *   while (running) {
 *     if (VeskPollConnection(connection, 100, &message) != eVeskRS_Success) continue;
 *     if (message.type == eVeskEventType_Tracking) use((const VESK_TRACKING_EVENT*)message.event);
 *   }
 *   VeskDestroyConnection(connection);
 *
 * Hundreds of events come in a second, and those that nobody polls wait. An application that polls once for
 * each picture it draws goes on, with a time-out of 0, until it gets eVeskRS_Timeout. One that doesn't poll
 * for seconds loses the oldest frames, images, motion and markers, but nothing else.
 *
 * One thread at a time polls a connection. What an event points to stays valid until the next poll, or until
 * the connection is closed. All other functions may be called from any thread. A forked child can't use its
 * parent's connections, and makes its own.
 *
 * A connection gets the events of one camera, which the service chooses. To choose, or to use several, set
 * eVeskClientCapability_MultiDeviceAware, and open and subscribe to devices as their device events come; they
 * come again after each connection event. A null device stands for the connection's primary device, and the
 * functions without "Ex" always mean that one: the service's choice, or what VeskSetPrimaryDevice was told.
 * An application that chooses has no primary device before that call: functions answer as if there were no
 * camera, policy flags and tracking modes are set for all devices that it has subscribed to, hints and
 * thresholds for one of them.
 *
 * When the service comes back, it still knows the tracking modes, and images come again from those devices
 * that gave them. All else has ended: subscriptions, the primary device, hints, thresholds, a pause.
 *
 * Every record is packed: no padding anywhere, so a 64-bit member may stand at any address. Copy such
 * members, take no pointers or references to them.
 *
 * Positions and widths are in millimetres, velocities in millimetres per second, times in microseconds of
 * `VeskGetNow`, angles in radians. Matrices of 16 floats are stored column by column.
 *
 * The axes are the camera's own in every tracking mode: y is where it looks. Those of a Vesk Sensor 2 on a
 * head are tilted by "mount_correction" in the service's settings.
 *
 *   On a table:   y up                     On a head:              y forward
 *                 |                                               /
 *                 +--- x to the right         x to the left  ----+
 *                /                                               |
 *               z towards the user                               z down
 */
#ifndef VESK_C_H
#define VESK_C_H

#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>

#include "DevicePID.h"

#if defined(__GNUC__)
#define VESK_EXPORT __attribute__((visibility("default")))
#else
#define VESK_EXPORT
#endif

/* For enumerations that applications or the service may give any number: C++ allows that only with a type. */
#ifdef __cplusplus
#define VESK_ANY_NUMBER : int32_t
extern "C" {
#else
#define VESK_ANY_NUMBER
#endif

/* What a call came to. Every failure is negative. */
typedef enum eVeskRS {
  eVeskRS_Success = 0,
  eVeskRS_UnknownError = (int32_t)0xE2010000, /* from some functions also when there is no connection */
  eVeskRS_InvalidArgument = (int32_t)0xE2010001,
  eVeskRS_InsufficientResources = (int32_t)0xE2010002,
  eVeskRS_InsufficientBuffer = (int32_t)0xE2010003,
  eVeskRS_Timeout = (int32_t)0xE2010004, /* no event in the given time */
  eVeskRS_NotConnected = (int32_t)0xE2010005,
  eVeskRS_HandshakeIncomplete = (int32_t)0xE2010006, /* the service hasn't answered the login yet */
  eVeskRS_BufferSizeOverflow = (int32_t)0xE2010007,
  eVeskRS_ProtocolError = (int32_t)0xE2010008,
  eVeskRS_InvalidClientID = (int32_t)0xE2010009,
  eVeskRS_UnexpectedClosed = (int32_t)0xE201000A,
  eVeskRS_UnknownImageFrameRequest = (int32_t)0xE201000B,
  eVeskRS_UnknownTrackingFrameID = (int32_t)0xE201000C,
  eVeskRS_RoutineIsNotSeer = (int32_t)0xE201000D, /* the time lies too far beyond the newest frame */
  eVeskRS_TimestampTooEarly = (int32_t)0xE201000E,
  eVeskRS_ConcurrentPoll = (int32_t)0xE201000F, /* another thread polls this connection */
  eVeskRS_NotAvailable = (int32_t)0xE7010002,
  eVeskRS_NotStreaming = (int32_t)0xE7010004,
  eVeskRS_CannotOpenDevice = (int32_t)0xE7010005,
  eVeskRS_Unsupported = (int32_t)0xE7010006
} eVeskRS;

typedef struct VESK_CONNECTION_HOLDER* VESK_CONNECTION;
typedef struct VESK_DEVICE_OBJECT* VESK_DEVICE;
typedef struct VESK_RECORDING_OBJECT* VESK_RECORDING;
typedef struct VESK_CLOCK_REBASER_OBJECT* VESK_CLOCK_REBASER;

#pragma pack(push, 1)

/* ---- Hands ---- */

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

/* A bone runs from the joint nearer to the body to the next one. `rotation` turns it, and `orientation` the
 * palm, from where they are when the hand lies palm down on a table and points away from the user: -z becomes
 * the direction of the bone, y that out of the back of the hand. */
typedef struct VESK_BONE {
  VESK_VECTOR prev_joint;
  VESK_VECTOR next_joint;
  float width;
  VESK_QUATERNION rotation;
} VESK_BONE;

/* A finger, its bones from the palm to the tip. */
typedef struct VESK_DIGIT {
  uint32_t finger_id; /* 0 thumb to 4 pinky */
  __extension__ union {
    VESK_BONE bones[4];
    __extension__ struct {
      VESK_BONE metacarpal; /* the thumb has none: its length is 0 */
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
  uint32_t type;         /* eVeskHandType */
  float confidence;      /* 0 to 1 */
  uint64_t visible_time; /* since it appeared */
  float pinch_distance;  /* between thumb and index finger */
  float grab_angle;      /* how far the fingers are curled, 0 to pi */
  float pinch_strength;  /* 0 to 1 */
  float grab_strength;   /* 0 to 1 */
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

/* ---- Connections ---- */

typedef enum eVeskClientCapability {
  eVeskClientCapability_MultiDeviceAware = 0x1, /* tells devices apart, and subscribes to them itself */
  eVeskClientCapability_FiducialTracking = 0x2  /* lets the service look for markers */
} eVeskClientCapability;

typedef enum eVeskTrackingOrigin {
  eVeskTrackingOrigin_DeviceCenter = 0, /* midway between the cameras; a Dravik Rig 2 has axes of its own */
  eVeskTrackingOrigin_PrimaryCamera = 1 /* the left camera */
} eVeskTrackingOrigin;

typedef struct VESK_CONNECTION_CONFIG {
  uint32_t size;  /* bytes of this record that are filled in; the others count as zero */
  uint32_t flags; /* eVeskClientCapability bits */
  /* Null, or a JSON object: "tracking_server_ip" and "tracking_server_port", which need each other, or
   * "tracking_server_pipe_name". */
  const char* server_settings;
  uint32_t tracking_origin; /* eVeskTrackingOrigin: what positions are relative to */
} VESK_CONNECTION_CONFIG;

typedef enum eVeskConnectionStatus {
  eVeskConnectionStatus_NotConnected = 0,
  eVeskConnectionStatus_Connected = 1,
  eVeskConnectionStatus_HandshakeIncomplete = 2,
  eVeskConnectionStatus_ConnectionLost = (int32_t)0xE7030004
} eVeskConnectionStatus;

typedef struct VESK_CONNECTION_INFO {
  uint32_t size; /* in: of the caller's record; out: of the library's */
  eVeskConnectionStatus status;
} VESK_CONNECTION_INFO;

/* The service of this version sends no configuration, dropped frame, point mapping, head pose or batched log
 * events. */
typedef enum eVeskEventType {
  eVeskEventType_None = 0,
  eVeskEventType_Connection = 1,           /* VESK_CONNECTION_EVENT */
  eVeskEventType_ConnectionLost = 2,       /* VESK_CONNECTION_LOST_EVENT */
  eVeskEventType_Device = 3,               /* VESK_DEVICE_EVENT */
  eVeskEventType_Policy = 5,               /* VESK_POLICY_EVENT */
  eVeskEventType_Tracking = 256,           /* VESK_TRACKING_EVENT */
  eVeskEventType_LogEvent = 259,           /* VESK_LOG_EVENT */
  eVeskEventType_DeviceFailure = 260,      /* VESK_DEVICE_FAILURE_EVENT */
  eVeskEventType_ConfigResponse = 261,     /* VESK_CONFIG_RESPONSE_EVENT */
  eVeskEventType_ConfigChange = 262,       /* VESK_CONFIG_CHANGE_EVENT */
  eVeskEventType_DeviceStatusChange = 263, /* VESK_DEVICE_STATUS_CHANGE_EVENT */
  eVeskEventType_DroppedFrame = 264,       /* VESK_DROPPED_FRAME_EVENT */
  eVeskEventType_Image = 265,              /* VESK_IMAGE_EVENT */
  eVeskEventType_PointMappingChange = 266, /* VESK_POINT_MAPPING_CHANGE_EVENT */
  eVeskEventType_TrackingMode = 267,       /* VESK_TRACKING_MODE_EVENT */
  eVeskEventType_LogEvents = 268,          /* VESK_LOG_EVENTS */
  eVeskEventType_HeadPose = 269,           /* VESK_HEAD_POSE_EVENT */
  eVeskEventType_IMU = 271,                /* VESK_IMU_EVENT, hundreds a second from a TQ880 or 6Wz */
  eVeskEventType_DeviceTransform = 272,    /* no record: ask VeskGetDeviceTransform */
  eVeskEventType_FiducialPose = 273        /* VESK_FIDUCIAL_POSE_EVENT */
} eVeskEventType;

typedef struct VESK_CONNECTION_MESSAGE {
  uint32_t size;
  eVeskEventType type;
  const void* event;  /* the record that belongs to the type */
  uint32_t device_id; /* the device that the event is about, or 0 */
} VESK_CONNECTION_MESSAGE;

typedef enum eVeskAllocatorType VESK_ANY_NUMBER { eVeskAllocatorType_Image = 1 } eVeskAllocatorType;

/* Where the pixels of images go. The callbacks are called while the connection is polled, closed or
 * destroyed. */
typedef struct VESK_ALLOCATOR {
  void* (*allocate)(uint32_t size, eVeskAllocatorType type, void* state); /* null refuses */
  void (*deallocate)(void* ptr, void* state);
  void* state;
} VESK_ALLOCATOR;

typedef struct VESK_VERSION {
  int32_t major;
  int32_t minor;
  int32_t patch;
} VESK_VERSION;

typedef enum eVeskVersionPart VESK_ANY_NUMBER {
  eVeskVersionPart_ClientLibrary = 0,
  eVeskVersionPart_ClientProtocol = 1,
  eVeskVersionPart_ServerLibrary = 2,
  eVeskVersionPart_ServerProtocol = 3
} eVeskVersionPart;

/* A sample of an application's own profiling. The service of this version discards it. */
typedef struct VESK_TELEMETRY_DATA {
  uint32_t value_1;
  uint64_t value_2;
  uint64_t value_3;
  uint32_t value_4;
  const char* text_5;
  uint32_t value_6;
  const char* text_7;
  uint32_t reserved;
} VESK_TELEMETRY_DATA;

/* ---- Devices ---- */

/* Names a device of a connection. Valid as long as the connection exists. */
typedef struct VESK_DEVICE_REF {
  void* handle;
  uint32_t id;
} VESK_DEVICE_REF;

/* Bits, or one of the failures. The service of this version only tells whether a device is streaming, and
 * that together with other news of the devices. One that has gone has eVeskDeviceStatus_UnknownFailure. */
typedef enum eVeskDeviceStatus {
  eVeskDeviceStatus_Streaming = 0x1,
  eVeskDeviceStatus_Paused = 0x2,
  eVeskDeviceStatus_Robust = 0x4,
  eVeskDeviceStatus_Smudged = 0x8,
  eVeskDeviceStatus_LowResource = 0x10,
  eVeskDeviceStatus_UnknownFailure = (int32_t)0xE8010000,
  eVeskDeviceStatus_BadCalibration = (int32_t)0xE8010001,
  eVeskDeviceStatus_BadFirmware = (int32_t)0xE8010002,
  eVeskDeviceStatus_BadTransport = (int32_t)0xE8010003,
  eVeskDeviceStatus_BadControl = (int32_t)0xE8010004
} eVeskDeviceStatus;

typedef struct VESK_DEVICE_INFO {
  uint32_t size; /* in: of the caller's record; out: of the library's */
  eVeskDeviceStatus status;
  uint32_t reserved;
  uint32_t pid;           /* eVeskDevicePID */
  uint32_t scaled_a;      /* the distance between the first two cameras, in micrometres */
  uint32_t serial_length; /* in: room in `serial`; out: what it needs, with the closing zero */
  char* serial;           /* the caller's buffer, or null to ask for the length */
  float value_a;          /* the last three as the service sends them */
  float value_b;
  uint32_t scaled_b;
} VESK_DEVICE_INFO;

/* Which of a device's two cameras. Any other value means the right one. */
typedef enum eVeskCameraSide VESK_ANY_NUMBER {
  eVeskCameraSide_Left = 1,
  eVeskCameraSide_Right = 2
} eVeskCameraSide;

typedef enum eVeskTrackingMode VESK_ANY_NUMBER {
  eVeskTrackingMode_Desktop = 0,
  eVeskTrackingMode_HMD = 1,
  eVeskTrackingMode_ScreenTop = 2,
  eVeskTrackingMode_Unknown = 3 /* never given to applications */
} eVeskTrackingMode;

/* The service of this version does nothing for profiling, raw images, points and "all frames". */
typedef enum eVeskPolicyFlag {
  eVeskPolicyFlag_Default = 0,
  eVeskPolicyFlag_Images = 0x2,
  eVeskPolicyFlag_HeadMountedTracking = 0x4,
  eVeskPolicyFlag_AllowPauseResume = 0x8,
  eVeskPolicyFlag_SendProfiling = 0x10,
  eVeskPolicyFlag_RawImages = 0x40,
  eVeskPolicyFlag_MapPoints = 0x80,
  eVeskPolicyFlag_ScreenTop = 0x100,
  eVeskPolicyFlag_ForceAllFrames = 0x8000
} eVeskPolicyFlag;

typedef enum eVeskValueType VESK_ANY_NUMBER {
  eVeskValueType_Unknown = 0,
  eVeskValueType_Boolean = 1,
  eVeskValueType_Int32 = 2,
  eVeskValueType_Float = 3,
  eVeskValueType_String = 4
} eVeskValueType;

/* A value of the service's configuration. */
typedef struct VESK_VARIANT {
  eVeskValueType type;
  __extension__ union {
    bool boolean;
    int32_t int32;
    float float32;
    const char* string; /* closed by a zero */
  };
} VESK_VARIANT;

/* Points in space that the service has told, by id. They follow this record in the same buffer. */
typedef struct VESK_POINT_MAPPING {
  int64_t frame_id;
  int64_t timestamp;
  uint32_t point_count;
  VESK_VECTOR* points;
  uint32_t* ids; /* ascending; the id of each point */
} VESK_POINT_MAPPING;

/* ---- Events ---- */

typedef struct VESK_CONNECTION_EVENT {
  uint32_t flags;
} VESK_CONNECTION_EVENT;

typedef struct VESK_CONNECTION_LOST_EVENT {
  uint32_t flags;
} VESK_CONNECTION_LOST_EVENT;

/* A device is there. */
typedef struct VESK_DEVICE_EVENT {
  uint32_t flags;
  VESK_DEVICE_REF device;
  eVeskDeviceStatus status;
} VESK_DEVICE_EVENT;

/* A device has gone. */
typedef struct VESK_DEVICE_FAILURE_EVENT {
  uint32_t flags;
  VESK_DEVICE_REF device;
  eVeskDeviceStatus status;
} VESK_DEVICE_FAILURE_EVENT;

typedef struct VESK_DEVICE_STATUS_CHANGE_EVENT {
  VESK_DEVICE_REF device;
  eVeskDeviceStatus last_status;
  eVeskDeviceStatus status;
} VESK_DEVICE_STATUS_CHANGE_EVENT;

typedef struct VESK_POLICY_EVENT {
  uint32_t reserved;
  uint32_t current_policy; /* eVeskPolicyFlag bits */
} VESK_POLICY_EVENT;

typedef struct VESK_TRACKING_MODE_EVENT {
  uint32_t reserved;
  eVeskTrackingMode current_tracking_mode;
} VESK_TRACKING_MODE_EVENT;

typedef enum eVeskLogSeverity {
  eVeskLogSeverity_Debug = 0,
  eVeskLogSeverity_Error = 1,
  eVeskLogSeverity_Warning = 2,
  eVeskLogSeverity_Information = 3
} eVeskLogSeverity;

typedef struct VESK_LOG_EVENT {
  eVeskLogSeverity severity;
  int64_t timestamp;
  const char* message;
} VESK_LOG_EVENT;

typedef struct VESK_LOG_EVENTS {
  uint32_t count;
  const VESK_LOG_EVENT* events;
} VESK_LOG_EVENTS;

/* Answers VeskRequestConfigValue. */
typedef struct VESK_CONFIG_RESPONSE_EVENT {
  uint32_t request_id;
  VESK_VARIANT value;
} VESK_CONFIG_RESPONSE_EVENT;

/* Answers VeskSaveConfigValue. */
typedef struct VESK_CONFIG_CHANGE_EVENT {
  uint32_t request_id;
  bool status; /* whether the value was taken */
} VESK_CONFIG_CHANGE_EVENT;

typedef struct VESK_DROPPED_FRAME_EVENT {
  int64_t frame_id;
  uint32_t queue; /* which of the service's queues it was dropped from, 0 to 2 */
} VESK_DROPPED_FRAME_EVENT;

typedef enum eVeskImageFormat {
  eVeskImageFormat_Unknown = 0,
  eVeskImageFormat_Infrared = 0x317249,
  eVeskImageFormat_RGBIRBayer = 0x49425247
} eVeskImageFormat;

typedef struct VESK_IMAGE_PROPERTIES {
  uint32_t type; /* always 1 */
  eVeskImageFormat format;
  uint32_t bytes_per_pixel;
  uint32_t width;
  uint32_t height;
  float x_scale; /* the ray (x, y, 1) stands at x_scale * x + x_offset of the distortion table's width */
  float y_scale;
  float x_offset;
  float y_offset;
} VESK_IMAGE_PROPERTIES;

typedef struct VESK_IMAGE {
  VESK_IMAGE_PROPERTIES properties;
  uint64_t matrix_version; /* changes when the distortion table does */
  /* 64 by 64 pairs of floats, row by row: where each viewing direction lies in the image, from 0 to 1 as far
   * as it is seen. The first goes from left to right, the second from the bottom to the top. */
  void* distortion_matrix;
  void* data;
  uint32_t offset; /* of the first pixel in `data` */
} VESK_IMAGE;

/* What the left and the right camera saw. The hands that were found there came before, with the same
 * `frame_id`. The last row of the left image begins with data of the camera. When that is inverted, the first
 * row of the right image ends with them, backwards. */
typedef struct VESK_IMAGE_EVENT {
  VESK_FRAME_HEADER info;
  VESK_IMAGE image[2];
} VESK_IMAGE_EVENT;

typedef struct VESK_POINT_MAPPING_CHANGE_EVENT {
  int64_t frame_id;
  int64_t timestamp;
  uint32_t point_count;
} VESK_POINT_MAPPING_CHANGE_EVENT;

typedef struct VESK_HEAD_POSE_EVENT {
  int64_t timestamp;
  VESK_VECTOR head_position;
  VESK_QUATERNION head_orientation;
  VESK_VECTOR vector_4;
  VESK_VECTOR vector_5;
} VESK_HEAD_POSE_EVENT;

/* Motion, on the sensor's own axes, also when the camera is inverted. */
typedef struct VESK_IMU_EVENT {
  int64_t timestamp;
  uint64_t device_timestamp; /* on the device's own clock */
  /* What was measured: 1 accelerometer, 2 gyroscope, 4 temperature. 0 from a service that doesn't tell, as
   * that of this version. */
  uint32_t flags;
  VESK_VECTOR accelerometer; /* in metres per second squared */
  VESK_VECTOR gyroscope;     /* in radians per second */
  float temperature;         /* in degrees Celsius */
} VESK_IMU_EVENT;

/* Where the middle of a marker was seen. `rotation` turns from the marker's own axes: x to its right, y down,
 * z into it. The service doesn't tell by which device: use a connection for each, with
 * eVeskClientCapability_FiducialTracking. A KVN, a Dravik Rig 2 and cameras with an older calibration see no
 * markers. */
typedef struct VESK_FIDUCIAL_POSE_EVENT {
  int32_t id;
  uint8_t reserved[12];
  int64_t timestamp;
  float estimated_error;
  VESK_VECTOR translation;
  VESK_QUATERNION rotation;
} VESK_FIDUCIAL_POSE_EVENT;

/* ---- Recordings and service status ---- */

typedef enum eVeskRecordingFlags {
  eVeskRecordingFlags_Reading = 0x1,
  eVeskRecordingFlags_Writing = 0x2,
  eVeskRecordingFlags_Flushing = 0x4,  /* after every frame */
  eVeskRecordingFlags_Compressed = 0x8 /* needed to read such a recording, too */
} eVeskRecordingFlags;

typedef struct VESK_RECORDING_PARAMETERS {
  uint32_t mode; /* eVeskRecordingFlags: reading or writing, and more */
} VESK_RECORDING_PARAMETERS;

typedef struct VESK_RECORDING_STATUS {
  uint32_t mode; /* as opened; 0 once the recording has ended or failed */
} VESK_RECORDING_STATUS;

typedef struct VESK_SERVER_STATUS_DEVICE {
  const char* serial;
  const char* type;
} VESK_SERVER_STATUS_DEVICE;

typedef struct VESK_SERVER_STATUS {
  const char* version;
  uint32_t device_count;
  const VESK_SERVER_STATUS_DEVICE* devices;
} VESK_SERVER_STATUS;

#pragma pack(pop)

/* ---- Connections ---- */

/* Makes a connection that isn't open yet. `config` may be null. */
VESK_EXPORT eVeskRS VeskCreateConnection(const VESK_CONNECTION_CONFIG* config, VESK_CONNECTION* connection);
/* Lets the following polls connect to the service. */
VESK_EXPORT eVeskRS VeskOpenConnection(VESK_CONNECTION connection);
/* A poll that is running ends with eVeskRS_NotConnected. The connection may be opened again. */
VESK_EXPORT void VeskCloseConnection(VESK_CONNECTION connection);
/* Closes the connection and frees it. */
VESK_EXPORT void VeskDestroyConnection(VESK_CONNECTION connection);
/* Waits up to `timeout` milliseconds for the next event; connects first where needed. */
VESK_EXPORT eVeskRS VeskPollConnection(VESK_CONNECTION connection, uint32_t timeout,
                                       VESK_CONNECTION_MESSAGE* message);
VESK_EXPORT eVeskRS VeskGetConnectionInfo(VESK_CONNECTION connection, VESK_CONNECTION_INFO* info);
/* The client's versions are known without a connection, which may then be null. */
VESK_EXPORT eVeskRS VeskGetVersion(VESK_CONNECTION connection, eVeskVersionPart part, VESK_VERSION* version);
/* Null goes back to the library's own allocator. */
VESK_EXPORT eVeskRS VeskSetAllocator(VESK_CONNECTION connection, const VESK_ALLOCATOR* allocator);
/* Tells the service about the application, in JSON of up to a megabyte; text that isn't JSON is sent as
 * "null". Only before the connection is opened. */
VESK_EXPORT eVeskRS VeskSetConnectionMetadata(VESK_CONNECTION connection, const char* metadata,
                                              size_t length);
/* Neither text may be null. */
VESK_EXPORT eVeskRS VeskTelemetryProfiling(VESK_CONNECTION connection, const VESK_TELEMETRY_DATA* data);

/* What the service is and which devices it has, without a connection. Waits up to `timeout` milliseconds for
 * each answer, and some seconds more when no service runs. */
VESK_EXPORT eVeskRS VeskGetServerStatus(uint32_t timeout, VESK_SERVER_STATUS** status);
VESK_EXPORT eVeskRS VeskReleaseServerStatus(VESK_SERVER_STATUS* status);

/* ---- Devices ---- */

/* `count`: in, the room in `devices`, which may be null when that is 0; out, how many devices there are. */
VESK_EXPORT eVeskRS VeskGetDeviceList(VESK_CONNECTION connection, VESK_DEVICE_REF* devices, uint32_t* count);
/* Every device that is opened must be closed. */
VESK_EXPORT eVeskRS VeskOpenDevice(VESK_DEVICE_REF reference, VESK_DEVICE* device);
VESK_EXPORT void VeskCloseDevice(VESK_DEVICE device);
VESK_EXPORT eVeskRS VeskGetDeviceInfo(VESK_DEVICE device, VESK_DEVICE_INFO* info);
VESK_EXPORT eVeskRS VeskGetDeviceCameraCount(VESK_DEVICE device, uint8_t* count);
/* Whether the service itself knows where the device sits within what it is mounted in. */
VESK_EXPORT bool VeskDeviceTransformAvailable(VESK_DEVICE device);
/* 16 floats that take hands to where they are relative to what the device is mounted in: for a headset in
 * metres, with x to the right, y up and z backwards. Where the service knows nothing, the "headset_name" of
 * the connection's metadata serves:
 *
 *   "Pico Neo 3", "VIVE Focus 3", "A8140", "A81E0", "A8E50"   with a TQ880 or a Vesk Sensor 2
 *   "VRX", "Quest 2", "Quest 3"                               with a Vesk Sensor 2
 *
 * With any other name or camera, hands stay in millimetres and only become relative to the primary camera;
 * those of a KVN, to the middle between its cameras. */
VESK_EXPORT eVeskRS VeskGetDeviceTransform(VESK_DEVICE device, float* transform);
VESK_EXPORT eVeskRS VeskGetDeviceFrameRate(VESK_CONNECTION connection, float* frame_rate);
VESK_EXPORT eVeskRS VeskGetDeviceFrameRateEx(VESK_CONNECTION connection, VESK_DEVICE device,
                                             float* frame_rate);
/* In degrees Celsius, one per sensor; valid until the next call for the same device. eVeskRS_NotAvailable
 * unless the setting "temperature_query_interval_ms" lets the service ask a Vesk Sensor 2, mVista or Dravik
 * Rig 2 for them. */
VESK_EXPORT eVeskRS VeskGetDeviceTemperatures(VESK_CONNECTION connection, const float** temperatures,
                                              int32_t* count);
VESK_EXPORT eVeskRS VeskGetDeviceTemperaturesEx(VESK_CONNECTION connection, VESK_DEVICE device,
                                                const float** temperatures, int32_t* count);
/* Whose events the connection gets. Only for one that is aware of several devices.
 * To be called again for a device that was plugged in anew. A new subscription is answered by a policy event,
 * and by a tracking mode event unless the application knows that mode. */
VESK_EXPORT eVeskRS VeskSubscribeEvents(VESK_CONNECTION connection, VESK_DEVICE device);
VESK_EXPORT eVeskRS VeskUnsubscribeEvents(VESK_CONNECTION connection, VESK_DEVICE device);
VESK_EXPORT eVeskRS VeskSetPrimaryDevice(VESK_CONNECTION connection, VESK_DEVICE device,
                                         bool unsubscribe_others);
/* The name of a camera model, or null. */
VESK_EXPORT const char* VeskDevicePIDToString(uint32_t pid);

/* ---- Calibration ---- */

/* Where a camera's image shows a position `p`, such as a joint of a hand:
 *
 *   VeskExtrinsicCameraMatrix(connection, eVeskCameraSide_Left, m);
 *   x = m[0] * p.x + m[4] * p.y + m[8] * p.z + m[12];
 *   y = m[1] * p.x + m[5] * p.y + m[9] * p.z + m[13];    not in front of the camera unless above 0
 *   z = m[2] * p.x + m[6] * p.y + m[10] * p.z + m[14];
 *   VESK_VECTOR ray = {-x / y, z / y, 1};
 *   VESK_VECTOR pixel = VeskRectilinearToPixel(connection, eVeskCameraSide_Left, ray);
 *
 * Pixels count from the left and from the top. Without a connection to the service, these functions leave
 * `dest` as it is and answer zeros for a pixel or a ray. For a Dravik Rig 2 they leave out the distortion of
 * its lens, and the `distortion_matrix` of its images doesn't fit them. */

/* Nine floats, row by row; NaN without a calibration. */
VESK_EXPORT void VeskCameraMatrix(VESK_CONNECTION connection, eVeskCameraSide camera, float* dest);
VESK_EXPORT void VeskCameraMatrixEx(VESK_CONNECTION connection, VESK_DEVICE device, eVeskCameraSide camera,
                                    float* dest);
VESK_EXPORT void VeskCameraMatrixByIndex(VESK_CONNECTION connection, uint8_t camera, float* dest);
VESK_EXPORT void VeskCameraMatrixByIndexEx(VESK_CONNECTION connection, VESK_DEVICE device, uint8_t camera,
                                           float* dest);

/* Up to eight floats; zeros without a calibration. The first four and the camera matrix are for OpenCV's
 * fisheye functions, not for its plain ones. Those of a KVN and of older calibrations fit neither:
 * VeskRectilinearToPixel and VeskPixelToRectilinear serve them, too. */
VESK_EXPORT void VeskDistortionCoeffs(VESK_CONNECTION connection, eVeskCameraSide camera, float* dest);
VESK_EXPORT void VeskDistortionCoeffsEx(VESK_CONNECTION connection, VESK_DEVICE device,
                                        eVeskCameraSide camera, float* dest);
VESK_EXPORT void VeskDistortionCoeffsByIndex(VESK_CONNECTION connection, uint8_t camera, float* dest);
VESK_EXPORT void VeskDistortionCoeffsByIndexEx(VESK_CONNECTION connection, VESK_DEVICE device, uint8_t camera,
                                               float* dest);

/* 16 floats that take positions into the axes of one camera; the identity without a calibration. */
VESK_EXPORT void VeskExtrinsicCameraMatrix(VESK_CONNECTION connection, eVeskCameraSide camera, float* dest);
VESK_EXPORT void VeskExtrinsicCameraMatrixEx(VESK_CONNECTION connection, VESK_DEVICE device,
                                             eVeskCameraSide camera, float* dest);
VESK_EXPORT void VeskExtrinsicCameraMatrixByIndex(VESK_CONNECTION connection, uint8_t camera, float* dest);
VESK_EXPORT void VeskExtrinsicCameraMatrixByIndexEx(VESK_CONNECTION connection, VESK_DEVICE device,
                                                    uint8_t camera, float* dest);

/* 16 floats for an image that was straightened with its `distortion_matrix` and kept its size: the ray
 * (x, y, 1) falls on its pixel (m[0] * x + m[12], m[10] * y + m[14]). The identity when that is unknown. */
VESK_EXPORT void VeskScaleOffsetMatrix(VESK_CONNECTION connection, eVeskCameraSide camera, float* dest);
VESK_EXPORT void VeskScaleOffsetMatrixEx(VESK_CONNECTION connection, VESK_DEVICE device,
                                         eVeskCameraSide camera, float* dest);
VESK_EXPORT void VeskScaleOffsetMatrixByIndex(VESK_CONNECTION connection, uint8_t camera, float* dest);
VESK_EXPORT void VeskScaleOffsetMatrixByIndexEx(VESK_CONNECTION connection, VESK_DEVICE device,
                                                uint8_t camera, float* dest);

/* A pixel (x, y) and the ray (x, y, 1) that falls on it; NaN without a calibration. */
VESK_EXPORT VESK_VECTOR VeskPixelToRectilinear(VESK_CONNECTION connection, eVeskCameraSide camera,
                                               VESK_VECTOR pixel);
VESK_EXPORT VESK_VECTOR VeskPixelToRectilinearEx(VESK_CONNECTION connection, VESK_DEVICE device,
                                                 eVeskCameraSide camera, VESK_VECTOR pixel);
VESK_EXPORT VESK_VECTOR VeskPixelToRectilinearByIndex(VESK_CONNECTION connection, uint8_t camera,
                                                      VESK_VECTOR pixel);
VESK_EXPORT VESK_VECTOR VeskPixelToRectilinearByIndexEx(VESK_CONNECTION connection, VESK_DEVICE device,
                                                        uint8_t camera, VESK_VECTOR pixel);

VESK_EXPORT VESK_VECTOR VeskRectilinearToPixel(VESK_CONNECTION connection, eVeskCameraSide camera,
                                               VESK_VECTOR ray);
VESK_EXPORT VESK_VECTOR VeskRectilinearToPixelEx(VESK_CONNECTION connection, VESK_DEVICE device,
                                                 eVeskCameraSide camera, VESK_VECTOR ray);
VESK_EXPORT VESK_VECTOR VeskRectilinearToPixelByIndex(VESK_CONNECTION connection, uint8_t camera,
                                                      VESK_VECTOR ray);
VESK_EXPORT VESK_VECTOR VeskRectilinearToPixelByIndexEx(VESK_CONNECTION connection, VESK_DEVICE device,
                                                        uint8_t camera, VESK_VECTOR ray);

/* The calibration as JSON; valid until the next call for the same connection. */
VESK_EXPORT eVeskRS VeskGetRawCalibration(VESK_CONNECTION connection, const char** json);
VESK_EXPORT eVeskRS VeskGetRawCalibrationEx(VESK_CONNECTION connection, VESK_DEVICE device,
                                            const char** json);
/* `size` in bytes: in, of the caller's buffer; out, what is needed. */
VESK_EXPORT eVeskRS VeskGetPointMappingSize(VESK_CONNECTION connection, uint64_t* size);
VESK_EXPORT eVeskRS VeskGetPointMapping(VESK_CONNECTION connection, VESK_POINT_MAPPING* buffer,
                                        uint64_t* size);

/* ---- Tracking ---- */

/* Answered by a policy event when images are switched, the tracking mode changes, or both masks are 0. What
 * is wanted of a device that isn't there, or not subscribed to, waits for that: a tracking mode until the
 * application closes the connection, thresholds and hints only until it is lost. Of tracking modes and
 * thresholds the newest counts, whichever application told it. */
VESK_EXPORT eVeskRS VeskSetPolicyFlags(VESK_CONNECTION connection, uint64_t set, uint64_t clear);
VESK_EXPORT eVeskRS VeskSetPolicyFlagsEx(VESK_CONNECTION connection, VESK_DEVICE device, uint64_t set,
                                         uint64_t clear);
/* Changes the mode for everybody, and the service keeps it. All who get the device's events get a tracking
 * mode event, unless it is the old mode. */
VESK_EXPORT eVeskRS VeskSetTrackingMode(VESK_CONNECTION connection, eVeskTrackingMode mode);
VESK_EXPORT eVeskRS VeskSetTrackingModeEx(VESK_CONNECTION connection, VESK_DEVICE device,
                                          eVeskTrackingMode mode);
/* Answered by a tracking mode event. */
VESK_EXPORT eVeskRS VeskGetTrackingMode(VESK_CONNECTION connection);
VESK_EXPORT eVeskRS VeskGetTrackingModeEx(VESK_CONNECTION connection, VESK_DEVICE device);
/* Pauses tracking for everybody. Needs eVeskPolicyFlag_AllowPauseResume, which the service grants in its
 * policy events. */
VESK_EXPORT eVeskRS VeskSetPause(VESK_CONNECTION connection, bool pause);
/* How sure the service has to be of a hand to report a new one, or to keep one: 0 to 1. For everybody, until
 * somebody changes it. */
VESK_EXPORT eVeskRS VeskSetClassifierThresholds(VESK_CONNECTION connection, float init_threshold,
                                                float kill_threshold);
VESK_EXPORT eVeskRS VeskSetClassifierThresholdsEx(VESK_CONNECTION connection, VESK_DEVICE device,
                                                  float init_threshold, float kill_threshold);
/* What the application is doing, so that the service can set up the camera and choose a model. Up to 1000
 * texts, of a megabyte together; a null pointer ends the list. What can't be followed is passed over: where
 * two hints contradict each other, the later one.
 *
 *   "fast_hand_motion", "low_resource_usage"   the camera's highest or lowest frame rate
 *   "high_background_illumination"             takes the light of the surroundings out of the images
 *   "hand_on_object", "microgestures", "user_input", "high_hand_fidelity" or "ultra_performance_mode"
 *                                              a model that is made for it
 *   "model_tag:TAG", "model_id:NUMBER"         a model with that tag or number
 *   "app_immersive", "app_passthrough", "straight_index_fingers", "ambient"
 *                                              change nothing in this version
 */
VESK_EXPORT eVeskRS VeskSetDeviceHints(VESK_CONNECTION connection, VESK_DEVICE device,
                                       const char* const* hints);
/* Answered by events that carry the request's id, but not by the service of this version. `request_id` may be
 * null. */
VESK_EXPORT eVeskRS VeskRequestConfigValue(VESK_CONNECTION connection, const char* key, uint32_t* request_id);
VESK_EXPORT eVeskRS VeskSaveConfigValue(VESK_CONNECTION connection, const char* key,
                                        const VESK_VARIANT* value, uint32_t* request_id);

/* ---- Frames at any time ---- */

/* The hands as they were, or will be, at `time`. The hands follow the event in the caller's buffer of `size`
   bytes; VeskGetFrameSize tells how many it takes. */
VESK_EXPORT eVeskRS VeskGetFrameSize(VESK_CONNECTION connection, int64_t time, uint64_t* size);
VESK_EXPORT eVeskRS VeskGetFrameSizeEx(VESK_CONNECTION connection, VESK_DEVICE device, int64_t time,
                                       uint64_t* size);
VESK_EXPORT eVeskRS VeskInterpolateFrame(VESK_CONNECTION connection, int64_t time, VESK_TRACKING_EVENT* event,
                                         uint64_t size);
VESK_EXPORT eVeskRS VeskInterpolateFrameEx(VESK_CONNECTION connection, VESK_DEVICE device, int64_t time,
                                           VESK_TRACKING_EVENT* event, uint64_t size);
/* Starts from the frame before `source_time`. */
VESK_EXPORT eVeskRS VeskInterpolateFrameFromTime(VESK_CONNECTION connection, int64_t time,
                                                 int64_t source_time, VESK_TRACKING_EVENT* event,
                                                 uint64_t size);
VESK_EXPORT eVeskRS VeskInterpolateFrameFromTimeEx(VESK_CONNECTION connection, VESK_DEVICE device,
                                                   int64_t time, int64_t source_time,
                                                   VESK_TRACKING_EVENT* event, uint64_t size);
/* Always eVeskRS_Unsupported. */
VESK_EXPORT eVeskRS VeskInterpolateHeadPose(VESK_CONNECTION connection, int64_t time,
                                            VESK_HEAD_POSE_EVENT* event);
VESK_EXPORT eVeskRS VeskInterpolateHeadPoseEx(VESK_CONNECTION connection, VESK_DEVICE device, int64_t time,
                                              VESK_HEAD_POSE_EVENT* event);
VESK_EXPORT eVeskRS VeskInterpolateEyePositions(VESK_CONNECTION connection, int64_t time, void* event);

/* ---- Clock ---- */

/* The clock of all times here, in microseconds. */
VESK_EXPORT int64_t VeskGetNow(void);
/* Always 0. */
VESK_EXPORT int64_t VeskTelemetryGetNow(void);
/* Converts the times of an application's own clock, once it has been told some pairs of simultaneous
   readings. One thread at a time uses a rebaser. */
VESK_EXPORT eVeskRS VeskCreateClockRebaser(VESK_CLOCK_REBASER* rebaser);
VESK_EXPORT void VeskDestroyClockRebaser(VESK_CLOCK_REBASER rebaser);
VESK_EXPORT eVeskRS VeskUpdateRebase(VESK_CLOCK_REBASER rebaser, int64_t application_time,
                                     int64_t library_time);
VESK_EXPORT eVeskRS VeskRebaseClock(VESK_CLOCK_REBASER rebaser, int64_t application_time,
                                    int64_t* library_time);

/* ---- Recordings of tracking frames ---- */

/* One thread at a time uses a recording. */
VESK_EXPORT eVeskRS VeskRecordingOpen(VESK_RECORDING* recording, const char* path,
                                      VESK_RECORDING_PARAMETERS parameters);
/* Sets the handle to null. */
VESK_EXPORT eVeskRS VeskRecordingClose(VESK_RECORDING* recording);
VESK_EXPORT eVeskRS VeskRecordingGetStatus(VESK_RECORDING recording, VESK_RECORDING_STATUS* status);
/* The bytes that the next event takes, its hands included. eVeskRS_UnknownError at the end. */
VESK_EXPORT eVeskRS VeskRecordingReadSize(VESK_RECORDING recording, uint64_t* size);
VESK_EXPORT eVeskRS VeskRecordingRead(VESK_RECORDING recording, VESK_TRACKING_EVENT* event, uint64_t size);
/* `bytes_written` may be null. */
VESK_EXPORT eVeskRS VeskRecordingWrite(VESK_RECORDING recording, const VESK_TRACKING_EVENT* event,
                                       uint64_t* bytes_written);

#ifdef __cplusplus
}
#endif

#endif
