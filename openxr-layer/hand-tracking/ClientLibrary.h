#pragma once

#include <fmt/format.h>

#include <memory>
#include <stdexcept>
#include <string>

#include "VeskC/VeskC.h"

namespace Zorvalith::OpenXR {

#define ZORVALITH_CLIENT_FUNCTIONS(_) \
  _(CreateConnection)                 \
  _(SetConnectionMetadata)            \
  _(OpenConnection)                   \
  _(PollConnection)                   \
  _(CloseConnection)                  \
  _(DestroyConnection)                \
  _(GetVersion)                       \
  _(GetNow)                           \
  _(OpenDevice)                       \
  _(CloseDevice)                      \
  _(GetDeviceInfo)                    \
  _(SubscribeEvents)                  \
  _(GetTrackingModeEx)                \
  _(SetTrackingModeEx)                \
  _(SetDeviceHints)                   \
  _(DeviceTransformAvailable)         \
  _(GetDeviceTransform)

/// The functions of libVeskC.so that the layer calls, without their prefix.
struct ClientLibrary {
#define ZORVALITH_DECLARE(name) decltype(&::Vesk##name) name = nullptr;
  ZORVALITH_CLIENT_FUNCTIONS(ZORVALITH_DECLARE)
#undef ZORVALITH_DECLARE
};

/// The library that lies beside the layer, never another one. Loaded by the first call, which throws when
/// that fails, and kept for the life of the process.
const ClientLibrary& Client();

/// A call of the client library that failed.
class ZorvalithTrackingError : public std::runtime_error {
 public:
  ZorvalithTrackingError(eVeskRS result, const char* message) : std::runtime_error(message), result(result) {}
  const eVeskRS result;
};

/// Throws for a failure.
inline void Check(eVeskRS result, const char* message) {
  if (result < 0) throw ZorvalithTrackingError(result, message);
}

std::string_view Name(eVeskRS result);

/// An open connection to the tracking service. The library makes it anew whenever it is lost.
class ClientConnection {
 public:
  /// `metadata` tells the service about the application, in JSON.
  explicit ClientConnection(const std::string& metadata);

  VESK_CONNECTION handle() const { return connection_.get(); }

 private:
  struct Destroy {
    void operator()(VESK_CONNECTION connection) const;
  };
  std::unique_ptr<std::remove_pointer_t<VESK_CONNECTION>, Destroy> connection_;
};

}  // namespace Zorvalith::OpenXR

template <>
struct fmt::formatter<eVeskRS> : fmt::formatter<std::string_view> {
  template <typename Context>
  auto format(eVeskRS result, Context& context) const {
    return fmt::formatter<std::string_view>::format(Zorvalith::OpenXR::Name(result), context);
  }
};
