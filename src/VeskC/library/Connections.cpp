/// The exported functions for connections, and for the state of the service.
#include <algorithm>
#include <cstring>
#include <sstream>

#include "DataStructures/Version.h"
#include "VeskC/library/Export.h"
#include "VeskC/session/ParseVersion.h"
#include "VeskC/session/VeskServerStatus.h"
#include "utility/Json.h"

namespace vesk {
namespace {

/// Applications built for an older header pass a shorter record. What it covers only in part counts as
/// absent.
VESK_CONNECTION_CONFIG KnownPart(const VESK_CONNECTION_CONFIG& config) {
  // Stays 0 when not even the part before `server_settings` is covered; the copy is then all zero.
  size_t known = 0;
  // The last end that fits wins, so the ends must stay in ascending order, and a field added to
  // the record needs its own entry. A size that reaches one byte into `tracking_origin` stops at
  // that field's offset: `server_settings` is kept and `tracking_origin` stays zero.
  for (const size_t end : {offsetof(VESK_CONNECTION_CONFIG, server_settings),
                           offsetof(VESK_CONNECTION_CONFIG, tracking_origin), sizeof(VESK_CONNECTION_CONFIG)})
    if (end <= config.size) known = end;
  VESK_CONNECTION_CONFIG copy{};
  // Copies bytes and not the whole struct, because a shorter record ends before `sizeof(config)`
  // and reading on would leave the application's memory.
  std::memcpy(&copy, &config, known);
  return copy;
}

/// Null for a text that can't be read: the settings of the file then hold.
Value ReadSettings(const char* text) {
  Value settings;
  // A string can't be built from a null pointer, hence the empty text; ReadJson is then skipped.
  std::istringstream stream(text ? text : "");
  if (text) ReadJson(stream, settings);
  return settings;
}

}  // namespace
}  // namespace vesk

using namespace vesk;

eVeskRS VeskCreateConnection(const VESK_CONNECTION_CONFIG* config, VESK_CONNECTION* connection) {
  return Traced(__func__, [&]() -> Result {
    if (!connection) return eVeskRS_InvalidArgument;
    *connection = nullptr;
    // A longer record comes from a newer header and may ask for something this library doesn't
    // know, so it is refused, not cut. By now `*connection` is null, and it stays null on each
    // failure from here on.
    if (config && config->size > sizeof *config) return eVeskRS_InvalidArgument;
    const VESK_CONNECTION_CONFIG known = config ? KnownPart(*config) : VESK_CONNECTION_CONFIG{};
    const Value settings = ReadSettings(known.server_settings);
    // The constructor runs inside Answer, so that an `api_exception` from it gives the application
    // its own code.
    return Answer([&] {
      *connection = new VESK_CONNECTION_HOLDER{
          std::make_shared<VeskConnection>(settings, known.flags, known.tracking_origin)};
    });
  });
}

eVeskRS VeskOpenConnection(VESK_CONNECTION handle) {
  return Traced(__func__, [&]() -> Result {
    if (!handle) return eVeskRS_InvalidArgument;
    return Answer([connection = handle->connection] { connection->OpenConnection(); });
  });
}

void VeskCloseConnection(VESK_CONNECTION handle) {
  TracedVoid(__func__, [&](ApiCallScope& scope) {
    if (!handle) return;
    const auto connection = handle->connection;
    connection->CloseConnection();
    scope.Return();
  });
}

void VeskDestroyConnection(VESK_CONNECTION handle) {
  TracedVoid(__func__, [&](ApiCallScope& scope) {
    // A foreign connection is neither closed nor is its handle deleted: the handle stays valid
    // after this call.
    if (handle && handle->connection->IsForeign()) return scope.Return();
    // Closing catches and logs its own exceptions, so the `delete` is reached even when it fails.
    // A null handle passes through both lines without effect.
    VeskCloseConnection(handle);
    delete handle;
    scope.Return();
  });
}

