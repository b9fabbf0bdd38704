/*
 * Sends the layer's log lines through three spdlog loggers that are swapped as one set. A slot,
 * filled on first use, holds loggers for the console; the constructor of `Logging` replaces them
 * with loggers for the file and the debug messengers, and the destructor empties the slot. A
 * statement first passes `ShouldLog`, then `Write` takes its own reference to the set, so a swap
 * on another thread can't free loggers in use. The slot and the messengers' target are shared
 * pointers that must be accessed with the atomic functions.
 */
#include "common/Logging.h"

#include <spdlog/logger.h>
#include <spdlog/sinks/basic_file_sink.h>
#include <spdlog/sinks/dup_filter_sink.h>
#include <spdlog/sinks/stdout_color_sinks.h>

#include <atomic>
#include <cstdio>
#include <string>

namespace Zorvalith::OpenXR {
namespace {

using zorvalith::log::Level;

XrDebugUtilsMessageSeverityFlagsEXT Severity(spdlog::level::level_enum level) {
  switch (level) {
    case spdlog::level::trace:
    case spdlog::level::debug:
      return XR_DEBUG_UTILS_MESSAGE_SEVERITY_VERBOSE_BIT_EXT;
    case spdlog::level::info:
      return XR_DEBUG_UTILS_MESSAGE_SEVERITY_INFO_BIT_EXT;
    case spdlog::level::warn:
      return XR_DEBUG_UTILS_MESSAGE_SEVERITY_WARNING_BIT_EXT;
    // Takes in critical as well as error, as OpenXR has no severity above error.
    default:
      return XR_DEBUG_UTILS_MESSAGE_SEVERITY_ERROR_BIT_EXT;
  }
}

/// Hands each line to the application's debug messengers, once as a general and once as a validation message.
///
/// Has no lock: the application's threads mustn't wait for one another's messengers.
class DebugUtilsLogSink : public spdlog::sinks::sink {
 public:
  struct Target {
    XrInstance instance;
    PFN_xrSubmitDebugUtilsMessageEXT submit;
  };

  void SetTarget(std::shared_ptr<const Target> target) { std::atomic_store(&target_, std::move(target)); }

  void log(const spdlog::details::log_msg& message) override {
    // The local reference keeps the target alive through both submissions, even if `SetTarget`
    // replaces it meanwhile.
    const auto target = std::atomic_load(&target_);
    if (!target) return;

    // The payload is a view without a closing zero, but the callback data needs a C string. The
    // copy must live until the loop below is done.
    const std::string text(message.payload.data(), message.payload.size());
    auto data =
        NewRecord<XrDebugUtilsMessengerCallbackDataEXT>(XR_TYPE_DEBUG_UTILS_MESSENGER_CALLBACK_DATA_EXT);
    data.messageId = "ZorvalithHandTracking";
    data.functionName = message.source.funcname;
    data.message = text.c_str();
    for (const auto type :
         {XR_DEBUG_UTILS_MESSAGE_TYPE_GENERAL_BIT_EXT, XR_DEBUG_UTILS_MESSAGE_TYPE_VALIDATION_BIT_EXT})
      target->submit(target->instance, Severity(message.level), type, &data);
  }
  // Nothing is buffered here, and messengers get the bare payload, so flushing and patterns have
  // no effect.
  void flush() override {}
  void set_pattern(const std::string&) override {}
  void set_formatter(std::unique_ptr<spdlog::formatter>) override {}

 private:
  std::shared_ptr<const Target> target_;
};

struct Loggers {
  spdlog::logger& operator[](LoggerName name) {
    return name == LoggerName::Default ? standard : name == LoggerName::Validation ? validation : veskC;
  }

