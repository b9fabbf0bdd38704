/*
 * Edits a settings file by reading it, letting the caller change the parsed content and replacing
 * the file with the result. One mutex per path is held throughout, so that no thread's edit is
 * lost between another's reading and writing. Whatever fails on the way is thrown again with a
 * text for the user.
 */
#include "config/SettingsFile.h"

#include <fstream>
#include <iterator>
#include <map>
#include <mutex>
#include <stdexcept>

#include "log/Log.h"
#include "platform/ReplaceFile.h"
#include "utility/Json.h"

namespace vesk {
namespace {

// Map nodes don't move, so the returned reference stays valid while other paths are added. The
// path is made canonical so that two spellings of one existing file share a mutex.
std::mutex& MutexOf(const std::filesystem::path& path) {
  static std::mutex mutex;
  static auto& mutexes = *new std::map<std::filesystem::path, std::mutex>;
  const std::lock_guard lock(mutex);
  return mutexes[std::filesystem::weakly_canonical(path)];
}

Value ReadSettings(const std::filesystem::path& path) {
  std::ifstream file(path);
  if (!file) {
    // A file that exists but can't be opened must not pass for an empty one, or the replacement
    // would wipe its settings.
    if (std::filesystem::exists(path)) throw std::runtime_error("failed to open: " + path.string());
    return Value::Hash();
  }
  const std::string text(std::istreambuf_iterator<char>(file), {});
  Value settings = Value::parse(text);
  if (settings.is<Value::Hash>()) return settings;

  if (!text.empty()) {
    const std::filesystem::path copy = path.string() + ".invalid";
    std::filesystem::copy_file(path, copy, std::filesystem::copy_options::overwrite_existing);
    VESK_LOG_WARN(console, "{} is no JSON object and is begun anew, its old content is in {}", path.string(),
                  copy.string());
  }
  return Value::Hash();
}

}  // namespace

Value UpdateSettingsFile(const std::filesystem::path& path, const std::function<void(Value::Hash&)>& edit) {
  constexpr JsonFormat kLosslessJson{true, true, false, true};
  try {
    const std::lock_guard lock(MutexOf(path));
    Value settings = ReadSettings(path);
    edit(settings.asHash());
    platform::ReplaceFile(path, WriteJson(settings, kLosslessJson));
    return settings;
  } catch (const std::exception& error) {
    throw std::runtime_error(std::string("The change holds, but it could not be saved: ") + error.what());
  }
}

}  // namespace vesk
