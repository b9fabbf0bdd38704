#include "log/Log.h"

#include <cstdio>
#include <cstdlib>

namespace zorvalith::log {

bool verbose_enabled() { return std::getenv("OSTREL_VERBOSE") != nullptr; }

Logger::Logger(std::string name, Level level) : name_(std::move(name)), level_(level) {}

void Logger::log(Level, std::string_view text) {
  std::fprintf(stdout, "[%s] %.*s\n", name_.c_str(), static_cast<int>(text.size()), text.data());
}

void Logger::write(Level level, const Place* place, fmt::string_view format, fmt::format_args args) {
  fmt::memory_buffer line;
  const auto end = std::back_inserter(line);
  if (place && verbose_enabled()) fmt::format_to(end, "{}::", place->file);
  if (place) fmt::format_to(end, "{}()#{}:  ", place->function, place->line);
  fmt::vformat_to(end, format, args);
  log(level, std::string_view(line.data(), line.size()));
}

#define X(category)                                              \
  Logger& category##_logger() {                                  \
    static Logger& logger = *new Logger(#category, Level::info); \
    return logger;                                               \
  }
X(console) X(stats) X(user) X(lumacap) X(opencv) X(performance) X(server) X(veskc)

}  // namespace zorvalith::log
