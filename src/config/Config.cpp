#include "config/Config.h"

#include <fstream>

#include "config/SettingsFile.h"
#include "log/Log.h"
#include "utility/Json.h"

namespace vesk {

Config::Config(std::filesystem::path path) : path_(std::move(path)) { load(); }

void Config::load() {
  const std::lock_guard writer(writerMutex_);
  readFile();
}

void Config::readFile() {
  constexpr auto* kFunction = "vesk::Config::load";
  Value content;
  if (std::ifstream file(path_); file) {
    ReadJson(file, content);
    VESK_LOG(console, debug, kFunction, "config stream good");
    if (!content.is<Value::Hash>()) {
      VESK_LOG(console, debug, kFunction, "config hash no good, creating new value hash");
      content = Value::Hash();
    }
  } else {
    VESK_LOG(console, debug, kFunction, "config stream not good, creating new value hash");
    content = Value::Hash();
  }
  VESK_LOG(console, debug, kFunction, "loaded config {}", WriteJson(content, kIndentedJson));

  const std::lock_guard lock(valueMutex_);
  root_ = std::move(content);
  changedKeys_.clear();
}

void Config::save() {
  const std::lock_guard writer(writerMutex_);
  writeChanges();
}

void Config::writeChanges() {
  if (path_.empty()) return;
  Value content = UpdateSettingsFile(path_, [this](Value::Hash& file) {
    for (const std::string& key : changedKeys_) file[key] = root_.get(key);
  });
  VESK_LOG(console, debug, "vesk::Config::save", "config {}", WriteJson(content, kIndentedJson));

  const std::lock_guard lock(valueMutex_);
  root_ = std::move(content);
  changedKeys_.clear();
}

void Config::commit() {
  const std::lock_guard writer(writerMutex_);
  if (changedKeys_.empty()) {
    VESK_LOG_DEBUG(console, "config is not dirty, skipping save");
    return;
  }
  VESK_LOG_DEBUG(console, "calling save");
  writeChanges();
}

bool Config::isDirty() const {
  const std::lock_guard lock(valueMutex_);
  return !changedKeys_.empty();
}

void Config::set(const std::string& key, const Value& value) {
  const std::lock_guard writer(writerMutex_);
  if (changedKeys_.empty()) readFile();

  const std::lock_guard lock(valueMutex_);
  root_.set(key, value);
  changedKeys_.insert(key);
}

}  // namespace vesk
