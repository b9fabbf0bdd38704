#pragma once

#include <google/protobuf/message_lite.h>

#include <cstdint>

#include "transport/Connection.h"

namespace vesk {

/// The transport messages between the tracking service and its clients.
enum class TransportMessageType : std::uint16_t {
  Envelope = 1,  // one whole wire message
  Part = 2,      // of an image; more follow
  LastPart = 4,
};

/// The most devices or hints that the service takes in one request. Each needs more memory there than the few
/// bytes that it may come in.
constexpr int kMostNames = 1000;

/// Sends a client a wire message whole, as the payload of one transport message. Otherwise as
/// `Connection::answer`.
bool SendEnvelope(ykt::net::Connection& connection, const google::protobuf::MessageLite& envelope);

}  // namespace vesk
