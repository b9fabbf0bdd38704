#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "common/PoseMath.h"
#include "hand-tracking/ActionPath.h"

namespace Zorvalith::OpenXR {

struct ActionInfo {
  XrActionSet actionSet = XR_NULL_HANDLE;
  std::string name;
  XrActionType type{};
  std::vector<XrPath> subactionPaths;
};

struct Binding {
  XrAction action;
  ActionPath path;
};

struct ActionSpace {
  XrSession session;
  XrAction action;
  XrPath subactionPath;
  Pose pose;
};

/// The layer's mirror of the application's action system: what the runtime is told, for the hands that the
/// layer serves.
///
/// Runtimes reuse handles. A new handle therefore drops all that was recorded under its value; until then the
/// records of destroyed actions stay, because their spaces can still be located. Any thread may use it.
class InteractionState {
 public:
  void AddActionSet(XrActionSet actionSet, std::string name);
  void AddAction(XrAction action, ActionInfo info);
  /// Replaces an earlier suggestion for the profile.
  void SetSuggestedBindings(XrPath profile, std::vector<Binding> bindings);
  /// Remembers the action for the pose of a controller, from bindings that the runtime serves. The first
  /// profile that has one decides.
  void FindGripAction(XrPath profile);
  void AttachActionSet(XrSession session, XrActionSet actionSet);
  void AddActionSpace(XrSpace space, const ActionSpace& info);

  void ForgetSpace(XrSpace space);
  void ForgetSession(XrSession session);

  std::optional<ActionInfo> FindAction(XrAction action) const;
  /// For log lines: empty when unknown.
  std::string NameOf(XrAction action) const;
  std::string NameOf(XrActionSet actionSet) const;
  std::optional<XrAction> gripAction() const;
  std::optional<ActionSpace> FindSpace(XrSpace space) const;
  bool IsAttached(XrSession session, XrActionSet actionSet) const;

  /// In the order of the suggestion.
  std::vector<Binding> GetBindings(XrPath profile) const;
  std::vector<ActionPath> GetBindings(XrPath profile, XrAction action) const;
  /// Those that answer for a subaction path. An action without subaction paths is answered by all of its
  /// bindings, and so is `XR_NULL_PATH` where that is allowed to mean every path.
  std::vector<ActionPath> SelectBindings(XrPath profile, XrAction action, XrPath subactionPath,
                                         bool nullMeansAll) const;

 private:
  struct Grip {
    XrPath profile;
    XrAction action;
  };

  void ForgetAction(XrAction action);

  mutable std::mutex mutex_;  ///< guards everything below
  std::map<XrActionSet, std::string> actionSets_;
  std::map<XrAction, ActionInfo> actions_;
  std::map<XrPath, std::vector<Binding>> bindings_;
  std::multimap<XrSession, XrActionSet> attached_;
  std::map<XrSpace, ActionSpace> spaces_;
  std::optional<Grip> grip_;
};

}  // namespace Zorvalith::OpenXR
