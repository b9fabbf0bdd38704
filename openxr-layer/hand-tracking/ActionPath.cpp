/*
 * Splits the text of a binding into its top-level user path and its component, and looks the
 * component up in a fixed table. The component stays null, without an error, when the top level
 * isn't a hand, when no entry fits the rest or when the entry's extension wasn't requested. Text
 * that can't belong to a binding is logged and throws instead. The pointer handed out refers to
 * the static table, so nobody has to free it.
 */
#include "hand-tracking/ActionPath.h"

#include <fmt/format.h>

#include <algorithm>
#include <stdexcept>

#include "common/Logging.h"

namespace Zorvalith::OpenXR {
namespace {

using Extension = HandComponent::Extension;
using PoseType = HandPoseDataType;

// One path may begin another, as /input/pinch_ext does /input/pinch_ext/ready_ext. Matches tells
// them apart by what follows, so the order of the entries doesn't matter.
const HandComponent kComponents[] = {
    {"/input/aim", "Aim", PoseType::Aim, {}},
    {"/input/grip", "Grip", PoseType::Grip, {}},
    {"/input/select", "Select", {}, HandValue::Pinch},
    {"/input/squeeze", "Squeeze", {}, HandValue::Grasp},
    {"/input/pinch_ext", "Pinch", PoseType::Pinch, HandValue::Pinch, Extension::HandInteraction},
    {"/input/poke_ext", "Poke", PoseType::Poke, {}, Extension::HandInteraction},
    {"/input/pinch_ext/ready_ext", "Pinch Ready", {}, HandValue::Ready, Extension::HandInteraction},
    {"/input/aim_activate_ext", "Aim Activate", {}, HandValue::Pinch, Extension::HandInteraction},
    {"/input/aim_activate_ext/ready_ext",
     "Aim Activate Ready",
     {},
     HandValue::Ready,
     Extension::HandInteraction},
    {"/input/grasp_ext", "Grasp", {}, HandValue::Grasp, Extension::HandInteraction},
    {"/input/grasp_ext/ready_ext", "Grasp Ready", {}, HandValue::Ready, Extension::HandInteraction},
    {"/input/palm_ext", "Palm", PoseType::Palm, {}, Extension::PalmPose},
};

bool IsEnabled(const LayerInstance& instance, Extension extension) {
  switch (extension) {
    case Extension::HandInteraction:
      return instance.Requested("XR_EXT_hand_interaction");
    case Extension::PalmPose:
      return instance.Requested("XR_EXT_palm_pose");
    default:
      return true;
  }
}

// For the Pinch entry, "/input/pinch_ext/value" leaves "/value" and fits, while
// "/input/pinch_ext/ready_ext" leaves "/ready_ext" and doesn't. A Ready entry fits only by its
// bare path.
bool Matches(const HandComponent& component, std::string_view path) {
  if (path.substr(0, component.path.size()) != component.path) return false;
  const std::string_view rest = path.substr(component.path.size());
  return rest.empty() || (component.pose && rest == "/pose") ||
         (component.value && component.value != HandValue::Ready && (rest == "/value" || rest == "/click"));
}

const HandComponent* FindComponent(const LayerInstance& instance, std::string_view path) {
  for (const HandComponent& component : kComponents)
    if (Matches(component, path) && IsEnabled(instance, component.needs)) return &component;
  return nullptr;
}

[[noreturn]] void Refuse(std::string message) {
  LAYER_LOG_CRITICAL("{}", message);
  throw std::runtime_error(message);
}

/// Where "/user/hand/left" ends and "/input/aim/pose" begins.
size_t SplitAt(const std::string& text) {
  constexpr std::string_view kUser = "/user/";
  if (text.rfind("/interaction_profiles/", 0) == 0)
    Refuse(fmt::format("ActionPath was constructed with an interaction profile path: {}", text));
  const bool hasUser = text.rfind(kUser, 0) == 0;
  const size_t start = hasUser ? kUser.size() : 0;
  // A missing part gives npos, which text.size() caps: "/user/hand/left/input/aim/pose" splits at
  // 15, and so does the bare "/user/hand/left", with nothing left for the component.
  const size_t split = std::min({text.find("/input/", start), text.find("/output/", start), text.size()});
  // Without a user part, the text must start with the component itself, so that the split is 0.
  if (text.empty() || (!hasUser && split != 0)) Refuse(fmt::format("ActionPath was not valid: {}", text));
  return split;
}

}  // namespace

ActionPath::ActionPath(const LayerInstance& instance, XrPath path, const std::string& text) : path(path) {
  const size_t split = SplitAt(text);
  const std::string user = text.substr(0, split);
  topLevel = instance.StringToPath(user);
  if (user == "/user/hand/left" || user == "/user/hand/right")
    component = FindComponent(instance, std::string_view(text).substr(split));
}

}  // namespace Zorvalith::OpenXR