eVeskRS VeskPollConnection(VESK_CONNECTION handle, uint32_t timeout, VESK_CONNECTION_MESSAGE* message) {
  return Traced(__func__, [&]() -> Result {
    if (!handle || !message) return eVeskRS_InvalidArgument;
    const eVeskRS result = Answer([&, connection = handle->connection] {
      return connection->Poll(timeout, message) ? eVeskRS_Success : eVeskRS_Timeout;
    });
    // Covers timeouts and failures alike, so an application that looks only at the message finds
    // no stale event. When the arguments are refused above, the message isn't touched.
    if (result != eVeskRS_Success) message->type = eVeskEventType_None;
    return result;
  });
}

eVeskRS VeskGetConnectionInfo(VESK_CONNECTION handle, VESK_CONNECTION_INFO* info) {
  return Traced(__func__, [&]() -> Result {
    if (!handle || !info) return eVeskRS_InvalidArgument;
    // Has to be read before the next line puts the needed size in its place. An application that
    // passes 0 gets InsufficientBuffer, finds the right size in the record and can call again.
    const uint32_t size = info->size;
    info->size = sizeof *info;
    if (size < sizeof *info) return eVeskRS_InsufficientBuffer;
    const auto connection = handle->connection;
    info->status = connection->GetConnectionStatus();
    return eVeskRS_Success;
  });
}

eVeskRS VeskGetVersion(VESK_CONNECTION handle, eVeskVersionPart part, VESK_VERSION* version) {
  return Traced(__func__, [&]() -> Result {
    if (!version) return eVeskRS_InvalidArgument;
    switch (part) {
      case eVeskVersionPart_ClientLibrary:
        *version = ParseVersion(kLibraryVersion);
        return eVeskRS_Success;
      case eVeskVersionPart_ClientProtocol:
        *version = ParseVersion(kProtocolVersion);
        return eVeskRS_Success;
      // Only the server's versions need a handle; the two cases above answer without one.
      case eVeskVersionPart_ServerLibrary:
      case eVeskVersionPart_ServerProtocol: {
        if (!handle) return eVeskRS_InvalidArgument;
        const auto connection = handle->connection;
        return connection->GetVersion(part, version);
      }
    }
    // Reached by a part that no case names.
    return eVeskRS_InvalidArgument;
  });
}

eVeskRS VeskSetAllocator(VESK_CONNECTION handle, const VESK_ALLOCATOR* allocator) {
  return Traced(__func__, [&]() -> Result {
    if (!handle) return eVeskRS_InvalidArgument;
    return Answer([&, connection = handle->connection] { connection->SetAllocator(allocator); });
  });
}

eVeskRS VeskSetConnectionMetadata(VESK_CONNECTION handle, const char* metadata, size_t length) {
  return Traced(__func__, [&]() -> Result {
    // Null metadata with a length of 0 is allowed and becomes an empty text; null with a length of
    // 5 is refused.
    if (!handle || (!metadata && length > 0)) return eVeskRS_InvalidArgument;
    const auto connection = handle->connection;
    // The length decides where the text ends, so it needs no terminator and may contain zero
    // bytes.
    return connection->SetMetadata(metadata ? std::string(metadata, length) : "");
  });
}

eVeskRS VeskTelemetryProfiling(VESK_CONNECTION handle, const VESK_TELEMETRY_DATA* data) {
  return Traced(__func__, [&]() -> Result {
    // Of the record's fields, only these two are checked for null here.
    if (!handle || !data || !data->text_5 || !data->text_7) return eVeskRS_InvalidArgument;
    return Answer([&, connection = handle->connection] { connection->TelemetryProfiling(*data); });
  });
}

// These two need no connection and stay out of the trace.

eVeskRS VeskGetServerStatus(uint32_t timeout, VESK_SERVER_STATUS** status) {
  // Guarded would log an error and answer UnknownError, but a service that isn't running is an
  // ordinary answer here.
  try {
    return VeskServerStatusManager::Instance().GetVeskServerStatus(timeout, status);
  } catch (const std::exception&) {  // mostly: there is no service
    return eVeskRS_NotAvailable;
  }
}

eVeskRS VeskReleaseServerStatus(VESK_SERVER_STATUS* status) {
  // A status goes back to the same manager that handed it out.
  return VeskServerStatusManager::Instance().Release(status);
}
