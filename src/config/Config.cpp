/*
 * Merges a settings file with the keys that this process has claimed, using one helper for both
 * directions. Loading lays those keys over what the file says; saving lays them over what the file
 * holds at that moment, and the merged result becomes the content in memory. Disk work runs under
 * `file_mutex_`, with `mutex_` taken inside it just for the copying. Two counters, of changes made
 * and changes written, tell whether a save is due.
 */
#include "config/Config.h"

#include <cerrno>
#include <cstring>
#include <fstream>
#include <utility>

#include "config/SettingsFile.h"
#include "log/Log.h"
#include "resource_manager/ResourceManager.h"
#include "utility/Json.h"

namespace vesk {

Config& Config::Get() {
  static Config& config =
      *new Config(ResourceManager::HandTrackerConfigPath());  // for threads at the very end
  return config;
}

const Config& Config::Reread() {
  Get().load();
  return Get();
}

Config::Config(std::filesystem::path path) : path_(std::move(path)) { load(); }

void Config::load() {
  const std::lock_guard writer(file_mutex_);
  std::ifstream file(path_);
  if (!file && errno != ENOENT)
    VESK_LOG_WARN(console, "{} can't be read: {}", path_.string(), std::strerror(errno));
  Value content = file ? ReadJsonFile(std::move(file)) : Value::Hash();
  VESK_LOG_DEBUG(console, "loaded config {}", WriteJson(content, kIndentedJson));
  if (content.is<Value::Hash>()) return adopt(std::move(content.asHash()));
  VESK_LOG_WARN(console, "{} is no JSON object and is ignored", path_.string());
}

void Config::logIgnored(const char* key, const char* needed) {
  VESK_LOG_ERROR(console, "Ignoring \"{}\", which must be {}", key, needed);
}

void Config::copyOwn(Value::Hash& file) const {
  for (const std::string& key : own_) {
    if (const Value* value = root_.find(key))
      file[key] = *value;
    else
      file.erase(key);
  }
}

/// Takes over the file's content, but for what is the store's own.
void Config::adopt(Value::Hash file) {
  const std::lock_guard lock(mutex_);
  copyOwn(file);
  root_ = std::move(file);
}

void Config::save() {
  if (path_.empty()) return;
  const std::lock_guard writer(file_mutex_);
  uint64_t written = 0;
  Value content = UpdateSettingsFile(path_, [&](Value::Hash& file) {
    const std::lock_guard lock(mutex_);
    copyOwn(file);
    // Counted under the same lock as the copy: when a `set` arrives while the file is written and
    // raises `changes_` from 3 to 4, `saved_` becomes 3 and the store stays dirty.
    written = changes_;
  });
  VESK_LOG_DEBUG(console, "config {}", WriteJson(content, kIndentedJson));
  adopt(std::move(content.asHash()));
  const std::lock_guard lock(mutex_);
  saved_ = written;
}

void Config::commit() {
  if (isDirty()) return save();
  VESK_LOG_DEBUG(console, "config is not dirty, skipping save");
}

bool Config::isDirty() const {
  const std::lock_guard lock(mutex_);
  return changes_ != saved_;
}

void Config::set(const std::string& key, Value value) {
  claim(key, std::move(value));
  const std::lock_guard lock(mutex_);
  ++changes_;
}

void Config::claim(const std::string& key, Value value) {
  const std::lock_guard lock(mutex_);
  own_.insert(key);
  // True when the key appears (absent, value not null) or goes (present, value null). A new value
  // for a present key isn't counted here, but in `set`.
  if (root_.contains(key) == value.isNull()) ++changes_;
  if (value.isNull())
    root_.asHash().erase(key);
  else
    root_.set(key, std::move(value));
}

}  // namespace vesk
