/*
 * Holds what the layer knows of one application instance: the functions of the next layer or the
 * runtime, looked up while the object is built, and the hints, blend mode and pending events that
 * threads share. Calls downwards go through that table, which is constant afterwards. The event
 * queue has a mutex of its own, so polling for events doesn't wait for the one that guards hints
 * and blend mode.
 */
#include "common/LayerInstance.h"

#include <algorithm>

namespace Zorvalith::OpenXR {

DispatchTable::DispatchTable(XrInstance instance, PFN_xrGetInstanceProcAddr getInstanceProcAddr) {
#define ZORVALITH_RESOLVE(name)                                                                      \
  if (XR_FAILED(getInstanceProcAddr(instance, #name, reinterpret_cast<PFN_xrVoidFunction*>(&name)))) \
    name = nullptr;
  // Expands to one lookup per listed function, with the member's own name as the text to look up.
  // A failed lookup stores null explicitly, whatever the callee may have left in the pointer.
  ZORVALITH_NEXT_FUNCTIONS(ZORVALITH_RESOLVE)
#undef ZORVALITH_RESOLVE
}

// All seven functions must be there; if a single one is null, the extension counts as absent.
bool DispatchTable::HasDebugUtils() const {
  return xrSetDebugUtilsObjectNameEXT && xrCreateDebugUtilsMessengerEXT && xrDestroyDebugUtilsMessengerEXT &&
         xrSubmitDebugUtilsMessageEXT && xrSessionBeginDebugUtilsLabelRegionEXT &&
         xrSessionEndDebugUtilsLabelRegionEXT && xrSessionInsertDebugUtilsLabelEXT;
}

RuntimeKind ClassifyRuntime(std::string_view name) {
  static constexpr std::pair<std::string_view, RuntimeKind> kKinds[] = {
      {"SteamVR", RuntimeKind::SteamVR},
      {"Oculus", RuntimeKind::Meta},
      {"Meta", RuntimeKind::Meta},
      {"Windows Mixed Reality", RuntimeKind::WindowsMixedReality},
      {"Snapdragon OpenXR", RuntimeKind::SnapdragonOpenXR},
      {"Monado", RuntimeKind::Monado},
  };
  // Matches any part of the name, with regard to case, and the first hit wins: "SteamVR/OpenXR"
  // contains "SteamVR", while "steamvr" would end as Unknown.
  for (const auto& [part, kind] : kKinds)
    if (name.find(part) != std::string_view::npos) return kind;
  return RuntimeKind::Unknown;
}

void EventQueue::Push(XrSession session) {
  const std::lock_guard lock(mutex_);
  sessions_.push_back(session);
}

std::optional<XrEventDataInteractionProfileChanged> EventQueue::Pop() {
  const std::lock_guard lock(mutex_);
  if (sessions_.empty()) return {};
  const XrSession session = sessions_.front();
  sessions_.pop_front();
  return XrEventDataInteractionProfileChanged{XR_TYPE_EVENT_DATA_INTERACTION_PROFILE_CHANGED, nullptr,
                                              session};
}

void EventQueue::Forget(XrSession session) {
  const std::lock_guard lock(mutex_);
  // Removes every entry of the session and keeps the order of the rest: A, B, A becomes B after
  // forgetting A.
  sessions_.erase(std::remove(sessions_.begin(), sessions_.end(), session), sessions_.end());
}

LayerInstance::LayerInstance(XrInstance handle, const XrApplicationInfo& application,
                             PFN_xrGetInstanceProcAddr next, std::vector<std::string> requestedExtensions)
    : handle(handle),
      application(application),
      next(handle, next),
      requestedExtensions_(std::move(requestedExtensions)) {}

bool LayerInstance::Requested(std::string_view extension) const {
  return std::find(requestedExtensions_.begin(), requestedExtensions_.end(), extension) !=
         requestedExtensions_.end();
}

XrPath LayerInstance::StringToPath(const std::string& text) const {
  XrPath path = XR_NULL_PATH;
  if (text.empty() || XR_FAILED(next.xrStringToPath(handle, text.c_str(), &path))) return XR_NULL_PATH;
  return path;
}

std::string LayerInstance::PathToString(XrPath path) const {
  uint32_t size = 0;
  if (path == XR_NULL_PATH || XR_FAILED(next.xrPathToString(handle, path, 0, &size, nullptr))) return {};
  std::string text(size, '\0');
  if (XR_FAILED(next.xrPathToString(handle, path, size, &size, text.data()))) return {};
  // The size counts the closing zero, so "/user/hand/left" gives 16 and a text of 16 characters.
  // Going through `c_str` cuts it back to 15; otherwise comparisons with ordinary strings would
  // fail.
  return text.c_str();
}

std::vector<std::string> LayerInstance::hints() const {
  // The copy is made under the lock, so the caller can go through it while another thread sets new
  // hints.
  const std::lock_guard lock(mutex_);
  return hints_;
}

void LayerInstance::SetHints(std::vector<std::string> hints) {
  const std::lock_guard lock(mutex_);
  hints_ = std::move(hints);
}

XrEnvironmentBlendMode LayerInstance::blendMode() const {
  const std::lock_guard lock(mutex_);
  return blendMode_;
}

void LayerInstance::SetBlendMode(XrEnvironmentBlendMode mode) {
  const std::lock_guard lock(mutex_);
  blendMode_ = mode;
}

}  // namespace Zorvalith::OpenXR
