#pragma once

#include <fmt/format.h>

#include <array>
#include <filesystem>
#include <memory>
#include <string_view>

#include "common/OpenXr.h"
#include "log/Log.h"

/// The layer's log statements:
///
///   LAYER_LOG_WARN("Failed to locate VIEW space: {}", result);
///
/// Below the level, the arguments are not even evaluated. Any thread may log at any time, also while the
/// process ends; nothing is written then.
#define LAYER_LOG_DEBUG(...) LAYER_LOG(Default, debug, __VA_ARGS__)
#define LAYER_LOG_INFO(...) LAYER_LOG(Default, info, __VA_ARGS__)
#define LAYER_LOG_WARN(...) LAYER_LOG(Default, warning, __VA_ARGS__)
#define LAYER_LOG_ERROR(...) LAYER_LOG(Default, error, __VA_ARGS__)
#define LAYER_LOG_CRITICAL(...) LAYER_LOG(Default, critical, __VA_ARGS__)
/// For mistakes of the application.
#define LAYER_LOG_VALIDATION(...) LAYER_LOG(Validation, error, __VA_ARGS__)

#define LAYER_LOG(logger, level, format, ...)                                                       \
  do {                                                                                              \
    using ::zorvalith::log::Level;                                                                  \
    if (::Zorvalith::OpenXR::Logging::ShouldLog(Level::level)) {                                    \
      static constexpr auto layer_function =                                                        \
          ::Zorvalith::OpenXR::FunctionName<sizeof __PRETTY_FUNCTION__>(__PRETTY_FUNCTION__);       \
      ::Zorvalith::OpenXR::Logging::Log(                                                            \
          {::Zorvalith::OpenXR::LoggerName::logger, Level::level, layer_function.data(), __LINE__}, \
          FMT_STRING(format) __VA_OPT__(, ) __VA_ARGS__);                                           \
    }                                                                                               \
  } while (false)

namespace Zorvalith::OpenXR {

enum class LoggerName { Default, Validation, VeskC };

/// The name of a function, closed by a zero.
template <size_t size>
constexpr std::array<char, size> FunctionName(std::string_view description) {
  std::array<char, size> name{};
  size_t i = 0;
  for (const char character : zorvalith::log::function_name(description)) name[i++] = character;
  return name;
}

/// Where the layer's log lines go: to a file, and to the application's debug messengers.
///
/// Lives from the first negotiation with the loader until the layer is unloaded or the process ends. Before
/// that, lines go to the console.
class Logging {
 public:
  struct Statement {
    LoggerName logger;
    zorvalith::log::Level level;
    const char* function;
    int line;
  };

  /// Without a path, or when the file can't be opened, there is no file.
  Logging(zorvalith::log::Level level, const std::filesystem::path& file);
  ~Logging();
  Logging(const Logging&) = delete;
  Logging& operator=(const Logging&) = delete;

  /// Sends the lines to the messengers of this instance, too; null ends that.
  static void SetDebugUtils(XrInstance instance, PFN_xrSubmitDebugUtilsMessageEXT submit);

  static bool ShouldLog(zorvalith::log::Level level);

  template <typename... Args>
  static void Log(const Statement& statement, fmt::format_string<Args...> format, Args&&... args) {
    Write(statement, format, fmt::make_format_args(args...));
  }

 private:
  static void Write(const Statement& statement, fmt::string_view format, fmt::format_args args);
};

}  // namespace Zorvalith::OpenXR
