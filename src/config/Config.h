#pragma once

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

/// A JSON settings file, held in memory.
///
/// Reads are served from memory and never wait for the disk. `set` changes the memory, `commit` brings the
/// changed keys to the file and leaves every other key as other writers have left it. What isn't committed is
/// lost with the store. Any thread may use it.
class Config {
 public:
  explicit Config(std::filesystem::path path);
  Config(const Config&) = delete;
  Config& operator=(const Config&) = delete;

  /// Replaces the content by the file's and drops what isn't committed. A file that is missing or no JSON
  /// object reads as empty.
  void load();
  /// Writes the changes to the file. Throws "failed to open: " or "failed to update: " with the path; the
  /// changes then wait for the next save.
  void save();
  /// Saves when there are changes.
  void commit();
  bool isDirty() const;

  /// The member as `Value::as<T>` converts it, or the fallback when there is none.
  template <typename T>
  T get(std::string_view key, T fallback) const {
    const std::lock_guard lock(valueMutex_);
    return root_.getOr(key, std::move(fallback));
  }
  template <typename T>
  std::optional<T> getOptional(std::string_view key) const {
    const std::lock_guard lock(valueMutex_);
    return root_.getOptional<T>(key);
  }

  /// A setting of `settings`; texts come as std::string.
  template <typename T>
  auto get(const settings::Setting<T>& setting) const {
    using Result = std::conditional_t<std::is_same_v<T, const char*>, std::string, T>;
    return get<Result>(setting.key, setting.fallback);
  }
  template <typename T>
  std::optional<T> get(const settings::OptionalSetting<T>& setting) const {
    return getOptional<T>(setting.key);
  }

  /// Changes a member. Without other changes it first picks up what others have written to the file.
  void set(const std::string& key, const Value& value);

 private:
  void readFile();
  void writeChanges();

  const std::filesystem::path path_;

  /// Held by whoever changes the store, also while the disk works. Taken before `valueMutex_`.
  std::mutex writerMutex_;

  /// Held for moments only. Guards the members below; who holds `writerMutex_` may read them without it.
  mutable std::mutex valueMutex_;
  Value root_;
  std::set<std::string> changedKeys_;
};

}  // namespace vesk
