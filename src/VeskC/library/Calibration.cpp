/// The exported functions that answer from the calibration of a device. Each question has four forms: for a
/// device or the primary one, and for a camera by its side or by its index.
#include <limits>

#include "VeskC/library/Export.h"

using namespace vesk;

namespace {

// Any value but Left becomes 1, so one outside the enum counts as the second camera and isn't
// refused.
uint8_t IndexOf(eVeskCameraSide camera) { return camera == eVeskCameraSide_Left ? 0 : 1; }

/// Fills `dest`, or leaves it as it is when there is no connection.
template <typename Question>
void Fill(const Site& site, VESK_CONNECTION handle, VESK_DEVICE device, uint8_t camera, float* dest,
          Question question) {
  // What the question throws ends in TracedVoid, which logs it. The function returns nothing, so
  // neither a failure nor a skipped null shows in the call itself: a caller that needs to know
  // must preset `dest` and compare.
  TracedVoid(site, [&](ApiCallScope& scope) {
    if (handle && dest) {
      // The unary star binds tighter than `.*`, so the shared pointer is dereferenced first and
      // the member pointer then applied to the connection. `std::shared_ptr` has no `->*` that
      // would do both.
      const auto connection = handle->connection;
      (*connection.*question)(VeskDevice::From(device), camera, dest);
    }
    // The line comes from the site, which is made where an exported function passes `__func__` to
    // Fill. A line taken here would be the same for each of the matrices and coefficients.
    scope.Return(site.line);
  });
}

/// Maps a point of a camera's image, or a ray. The points have a z of 1.
template <typename Question>
VESK_VECTOR Map(const Site& site, VESK_CONNECTION handle, VESK_DEVICE device, uint8_t camera,
                VESK_VECTOR point, Question question) {
  // NaN is unequal even to itself, so a caller has to test x or y with `isnan`, not with `==`.
  constexpr float kNone = std::numeric_limits<float>::quiet_NaN();
  // Leaves before Guarded, so a missing handle writes no log entry.
  if (!handle) return {kNone, kNone, 1};
  // The fallback differs from the one for a null handle: after a throw the vector is
  // value-initialized, with a z of 0 and not 1. Guarded logs the exception but, unlike Traced,
  // opens no ApiCallScope, so the mapping functions don't appear in the trace.
  return Guarded(site, VESK_VECTOR{}, [&] {
    const auto connection = handle->connection;
    return (*connection.*question)(VeskDevice::From(device), camera, point);
  });
}

}  // namespace

// ---- Camera matrix ----

void VeskCameraMatrix(VESK_CONNECTION handle, eVeskCameraSide camera, float* dest) {
  // The side forms and the index form without a device only fill in arguments and end in
  // ByIndexEx, which does the work. The trace therefore shows one call, under the name of
  // ByIndexEx, whichever form the application used.
  VeskCameraMatrixByIndexEx(handle, nullptr, IndexOf(camera), dest);
}
void VeskCameraMatrixEx(VESK_CONNECTION handle, VESK_DEVICE device, eVeskCameraSide camera, float* dest) {
  VeskCameraMatrixByIndexEx(handle, device, IndexOf(camera), dest);
}
void VeskCameraMatrixByIndex(VESK_CONNECTION handle, uint8_t camera, float* dest) {
  VeskCameraMatrixByIndexEx(handle, nullptr, camera, dest);
}
void VeskCameraMatrixByIndexEx(VESK_CONNECTION handle, VESK_DEVICE device, uint8_t camera, float* dest) {
  // `__func__` becomes a Site here, by implicit conversion, so this function's name and this line
  // go into the trace and the log.
  Fill(__func__, handle, device, camera, dest, &VeskConnection::CameraMatrix);
}

// ---- Distortion coefficients ----

