#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <unordered_map>

#include "VeskC/VeskC.h"

namespace vesk {

class ServerStatus;

/// Asks the service what it is and which devices it has, over the control channel and without a connection.
/// Keeps every answer until the application gives it back. The library has one, which any thread may use.
class VeskServerStatusManager {
 public:
  /// Never destroyed: applications may ask while the process ends.
  static VeskServerStatusManager& Instance();

  /// Waits up to so many milliseconds for each of two answers. Throws when there is no service.
  eVeskRS GetVeskServerStatus(int64_t timeout, VESK_SERVER_STATUS** status);
  eVeskRS Release(const VESK_SERVER_STATUS* status);

 private:
  std::mutex mutex_;
  std::unordered_map<const VESK_SERVER_STATUS*, std::shared_ptr<const ServerStatus>> answers_;  // by mutex_
};

}  // namespace vesk
