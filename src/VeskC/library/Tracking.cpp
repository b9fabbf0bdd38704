/// The exported functions that steer how the service tracks, and those that give frames at any time.
#include "VeskC/library/Export.h"

using namespace vesk;

// ---- Policy and mode ----

eVeskRS VeskSetPolicyFlags(VESK_CONNECTION handle, uint64_t set, uint64_t clear) {
  // The forms without a device pass null for it and leave its meaning to VeskDevice::From.
  return VeskSetPolicyFlagsEx(handle, nullptr, set, clear);
}

eVeskRS VeskSetPolicyFlagsEx(VESK_CONNECTION handle, VESK_DEVICE device, uint64_t set, uint64_t clear) {
  return Traced(__func__, [&]() -> Result {
    // A bit can't be set and cleared at once: set 5 with clear 4 share bit 4 and are refused,
    // while set 1 with clear 4 passes.
    if ((set & clear) != 0 || !handle) return eVeskRS_InvalidArgument;
    // The lambda has its own copy of handle->connection, so the handle isn't read again while the
    // call runs. The functions below do the same.
    return Answer([&, connection = handle->connection] {
      connection->SetPolicyFlags(VeskDevice::From(device), set, clear, true);
    });
  });
}

eVeskRS VeskSetTrackingMode(VESK_CONNECTION handle, eVeskTrackingMode mode) {
  return VeskSetTrackingModeEx(handle, nullptr, mode);
}

eVeskRS VeskSetTrackingModeEx(VESK_CONNECTION handle, VESK_DEVICE device, eVeskTrackingMode mode) {
  // A mode is only a combination of two policy bits, so this translates it and lets
  // VeskSetPolicyFlagsEx do the work, including the check of the handle. Its Traced call runs
  // inside this one.
  return Traced(__func__, [&]() -> Result {
    constexpr uint64_t kHmd = eVeskPolicyFlag_HeadMountedTracking;
    constexpr uint64_t kScreenTop = eVeskPolicyFlag_ScreenTop;
    switch (mode) {
      case eVeskTrackingMode_Desktop:
        // Desktop has no bit of its own: it is the absence of the other two.
        return VeskSetPolicyFlagsEx(handle, device, 0, kHmd | kScreenTop);
      case eVeskTrackingMode_HMD:
        // The other mode's bit is cleared in the same call, so that the two modes don't add up
        // when an application changes from one to the other.
        return VeskSetPolicyFlagsEx(handle, device, kHmd, kScreenTop);
      case eVeskTrackingMode_ScreenTop:
        return VeskSetPolicyFlagsEx(handle, device, kScreenTop, kHmd);
      default:
        return eVeskRS_InvalidArgument;
    }
  });
}

eVeskRS VeskGetTrackingMode(VESK_CONNECTION handle) { return VeskGetTrackingModeEx(handle, nullptr); }

// There is no parameter for the mode, so it isn't returned here; the result tells only how the
// request went.
eVeskRS VeskGetTrackingModeEx(VESK_CONNECTION handle, VESK_DEVICE device) {
  return Traced(__func__, [&]() -> Result {
    if (!handle) return eVeskRS_InvalidArgument;
    return Answer(
        [&, connection = handle->connection] { connection->GetTrackingMode(VeskDevice::From(device)); });
  });
}

// No device can be named: the pause is asked of the connection as a whole.
eVeskRS VeskSetPause(VESK_CONNECTION handle, bool pause) {
  return Traced(__func__, [&]() -> Result {
    if (!handle) return eVeskRS_InvalidArgument;
    return Answer([&, connection = handle->connection] { connection->SetPause(pause); });
  });
}

// ---- Models ----

eVeskRS VeskSetClassifierThresholds(VESK_CONNECTION handle, float init_threshold, float kill_threshold) {
  return VeskSetClassifierThresholdsEx(handle, nullptr, init_threshold, kill_threshold);
}

eVeskRS VeskSetClassifierThresholdsEx(VESK_CONNECTION handle, VESK_DEVICE device, float init_threshold,
                                      float kill_threshold) {
  return Traced(__func__, [&]() -> Result {
    if (!handle) return eVeskRS_InvalidArgument;
    // Both thresholds are passed on as they came; only the handle is checked at this level.
    return Answer([&, connection = handle->connection] {
      connection->SetClassifierThresholds(VeskDevice::From(device), init_threshold, kill_threshold);
    });
  });
}

// This one catches exceptions itself instead of using Answer, because one kind of failure is an
// ordinary reply here and the others aren't.
eVeskRS VeskSetDeviceHints(VESK_CONNECTION handle, VESK_DEVICE device, const char* const* hints) {
  return Traced(__func__, [&]() -> Result {
    // Only the array itself is checked for null; its entries are left to SetDeviceHints.
    if (!handle || !hints) return eVeskRS_InvalidArgument;
    const auto connection = handle->connection;
    try {
      connection->SetDeviceHints(VeskDevice::From(device), hints);
      return eVeskRS_Success;
    } catch (const api_exception& failure) {
      // Hints that are refused as an invalid argument become a plain result. With another code,
      // such as eVeskRS_ProtocolError, the exception goes on to whatever encloses this lambda, as
      // do exceptions of other types.
      if (failure.code != eVeskRS_InvalidArgument) throw;
      return failure.code;
    }
  });
}

