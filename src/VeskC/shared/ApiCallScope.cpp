/*
 * Writes one trace line when a call begins and one when it ends, asking for the log level anew
 * each time, so a level changed midway can leave half a pair.
 */
#include "VeskC/shared/ApiCallScope.h"

#include "log/Log.h"

namespace vesk {

using zorvalith::log::Level;
using zorvalith::log::veskc_logger;

ApiCallScope::ApiCallScope(std::string_view function, int line, std::string_view file)
    : file_(file), line_(line), function_(function) {
  if (Traces()) Write(line_, " ...");
}

ApiCallScope::~ApiCallScope() {
  // The flag is cleared even while nothing is traced, so a level lowered to trace during the call
  // reports no false exception.
  if (pending_ && Traces()) Write(line_, " exception");
}

bool ApiCallScope::Traces() { return veskc_logger().should_log(Level::trace); }

void ApiCallScope::Write(int line, std::string_view how) const {
  if (zorvalith::log::verbose_enabled())
    veskc_logger().trace("{},{}: {}(){}", zorvalith::log::source_basename(file_), line, function_, how);
  else
    veskc_logger().trace("{}: {}(){}", line, function_, how);
}

}  // namespace vesk
