/*
 * Intercepts the OpenXR calls that create, bind, attach and destroy actions and spaces, and keeps
 * the layer's notes in actions_ in step with them. Creating calls go to the runtime first and are
 * noted only once it has accepted them; destroying calls drop the notes first and then go down.
 * Suggested bindings for a profile that the layer serves are kept here and don't reach the
 * runtime. Attaching action sets is also the moment at which hand interaction may start for the
 * session.
 */
#include <algorithm>

#include "api-layer/ZorvalithApiLayer.h"
#include "common/Config.h"
#include "common/Logging.h"
#include "common/Names.h"

namespace Zorvalith::OpenXR {
namespace {

/// Takes notes of what the runtime has accepted. Whatever goes wrong with them, the runtime's result stands:
/// the application can't undo or repeat the call.
template <typename Notes>
XrResult AfterSuccess(XrResult result, Notes&& takeNotes) {
  // After a failure the notes stay as they were, and output handles such as *actionSet aren't
  // read.
  if (XR_FAILED(result)) return result;
  try {
    takeNotes();
  } catch (...) {
    // Called for its log line alone: the code it returns is dropped, so the caller still gets the
    // runtime's result. It rethrows the exception in flight, so it belongs inside a catch block.
    ConvertExceptionToResult();
  }
  return result;
}

// Keeps the order and any duplicates of the application's array. With a count of 0 the array
// pointer isn't read and the result is empty.
std::vector<Binding> ReadBindings(const LayerInstance& instance,
                                  const XrInteractionProfileSuggestedBinding& suggestion) {
  std::vector<Binding> bindings;
  for (uint32_t i = 0; i < suggestion.countSuggestedBindings; ++i) {
    const auto& [action, path] = suggestion.suggestedBindings[i];
    bindings.push_back({action, ActionPath(instance, path, instance.PathToString(path))});
  }
  return bindings;
}

}  // namespace

XrResult ZorvalithApiLayer::CreateActionSet(XrInstance instance, const XrActionSetCreateInfo* info,
                                            XrActionSet* actionSet) {
  return Hook([&](ZorvalithApiLayer& layer) {
    return AfterSuccess(layer.instance_.next.xrCreateActionSet(instance, info, actionSet), [&] {
      // The handle exists only once the runtime has written it, so it is read in here and not
      // before the call.
      layer.actions_.AddActionSet(*actionSet, info->actionSetName, info->priority);
    });
  });
}

XrResult ZorvalithApiLayer::CreateAction(XrActionSet actionSet, const XrActionCreateInfo* info,
                                         XrAction* action) {
  return Hook([&](ZorvalithApiLayer& layer) {
    return AfterSuccess(layer.instance_.next.xrCreateAction(actionSet, info, action), [&] {
      // Without subaction paths the pointer may be null. Null plus 0 is a valid empty range, so
      // the list is then simply empty.
      const XrPath* const paths = info->subactionPaths;
      layer.actions_.AddAction(
          *action,
          {actionSet, info->actionName, info->actionType, {paths, paths + info->countSubactionPaths}});
    });
  });
}

XrResult ZorvalithApiLayer::DestroyActionSet(XrActionSet actionSet) {
  return Hook([&](ZorvalithApiLayer& layer) {
    // Before the runtime's call: once the set is destroyed, the runtime may give the same handle
    // value to a new one, whose notes a late removal would hit.
    layer.actions_.DestroyActionSet(actionSet);
    return layer.instance_.next.xrDestroyActionSet(actionSet);
  });
}

XrResult ZorvalithApiLayer::DestroyAction(XrAction action) {
  return Hook([&](ZorvalithApiLayer& layer) {
    layer.actions_.DestroyAction(action);
    return layer.instance_.next.xrDestroyAction(action);
  });
}

// The conditions differ: the MSFT profile needs only its extension, the EXT profile also needs
// feature_hand_interaction. With that setting off, suggestions for the EXT profile go to the
// runtime like those for a controller.
bool ZorvalithApiLayer::IsServedByLayer(const std::string& profile) const {
  if (profile == kMsftHandInteractionProfile) return instance_.Requested("XR_MSFT_hand_interaction");
  return profile == kExtHandInteractionProfile && instance_.Requested("XR_EXT_hand_interaction") &&
         Config::Current()->feature_hand_interaction;
}

XrResult ZorvalithApiLayer::SuggestInteractionProfileBindings(
    XrInstance instance, const XrInteractionProfileSuggestedBinding* suggestion) {
  return Hook([&](ZorvalithApiLayer& layer) {
    // The layer reads the structure itself before a runtime could check it. A null array passes
    // only together with a count of 0.
    if (!suggestion || suggestion->type != XR_TYPE_INTERACTION_PROFILE_SUGGESTED_BINDING ||
        (suggestion->countSuggestedBindings > 0 && !suggestion->suggestedBindings))
      return XR_ERROR_VALIDATION_FAILURE;
    const XrPath profilePath = suggestion->interactionProfile;
    const std::string profile = layer.instance_.PathToString(profilePath);
    LAYER_LOG_DEBUG("Suggested Bindings for Interaction Profile: {}", profile);
    for (uint32_t i = 0; i < suggestion->countSuggestedBindings; ++i) {
      const auto& [action, path] = suggestion->suggestedBindings[i];
      LAYER_LOG_DEBUG("    \"{}\": {}", layer.actions_.NameOf(action), layer.instance_.PathToString(path));
    }

    if (layer.IsServedByLayer(profile)) {
      LAYER_LOG_DEBUG("Path '{}' intercepted by API Layer and being handled.", profile);
      std::vector<Binding> bindings = ReadBindings(layer.instance_, *suggestion);
      // The runtime doesn't see this suggestion, so the layer has to enforce the rule that
      // attached actions can't be bound anew. One attached action refuses the whole suggestion,
      // and nothing of it is stored.
      if (std::any_of(bindings.begin(), bindings.end(),
                      [&](const Binding& binding) { return layer.actions_.IsAttached(binding.action); }))
        return XR_ERROR_ACTIONSETS_ALREADY_ATTACHED;
      layer.actions_.SetSuggestedBindings(profilePath, std::move(bindings));
      return XR_SUCCESS;
    }
    LAYER_LOG_DEBUG("Path '{}' passed down to be handled by runtime.....", profile);
    const XrResult result = layer.instance_.next.xrSuggestInteractionProfileBindings(instance, suggestion);
    if (XR_FAILED(result)) LAYER_LOG_ERROR("Failed to call xrSuggestInteractionProfileBindings: {}", result);
    return AfterSuccess(result, [&] {
      // Noted for the runtime's profiles as well, because HandInteraction looks up the poses,
      // buttons and haptics that are bound to the controller a hand may switch to.
      layer.actions_.SetSuggestedBindings(profilePath, ReadBindings(layer.instance_, *suggestion));
    });
  });
}

XrResult ZorvalithApiLayer::AttachSessionActionSets(XrSession session,
                                                    const XrSessionActionSetsAttachInfo* info) {
  return Hook([&](ZorvalithApiLayer& layer) {
    return AfterSuccess(layer.instance_.next.xrAttachSessionActionSets(session, info), [&] {
      for (uint32_t i = 0; i < info->countActionSets; ++i) {
        LAYER_LOG_DEBUG("Attached actionSet: {}", layer.actions_.NameOf(info->actionSets[i]));
        layer.actions_.AttachActionSet(session, info->actionSets[i]);
      }
      // Must follow the loop, as it asks actions_ which sets are attached. If building the
      // interaction throws, AfterSuccess catches that, and the application still sees its sets
      // attached, only without hand interaction.
      layer.StartHandInteraction(session);
    });
  });
}

/// Only where an attached action is bound to one of the layer's profiles. The first of them with bindings
/// decides.
void ZorvalithApiLayer::StartHandInteraction(XrSession session) {
  if (!Config::Current()->feature_hand_interaction || FindInteraction(session)) return;
  for (const char* const name : {kExtHandInteractionProfile, kMsftHandInteractionProfile}) {
    const XrPath profile = instance_.StringToPath(name);
    const std::vector<Binding> bindings = actions_.GetBindings(profile);
    if (bindings.empty()) continue;
    const bool isAttached = std::any_of(bindings.begin(), bindings.end(), [&](const Binding& binding) {
      // An action that actions_ doesn't find counts as not attached.
      const auto action = actions_.FindAction(binding.action);
      return action && actions_.IsAttached(session, action->actionSet);
    });
    if (!isAttached) return;

    LAYER_LOG_INFO("Initialising Zorvalith hand interaction as a \"{}\" profile was requested", name);
    // Built before the lock is taken, so that mutex_ isn't held while the constructor asks the
    // runtime and the providers. The lock covers just the insertion, and emplace leaves an entry
    // that the session already has.
    auto interaction = std::make_shared<HandInteraction>(instance_, actions_, providers_, session, profile);
    const std::lock_guard lock(mutex_);
    interactions_.emplace(session, std::move(interaction));
    return;
  }
}

XrResult ZorvalithApiLayer::CreateActionSpace(XrSession session, const XrActionSpaceCreateInfo* info,
                                              XrSpace* space) {
  return Hook([&](ZorvalithApiLayer& layer) {
    return AfterSuccess(layer.instance_.next.xrCreateActionSpace(session, info, space), [&] {
      // Session, action, subaction path and offset are kept with the handle, since xrLocateSpace
      // later names nothing but the space.
      layer.actions_.AddActionSpace(
          *space, {session, info->action, info->subactionPath, FromXr(info->poseInActionSpace)});
    });
  });
}

XrResult ZorvalithApiLayer::DestroySpace(XrSpace space) {
  return Hook([&](ZorvalithApiLayer& layer) {
    // Reference spaces come through here as well as action spaces, so both holders are told
    // without asking which kind this is. They forget it before the runtime can reuse the handle.
    layer.actions_.ForgetSpace(space);
    layer.providers_.ForgetSpace(space);
    return layer.instance_.next.xrDestroySpace(space);
  });
}

}  // namespace Zorvalith::OpenXR