// ---- The service's configuration ----

eVeskRS VeskRequestConfigValue(VESK_CONNECTION handle, const char* key, uint32_t* request_id) {
  return Traced(__func__, [&]() -> Result {
    if (!handle || !key) return eVeskRS_InvalidArgument;
    return Answer([&, connection = handle->connection] {
      // The id is stored only after the request has been made. If that throws, the caller's
      // variable keeps its old value. A caller that doesn't need the id may pass null.
      const uint32_t id = connection->RequestConfigValue(key);
      if (request_id) *request_id = id;
    });
  });
}

eVeskRS VeskSaveConfigValue(VESK_CONNECTION handle, const char* key, const VESK_VARIANT* value,
                            uint32_t* request_id) {
  return Traced(__func__, [&]() -> Result {
    // The null test of value has to stand before the tests that read it. A value without a type is
    // refused, and so is a string without characters to point to; an empty string passes.
    if (!handle || !key || !value || value->type == eVeskValueType_Unknown ||
        (value->type == eVeskValueType_String && !value->string))
      return eVeskRS_InvalidArgument;
    return Answer([&, connection = handle->connection] {
      // The value is handed over by reference, so it has to stay valid until this call returns.
      const uint32_t id = connection->SaveConfigValue(key, *value);
      if (request_id) *request_id = id;
    });
  });
}

// ---- Frames at any time ----

eVeskRS VeskGetFrameSize(VESK_CONNECTION handle, int64_t time, uint64_t* size) {
  return Traced(__func__, [&]() -> Result { return VeskGetFrameSizeEx(handle, nullptr, time, size); });
}

// Unlike the request ids above, the size is the whole answer, so a null pointer for it is an
// error.
eVeskRS VeskGetFrameSizeEx(VESK_CONNECTION handle, VESK_DEVICE device, int64_t time, uint64_t* size) {
  return Traced(__func__, [&]() -> Result {
    if (!handle || !size) return eVeskRS_InvalidArgument;
    return Answer([&, connection = handle->connection] {
      *size = connection->GetFrameSize(VeskDevice::From(device), time);
    });
  });
}

eVeskRS VeskInterpolateFrame(VESK_CONNECTION handle, int64_t time, VESK_TRACKING_EVENT* event,
                             uint64_t size) {
  return Traced(__func__,
                [&]() -> Result { return VeskInterpolateFrameEx(handle, nullptr, time, event, size); });
}

// The event must not be null, but its size is not compared with anything here; InterpolateFrame
// receives both and has to judge whether the frame fits.
eVeskRS VeskInterpolateFrameEx(VESK_CONNECTION handle, VESK_DEVICE device, int64_t time,
                               VESK_TRACKING_EVENT* event, uint64_t size) {
  return Traced(__func__, [&]() -> Result {
    if (!handle || !event) return eVeskRS_InvalidArgument;
    return Answer([&, connection = handle->connection] {
      connection->InterpolateFrame(VeskDevice::From(device), time, event, size);
    });
  });
}

eVeskRS VeskInterpolateFrameFromTime(VESK_CONNECTION handle, int64_t time, int64_t source_time,
                                     VESK_TRACKING_EVENT* event, uint64_t size) {
  return Traced(__func__, [&]() -> Result {
    return VeskInterpolateFrameFromTimeEx(handle, nullptr, time, source_time, event, size);
  });
}

// Both times have the same type, so the compiler doesn't notice when they are swapped. The order
// is time first, then source_time, here and in the call to the connection.
eVeskRS VeskInterpolateFrameFromTimeEx(VESK_CONNECTION handle, VESK_DEVICE device, int64_t time,
                                       int64_t source_time, VESK_TRACKING_EVENT* event, uint64_t size) {
  return Traced(__func__, [&]() -> Result {
    if (!handle || !event) return eVeskRS_InvalidArgument;
    return Answer([&, connection = handle->connection] {
      connection->InterpolateFrameFromTime(VeskDevice::From(device), time, source_time, event, size);
    });
  });
}

// The parameters have no names because none is looked at: even a null handle gets Unsupported
// rather than InvalidArgument, and the event is left untouched.
eVeskRS VeskInterpolateHeadPose(VESK_CONNECTION, int64_t, VESK_HEAD_POSE_EVENT*) {
  return Traced(__func__, []() -> Result { return eVeskRS_Unsupported; });
}

// Naming a device makes no difference; the answer is the same as without one.
eVeskRS VeskInterpolateHeadPoseEx(VESK_CONNECTION, VESK_DEVICE, int64_t, VESK_HEAD_POSE_EVENT*) {
  return Traced(__func__, []() -> Result { return eVeskRS_Unsupported; });
}

// The output stays unwritten here too, so a caller must look at the result before reading it.
eVeskRS VeskInterpolateEyePositions(VESK_CONNECTION, int64_t, void*) {
  return Traced(__func__, []() -> Result { return eVeskRS_Unsupported; });
}
