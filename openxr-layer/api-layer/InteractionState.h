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
  bool isDestroyed = false;  ///< the runtime mustn't be asked for it any more
};

struct Binding {
  XrAction action;
  ActionPath path;
};

/// An action with the subaction path that tells one of its users from the others: null when it has none.
struct BoundAction {
  XrAction action;
  XrActionSet actionSet;
  XrPath subactionPath;
  const HandComponent* component;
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
  void AddActionSet(XrActionSet actionSet, std::string name, uint32_t priority);
  void AddAction(XrAction action, ActionInfo info);
  /// Replaces an earlier suggestion for the profile.
  void SetSuggestedBindings(XrPath profile, std::vector<Binding> bindings);
  void AttachActionSet(XrSession session, XrActionSet actionSet);
  void AddActionSpace(XrSpace space, const ActionSpace& info);

  void DestroyAction(XrAction action);
  void DestroyActionSet(XrActionSet actionSet);
  void ForgetSpace(XrSpace space);
  void ForgetSession(XrSession session);

  std::optional<ActionInfo> FindAction(XrAction action) const;
  /// For log lines: empty when unknown.
  std::string NameOf(XrAction action) const;
  std::string NameOf(XrActionSet actionSet) const;
  std::optional<ActionSpace> FindSpace(XrSpace space) const;
  bool IsAttached(XrSession session, XrActionSet actionSet) const;
  /// Whether its set belongs to any session: its bindings can't change any more.
  bool IsAttached(XrAction action) const;

  /// In the order of the suggestion.
  std::vector<Binding> GetBindings(XrPath profile) const;
  /// Those that count after a sync of these action sets. Where several use the same input of a hand, only the
  /// most important ones get it.
  std::vector<Binding> GetBindings(XrPath profile, const std::vector<XrActiveActionSet>& active) const;
  /// Whether anything is bound to others than these users.
  bool HasOtherUsers(const std::vector<XrPath>& users) const;
  /// The attached actions of a type that a profile binds to a user.
  std::vector<BoundAction> FindActions(XrSession session, XrPath profile, XrPath user,
                                       XrActionType type) const;
  /// The subaction paths with which to ask for all that one of them means, but for these users. That can't be
  /// told apart in an action without subaction paths: it is asked for as a whole, or not at all when it has
  /// no other users.
  std::vector<XrPath> PathsWithout(const std::vector<XrPath>& users, XrAction action,
                                   XrPath subactionPath) const;

 private:
  void ForgetAction(XrAction action);
  bool HasOtherUsers(XrAction action, const std::vector<XrPath>& users) const;

  struct ActionSet {
    std::string name;
    uint32_t priority;
  };

  mutable std::mutex mutex_;  ///< guards everything below; held by the callers of the above
  std::map<XrActionSet, ActionSet> actionSets_;
  std::map<XrAction, ActionInfo> actions_;
  std::map<XrPath, std::vector<Binding>> bindings_;
  std::multimap<XrSession, XrActionSet> attached_;
  std::map<XrSpace, ActionSpace> spaces_;
};

}  // namespace Zorvalith::OpenXR
