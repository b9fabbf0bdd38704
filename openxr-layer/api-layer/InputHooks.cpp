#include <algorithm>
#include <string_view>

#include "api-layer/ZorvalithApiLayer.h"
#include "common/Logging.h"
#include "common/Names.h"

namespace Zorvalith::OpenXR {
namespace {

/// Hands out a list the way that OpenXR does: its length first.
template <typename List, typename Element>
XrResult HandOut(const List& list, uint32_t capacity, uint32_t* count, Element* elements) {
  *count = static_cast<uint32_t>(list.size());
  if (capacity == 0) return XR_SUCCESS;
  if (capacity < *count) return XR_ERROR_SIZE_INSUFFICIENT;
  std::copy(list.begin(), list.end(), elements);
  return XR_SUCCESS;
}

}  // namespace

std::shared_ptr<HandInteraction> ZorvalithApiLayer::FindInteraction(XrSession session) {
  const std::shared_lock lock(mutex_);
  const auto found = interactions_.find(session);
  return found == interactions_.end() ? nullptr : found->second;
}

XrResult ZorvalithApiLayer::GetCurrentInteractionProfile(XrSession session, XrPath topLevelUserPath,
                                                         XrInteractionProfileState* profile) {
  return Hook([&](ZorvalithApiLayer& layer) {
    const LayerInstance& instance = layer.instance_;
    const XrResult result = instance.next.xrGetCurrentInteractionProfile(session, topLevelUserPath, profile);
    if (XR_FAILED(result)) return result;
    LAYER_LOG_DEBUG(
        "Runtime interaction profile for {} is {}", instance.PathToString(topLevelUserPath),
        profile->interactionProfile ? instance.PathToString(profile->interactionProfile) : "NULL");

    const auto interaction = layer.FindInteraction(session);
    const auto ours = interaction ? interaction->FindProfile(topLevelUserPath) : std::nullopt;
    if (!ours) return result;
    profile->interactionProfile = *ours;
    LAYER_LOG_DEBUG("Overriding interaction profile for {} to be {}", instance.PathToString(topLevelUserPath),
                    instance.PathToString(profile->interactionProfile));
    return XR_SUCCESS;
  });
}

template <typename State, typename Function>
XrResult ZorvalithApiLayer::GetActionState(Function DispatchTable::*next, XrSession session,
                                           const XrActionStateGetInfo* info, State* state) {
  return Hook([&](ZorvalithApiLayer& layer) {
    const XrResult result = (layer.instance_.next.*next)(session, info, state);
    const auto interaction = layer.FindInteraction(session);
    if (XR_FAILED(result) || !interaction) return result;
    const XrResult own = interaction->GetActionState(*info, *state);
    return XR_FAILED(own) ? own : result;
  });
}

XrResult ZorvalithApiLayer::GetActionStateBoolean(XrSession session, const XrActionStateGetInfo* info,
                                                  XrActionStateBoolean* state) {
  return GetActionState(&DispatchTable::xrGetActionStateBoolean, session, info, state);
}

XrResult ZorvalithApiLayer::GetActionStateFloat(XrSession session, const XrActionStateGetInfo* info,
                                                XrActionStateFloat* state) {
  return GetActionState(&DispatchTable::xrGetActionStateFloat, session, info, state);
}

XrResult ZorvalithApiLayer::GetActionStatePose(XrSession session, const XrActionStateGetInfo* info,
                                               XrActionStatePose* state) {
  return GetActionState(&DispatchTable::xrGetActionStatePose, session, info, state);
}

XrResult ZorvalithApiLayer::SyncActions(XrSession session, const XrActionsSyncInfo* info) {
  return Hook([&](ZorvalithApiLayer& layer) {
    const XrResult result = layer.instance_.next.xrSyncActions(session, info);
    const auto interaction = layer.FindInteraction(session);
    if (XR_FAILED(result) || !interaction) return result;
    if (result == XR_SESSION_NOT_FOCUSED)
      interaction->Reset();
    else
      interaction->SyncActions(
          {info->activeActionSets, info->activeActionSets + info->countActiveActionSets});
    return result;
  });
}

XrResult ZorvalithApiLayer::LocateSpace(XrSpace space, XrSpace baseSpace, XrTime time,
                                        XrSpaceLocation* location) {
  return Hook([&](ZorvalithApiLayer& layer) {
    const auto info = location && time > 0 ? layer.actions_.FindSpace(space) : std::nullopt;
    const auto interaction = info ? layer.FindInteraction(info->session) : nullptr;
    const auto pose = interaction ? interaction->FindPose(info->action, info->subactionPath) : std::nullopt;
    return pose ? interaction->Locate(*pose, baseSpace, time, info->pose, *location)
                : layer.instance_.next.xrLocateSpace(space, baseSpace, time, location);
  });
}

/// Each hand's sources come from whoever serves it.
XrResult ZorvalithApiLayer::EnumerateBoundSourcesForAction(XrSession session,
                                                           const XrBoundSourcesForActionEnumerateInfo* info,
                                                           uint32_t capacity, uint32_t* count,
                                                           XrPath* sources) {
  return Hook([&](ZorvalithApiLayer& layer) {
    const auto enumerate = layer.instance_.next.xrEnumerateBoundSourcesForAction;
    const auto interaction = info && count ? layer.FindInteraction(session) : nullptr;
    const std::vector<ActionPath> own =
        interaction ? interaction->FindBindings(info->action) : std::vector<ActionPath>();
    if (own.empty()) return enumerate(session, info, capacity, count, sources);

    std::vector<XrPath> all(8);
    uint32_t found = 0;
    XrResult result = enumerate(session, info, static_cast<uint32_t>(all.size()), &found, all.data());
    while (result == XR_ERROR_SIZE_INSUFFICIENT && found > all.size()) {
      all.resize(found);
      result = enumerate(session, info, found, &found, all.data());
    }
    if (XR_FAILED(result)) return result;
    all.resize(found);

    const auto isReplaced = [&](XrPath source) {
      const ActionPath path(layer.instance_, source, layer.instance_.PathToString(source));
      return std::any_of(own.begin(), own.end(),
                         [&](const ActionPath& binding) { return binding.topLevel == path.topLevel; });
    };
    all.erase(std::remove_if(all.begin(), all.end(), isReplaced), all.end());
    for (const ActionPath& binding : own) all.push_back(binding.path);
    return HandOut(all, capacity, count, sources);
  });
}

XrResult ZorvalithApiLayer::GetInputSourceLocalizedName(XrSession session,
                                                        const XrInputSourceLocalizedNameGetInfo* info,
                                                        uint32_t capacity, uint32_t* count, char* buffer) {
  return Hook([&](ZorvalithApiLayer& layer) {
    const auto interaction = info && count ? layer.FindInteraction(session) : nullptr;
    const auto name =
        interaction ? interaction->FindName(info->sourcePath, info->whichComponents) : std::nullopt;
    if (!name)
      return layer.instance_.next.xrGetInputSourceLocalizedName(session, info, capacity, count, buffer);
    return HandOut(std::string_view(name->c_str(), name->size() + 1), capacity, count, buffer);
  });
}

/// Only controllers that are held vibrate.
XrResult ZorvalithApiLayer::ApplyHapticFeedback(XrSession session, const XrHapticActionInfo* info,
                                                const XrHapticBaseHeader* feedback) {
  return Hook([&](ZorvalithApiLayer& layer) {
    const DispatchTable& next = layer.instance_.next;
    const auto interaction = info ? layer.FindInteraction(session) : nullptr;
    const std::vector<XrPath> bare = interaction ? interaction->BareHands() : std::vector<XrPath>();
    if (bare.empty()) return next.xrApplyHapticFeedback(session, info, feedback);

    XrResult result = next.xrStopHapticFeedback(session, info);
    if (XR_FAILED(result)) return result;
    for (const XrPath path : layer.actions_.PathsWithout(bare, info->action, info->subactionPath)) {
      XrHapticActionInfo one = *info;
      one.subactionPath = path;
      result = next.xrApplyHapticFeedback(session, &one, feedback);
      if (XR_SUCCEEDED(result)) continue;
      LAYER_LOG_WARN("Sub call to xrApplyHapticFeedback failed: {}", result);
      next.xrStopHapticFeedback(session, info);
      return result;
    }
    return result;
  });
}

}  // namespace Zorvalith::OpenXR
