/*
 * Keeps the user's transform file in memory as JSON values and converts an entry to a matrix only
 * when it is asked for. The constructor fills `entries_`, `get`, `set` and `unset` work on that
 * copy under the mutex, and `save` carries the named keys over into the file's content.
 */
#include "Capture/custom_device_transforms/CustomDeviceTransforms.h"

#include <algorithm>
#include <fstream>
#include <functional>
#include <utility>

#include "config/SettingsFile.h"
#include "log/Log.h"
#include "resource_manager/ResourceManager.h"
#include "utility/Json.h"

namespace qm {
CustomDeviceTransforms::CustomDeviceTransforms()
    : path_(vesk::ResourceManager::UserAccessibleDirectory() + "/custom_device_transforms.json") {
  std::ifstream file(path_);
  // No file means that no transform was stored yet, so this isn't logged.
  if (!file) return;
  const vesk::Value content = vesk::ReadJsonFile(std::move(file));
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

  // Entries are checked here rather than on loading, so a malformed one spoils only its own key.
  if (!entry->second.is<vesk::Value::Array>() || entry->second.size() != 16) {
    VESK_LOG_ERROR(console, "Invalid device transform: Did not contain 16 elements.");
    return std::nullopt;
  }
  Eigen::Matrix4f transform;
  const auto& numbers = entry->second.asArray();
  // Eigen stores the matrix column by column and `set` writes it in the same order, so elements 12
  // to 14 of the array are the translation.
  std::transform(numbers.begin(), numbers.end(), transform.data(), std::mem_fn(&vesk::Value::as<float>));
  return transform;
}

void CustomDeviceTransforms::set(const std::string& key, const Eigen::Matrix4f& transform) {
  const std::lock_guard lock(mutex_);
  entries_[key] = vesk::Value::Array(transform.data(), transform.data() + transform.size());
  VESK_LOG_INFO(console, "Set custom device transform");
}

void CustomDeviceTransforms::unset(const std::string& key) {
  const std::lock_guard lock(mutex_);
  entries_.erase(key);
}

void CustomDeviceTransforms::save(const std::vector<std::string>& keys) const {
  vesk::UpdateSettingsFile(path_, [&](vesk::Value::Hash& file) {
    const std::lock_guard lock(mutex_);
    for (const std::string& key : keys) {
      // A key that `unset` removed is erased here and not inserted again; keys that aren't named
      // keep what the file has.
      file.erase(key);
      if (const auto entry = entries_.find(key); entry != entries_.end()) file.insert(*entry);
    }
  });
}

void CustomDeviceTransforms::logJSON() const {
  const std::lock_guard lock(mutex_);
  VESK_LOG_INFO(console, "{}", vesk::WriteJson(entries_));
}

}  // namespace qm
