#pragma once

#include <spdlog/common.h>

#include <string>
#include <vector>

#include "log/Log.h"

/// How a category comes to its settings and its sinks. Nothing here may log: it runs inside the logger.
namespace zorvalith::log {

/// Reads "config.json", then the `OSTREL_` variables. Never throws.
Settings read_settings();

/// Opens the sinks of a category. A file that can't be opened is reported on the standard error stream and
/// left out. Not for concurrent use.
std::vector<spdlog::sink_ptr> open_sinks(const std::string& category, const Settings& settings);

}  // namespace zorvalith::log
