#include "handlers/CaptureSettingsMessageHandler.h"

#include <Eigen/LU>
#include <cmath>
#include <stdexcept>

namespace vesk {
namespace {

/// Answers the value under its name, or the error when there is none.
template <typename T>
void answerSetting(JsonMessage& answer, const char* name, const std::optional<T>& value, const char* error) {
  if (!value) return answer.setError(error);
  answer.setPayload(Value::Hash{{name, *value}, {"device_id", DeviceIdOf(answer)}});
}

void getGain(CoreLayer& core, JsonMessage& answer) {
  answerSetting(answer, "gain", core.GetGain(DeviceIdOf(answer)), "Could not get gain.");
}

void setGain(CoreLayer& core, JsonMessage& answer) {
  const auto gain = answer.getPayload().getOr<double>("gain", 0);
  if (!core.SetGain(DeviceIdOf(answer), gain)) answer.setError("Failed to set gain");
}

void getExposure(CoreLayer& core, JsonMessage& answer) {
  answerSetting(answer, "exposure", core.GetExposure(DeviceIdOf(answer)), "Could not get exposure.");
}

void setExposure(CoreLayer& core, JsonMessage& answer) {
  const Value& payload = answer.getPayload();
  try {
    if (!core.SetExposure(DeviceIdOf(answer), payload.getOr<uint64_t>("exposure", 0),
                          payload.getOr("force", false)))
      answer.setError("Failed to set exposure");
  } catch (const std::exception& error) {
    answer.setError(std::string("Failed to set exposure: ") + error.what());
  }
}

constexpr char kNoPulseWidth[] = " LED pulse width - may have failed / may not be available for this device.";

void getPulseWidth(CoreLayer& core, JsonMessage& answer) {
  const auto width = core.GetLedPulseWidth(DeviceIdOf(answer));
  if (!width) return answer.setError(std::string("Could not get") + kNoPulseWidth);
  answer.setPayload(*width);
}

void setPulseWidth(CoreLayer& core, JsonMessage& answer) {
  const auto width = answer.getPayload().getOr<uint64_t>("width", 0);
  if (!core.SetLedPulseWidth(DeviceIdOf(answer), width))
    answer.setError(std::string("Could not set") + kNoPulseWidth);
}

void getFps(CoreLayer& core, JsonMessage& answer) {
  answerSetting(answer, "fps", core.GetFramerate(DeviceIdOf(answer)),
                "Could not get FPS - may have failed / may not be available for this device.");
}

void setFps(const CoreLayer& core, IClientLayer& clients, JsonMessage& answer) {
  const auto fps = answer.getPayload().getOr<double>("fps", 0);
  if (fps == 0)
    return answer.setError(
        "Could not set FPS - value requested may be zero / value requested may not be a number");
  try {
    const uint32_t device_id = DeviceIdOf(answer);
    if (!core.IsValidFramerate(device_id, fps) || !clients.set_frame_rate(device_id, fps))
      answer.setError("Could not set FPS - may have failed / may not be available for this device.");
  } catch (const std::exception& error) {
    answer.setError(error.what());  // the rate may hold all the same
  }
}

void setImmersed(CoreLayer& core, JsonMessage& answer) {
  if (!core.SetImmersed(DeviceIdOf(answer), answer.getPayload().getOr("is_immersed", true)))
    answer.setError("Immersed / Passthrough switch not supported for this device");
}

/// A transform from millimetres to metres: a rotation, scaled by 0.001, and any translation. The elements
/// come column by column. Throws for any other.
Eigen::Matrix4f validateDeviceTransform(const Value::Array& elements) {
  if (elements.size() != 16) throw std::runtime_error("Supplied transform did not contain 16 elements");
  Eigen::Matrix4f transform;
  for (size_t i = 0; i < elements.size(); ++i) transform(i) = elements[i].as<float>();

  constexpr double kPrecision = 1e-5;
  if (!transform.row(3).isApprox(Eigen::RowVector4f(0, 0, 0, 1), kPrecision))
    throw std::runtime_error("Supplied transform did not have {0, 0, 0, 1} in the bottom row");

  // In double, so that rounding can't cost a rotation its place within the tolerances.
  const Eigen::Matrix4d exact = transform.cast<double>();
  if (!(std::abs(exact.determinant() * 1e9 - 1) < 1e-6))
    throw std::runtime_error("Supplied transform does not scale from millimetres to metres");

  const Eigen::Matrix3d rotation = exact.topLeftCorner<3, 3>() * 1000;  // by its determinant no reflection
  if (!(rotation * rotation.transpose()).isApprox(Eigen::Matrix3d::Identity(), kPrecision))
    throw std::runtime_error("Supplied transform did not have a valid rotation matrix component");
  return transform;
}

void setDeviceTransform(CoreLayer& core, JsonMessage& answer) {
  const Value& payload = answer.getPayload();
  const Value::Array elements = payload.getArray("device_transform", {});
  const auto origin = payload.getOr<uint32_t>("transform_origin", 0);
  if (origin > static_cast<uint32_t>(CoordinateFrame::CamZero))
    return answer.setError("Falied to set device transform: tracking origin out of range");

  if (!core.SetDeviceTransform(DeviceIdOf(answer), validateDeviceTransform(elements),
                               static_cast<CoordinateFrame>(origin)))
    answer.setError("Failed to set device transform");
}

void unsetDeviceTransform(CoreLayer& core, JsonMessage& answer) {
  if (!core.UnsetDeviceTransform(DeviceIdOf(answer))) answer.setError("Failed to unset device transform");
}

void getMountCorrection(CoreLayer& core, JsonMessage& answer) {
  answer.setPayload(core.GetMountCorrection().ToValue());
}

void setMountCorrection(CoreLayer& core, JsonMessage& answer) {
  core.SetMountCorrection(MountCorrection::FromValue(answer.getPayload()));
}

void getTiltCorrection(CoreLayer& core, JsonMessage& answer) {
  answer.setPayload(Value::Hash{{"tilt_correction", core.GetMountCorrection().IsEnabled()}});
}

void setTiltCorrection(CoreLayer& core, JsonMessage& answer) {
  Value correction = answer.getPayload();
  correction.set("enabled", correction.getOr("tilt_correction", false));
  core.SetMountCorrection(MountCorrection::FromValue(correction));
}

}  // namespace

CaptureSettingsMessageHandler::CaptureSettingsMessageHandler(CoreLayer& core)
    : RequestHandler("Settings handler", core,
                     {{"GetGain", getGain},
                      {"SetGain", setGain},
                      {"GetExposure", getExposure},
                      {"SetExposure", setExposure},
                      {"GetPulseWidth", getPulseWidth},
                      {"SetPulseWidth", setPulseWidth},
                      {"GetFPS", getFps},
                      {"SetImmersed", setImmersed},
                      {"SetDeviceTransform", setDeviceTransform},
                      {"UnsetDeviceTransform", unsetDeviceTransform},
                      {"GetMountCorrection", getMountCorrection},
                      {"SetMountCorrection", setMountCorrection},
                      {"GetTiltHMDMountCorrection", getTiltCorrection},
                      {"SetTiltHMDMountCorrection", setTiltCorrection}}) {}

FrameRateHandler::FrameRateHandler(const CoreLayer& core, IClientLayer& clients)
    : RequestHandler("Frame rate handler",
                     {{"SetFPS", [&](JsonMessage& answer) { setFps(core, clients, answer); }}}) {}

}  // namespace vesk