void VeskDistortionCoeffs(VESK_CONNECTION handle, eVeskCameraSide camera, float* dest) {
  // Unlike the camera matrix forms, this one opens a scope of its own, and ByIndexEx opens a
  // second one inside it: one call gives two nested traces. `__func__` has to stay outside the
  // lambda, as inside it would name the lambda's `operator()`.
  TracedVoid(__func__, [&](ApiCallScope& scope) {
    VeskDistortionCoeffsByIndexEx(handle, nullptr, IndexOf(camera), dest);
    scope.Return();
  });
}
void VeskDistortionCoeffsEx(VESK_CONNECTION handle, VESK_DEVICE device, eVeskCameraSide camera, float* dest) {
  TracedVoid(__func__, [&](ApiCallScope& scope) {
    VeskDistortionCoeffsByIndexEx(handle, device, IndexOf(camera), dest);
    scope.Return();
  });
}
void VeskDistortionCoeffsByIndex(VESK_CONNECTION handle, uint8_t camera, float* dest) {
  TracedVoid(__func__, [&](ApiCallScope& scope) {
    VeskDistortionCoeffsByIndexEx(handle, nullptr, camera, dest);
    scope.Return();
  });
}
// An exception from the connection is caught in here, so the three forms above go on to their own
// `scope.Return()` as after a success.
void VeskDistortionCoeffsByIndexEx(VESK_CONNECTION handle, VESK_DEVICE device, uint8_t camera, float* dest) {
  Fill(__func__, handle, device, camera, dest, &VeskConnection::DistortionCoeffs);
}

// ---- Extrinsic camera matrix ----

void VeskExtrinsicCameraMatrix(VESK_CONNECTION handle, eVeskCameraSide camera, float* dest) {
  VeskExtrinsicCameraMatrixByIndexEx(handle, nullptr, IndexOf(camera), dest);
}
void VeskExtrinsicCameraMatrixEx(VESK_CONNECTION handle, VESK_DEVICE device, eVeskCameraSide camera,
                                 float* dest) {
  VeskExtrinsicCameraMatrixByIndexEx(handle, device, IndexOf(camera), dest);
}
void VeskExtrinsicCameraMatrixByIndex(VESK_CONNECTION handle, uint8_t camera, float* dest) {
  VeskExtrinsicCameraMatrixByIndexEx(handle, nullptr, camera, dest);
}
void VeskExtrinsicCameraMatrixByIndexEx(VESK_CONNECTION handle, VESK_DEVICE device, uint8_t camera,
                                        float* dest) {
  // A new question of this kind needs only a member function that takes a device, a camera index
  // and a `float*`; Fill deduces the rest.
  Fill(__func__, handle, device, camera, dest, &VeskConnection::ExtrinsicCameraMatrix);
}

// ---- Scale and offset ----

void VeskScaleOffsetMatrix(VESK_CONNECTION handle, eVeskCameraSide camera, float* dest) {
  VeskScaleOffsetMatrixByIndexEx(handle, nullptr, IndexOf(camera), dest);
}
void VeskScaleOffsetMatrixEx(VESK_CONNECTION handle, VESK_DEVICE device, eVeskCameraSide camera,
                             float* dest) {
  VeskScaleOffsetMatrixByIndexEx(handle, device, IndexOf(camera), dest);
}
void VeskScaleOffsetMatrixByIndex(VESK_CONNECTION handle, uint8_t camera, float* dest) {
  VeskScaleOffsetMatrixByIndexEx(handle, nullptr, camera, dest);
}
void VeskScaleOffsetMatrixByIndexEx(VESK_CONNECTION handle, VESK_DEVICE device, uint8_t camera, float* dest) {
  Fill(__func__, handle, device, camera, dest, &VeskConnection::ScaleOffsetMatrix);
}

// ---- From pixels to rays and back ----

