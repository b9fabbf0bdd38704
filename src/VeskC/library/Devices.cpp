/// The exported functions for devices.
#include <algorithm>
#include <cstring>

#include "VeskC/library/Export.h"

using namespace vesk;

eVeskRS VeskGetDeviceList(VESK_CONNECTION handle, VESK_DEVICE_REF* devices, uint32_t* count) {
  return Traced(__func__, [&]() -> Result {
    // Null `devices` passes only with a count of 0. With a count of 4 it is refused, as there
    // would be no room for four entries.
    if (!handle || !count || (!devices && *count > 0)) return eVeskRS_InvalidArgument;
    return Answer([&, connection = handle->connection] { return connection->GetDeviceList(devices, count); });
  });
}

eVeskRS VeskOpenDevice(VESK_DEVICE_REF reference, VESK_DEVICE* device) {
  return Traced(__func__, [&]() -> Result {
    if (!device || !reference.handle) return eVeskRS_InvalidArgument;
    return Answer([&] {
      // The reference holds a bare pointer to the connection itself, not to a
      // VESK_CONNECTION_HOLDER, and keeps nothing alive: the connection must still exist when this
      // is called. `shared_from_this` then holds it until the device is found.
      const auto connection = static_cast<VeskConnection*>(reference.handle)->shared_from_this();
      VeskDevice* const found = connection->FindDevice(reference.id);
      // `*device` is left as it was for an unknown id, and after an exception too.
      if (!found) return eVeskRS_CannotOpenDevice;
      *device = found->handle();
      return eVeskRS_Success;
    });
  });
}

void VeskCloseDevice(VESK_DEVICE device) {
  TracedVoid(__func__, [&](ApiCallScope& scope) {
    // Gives back the device that VeskOpenDevice handed out; null is ignored.
    if (device) VeskDevice::From(device)->Release();
    scope.DropThrough();
  });
}

eVeskRS VeskGetDeviceInfo(VESK_DEVICE device, VESK_DEVICE_INFO* info) {
  return Guarded(__func__, [&] {
    if (!device || !info) return eVeskRS_InvalidArgument;
    // Read before it is overwritten with the size that is needed, so a caller with a shorter
    // record learns what to allocate.
    const uint32_t size = info->size;
    info->size = sizeof *info;
    if (size < sizeof *info) return eVeskRS_InsufficientBuffer;

    // Each value below comes from this one copy, so the serial and its length can't come from two
    // different states.
    const VeskDevice::State state = VeskDevice::From(device)->state();
    info->status = static_cast<eVeskDeviceStatus>(state.status());
    info->pid = state.pid;
    info->scaled_a = state.scaled_a;
    info->value_a = state.value_a;
    info->value_b = state.value_b;
    info->scaled_b = state.scaled_b;

    // Keeps the room the application has, since the field then takes the length it needs,
    // terminator included. For the serial "AB12" that is 5: with room for 4, the call answers
    // InsufficientBuffer, leaves the text alone and reports 5.
    const uint32_t room = info->serial_length;
    info->serial_length = static_cast<uint32_t>(state.serial.size()) + 1;
    // Without a buffer the call still succeeds, which lets an application ask for the length
    // first. The other fields are filled by then, also when the buffer turns out too small.
    if (!info->serial) return eVeskRS_Success;
    if (room < info->serial_length) return eVeskRS_InsufficientBuffer;
    // The length counts the terminator, so `c_str()` supplies the closing zero as well.
    std::memcpy(info->serial, state.serial.c_str(), info->serial_length);
    return eVeskRS_Success;
  });
}

eVeskRS VeskGetDeviceCameraCount(VESK_DEVICE device, uint8_t* count) {
  return Guarded(__func__, [&] {
    if (!device || !count) return eVeskRS_InvalidArgument;
    *count = VeskDevice::From(device)->state().camera_count;
    return eVeskRS_Success;
  });
}

bool VeskDeviceTransformAvailable(VESK_DEVICE device) {
  // False also stands for a null device and for an exception, of which only the latter is logged.
  return Guarded(__func__, false,
                 [&] { return device && VeskDevice::From(device)->state().transform_available; });
}

eVeskRS VeskGetDeviceTransform(VESK_DEVICE device, float* transform) {
  return Guarded(__func__, [&] {
    if (!device || !transform) return eVeskRS_InvalidArgument;
    const VeskDevice::State state = VeskDevice::From(device)->state();
    // A rotation or a translation alone isn't enough.
    const bool complete = state.has_rotation && state.has_translation;
    const VeskDevice::Matrix matrix = complete ? state.transform : VeskDevice::Matrix{};
    // Runs in both cases: an incomplete transform overwrites the application's array with a
    // default matrix before Unsupported is returned. The array must have room for the whole
    // matrix, as no length is passed.
    std::copy(matrix.begin(), matrix.end(), transform);
    return complete ? eVeskRS_Success : eVeskRS_Unsupported;
  });
}

eVeskRS VeskGetDeviceFrameRate(VESK_CONNECTION handle, float* frame_rate) {
  // Shows up twice in the trace, since the Ex form opens a scope of its own inside this one.
  return Traced(__func__, [&]() -> Result { return VeskGetDeviceFrameRateEx(handle, nullptr, frame_rate); });
}

