#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "common/LayerInstance.h"
#include "hand-tracking/HandDataFrame.h"

namespace Zorvalith::OpenXR {

/// What an action's value can tell of a hand.
enum class HandValue { Pinch, Grasp, Ready };

/// A component of the hand-interaction profiles, like "/input/aim".
struct HandComponent {
  enum class Extension { None, HandInteraction, PalmPose };

  std::string_view path;
  std::string_view name;                 ///< for the application's user
  std::optional<HandPoseDataType> pose;  ///< of "/pose"
  std::optional<HandValue> value;        ///< of "/value" and "/click"
  Extension needs = Extension::None;
};

/// The place of an action's binding: a hand and one of its components.
struct ActionPath {
  XrPath path = XR_NULL_PATH;
  XrPath topLevel = XR_NULL_PATH;            ///< "/user/hand/left"
  const HandComponent* component = nullptr;  ///< null when a hand has no such thing

  /// Throws std::runtime_error when `text` can't be the path of a binding.
  ActionPath(const LayerInstance& instance, XrPath path, const std::string& text);
};

}  // namespace Zorvalith::OpenXR