VESK_VECTOR VeskPixelToRectilinear(VESK_CONNECTION handle, eVeskCameraSide camera, VESK_VECTOR pixel) {
  // With Left this asks for camera 0 of a null device, with Right for camera 1.
  return VeskPixelToRectilinearByIndexEx(handle, nullptr, IndexOf(camera), pixel);
}
VESK_VECTOR VeskPixelToRectilinearEx(VESK_CONNECTION handle, VESK_DEVICE device, eVeskCameraSide camera,
                                     VESK_VECTOR pixel) {
  return VeskPixelToRectilinearByIndexEx(handle, device, IndexOf(camera), pixel);
}
VESK_VECTOR VeskPixelToRectilinearByIndex(VESK_CONNECTION handle, uint8_t camera, VESK_VECTOR pixel) {
  return VeskPixelToRectilinearByIndexEx(handle, nullptr, camera, pixel);
}
VESK_VECTOR VeskPixelToRectilinearByIndexEx(VESK_CONNECTION handle, VESK_DEVICE device, uint8_t camera,
                                            VESK_VECTOR pixel) {
  // The result carries no code. NaN in x and y with a z of 1 may mean a null handle; a vector of
  // zeros may mean an exception, which is then in the log.
  return Map(__func__, handle, device, camera, pixel, &VeskConnection::PixelToRectilinear);
}

VESK_VECTOR VeskRectilinearToPixel(VESK_CONNECTION handle, eVeskCameraSide camera, VESK_VECTOR ray) {
  return VeskRectilinearToPixelByIndexEx(handle, nullptr, IndexOf(camera), ray);
}
VESK_VECTOR VeskRectilinearToPixelEx(VESK_CONNECTION handle, VESK_DEVICE device, eVeskCameraSide camera,
                                     VESK_VECTOR ray) {
  return VeskRectilinearToPixelByIndexEx(handle, device, IndexOf(camera), ray);
}
VESK_VECTOR VeskRectilinearToPixelByIndex(VESK_CONNECTION handle, uint8_t camera, VESK_VECTOR ray) {
  return VeskRectilinearToPixelByIndexEx(handle, nullptr, camera, ray);
}
VESK_VECTOR VeskRectilinearToPixelByIndexEx(VESK_CONNECTION handle, VESK_DEVICE device, uint8_t camera,
                                            VESK_VECTOR ray) {
  // Goes the same way as PixelToRectilinear, with the same two fallbacks.
  return Map(__func__, handle, device, camera, ray, &VeskConnection::RectilinearToPixel);
}

// ---- Whole records ----

eVeskRS VeskGetRawCalibration(VESK_CONNECTION handle, const char** json) {
  return VeskGetRawCalibrationEx(handle, nullptr, json);
}

eVeskRS VeskGetRawCalibrationEx(VESK_CONNECTION handle, VESK_DEVICE device, const char** json) {
  return Traced(__func__, [&]() -> Result {
    if (!handle || !json) return eVeskRS_InvalidArgument;
    const auto connection = handle->connection;
    // There is no Answer around this call, so even an `api_exception` reaches Traced: it is logged
    // and comes out as UnknownError, not as the code it carries.
    const bool known = connection->GetRawCalibration(VeskDevice::From(device), json);
    return known ? eVeskRS_Success : eVeskRS_NotAvailable;
  });
}

eVeskRS VeskGetPointMappingSize(VESK_CONNECTION handle, uint64_t* size) {
  return Traced(__func__, [&]() -> Result {
    if (!handle) return eVeskRS_InvalidArgument;
    // The captured copy lives in the closure until Answer is done. Answer passes on the code that
    // the connection returns, or the one in an `api_exception`. Any other exception becomes
    // UnknownError right there and never reaches the log, because Guarded doesn't see it.
    return Answer([&, connection = handle->connection] { return connection->GetPointMappingSize(size); });
  });
}

eVeskRS VeskGetPointMapping(VESK_CONNECTION handle, VESK_POINT_MAPPING* buffer, uint64_t* size) {
  return Traced(__func__, [&]() -> Result {
    if (!handle) return eVeskRS_InvalidArgument;
    // `buffer` and `size` go to the connection as they came; only the handle is checked here.
    return Answer([&, connection = handle->connection] { return connection->GetPointMapping(buffer, size); });
  });
}
