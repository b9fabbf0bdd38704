/*
 * Keeps one lazily created logger per category and hands its lines to spdlog. A formatted call
 * goes through `write` to `log`, which opens the sinks for the first line that passes the level,
 * and from there to the `Backend`. That one writes to the sinks directly or, once
 * `write_in_background` has been called, through the queue of the `Writer`, so flushing has to
 * wait for that queue first.
 */
#include "log/Log.h"

#include <cstdio>
#include <cstdlib>
#include <mutex>

#include "log/Background.h"
#include "log/Setup.h"
#include "log/Writer.h"

namespace zorvalith::log {
namespace {

// One mutex for all categories, because `open_sinks` must not run concurrently.
std::mutex& setup_mutex() {
  static auto& mutex = *new std::mutex;
  return mutex;
}

spdlog::level::level_enum to_spdlog_level(Level level) {
  static_assert(static_cast<int>(Level::off) == spdlog::level::off, "both sides number the levels alike");
  return static_cast<spdlog::level::level_enum>(level);
}

Settings settings_of(const std::string& category) {
  Settings settings = read_settings();
  if (category == "performance") settings.level = Level::off;  // nobody reads it, so nothing is written
  return settings;
}

}  // namespace

bool verbose_enabled() { return std::getenv("OSTREL_VERBOSE") != nullptr; }

Logger::Logger(std::string name) : name_(std::move(name)), settings_(settings_of(name_)) {}

void Logger::init() {
  const std::lock_guard lock(setup_mutex());
  // Another thread may have finished the set-up while this one waited for the lock.
  if (state_ != State::uninitialised) return;
  try {
    const auto sinks = open_sinks(name_, settings_);
    backend_ = std::make_shared<Backend>(name_, sinks.begin(), sinks.end());
    backend_->set_level(to_spdlog_level(settings_.level));
    backend_->flush_on(spdlog::level::trace);
    if (!pending_pattern_.empty()) backend_->set_pattern(pending_pattern_);
    // Comes last, since other threads use `backend_` without the lock as soon as they see this
    // state.
    state_ = State::initialised;
  } catch (const std::exception& error) {
    std::fprintf(stderr, "Exception in log::init: %s\n", error.what());
    state_ = State::failed;
  }
}

void Logger::log(Level level, std::string_view text) {
  if (state_ == State::uninitialised && should_log(level)) init();
  if (state_ == State::initialised)
    backend_->log(to_spdlog_level(level), spdlog::string_view_t(text.data(), text.size()));
}

void Logger::write(Level level, const Place* place, fmt::string_view format, fmt::format_args args) {
  fmt::memory_buffer line;
  const auto end = std::back_inserter(line);
  if (place && verbose_enabled()) fmt::format_to(end, "{}::", place->file);
  if (place) fmt::format_to(end, "{}()#{}:  ", place->function, place->line);
  fmt::vformat_to(end, format, args);
  log(level, std::string_view(line.data(), line.size()));
}

void Logger::flush() {
  // Queued lines haven't reached the sinks yet, so they go first. If they are stuck, flushing
  // could block on the same sink.
  if (state_ == State::initialised && finish_writing()) backend_->flush();
}

void Logger::set_flush_level(Level level) {
  if (state_ == State::initialised) backend_->flush_on(to_spdlog_level(level));
}

void Logger::set_pattern(const std::string& pattern) {
  // Under the lock, a pattern set during `init` is either picked up there or applied here
  // afterwards.
  const std::lock_guard lock(setup_mutex());
  if (state_ == State::initialised) {
    backend_->set_pattern(pattern);
  } else {
    pending_pattern_ = pattern;
  }
}

// The loggers are never destroyed: threads log while the process ends.

Logger& console_logger() {
  static Logger& logger = *new Logger("console");
  return logger;
}

Logger& stats_logger() {
  static Logger& logger = *new Logger("stats");
  return logger;
}

Logger& user_logger() {
  static Logger& logger = *new Logger("user");
  return logger;
}

Logger& lumacap_logger() {
  static Logger& logger = *new Logger("lumacap");
  return logger;
}

Logger& opencv_logger() {
  static Logger& logger = *new Logger("opencv");
  return logger;
}

Logger& performance_logger() {
  static Logger& logger = *new Logger("performance");
  return logger;
}

Logger& server_logger() {
  static Logger& logger = *new Logger("server");
  return logger;
}

Logger& veskc_logger() {
  static Logger& logger = *new Logger("veskc");
  return logger;
}

// Also creates the loggers not used so far, which reads their settings but opens no sinks.
void for_each_logger(const std::function<void(Logger&)>& function) {
  for (const auto getter : {console_logger, stats_logger, user_logger, lumacap_logger, opencv_logger,
                            performance_logger, server_logger, veskc_logger}) {
    function(getter());
  }
}

void flush_all() {
  // When the queue is stuck, this gives up after one wait instead of one for each category.
  if (finish_writing()) for_each_logger(&Logger::flush);
}

void write_in_background() { Writer::Start(); }

bool finish_writing() {
  Writer* writer = Writer::Get();
  return !writer || writer->drain(std::chrono::seconds(1));
}

}  // namespace zorvalith::log
