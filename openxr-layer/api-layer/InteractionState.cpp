/*
 * Records action sets, actions, suggested bindings, attachments and action spaces in maps keyed by
 * handle or path, and answers questions that join them. A binding names its action by handle
 * alone, so queries that need the action's details look it up and skip bindings to unknown ones.
 * Public methods lock mutex_ once; the private helpers take no lock, because locking a std::mutex
 * twice on one thread isn't allowed. Adding an action or a set first wipes what was kept under the
 * same handle value, while destroying one merely marks actions, so they can still be looked up.
 */
#include "api-layer/InteractionState.h"

#include <algorithm>

#include "common/Logging.h"

namespace Zorvalith::OpenXR {
namespace {

// Works for maps and vectors alike: erase returns the entry after the removed one, so the loop
// moves on either way. The end is read anew on each pass because erasing from a vector invalidates
// it.
template <typename Container, typename Condition>
void EraseIf(Container& container, Condition condition) {
  for (auto entry = container.begin(); entry != container.end();)
    entry = condition(*entry) ? container.erase(entry) : std::next(entry);
}

bool Contains(const std::vector<XrPath>& paths, XrPath path) {
  return std::find(paths.begin(), paths.end(), path) != paths.end();
}

}  // namespace

void InteractionState::AddActionSet(XrActionSet actionSet, std::string name, uint32_t priority) {
  const std::lock_guard lock(mutex_);
  std::vector<XrAction> old;
  // The handles are collected first: ForgetAction erases from actions_, which would invalidate the
  // iterator of this loop.
  for (const auto& [action, info] : actions_)
    if (info.actionSet == actionSet) old.push_back(action);
  for (const XrAction action : old) ForgetAction(action);
  // A new set isn't attached to a session yet. An entry left from the earlier set of that value
  // would make IsAttached answer true for it.
  EraseIf(attached_, [&](const auto& entry) { return entry.second == actionSet; });
  actionSets_[actionSet] = {std::move(name), priority};
}

void InteractionState::AddAction(XrAction action, ActionInfo info) {
  const std::lock_guard lock(mutex_);
  // Bindings and spaces have to go along with the record, or the new action would inherit those of
  // an earlier one with the same handle value.
  ForgetAction(action);
  actions_[action] = std::move(info);
}

// The caller holds mutex_. A profile keeps its entry in bindings_ even when its list becomes
// empty, which GetBindings answers in the same way as an unknown profile.
void InteractionState::ForgetAction(XrAction action) {
  actions_.erase(action);
  for (auto& [profile, bindings] : bindings_)
    EraseIf(bindings, [&](const Binding& binding) { return binding.action == action; });
  EraseIf(spaces_, [&](const auto& entry) { return entry.second.action == action; });
}

void InteractionState::SetSuggestedBindings(XrPath profile, std::vector<Binding> bindings) {
  const std::lock_guard lock(mutex_);
  bindings_[profile] = std::move(bindings);
}

void InteractionState::AttachActionSet(XrSession session, XrActionSet actionSet) {
  const std::lock_guard lock(mutex_);
  // Attaching the same pair twice leaves two equal entries. The queries only ask whether one
  // exists, and ForgetSession erases all entries of the session at once.
  attached_.emplace(session, actionSet);
}

void InteractionState::AddActionSpace(XrSpace space, const ActionSpace& info) {
  const std::lock_guard lock(mutex_);
  spaces_.insert_or_assign(space, info);
}

void InteractionState::DestroyAction(XrAction action) {
  const std::lock_guard lock(mutex_);
  // Bindings and spaces stay. FindActions passes over a marked action, while FindAction and NameOf
  // still answer for it.
  if (const auto found = actions_.find(action); found != actions_.end()) found->second.isDestroyed = true;
}

// The set's own entry in actionSets_ stays too: NameOf can still give its name, and GetBindings
// still needs its priority.
void InteractionState::DestroyActionSet(XrActionSet actionSet) {
  const std::lock_guard lock(mutex_);
  for (auto& [action, info] : actions_)
    if (info.actionSet == actionSet) info.isDestroyed = true;
}

void InteractionState::ForgetSpace(XrSpace space) {
  const std::lock_guard lock(mutex_);
  spaces_.erase(space);
}

void InteractionState::ForgetSession(XrSession session) {
  const std::lock_guard lock(mutex_);
  attached_.erase(session);
  // Spaces that the application never destroyed one by one end here with their session.
  EraseIf(spaces_, [&](const auto& entry) { return entry.second.session == session; });
}

std::optional<ActionInfo> InteractionState::FindAction(XrAction action) const {
  const std::lock_guard lock(mutex_);
  const auto found = actions_.find(action);
  return found == actions_.end() ? std::nullopt : std::optional(found->second);
}

std::string InteractionState::NameOf(XrAction action) const {
  const std::lock_guard lock(mutex_);
  const auto found = actions_.find(action);
  return found == actions_.end() ? "" : found->second.name;
}

std::string InteractionState::NameOf(XrActionSet actionSet) const {
  const std::lock_guard lock(mutex_);
  const auto found = actionSets_.find(actionSet);
  return found == actionSets_.end() ? "" : found->second.name;
}

std::optional<ActionSpace> InteractionState::FindSpace(XrSpace space) const {
  const std::lock_guard lock(mutex_);
  const auto found = spaces_.find(space);
  return found == spaces_.end() ? std::nullopt : std::optional(found->second);
}

bool InteractionState::IsAttached(XrSession session, XrActionSet actionSet) const {
  const std::lock_guard lock(mutex_);
  const auto [begin, end] = attached_.equal_range(session);
  return std::any_of(begin, end, [&](const auto& entry) { return entry.second == actionSet; });
}

bool InteractionState::IsAttached(XrAction action) const {
  const std::lock_guard lock(mutex_);
  const auto known = actions_.find(action);
  // Looks through the attachments of all sessions. An unknown action counts as not attached, and
  // its record is read only after that test.
  return known != actions_.end() && std::any_of(attached_.begin(), attached_.end(), [&](const auto& entry) {
           return entry.second == known->second.actionSet;
         });
}

std::vector<Binding> InteractionState::GetBindings(XrPath profile) const {
  const std::lock_guard lock(mutex_);
  const auto found = bindings_.find(profile);
  return found == bindings_.end() ? std::vector<Binding>() : found->second;
}

// Works in two passes: the first gathers the bindings that the active sets switch on, the second
// drops those that a higher priority displaces. Priorities can't be compared in one pass, since a
// stronger rival may come later in the suggestion.
std::vector<Binding> InteractionState::GetBindings(XrPath profile,
                                                   const std::vector<XrActiveActionSet>& active) const {
  struct Candidate {
    // Refers into bindings_, which is valid because the lock is held until the result has been
    // copied.
    const Binding& binding;
    bool isPose;  // which any number of actions can follow
    uint32_t priority;
  };
  const std::lock_guard lock(mutex_);
  std::vector<Candidate> candidates;
  const auto found = bindings_.find(profile);
  if (found == bindings_.end()) return {};
  for (const Binding& binding : found->second) {
    const auto action = actions_.find(binding.action);
    if (action == actions_.end()) continue;
    const ActionInfo& info = action->second;
    // A null subaction path activates the set for every user. Otherwise only bindings of that user
    // count: a set that is active for the left hand alone lets its left-hand bindings through and
    // holds back the right-hand ones.
    const auto isMeant = [&](const XrActiveActionSet& set) {
      return set.actionSet == info.actionSet &&
             (set.subactionPath == XR_NULL_PATH || set.subactionPath == binding.path.topLevel);
    };
    // The look-up with at() throws for an unknown set. Entries of actionSets_ are never erased, so
    // it succeeds as long as AddActionSet came before AddAction, even for a destroyed set.
    if (std::any_of(active.begin(), active.end(), isMeant))
      candidates.push_back(
          {binding, info.type == XR_ACTION_TYPE_POSE_INPUT, actionSets_.at(info.actionSet).priority});
  }

  std::vector<Binding> bindings;
  for (const Candidate& candidate : candidates) {
    // The comparison is strict, so equals share an input. With priorities 5, 5 and 2 on one
    // component of one hand, both fives stay and the two is dropped. A pose neither displaces
    // others nor is displaced, whatever its priority.
    const auto outranks = [&, &path = candidate.binding.path](const Candidate& other) {
      return !other.isPose && other.priority > candidate.priority &&
             other.binding.path.topLevel == path.topLevel && other.binding.path.component == path.component;
    };
    if (candidate.isPose || std::none_of(candidates.begin(), candidates.end(), outranks))
      bindings.push_back(candidate.binding);
  }
  return bindings;
}

bool InteractionState::HasOtherUsers(const std::vector<XrPath>& users) const {
  const std::lock_guard lock(mutex_);
  // Goes through the recorded actions rather than the bindings, so a binding to an unknown action
  // doesn't count. Destroyed actions do.
  return std::any_of(actions_.begin(), actions_.end(),
                     [&](const auto& action) { return HasOtherUsers(action.first, users); });
}

std::vector<BoundAction> InteractionState::FindActions(XrSession session, XrPath profile, XrPath user,
                                                       XrActionType type) const {
  const std::lock_guard lock(mutex_);
  std::vector<BoundAction> found;
  const auto bindings = bindings_.find(profile);
  if (bindings == bindings_.end()) return found;
  const auto [firstSet, lastSet] = attached_.equal_range(session);
  for (const auto& [action, path] : bindings->second) {
    const auto known = actions_.find(action);
    // The test for an unknown action has to come before the reads of its type and mark, which
    // dereference the iterator.
    if (path.topLevel != user || known == actions_.end() || known->second.type != type ||
        known->second.isDestroyed)
      continue;
    const bool isAttached = std::any_of(
        firstSet, lastSet, [&](const auto& entry) { return entry.second == known->second.actionSet; });
    // An action without declared subaction paths accepts any user and is reported with a null
    // path. One that declares only the left hand is skipped for the right, even if a binding names
    // it.
    const std::vector<XrPath>& declared = known->second.subactionPaths;
    if (isAttached && (declared.empty() || Contains(declared, user)))
      found.push_back(
          {action, known->second.actionSet, declared.empty() ? XR_NULL_PATH : user, path.component});
  }
  return found;
}

std::vector<XrPath> InteractionState::PathsWithout(const std::vector<XrPath>& users, XrAction action,
                                                   XrPath subactionPath) const {
  const std::lock_guard lock(mutex_);
  const auto info = actions_.find(action);
  // Null stands for all declared paths, if there are any. With left and right declared and left in
  // `users`, a null request yields right alone; with none declared, null itself stays in the list
  // and is judged as a whole below.
  std::vector<XrPath> paths = {subactionPath};
  if (subactionPath == XR_NULL_PATH && info != actions_.end() && !info->second.subactionPaths.empty())
    paths = info->second.subactionPaths;
  EraseIf(paths, [&](XrPath path) {
    return path == XR_NULL_PATH ? !HasOtherUsers(action, users) : Contains(users, path);
  });
  return paths;
}

// The caller holds mutex_. Looks at the bindings of every profile, since the question isn't tied
// to one, and returns false for an action that nothing is bound to.
bool InteractionState::HasOtherUsers(XrAction action, const std::vector<XrPath>& users) const {
  for (const auto& [profile, bindings] : bindings_)
    for (const Binding& binding : bindings)
      if (binding.action == action && !Contains(users, binding.path.topLevel)) return true;
  return false;
}

}  // namespace Zorvalith::OpenXR
