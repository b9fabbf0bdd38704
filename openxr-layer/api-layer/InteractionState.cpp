#include "api-layer/InteractionState.h"

#include <algorithm>

#include "common/Logging.h"

namespace Zorvalith::OpenXR {
namespace {

template <typename Container, typename Condition>
void EraseIf(Container& container, Condition condition) {
  for (auto entry = container.begin(); entry != container.end();)
    entry = condition(*entry) ? container.erase(entry) : std::next(entry);
}

}  // namespace

void InteractionState::AddActionSet(XrActionSet actionSet, std::string name) {
  const std::lock_guard lock(mutex_);
  std::vector<XrAction> old;
  for (const auto& [action, info] : actions_)
    if (info.actionSet == actionSet) old.push_back(action);
  for (const XrAction action : old) ForgetAction(action);
  EraseIf(attached_, [&](const auto& entry) { return entry.second == actionSet; });
  actionSets_[actionSet] = std::move(name);
}

void InteractionState::AddAction(XrAction action, ActionInfo info) {
  const std::lock_guard lock(mutex_);
  ForgetAction(action);
  actions_[action] = std::move(info);
}

void InteractionState::ForgetAction(XrAction action) {
  actions_.erase(action);
  for (auto& [profile, bindings] : bindings_)
    EraseIf(bindings, [&](const Binding& binding) { return binding.action == action; });
  EraseIf(spaces_, [&](const auto& entry) { return entry.second.action == action; });
  if (grip_ && grip_->action == action) grip_.reset();
}

void InteractionState::SetSuggestedBindings(XrPath profile, std::vector<Binding> bindings) {
  const std::lock_guard lock(mutex_);
  bindings_[profile] = std::move(bindings);
  if (grip_ && grip_->profile == profile) grip_.reset();
}

void InteractionState::FindGripAction(XrPath profile) {
  const std::lock_guard lock(mutex_);
  if (grip_) return;
  for (const Binding& binding : bindings_[profile]) {
    const HandComponent* const component = binding.path.component;
    if (!component || component->pose != HandPoseDataType::Grip) continue;
    grip_ = Grip{profile, binding.action};
    LAYER_LOG_DEBUG("Grip Pose action cached ready to pass down to HandInteraction.");
    return;
  }
  LAYER_LOG_DEBUG("Couldn't find grip action in profile, skipping action caching...");
}

void InteractionState::AttachActionSet(XrSession session, XrActionSet actionSet) {
  const std::lock_guard lock(mutex_);
  attached_.emplace(session, actionSet);
}

void InteractionState::AddActionSpace(XrSpace space, const ActionSpace& info) {
  const std::lock_guard lock(mutex_);
  spaces_.insert_or_assign(space, info);
}

void InteractionState::ForgetSpace(XrSpace space) {
  const std::lock_guard lock(mutex_);
  spaces_.erase(space);
}

void InteractionState::ForgetSession(XrSession session) {
  const std::lock_guard lock(mutex_);
  attached_.erase(session);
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
  return found == actionSets_.end() ? "" : found->second;
}

std::optional<XrAction> InteractionState::gripAction() const {
  const std::lock_guard lock(mutex_);
  return grip_ ? std::optional(grip_->action) : std::nullopt;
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

std::vector<Binding> InteractionState::GetBindings(XrPath profile) const {
  const std::lock_guard lock(mutex_);
  const auto found = bindings_.find(profile);
  return found == bindings_.end() ? std::vector<Binding>() : found->second;
}

std::vector<ActionPath> InteractionState::GetBindings(XrPath profile, XrAction action) const {
  const std::lock_guard lock(mutex_);
  std::vector<ActionPath> paths;
  const auto found = bindings_.find(profile);
  if (found == bindings_.end()) return paths;
  for (const Binding& binding : found->second)
    if (binding.action == action) paths.push_back(binding.path);
  return paths;
}

std::vector<ActionPath> InteractionState::SelectBindings(XrPath profile, XrAction action,
                                                         XrPath subactionPath, bool nullMeansAll) const {
  std::vector<ActionPath> paths = GetBindings(profile, action);
  const std::lock_guard lock(mutex_);
  const auto info = actions_.find(action);
  if (info == actions_.end()) return {};
  const std::vector<XrPath>& declared = info->second.subactionPaths;
  if (declared.empty() || (subactionPath == XR_NULL_PATH && nullMeansAll)) return paths;

  const bool isDeclared = std::find(declared.begin(), declared.end(), subactionPath) != declared.end();
  EraseIf(paths, [&](const ActionPath& path) { return !isDeclared || path.topLevel != subactionPath; });
  return paths;
}

}  // namespace Zorvalith::OpenXR
