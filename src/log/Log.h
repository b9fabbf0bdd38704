#pragma once

#include <fmt/format.h>

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

/// The log statement of the whole system:
///
///   VESK_LOG_INFO(console, "Opened {} in {} ms", name, milliseconds);
///
/// The first word is the category, the format is fmt's and is checked by the compiler. The level is tested
/// first: below it, the arguments are not even evaluated. Any thread may log, also while the process ends.
#define VESK_LOG_TRACE(category, ...) VESK_LOG(category, trace, __PRETTY_FUNCTION__, __VA_ARGS__)
#define VESK_LOG_DEBUG(category, ...) VESK_LOG(category, debug, __PRETTY_FUNCTION__, __VA_ARGS__)
#define VESK_LOG_INFO(category, ...) VESK_LOG(category, info, __PRETTY_FUNCTION__, __VA_ARGS__)
#define VESK_LOG_WARN(category, ...) VESK_LOG(category, warning, __PRETTY_FUNCTION__, __VA_ARGS__)
#define VESK_LOG_ERROR(category, ...) VESK_LOG(category, error, __PRETTY_FUNCTION__, __VA_ARGS__)

/// The same with a function name of your own, for code that speaks for another function.
#define VESK_LOG(category, level, function, format, ...)                          \
  do {                                                                            \
    auto& vesk_logger = ::zorvalith::log::category##_logger();                    \
    if (vesk_logger.should_log(::zorvalith::log::Level::level)) {                 \
      constexpr ::zorvalith::log::Place vesk_place(__FILE__, function, __LINE__); \
      vesk_logger.log_from(vesk_place, ::zorvalith::log::Level::level,            \
                           FMT_STRING(format) __VA_OPT__(, ) __VA_ARGS__);        \
    }                                                                             \
  } while (false)

namespace spdlog {
class logger;
}

namespace zorvalith::log {

enum class Level : int32_t { trace, debug, info, warning, error, critical, off };

/// The name of a function out of the compiler's description of it: "vesk::C::close" from "void
/// vesk::C::close(int)". A lambda bears the name of the function around it.
constexpr std::string_view function_name(std::string_view description) {
  constexpr std::string_view kAnonymous = "(anonymous namespace)";  // as clang writes {anonymous}
  size_t start = 0;
  int depth = 0;  // of template arguments and {anonymous}
  for (size_t i = 0; i < description.size(); ++i) {
    if (description.substr(i, kAnonymous.size()) == kAnonymous) i += kAnonymous.size();  // up to its "::"
    const char character = description[i];
    if (character == '<' || character == '{') ++depth;
    if (character == '>' || character == '}') --depth;
    if (depth == 0 && character == ' ') start = i + 1;
    if (depth == 0 && character == '(') return description.substr(start, i - start);
  }
  return description.substr(start);
}

/// The part of a path behind its last "/" or "\".
constexpr std::string_view source_basename(std::string_view path) {
  return path.substr(path.find_last_of("/\\") + 1);  // npos + 1 is 0
}

/// Where a line was logged.
struct Place {
  constexpr Place(std::string_view path, std::string_view description, int sourceLine)
      : file(source_basename(path)), function(function_name(description)), line(sourceLine) {}

  std::string_view file;
  std::string_view function;
  int line;
};

/// True while `OSTREL_VERBOSE` is set: lines then begin with their source file.
bool verbose_enabled();

/// What a category reads from "config.json" and then from the environment, which wins.
struct Settings {
  Level level = Level::info;
  int64_t log_days = 0;  ///< above 0: one file a day, and this many kept; else the files are rotated by size
  int64_t log_days_rotation_hour = 2;
  uint64_t max_log_size = 1 << 20;
  uint64_t max_log_files = 3;  ///< besides the current one
  bool rotate_on_open = false;
};

/// One category of log lines. Each exists once, from its first use to the end of the process.
///
/// The settings are read when it is created. Its sinks are opened by the first line that passes its level, so
/// a silent category makes no file. When that fails, the reason goes to the standard error stream and the
/// category stays silent.
class Logger {
 public:
  explicit Logger(std::string name);
  Logger(const Logger&) = delete;
  Logger& operator=(const Logger&) = delete;

  bool should_log(Level level) const { return level != Level::off && level >= settings_.level; }

  /// Writes one finished line: before it returns, or soon after when `write_in_background` was called.
  void log(Level level, std::string_view text);

  template <typename... Args>
  void log(Level level, fmt::format_string<Args...> format, Args&&... args) {
    write(level, nullptr, format, fmt::make_format_args(args...));
  }
  template <typename... Args>
  void log_from(const Place& place, Level level, fmt::format_string<Args...> format, Args&&... args) {
    write(level, &place, format, fmt::make_format_args(args...));
  }

  // One for each level, without a place in front: for tables and the like.
  template <typename... Args>
  void trace(fmt::format_string<Args...> format, Args&&... args) {
    log(Level::trace, format, std::forward<Args>(args)...);
  }
  template <typename... Args>
  void debug(fmt::format_string<Args...> format, Args&&... args) {
    log(Level::debug, format, std::forward<Args>(args)...);
  }
  template <typename... Args>
  void info(fmt::format_string<Args...> format, Args&&... args) {
    log(Level::info, format, std::forward<Args>(args)...);
  }
  template <typename... Args>
  void warn(fmt::format_string<Args...> format, Args&&... args) {
    log(Level::warning, format, std::forward<Args>(args)...);
  }
  template <typename... Args>
  void error(fmt::format_string<Args...> format, Args&&... args) {
    log(Level::error, format, std::forward<Args>(args)...);
  }

  void flush();
  /// Lines at or above this level are flushed at once; every line is, unless this changes it.
  void set_flush_level(Level level);
  /// The layout of the lines, in spdlog's notation, for every sink of the category.
  void set_pattern(const std::string& pattern);

 private:
  enum class State { uninitialised, initialised, failed };

  void init();
  void write(Level level, const Place* place, fmt::string_view format, fmt::format_args args);

  const std::string name_;
  const Settings settings_;
  std::string pending_pattern_;              ///< from before the set-up; guarded by the set-up's mutex
  std::shared_ptr<spdlog::logger> backend_;  ///< written before `state_` becomes initialised, then fixed
  std::atomic<State> state_ = State::uninitialised;
};

Logger& console_logger();
Logger& stats_logger();
Logger& user_logger();
Logger& lumacap_logger();
Logger& opencv_logger();
Logger& performance_logger();  ///< its lines are discarded
Logger& server_logger();
Logger& veskc_logger();

void for_each_logger(const std::function<void(Logger&)>& function);
void flush_all();

/// Where the log files are: `OSTREL_LOGDIR`, else the directory set below, else a folder for the service or
/// for this program.
std::string log_directory();
/// Has to be called before the first line to have an effect.
void set_log_directory(const std::string& directory);

}  // namespace zorvalith::log
