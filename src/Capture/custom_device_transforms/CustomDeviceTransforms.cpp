#include "Capture/custom_device_transforms/CustomDeviceTransforms.h"

#include <algorithm>
#include <fstream>
#include <functional>

#include "config/SettingsFile.h"
#include "log/Log.h"
#include "resource_manager/ResourceManager.h"
#include "utility/Json.h"

namespace qm {
namespace {

/// A matrix must come back from the file as it was.
constexpr vesk::JsonFormat kExactJson{true, false, true};

}  // namespace

CustomDeviceTransforms::CustomDeviceTransforms()
    : path_(vesk::ResourceManager::UserAccessibleDirectory() + "/custom_device_transforms.json") {
  std::ifstream file(path_);
  if (!file) return;
  vesk::Value content;
  ReadJson(file, content);
  if (content.is<vesk::Value::Hash>()) {
    entries_ = content.getHash();
  } else {
    VESK_LOG_ERROR(console, "{} is no JSON object, its device transforms are ignored", path_.string());
  }
}

std::optional<Eigen::Matrix4f> CustomDeviceTransforms::get(const std::string& key) const {
  const std::lock_guard lock(mutex_);
  const auto entry = entries_.find(key);
  if (entry == entries_.end()) return std::nullopt;

  if (!entry->second.is<vesk::Value::Array>() || entry->second.size() != 16) {
    VESK_LOG_ERROR(console, "Invalid device transform: Did not contain 16 elements.");
    return std::nullopt;
  }
  Eigen::Matrix4f transform;
  const auto& numbers = entry->second.asArray();
  std::transform(numbers.begin(), numbers.end(), transform.data(), std::mem_fn(&vesk::Value::as<float>));
  return transform;
}

void CustomDeviceTransforms::set(const std::string& key, const Eigen::Matrix4f& transform) {
  const vesk::Value numbers = vesk::Value::Array(transform.data(), transform.data() + transform.size());
  {
    const std::lock_guard lock(mutex_);
    entries_[key] = numbers;
  }
  VESK_LOG_INFO(console, "Set custom device transform");
  vesk::UpdateSettingsFile(
      path_, [&](vesk::Value::Hash& entries) { entries[key] = numbers; }, kExactJson);
}

void CustomDeviceTransforms::unset(const std::string& key) {
  {
    const std::lock_guard lock(mutex_);
    if (entries_.count(key) == 0) return;
  }
  vesk::UpdateSettingsFile(
      path_, [&](vesk::Value::Hash& entries) { entries.erase(key); }, kExactJson);
  const std::lock_guard lock(mutex_);
  entries_.erase(key);
}

void CustomDeviceTransforms::logJSON() const {
  const std::lock_guard lock(mutex_);
  VESK_LOG_INFO(console, "{}", vesk::WriteJson(entries_));
}

}  // namespace qm
