/*
 * Binds the functions of the client library at run time and wraps a connection to the tracking
 * service in an owning object. One macro list drives both the declared pointers and their lookup
 * here, so a function added to the list is loaded too. A connection is created, described and
 * opened in that order. Failures throw, except for that of the metadata, which is only logged.
 */
#include "hand-tracking/ClientLibrary.h"

#include <filesystem>

#include "common/Logging.h"
#include "platform/Library.h"
#include "platform/Module.h"

namespace Zorvalith::OpenXR {
namespace {

ClientLibrary Load() {
  const auto folder = std::filesystem::path(vesk::platform::ModuleFilePath()).parent_path();
  void* const library = vesk::platform::load_library(folder / "libVeskC.so");

  ClientLibrary functions;
// CreateConnection, for example, is bound to the symbol VeskCreateConnection. One missing symbol
// throws, so callers needn't test the pointers for null.
#define ZORVALITH_BIND(name)                                                                         \
  functions.name =                                                                                   \
      reinterpret_cast<decltype(functions.name)>(vesk::platform::get_symbol(library, "Vesk" #name)); \
  if (!functions.name) throw std::runtime_error("libVeskC.so lacks Vesk" #name);
  ZORVALITH_CLIENT_FUNCTIONS(ZORVALITH_BIND)
#undef ZORVALITH_BIND
  return functions;
}

}  // namespace

const ClientLibrary& Client() {
  // A local static is set up once even when threads race for it. If Load throws, it stays unset
  // and the next call tries again.
  static const ClientLibrary library = Load();
  return library;
}

std::string_view Name(eVeskRS result) {
#define NAME(name) \
  case name:       \
    return #name;
  switch (result) {
    NAME(eVeskRS_Success)
    NAME(eVeskRS_UnknownError)
    NAME(eVeskRS_InvalidArgument)
    NAME(eVeskRS_InsufficientResources)
    NAME(eVeskRS_InsufficientBuffer)
    NAME(eVeskRS_Timeout)
    NAME(eVeskRS_NotConnected)
    NAME(eVeskRS_HandshakeIncomplete)
    NAME(eVeskRS_BufferSizeOverflow)
    NAME(eVeskRS_ProtocolError)
    NAME(eVeskRS_InvalidClientID)
    NAME(eVeskRS_UnexpectedClosed)
    NAME(eVeskRS_UnknownImageFrameRequest)
    NAME(eVeskRS_UnknownTrackingFrameID)
    NAME(eVeskRS_RoutineIsNotSeer)
    NAME(eVeskRS_TimestampTooEarly)
    NAME(eVeskRS_ConcurrentPoll)
    NAME(eVeskRS_NotAvailable)
    NAME(eVeskRS_NotStreaming)
    NAME(eVeskRS_CannotOpenDevice)
    default:
      return "eVeskRS_Invalid(Unknown)";
  }
#undef NAME
}

ClientConnection::ClientConnection(const std::string& metadata) {
  VESK_CONNECTION_CONFIG config{};
  config.size = sizeof config;
  config.flags = eVeskClientCapability_MultiDeviceAware;
  VESK_CONNECTION connection = nullptr;
  Check(Client().CreateConnection(&config, &connection),
        "Failed to create connection to Zorvalith tracking service");
  // Owned from here on: if OpenConnection fails below and Check throws, the member's destructor
  // still closes and destroys the connection.
  connection_.reset(connection);

  LAYER_LOG_DEBUG("Setting Zorvalith connection metadata: {}", metadata);
  // The size counts the terminating null as well.
  if (Client().SetConnectionMetadata(connection, metadata.c_str(), metadata.size() + 1) < 0)
    LAYER_LOG_WARN("Failed to set Zorvalith connection metadata");
  Check(Client().OpenConnection(connection), "Failed to open connection to Zorvalith tracking service");
}

void ClientConnection::Destroy::operator()(VESK_CONNECTION connection) const {
  Client().CloseConnection(connection);
  Client().DestroyConnection(connection);
}

}  // namespace Zorvalith::OpenXR
