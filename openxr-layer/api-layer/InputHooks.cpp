#include <algorithm>
#include <cstring>

#include "api-layer/ZorvalithApiLayer.h"
#include "common/Logging.h"
#include "common/Names.h"

namespace Zorvalith::OpenXR {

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
    if (!interaction || !interaction->IsHand(topLevelUserPath)) return result;
    profile->interactionProfile = interaction->EffectiveProfile(topLevelUserPath);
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
    const std::vector<ActionPath> bindings = layer.actions_.SelectBindings(
        interaction->profile(), info->action, info->subactionPath, !interaction->IsAnyOnController());
    return bindings.empty() ? result : interaction->GetActionState(info->subactionPath, bindings, *state);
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
    if (result == XR_SESSION_NOT_FOCUSED) {
      interaction->Reset();
      return result;
    }
    for (const HandInteraction::Release& release : interaction->SyncActions())
      layer.StopHaptics(session, release);
    return result;
  });
}

/// A controller that was let go must not go on trembling.
void ZorvalithApiLayer::StopHaptics(XrSession session, const HandInteraction::Release& release) {
  for (const Binding& binding : actions_.GetBindings(release.profile)) {
    const auto action = actions_.FindAction(binding.action);
    if (!action || action->type != XR_ACTION_TYPE_VIBRATION_OUTPUT) continue;
    auto info = NewRecord<XrHapticActionInfo>(XR_TYPE_HAPTIC_ACTION_INFO);
    info.action = binding.action;
    info.subactionPath = binding.path.topLevel;
    if (const XrResult result = instance_.next.xrStopHapticFeedback(session, &info); XR_FAILED(result))
      LAYER_LOG_ERROR("Stopping haptics for path action {} on top-level path {} failed: {}", action->name,
                      instance_.PathToString(binding.path.topLevel), result);
  }
}

XrResult ZorvalithApiLayer::LocateSpace(XrSpace space, XrSpace baseSpace, XrTime time,
                                        XrSpaceLocation* location) {
  return Hook([&](ZorvalithApiLayer& layer) {
    const auto runtimeAnswer = [&] {
      return layer.instance_.next.xrLocateSpace(space, baseSpace, time, location);
    };
    const auto info = layer.actions_.FindSpace(space);
    const auto interaction = info ? layer.FindInteraction(info->session) : nullptr;
    if (!interaction || time <= 0) return runtimeAnswer();

    const XrPath hand = info->subactionPath;
    const XrPath profile =
        hand == XR_NULL_PATH ? interaction->profile() : interaction->EffectiveProfile(hand);
    if (profile == XR_NULL_PATH) {
      LAYER_LOG_WARN(
          "Current interaction profile returned is XR_NULL_PATH, Falling back to runtime response....");
      return runtimeAnswer();
    }
    const std::vector<ActionPath> bindings = layer.actions_.GetBindings(profile, info->action);
    const auto binding = std::find_if(bindings.begin(), bindings.end(), [&](const ActionPath& path) {
      return hand == XR_NULL_PATH || path.topLevel == hand;
    });
    if (binding == bindings.end()) return runtimeAnswer();
    return interaction->LocateActionSpace(space, baseSpace, time, *binding, info->pose, *location);
  });
}

XrResult ZorvalithApiLayer::EnumerateBoundSourcesForAction(XrSession session,
                                                           const XrBoundSourcesForActionEnumerateInfo* info,
                                                           uint32_t capacity, uint32_t* count,
                                                           XrPath* sources) {
  return Hook([&](ZorvalithApiLayer& layer) {
    const auto interaction = layer.FindInteraction(session);
    const auto action = interaction ? layer.actions_.FindAction(info->action) : std::nullopt;
    if (!action)
      return layer.instance_.next.xrEnumerateBoundSourcesForAction(session, info, capacity, count, sources);
    if (!layer.actions_.IsAttached(session, action->actionSet)) return XR_ERROR_ACTIONSET_NOT_ATTACHED;

    const std::vector<ActionPath> bindings = layer.actions_.GetBindings(interaction->profile(), info->action);
    *count = static_cast<uint32_t>(bindings.size());
    if (capacity == 0) return XR_SUCCESS;
    if (capacity < *count) return XR_ERROR_SIZE_INSUFFICIENT;
    for (const ActionPath& binding : bindings) *sources++ = binding.path;
    return XR_SUCCESS;
  });
}

XrResult ZorvalithApiLayer::GetInputSourceLocalizedName(XrSession session,
                                                        const XrInputSourceLocalizedNameGetInfo* info,
                                                        uint32_t capacity, uint32_t* count, char* buffer) {
  return Hook([&](ZorvalithApiLayer& layer) {
    const LayerInstance& instance = layer.instance_;
    const auto runtimeAnswer = [&] {
      return instance.next.xrGetInputSourceLocalizedName(session, info, capacity, count, buffer);
    };
    const auto interaction = layer.FindInteraction(session);
    const std::string path = interaction ? instance.PathToString(info->sourcePath) : "";
    if (path.empty()) return runtimeAnswer();
    const ActionPath source(instance, info->sourcePath, path);
    if (!interaction->IsHand(source.topLevel)) return runtimeAnswer();

    const std::string name = interaction->GetLocalizedName(source, info->whichComponents);
    *count = static_cast<uint32_t>(name.size() + 1);
    if (capacity == 0) return XR_SUCCESS;
    if (capacity < *count) return XR_ERROR_SIZE_INSUFFICIENT;
    std::memcpy(buffer, name.c_str(), *count);
    return XR_SUCCESS;
  });
}

XrResult ZorvalithApiLayer::ApplyHapticFeedback(XrSession session, const XrHapticActionInfo* info,
                                                const XrHapticBaseHeader* feedback) {
  return Hook([&](ZorvalithApiLayer& layer) {
    const DispatchTable& next = layer.instance_.next;
    const auto interaction = layer.FindInteraction(session);
    const auto isBareHand = [&](XrPath path) {
      return interaction->IsHand(path) && !interaction->IsOnController(path);
    };
    if (!interaction || interaction->AreBothOnController())
      return next.xrApplyHapticFeedback(session, info, feedback);

    XrResult result = next.xrStopHapticFeedback(session, info);
    if (XR_FAILED(result)) return result;
    if (info->subactionPath != XR_NULL_PATH)
      return isBareHand(info->subactionPath) ? result : next.xrApplyHapticFeedback(session, info, feedback);

    const auto action = layer.actions_.FindAction(info->action);
    for (const XrPath path : action ? action->subactionPaths : std::vector<XrPath>()) {
      if (isBareHand(path)) continue;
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