  spdlog::logger standard{"Default"};
  spdlog::logger validation{"Validation"};
  spdlog::logger veskC{"VeskC"};
  std::shared_ptr<DebugUtilsLogSink> debugUtils = std::make_shared<DebugUtilsLogSink>();
};

constexpr LoggerName kLoggerNames[] = {LoggerName::Default, LoggerName::Validation, LoggerName::VeskC};

std::atomic<Level> lowestLevel = Level::info;

std::shared_ptr<Loggers> ConsoleLoggers() {
  auto loggers = std::make_shared<Loggers>();
  const auto console = std::make_shared<spdlog::sinks::stdout_color_sink_mt>();
  for (const LoggerName name : kLoggerNames) (*loggers)[name].sinks().push_back(console);
  return loggers;
}

/// Empty once logging has ended. Never destroyed, because the application's threads may outlive the logging.
std::shared_ptr<Loggers>& Slot() {
  static auto& slot = *new std::shared_ptr<Loggers>(ConsoleLoggers());
  return slot;
}

spdlog::sink_ptr OpenFile(const std::filesystem::path& path) {
  // Drops a line that repeats the one before it within 500 ms, so that a failure in every frame
  // doesn't flood the file.
  auto filter = std::make_shared<spdlog::sinks::dup_filter_sink_mt>(std::chrono::milliseconds(500));
  filter->add_sink(std::make_shared<spdlog::sinks::basic_file_sink_mt>(path.string()));
  // Must come after `add_sink`: the filter passes the pattern on to the sinks it holds at that
  // moment.
  filter->set_pattern("%^[%Y-%m-%d %T,%e] [%P:%t:%n] [%l]%$ %v");
  return filter;
}

}  // namespace

Logging::Logging(Level level, const std::filesystem::path& file) {
  auto loggers = std::make_shared<Loggers>();
  // VeskC is left out, so its lines reach the file but not the application's messengers.
  for (const LoggerName name : {LoggerName::Default, LoggerName::Validation})
    (*loggers)[name].sinks().push_back(loggers->debugUtils);

  std::string failure;
  // Opening the file throws on failure, before any logger has received the sink. The loggers then
  // keep only what they had, and construction goes on.
  try {
    if (const auto sink = file.empty() ? nullptr : OpenFile(file))
      for (const LoggerName name : kLoggerNames) (*loggers)[name].sinks().push_back(sink);
  } catch (const std::exception& error) {
    failure = error.what();
    std::printf("LOGGING FAILED: %s\n", failure.c_str());
  }
  // A new spdlog logger starts at info and would swallow debug lines that `ShouldLog` had let
  // through. Lines from info upwards are flushed at once; debug lines may wait in the buffer until
  // the next flush.
  for (const LoggerName name : kLoggerNames) {
    (*loggers)[name].set_level(spdlog::level::trace);  // `ShouldLog` decides
    (*loggers)[name].flush_on(spdlog::level::info);
  }

  // The loggers are in place before the level changes, so lines that only the new level admits
  // don't go to the console.
  std::atomic_store(&Slot(), std::move(loggers));
  lowestLevel = level;
  if (!failure.empty()) LAYER_LOG_CRITICAL("Failed to open log-file \"{}\": {}", file.string(), failure);
  LAYER_LOG_DEBUG("Starting logging session");
}

Logging::~Logging() {
  LAYER_LOG_DEBUG("Finishing logging session");
  // Raising the level first turns new statements away early. A thread that is already in `Write`
  // either finds the slot empty or finishes with the reference it holds.
  lowestLevel = Level::off;
  if (const auto loggers = std::atomic_exchange(&Slot(), std::shared_ptr<Loggers>()))
    for (const LoggerName name : kLoggerNames) (*loggers)[name].flush();
}

void Logging::SetDebugUtils(XrInstance instance, PFN_xrSubmitDebugUtilsMessageEXT submit) {
  using Target = DebugUtilsLogSink::Target;
  if (const auto loggers = std::atomic_load(&Slot()))
    loggers->debugUtils->SetTarget(submit ? std::make_shared<Target>(Target{instance, submit}) : nullptr);
}

// Relaxed order is enough, because no other data depends on the level: `Write` loads the slot
// atomically by itself.
bool Logging::ShouldLog(Level level) { return level >= lowestLevel.load(std::memory_order_relaxed); }

void Logging::Write(const Statement& statement, fmt::string_view format, fmt::format_args args) {
  const auto loggers = std::atomic_load(&Slot());
  if (!loggers) return;
  (*loggers)[statement.logger].log(spdlog::source_loc("", statement.line, statement.function),
                                   static_cast<spdlog::level::level_enum>(statement.level),
                                   fmt::vformat(format, args));
}

}  // namespace Zorvalith::OpenXR
