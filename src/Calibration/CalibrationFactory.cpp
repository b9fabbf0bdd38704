/*
 * Picks a camera model by looking for the marks of each known form in a fixed order: grid cameras,
 * the names fisheye and vesk, and last a KbRad4 name on the first camera. A grid that can't be
 * built doesn't end the search, which goes on to the later forms. The way back to JSON asks a grid
 * for its fuller form and other models for their plain one.
 */
#include "Calibration/CalibrationFactory.h"

#include <cstdio>
#include <stdexcept>

#include "Calibration/FisheyeCalibration.h"
#include "Calibration/ForwardDistortionGrid.h"
#include "Calibration/KbRad4.h"
#include "Calibration/VeskCalibration.h"
#include "utility/Json.h"

namespace vesk {
namespace {

/// In one piece, and without a care for whether anybody reads it.
void print(const Value& json) {
  const std::string text = "Load Calibration from json:\n " + WriteJson(json, {false, true});
  std::fwrite(text.data(), 1, text.size(), stdout);
}

// One grid camera is enough, but an element that isn't a hash gives false if it stands before that
// camera.
bool describesGrid(const Value& json) {
  const Value* cameras = json.find("intrinsics");
  if (!cameras || !cameras->is<Value::Array>()) return false;
  for (const Value& camera : cameras->asArray()) {
    if (!camera.is<Value::Hash>()) return false;
    if (camera.get("distortionModel").ToString() == "GRID_INVERSE") return true;
  }
  return false;
}

bool describesKbRad4(const Value& json) {
  const Value* cameras = json.find("cameras");
  if (!cameras || !cameras->is<Value::Array>() || cameras->size() == 0) return false;
  return (*cameras)[0].get("calibration").get("name").ToString() == "QM_kb_rad4";
}

/// Empty when the model can't read the JSON.
template <class Model, class... Args>
std::shared_ptr<Calibration> tryModel(float width, float height, const Value& json, const Args&... args) {
  try {
    return std::make_shared<Model>(width, height, json, args...);
  } catch (const std::exception&) {
    return nullptr;
  }
}

}  // namespace

std::shared_ptr<Calibration> calib_from_json(const Value& json, int width, int height) {
  print(json);
  if (!json.is<Value::Hash>()) throw std::runtime_error("Value is not a hash");

  const auto w = static_cast<float>(width);
  const auto h = static_cast<float>(height);
  if (describesGrid(json)) {
    // Read outside tryModel, so what this throws reaches the caller, while a failure in the grid's
    // constructor only moves on to the names below.
    const std::optional<Matrix4> legacy_transform = qm::KbRad4::ReadLegacyTransform(json);
    if (auto grid = tryModel<qm::ForwardDistortionGrid>(w, h, json, false, legacy_transform)) return grid;
  }

  const std::string name = json.get("name").ToString();
  if (name == "fisheye") return std::make_shared<FisheyeCalibration>(width, height, json);
  if (name == "vesk") return std::make_shared<VeskCalibration>(w, h, json);

  return describesKbRad4(json) ? tryModel<qm::KbRad4>(w, h, json) : nullptr;
}

Value calib_to_json(const Calibration& calibration) {
  // The cast of a pointer gives null for other models, where a cast of the reference would throw.
  const auto* grid = dynamic_cast<const qm::ForwardDistortionGrid*>(&calibration);
  return grid ? grid->to_complete_json() : calibration.to_json();
}

}  // namespace vesk
