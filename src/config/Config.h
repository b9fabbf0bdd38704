#pragma once

#include <cstdint>
#include <filesystem>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <type_traits>

#include "config/Settings.h"
#include "utility/Value.h"

namespace vesk {

/// A JSON settings file, held in memory. The service has one for "hand_tracker_config.json", through which
/// all its parts read and change their settings.
///
/// Reads and `set` never wait for the disk; `commit` brings to the file what was set. A setting that was set
/// is the store's own from then on: what others write to the file doesn't change it, and the next save writes
/// it again. Every other setting is the file's. Any thread may use the store.
class Config {
 public:
  /// The store of this process for "hand_tracker_config.json".
  static Config& Get();
  /// The same with what people have edited meanwhile. For those who open a camera, a model or a marker
  /// tracker.
  static const Config& Reread();

  explicit Config(std::filesystem::path path);
  Config(const Config&) = delete;
  Config& operator=(const Config&) = delete;

  /// Reads the file again. A file that is missing or closed to this process reads as empty; one that is no
  /// JSON object changes nothing.
  void load();
  /// Writes the store's own settings to the file. When that fails, it throws an error for people, who then
  /// know that the change holds but will be lost, and the next `commit` tries again.
  void save();
  /// Saves when there are changes.
  void commit();
  bool isDirty() const;

  /// The member as `Value::as<T>` converts it, or the fallback when there is none.
  template <typename T>
  T get(std::string_view key, T fallback) const {
    const std::lock_guard lock(mutex_);
    return root_.getOr(key, std::move(fallback));
  }
  template <typename T>
  std::optional<T> getOptional(std::string_view key) const {
    const std::lock_guard lock(mutex_);
    return root_.getOptional<T>(key);
  }

  /// A setting of `settings`; texts come as std::string.
  template <typename T>
  auto get(const settings::Setting<T>& setting) const {
    using Result = std::conditional_t<std::is_same_v<T, const char*>, std::string, T>;
    return get<Result>(setting.key, setting.fallback);
  }
  /// Anything else in the place of an object or a list is as good as nothing, and logged.
  template <typename T>
  std::optional<T> get(const settings::OptionalSetting<T>& setting) const {
    constexpr bool isList = std::is_same_v<T, Value::Array>;
    if constexpr (isList || std::is_same_v<T, Value::Hash>) {
      const Value value = get(setting.key, Value());
      if (value.is<T>()) return value.as<T>();
      if (!value.isNull()) logIgnored(setting.key, isList ? "an array" : "an object");
      return std::nullopt;
    } else {
      return getOptional<T>(setting.key);
    }
  }

  // Null removes the setting.
  void set(const std::string& key, Value value);
  /// Makes the setting the store's own at the value that it has for its owner anyway. That is no change to be
  /// saved, unless the setting appears or goes.
  void claim(const std::string& key, Value value);

 private:
  static void logIgnored(const char* key, const char* needed);
  /// Copies the store's own settings, or their absence.
  void copyOwn(Value::Hash& file) const;
  void adopt(Value::Hash file);

  const std::filesystem::path path_;

  std::mutex file_mutex_;  ///< held while the disk works; taken before `mutex_`

  mutable std::mutex mutex_;  ///< held for moments only; guards all below
  Value root_ = Value::Hash();
  std::set<std::string> own_;
  uint64_t changes_ = 0;  ///< counts them
  uint64_t saved_ = 0;    ///< that many of the changes are in the file
};

}  // namespace vesk
