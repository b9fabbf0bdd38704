/*
 * Gives tests an application's view of a connection in short strings that are easy to compare.
 * Client::Poll calls the connection through FailureOf, which turns a thrown api_exception into a
 * name, and otherwise has Describe turn the received message into text. Tests match these texts
 * literally, so changing a format here means changing the expectations that use it.
 */
#pragma once

#include <fmt/format.h>

#include <memory>
#include <string>

#include "Service.h"
#include "VeskC/session/VeskConnection.h"
#include "VeskC/shared/api_exception.h"

namespace vesk::test {

// Codes without a case share one text, so a test can't tell them apart. A test that has to needs a
// new case here.
inline const char* NameOf(eVeskRS code) {
  switch (code) {
    case eVeskRS_InvalidArgument:
      return "InvalidArgument";
    case eVeskRS_InsufficientBuffer:
      return "InsufficientBuffer";
    case eVeskRS_NotConnected:
      return "NotConnected";
    case eVeskRS_ProtocolError:
      return "ProtocolError";
    case eVeskRS_InvalidClientID:
      return "InvalidClientID";
    case eVeskRS_UnexpectedClosed:
      return "UnexpectedClosed";
    case eVeskRS_ConcurrentPoll:
      return "ConcurrentPoll";
    case eVeskRS_NotAvailable:
      return "NotAvailable";
    case eVeskRS_CannotOpenDevice:
      return "CannotOpenDevice";
    case eVeskRS_Unsupported:
      return "Unsupported";
    default:
      return "another code";
  }
}

/// The failure that a call throws, by name.
template <typename Call>
std::string FailureOf(Call&& call) {
  // Only api_exception is caught. Others, such as std::out_of_range, pass through to the caller.
  // An empty string means that the call came back normally.
  try {
    call();
  } catch (const api_exception& failure) {
    return NameOf(failure.code);
  }
  return "";
}

// Used for the value inside a config response. The string case builds a std::string from the
// pointer, so it must be a terminated string and not null.
inline std::string Describe(const VESK_VARIANT& value) {
  switch (value.type) {
    case eVeskValueType_Boolean:
      return value.boolean ? "true" : "false";
    case eVeskValueType_Int32:
      return std::to_string(value.int32);
    case eVeskValueType_Float:
      // Formatting as float gives the shortest text that reads back as the same float: 0.1f
      // becomes "0.1", where a double would show the digits of its rounding.
      return fmt::format("{}", float{value.float32});
    case eVeskValueType_String:
      return value.string;
    default:
      return "nothing";
  }
}

/// What an application sees of an event, with "@" and the id of its device.
inline std::string Describe(const VESK_CONNECTION_MESSAGE& message) {
  // The lambda is called on the spot, so that each case can simply return its text and the device
  // id is appended in one place at the end.
  const auto text = [&]() -> std::string {
    // The type decides what the pointer is cast to, so both have to belong together. The cases for
    // none, lost and transform never look at the record.
    const void* const record = message.event;
    switch (message.type) {
      case eVeskEventType_None:
        return "none";
      case eVeskEventType_Connection:
        // The braces, here and below, copy a field into a temporary of a known type, because fmt
        // takes its arguments by reference.
        return fmt::format("connection {}",
                           uint32_t{static_cast<const VESK_CONNECTION_EVENT*>(record)->flags});
      case eVeskEventType_ConnectionLost:
        return "lost";
      case eVeskEventType_Device: {
        const auto event = *static_cast<const VESK_DEVICE_EVENT*>(record);
        // Status values are printed in hexadecimal, so 16 reads as "10". The ids are decimal.
        return fmt::format("device {} status {:x}", uint32_t{event.device.id}, int{event.status});
      }
      case eVeskEventType_DeviceFailure: {
        const auto event = *static_cast<const VESK_DEVICE_FAILURE_EVENT*>(record);
        return fmt::format("device {} gone", uint32_t{event.device.id});
      }
      case eVeskEventType_DeviceStatusChange: {
        const auto event = *static_cast<const VESK_DEVICE_STATUS_CHANGE_EVENT*>(record);
        // Tells the old status first: going from 1 to 5 gives "status 1 to 5".
        return fmt::format("status {:x} to {:x}", int{event.last_status}, int{event.status});
      }
      case eVeskEventType_DeviceTransform:
        return "transform";
      case eVeskEventType_Policy:
        return fmt::format("policy {:x}",
                           uint32_t{static_cast<const VESK_POLICY_EVENT*>(record)->current_policy});
      case eVeskEventType_TrackingMode:
        return fmt::format("mode {}",
                           int{static_cast<const VESK_TRACKING_MODE_EVENT*>(record)->current_tracking_mode});
      case eVeskEventType_Tracking: {
        const auto event = *static_cast<const VESK_TRACKING_EVENT*>(record);
        return fmt::format("frame {} hands {}", int64_t{event.info.frame_id}, uint32_t{event.hand_count});
      }
      case eVeskEventType_LogEvent: {
        const auto event = *static_cast<const VESK_LOG_EVENT*>(record);
        // A message "end" with severity 0 becomes "log 0 end".
        return fmt::format("log {} {}", int{event.severity}, std::string(event.message));
      }
      case eVeskEventType_LogEvents: {
        const auto events = *static_cast<const VESK_LOG_EVENTS*>(record);
        // Each entry adds its severity and text to one line, so two entries give "logs 1 a 2 b"
        // and none gives just "logs".
        std::string lines = "logs";
        for (uint32_t i = 0; i < events.count; ++i)
          lines +=
              fmt::format(" {} {}", int{events.events[i].severity}, std::string(events.events[i].message));
        return lines;
      }
      case eVeskEventType_ConfigResponse: {
        const auto event = *static_cast<const VESK_CONFIG_RESPONSE_EVENT*>(record);
        // Uses the overload for variants, so request 7 answered with a true boolean reads "config
        // 7 true".
        return fmt::format("config {} {}", uint32_t{event.request_id}, Describe(event.value));
      }
      case eVeskEventType_ConfigChange: {
        const auto event = *static_cast<const VESK_CONFIG_CHANGE_EVENT*>(record);
        return fmt::format("changed {} {}", uint32_t{event.request_id}, bool{event.status});
      }
      case eVeskEventType_DroppedFrame: {
        const auto event = *static_cast<const VESK_DROPPED_FRAME_EVENT*>(record);
        return fmt::format("dropped {} queue {}", int64_t{event.frame_id}, uint32_t{event.queue});
      }
      case eVeskEventType_PointMappingChange: {
        const auto event = *static_cast<const VESK_POINT_MAPPING_CHANGE_EVENT*>(record);
        return fmt::format("points {} frame {}", uint32_t{event.point_count}, int64_t{event.frame_id});
      }
      case eVeskEventType_HeadPose: {
        const auto event = *static_cast<const VESK_HEAD_POSE_EVENT*>(record);
        return fmt::format("head {}", float{event.head_position.x});
      }
      case eVeskEventType_IMU: {
        const auto event = *static_cast<const VESK_IMU_EVENT*>(record);
        return fmt::format("imu {} {}", uint32_t{event.flags}, float{event.temperature});
      }
      case eVeskEventType_FiducialPose: {
        const auto event = *static_cast<const VESK_FIDUCIAL_POSE_EVENT*>(record);
        return fmt::format("marker {}", int32_t{event.id});
      }
      default:
        // An event without a case above still shows its number, so an unexpected one can be
        // recognised in a failed comparison.
        return fmt::format("event {}", int{message.type});
    }
  }();
  // Device id 0 means that no device is named, so nothing is appended. Otherwise a test sees, for
  // example, "device 2 gone @2".
  return message.device_id == 0 ? text : fmt::format("{} @{}", text, message.device_id);
}

/// An application with a connection to the test's service.
struct Client {
  // Only creates the connection. The test has to call OpenConnection itself, and can start its
  // service before that.
  explicit Client(uint32_t flags = 0, const char* settings = R"({"tracking_server_pipe_name": "service"})")
      : connection(std::make_shared<VeskConnection>(Value::parse(settings), flags, 0)) {}

  /// What the application gets next: an event, a failure, or "none" when the time is up.
  std::string Poll(int64_t timeout = 10000) {
    // Starts out zeroed, and is described only if Poll didn't throw. A failure takes the place of
    // the event, so a test reads both from the same sequence of strings.
    VESK_CONNECTION_MESSAGE message{};
    const std::string failure = FailureOf([&] { connection->Poll(timeout, &message); });
    return failure.empty() ? Describe(message) : failure;
  }
  // The pointer can't be changed, but the connection behind it can, so tests call it directly for
  // what polling doesn't show.
  const std::shared_ptr<VeskConnection> connection;
};

}  // namespace vesk::test
