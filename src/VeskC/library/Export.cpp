/*
 * Logs what an exported function threw, under that function's own place, if errors are logged.
 */
#include "VeskC/library/Export.h"

#include "log/Log.h"

namespace vesk {

void Site::LogError(const char* what) const {
  using namespace zorvalith::log;
  if (veskc_logger().should_log(Level::error))
    veskc_logger().log_from(Place(file, function, line), Level::error, "Internal error, exception: {}", what);
}

}  // namespace vesk
