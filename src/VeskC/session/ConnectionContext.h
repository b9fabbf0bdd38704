#pragma once

#include <cstdint>
#include <mutex>
#include <optional>
#include <string>

#include "Calibration/Calibration.h"
#include "VeskC/VeskC.h"
#include "VeskC/session/Wishes.h"

namespace vesk {

/// What a connection tells its sessions, and what outlives them.
///
/// Shared by the connection, its sessions and the io threads that begin them. Any thread may use it.
class ConnectionContext {
 public:
  ConnectionContext(void* connection, uint32_t flags, CoordinateFrame tracking_origin)
      : connection(connection), flags(flags), tracking_origin(tracking_origin) {}

  bool multi_device() const { return flags & eVeskClientCapability_MultiDeviceAware; }

  /// The connection is opened: its metadata is fixed, and the versions of the service are unknown again.
  void Open();
  /// False when the connection has been opened.
  bool SetMetadata(std::string metadata);
  std::string metadata() const;

  /// Both callbacks are always set. Memory must go back to the allocator that it came from.
  VESK_ALLOCATOR allocator() const;
  void SetAllocator(const VESK_ALLOCATOR* allocator);

  std::optional<VESK_VERSION> server_version() const;
  std::optional<VESK_VERSION> server_protocol_version() const;
  void SetServerVersions(VESK_VERSION software, VESK_VERSION protocol);

  /// False for the failure that was told last: whoever refuses the login does it again every second.
  bool IsNews(const std::string& failure);

  void* const connection;  ///< device references carry it
  const uint32_t flags;    ///< `eVeskClientCapability`
  const CoordinateFrame tracking_origin;
  Wishes wishes;
  uint64_t next_calibration = 1;  ///< for the polling thread; applications keep such ids over a reconnection

 private:
  mutable std::mutex mutex_;  // guards all below
  bool opened_ = false;
  std::string metadata_;
  std::optional<VESK_ALLOCATOR> allocator_;
  std::optional<VESK_VERSION> server_version_;
  std::optional<VESK_VERSION> server_protocol_version_;
  std::string last_failure_;
};

}  // namespace vesk
