#include <fnmatch.h>
#include <poll.h>
#include <spdlog/sinks/base_sink.h>
#include <spdlog/sinks/daily_file_sink.h>
#include <spdlog/sinks/rotating_file_sink.h>
#include <spdlog/sinks/stdout_color_sinks.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <map>
#include <mutex>
#include <stdexcept>
#include <utility>

#include "log/Log.h"
#include "log/Setup.h"
#include "platform/Directories.h"
#include "platform/Environment.h"
#include "platform/Module.h"

namespace zorvalith::log {
namespace {

using namespace vesk;

struct PresetDirectory {
  std::mutex mutex;
  std::string path;
};

PresetDirectory& preset_directory() {
  static auto& preset = *new PresetDirectory;  // never destroyed: threads log while the process ends
  return preset;
}

/// The program's name, and a number that tells programs of one name and libraries in one program apart.
std::string application_folder_name() {
  const std::string image = platform::ProcessImagePath();
  const std::string& module = platform::ModuleFilePath();
  std::string name(source_basename(image));
  if (module.empty()) return name;

  uint64_t hash = 0xcbf29ce484222325;  // FNV-1a
  for (const unsigned char byte : module) hash = (hash ^ byte) * 0x100000001b3;
  return name + "-" + std::to_string(hash);
}

std::string user_log_directory() {
  const std::string data = platform::AppDataDirectory();
  if (data.empty()) {
    throw std::runtime_error("Could not get environment directory 'appdata' to initialise logging system.");
  }
  return data + "/Zorvalith/" + application_folder_name();
}

/// Removes the dated files of a daily log beyond the newest ones. The sink itself forgets those from before a
/// day without lines. Files from days after today's, when the clock was ahead, count as the oldest.
void remove_old_days(const std::filesystem::path& path, const std::filesystem::path& today, size_t kept) {
  const std::string dated =
      path.stem().string() + "_[0-9][0-9][0-9][0-9]-[0-9][0-9]-[0-9][0-9]" + path.extension().string();
  std::vector<std::filesystem::path> days;
  std::error_code ignored;
  for (const auto& file : std::filesystem::directory_iterator(path.parent_path(), ignored)) {
    if (::fnmatch(dated.c_str(), file.path().filename().c_str(), 0) == 0) days.push_back(file.path());
  }
  std::sort(days.begin(), days.end());
  std::rotate(days.begin(), std::upper_bound(days.begin(), days.end(), today), days.end());
  for (size_t i = 0; i + kept < days.size(); ++i) std::filesystem::remove(days[i], ignored);
}

spdlog::sink_ptr create_file_sink(const std::string& file_name, const Settings& settings) {
  const std::string path = log_directory() + "/" + file_name;
  // One sink for all categories that write to a file: with one each, they would rotate it under each other.
  static auto& sinks = *new std::map<std::string, spdlog::sink_ptr>;
  spdlog::sink_ptr& sink = sinks[path];
  if (sink) return sink;
  try {
    if (settings.log_days > 0) {
      const auto daily = std::make_shared<spdlog::sinks::daily_file_sink_mt>(
          path, settings.log_days_rotation_hour, 0, false, settings.log_days);
      remove_old_days(path, daily->filename(), settings.log_days);
      sink = daily;
    } else {
      sink = std::make_shared<spdlog::sinks::rotating_file_sink_mt>(
          path, settings.max_log_size, settings.max_log_files, settings.rotate_on_open);
    }
  } catch (const std::exception& error) {
    std::fprintf(stderr, "Exception occurred while creating file sink: %s\n", error.what());
  }
  return sink;
}

/// The standard output. Somebody may hold it without ever reading: a line that isn't taken within a second is
/// left out, and so are the next ones until there is room again, since the log file must go on.
///
/// A terminal may take only a part of a line and keep the writer. So each sink has a lock of its own:
/// spdlog's is one for all, and whoever makes the next sink needs it, too.
class ConsoleSink final : public spdlog::sinks::base_sink<std::mutex> {
  void sink_it_(const spdlog::details::log_msg& line) override {
    pollfd output{STDOUT_FILENO, POLLOUT, 0};
    if (::poll(&output, 1, missing_ > 0 ? 0 : 1000) == 0) {
      ++missing_;
      return;
    }
    if (const uint64_t missing = std::exchange(missing_, 0))
      output_.log({line.logger_name, spdlog::level::warn,
                   fmt::format("{} lines are missing here: nobody read them", missing)});
    output_.log(line);
  }
  void flush_() override { output_.flush(); }
  void set_pattern_(const std::string& pattern) override { output_.set_pattern(pattern); }
  void set_formatter_(std::unique_ptr<spdlog::formatter> formatter) override {
    output_.set_formatter(std::move(formatter));
  }

  spdlog::sinks::stdout_color_sink_st output_;
  uint64_t missing_ = 0;
};

spdlog::sink_ptr create_console_sink(const std::string& pattern) {
  auto sink = std::make_shared<ConsoleSink>();
  sink->set_pattern(pattern);
  return sink;
}

std::vector<spdlog::sink_ptr> open_client_library_sinks() {
  std::vector<spdlog::sink_ptr> sinks = {create_console_sink("[VeskC] [%^%l%$] %v")};
  sinks[0]->set_level(spdlog::level::warn);
  if (const auto file = create_file_sink("veskc_log.txt", Settings())) {
    file->set_pattern("[%H:%M:%S:%e] [VeskC] [%^%l%$] %v");
    sinks.push_back(file);
  }
  return sinks;
}

}  // namespace

std::vector<spdlog::sink_ptr> open_sinks(const std::string& category, const Settings& settings) {
  if (category == "veskc") return open_client_library_sinks();

  // The reports of "stats" would fill the system's log, where nobody would find anything else.
  const bool to_console = category != "stats" && category != "lumacap" && category != "opencv";
  const bool to_file = category != "user" && category != "server";
  std::vector<spdlog::sink_ptr> sinks;
  if (to_console) sinks.push_back(create_console_sink("[%T.%F] [%t] [%n] %v"));
  if (to_file) {
    if (const auto file = create_file_sink("tracker_log.txt", settings)) sinks.push_back(file);
  }
  return sinks;
}

std::string log_directory() {
  if (const auto directory = platform::EnvironmentVariable("OSTREL_LOGDIR")) return *directory;
  {
    auto& [mutex, path] = preset_directory();
    const std::lock_guard lock(mutex);
    if (!path.empty()) return path;
  }
  if (platform::IsService()) return platform::ProgramDataDirectory() + "/Zorvalith/HandTracker/Logs/";
  return user_log_directory();
}

void set_log_directory(const std::string& directory) {
  auto& [mutex, path] = preset_directory();
  const std::lock_guard lock(mutex);
  path = directory;
}

}  // namespace zorvalith::log
