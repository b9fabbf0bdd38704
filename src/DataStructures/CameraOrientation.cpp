/*
 * Turns a camera orientation into text and back. Reading accepts several spellings for the two
 * fixed orientations, writing uses one for each, and the three names it writes are read back as
 * the same values.
 */
#include "DataStructures/CameraOrientation.h"

#include <algorithm>
#include <locale>
#include <stdexcept>

namespace vesk {

CameraOrientation CameraOrientationFromString(const std::string& text) {
  std::string name = text;
  const auto blank = [](char letter) { return std::isspace(letter, std::locale::classic()); };
  // `remove_if` only moves the kept letters to the front, and `erase` cuts off what is left behind
  // them. "fixed normal" becomes "fixednormal", so the list below needs that spelling too.
  name.erase(std::remove_if(name.begin(), name.end(), blank), name.end());

  const auto is_one_of = [&name](std::initializer_list<const char*> names) {
    return std::find(names.begin(), names.end(), name) != names.end();
  };
  if (name == "automatic") return CameraOrientation::Automatic;
  if (is_one_of({"fixednormal", "fixed-normal", "normal", "default"})) return CameraOrientation::FixedNormal;
  if (is_one_of({"fixedinverted", "fixed-inverted", "inverted", "reversed"}))
    return CameraOrientation::FixedInverted;
  throw std::runtime_error("Could not create Camera Orientation from: " + name);
}

std::string CameraOrientationToString(CameraOrientation orientation) {
  switch (orientation) {
    case CameraOrientation::Automatic:
      return "automatic";
    case CameraOrientation::FixedNormal:
      return "fixed-normal";
    case CameraOrientation::FixedInverted:
      return "fixed-inverted";
  }
  // Reached by a number cast to the enum without being one of its values: 7 gives "Unsupported:
  // 7", which the reader above refuses.
  return "Unsupported: " + std::to_string(static_cast<std::int32_t>(orientation));
}

}  // namespace vesk
