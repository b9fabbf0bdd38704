#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace vesk {

/// One property that a camera offers and a model or a client hint may choose.
template <typename T>
struct SelectionAttribute {
  std::vector<T> options;
  std::optional<T> value;
  /// Set once a hint has fixed `value`: the first hint wins.
  bool locked = false;
};

struct Resolution {
  int32_t width = 0;
  int32_t height = 0;

  friend bool operator==(const Resolution& a, const Resolution& b) {
    return a.width == b.width && a.height == b.height;
  }
  friend bool operator!=(const Resolution& a, const Resolution& b) { return !(a == b); }
};

/// What a camera can do, and what the model selection has chosen of it. The camera fills it
/// (`CaptureDevice::get_selection_attributes`), the hints narrow it, the camera applies it.
struct SelectionAttributes {
  SelectionAttribute<double> framerate;
  SelectionAttribute<bool> frameSubtraction;
  SelectionAttribute<Resolution> resolution;
  SelectionAttribute<int32_t> cameraCount;
  /// True: the application is immersive; false: it shows the cameras' view.
  SelectionAttribute<bool> appImmersive;
  SelectionAttribute<std::string> processor;
  SelectionAttribute<bool> ambient;
};

/// Fixes an attribute to one of its options. False when it is no option or another value is already fixed.
template <typename T>
bool trySet(SelectionAttribute<T>& attribute, const T& candidate) {
  const auto& options = attribute.options;
  if (std::find(options.begin(), options.end(), candidate) == options.end()) return false;
  if (attribute.locked) return attribute.value == candidate;

  attribute.value = candidate;
  attribute.locked = true;
  return true;
}

}  // namespace vesk