eVeskRS VeskGetDeviceFrameRateEx(VESK_CONNECTION handle, VESK_DEVICE device, float* frame_rate) {
  return Traced(__func__, [&]() -> Result {
    if (!handle || !frame_rate) return eVeskRS_InvalidArgument;
    const auto connection = handle->connection;
    // Gives no verdict that is looked at here: unless it throws, the answer is Success.
    connection->GetDeviceFrameRate(VeskDevice::From(device), frame_rate);
    return eVeskRS_Success;
  });
}

eVeskRS VeskGetDeviceTemperatures(VESK_CONNECTION handle, const float** temperatures, int32_t* count) {
  return Traced(__func__, [&]() -> Result {
    return VeskGetDeviceTemperaturesEx(handle, nullptr, temperatures, count);
  });
}

eVeskRS VeskGetDeviceTemperaturesEx(VESK_CONNECTION handle, VESK_DEVICE device, const float** temperatures,
                                    int32_t* count) {
  return Traced(__func__, [&]() -> Result {
    if (!handle || !temperatures || !count) return eVeskRS_InvalidArgument;
    const auto connection = handle->connection;
    // The application gets a pointer to the values, not a copy in a buffer of its own. False
    // becomes NotAvailable, and an exception becomes UnknownError in Traced.
    const bool known = connection->GetDeviceTemperatures(VeskDevice::From(device), temperatures, count);
    return known ? eVeskRS_Success : eVeskRS_NotAvailable;
  });
}

eVeskRS VeskSubscribeEvents(VESK_CONNECTION handle, VESK_DEVICE device) {
  return Traced(__func__, [&]() -> Result {
    if (!handle || !device) return eVeskRS_InvalidArgument;
    const auto connection = handle->connection;
    // The connection is told the serial and not the handle, so the subscription is made for
    // whichever device bears that serial. Unsubscribing and choosing the primary device go by the
    // serial too.
    return connection->SubscribeEvents(VeskDevice::From(device)->state().serial);
  });
}

eVeskRS VeskUnsubscribeEvents(VESK_CONNECTION handle, VESK_DEVICE device) {
  return Traced(__func__, [&]() -> Result {
    if (!handle || !device) return eVeskRS_InvalidArgument;
    const auto connection = handle->connection;
    return connection->UnsubscribeEvents(VeskDevice::From(device)->state().serial);
  });
}

eVeskRS VeskSetPrimaryDevice(VESK_CONNECTION handle, VESK_DEVICE device, bool unsubscribe_others) {
  return Traced(__func__, [&]() -> Result {
    if (!handle || !device) return eVeskRS_InvalidArgument;
    const auto connection = handle->connection;
    // `unsubscribe_others` is passed on as it is; what happens to the other subscriptions is up to
    // the connection.
    return connection->SetPrimaryDevice(VeskDevice::From(device)->state().serial, unsubscribe_others);
  });
}

// The names are string literals: they last as long as the library is loaded and must not be freed.
const char* VeskDevicePIDToString(uint32_t pid) {
  switch (pid) {
    case eVeskDevicePID_Alder:
      return "Alder";
    case eVeskDevicePID_CameraBootloader:
      return "Camera Bootloader";
    case eVeskDevicePID_Vantor:
      return "Vantor";
    case eVeskDevicePID_Grumel:
      return "Grumel";
    case eVeskDevicePID_Orphane:
      return "Orphane";
    case eVeskDevicePID_Quessa:
      return "Quessa";
    case eVeskDevicePID_BriskV2:
      return "Brisk v2";
    case eVeskDevicePID_BriskV4:
      return "Brisk v4";
    case eVeskDevicePID_Quillon:
      return "Quillon";
    case eVeskDevicePID_Sorrel:
      return "Sorrel";
    case eVeskDevicePID_TQ880:
      return "TQ880";
    case eVeskDevicePID_6Wz:
      return "6Wz";
    case eVeskDevicePID_VeskSensor2:
      return "Vesk Sensor 2";
    case eVeskDevicePID_QVTP:
      return "QVTP";
    case eVeskDevicePID_QVTPEmb:
      return "QVTP Emb";
    case eVeskDevicePID_QVTPV4Emb:
      return "QVTP v4 Emb";
    case eVeskDevicePID_Tillet:
      return "Tillet";
    case eVeskDevicePID_CameraBootProgrammer:
      return "Camera Boot Programmer";
    case eVeskDevicePID_HILRig:
      return "HIL Rig";
    case eVeskDevicePID_LegacyAlder:
      return "Legacy Alder";
    case eVeskDevicePID_Dev03Alder:
      return "Dev03 Alder";
    case eVeskDevicePID_Dev04Alder:
      return "Dev04 Alder";
    case eVeskDevicePID_Dev05Alder:
      return "Dev05 Alder";
    case eVeskDevicePID_Dev06Alder:
      return "Dev06 Alder";
    default:
      // An unknown id gives null and not an empty text, so check the result before printing it.
      return nullptr;
  }
}
