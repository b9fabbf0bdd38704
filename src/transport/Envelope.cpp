/*
 * Serializes a protobuf message and sends it as one answer; false when either step fails.
 */
#include "transport/Envelope.h"

#include <string>

namespace vesk {

bool SendEnvelope(ykt::net::Connection& connection, const google::protobuf::MessageLite& envelope) {
  std::string bytes;
  return envelope.SerializeToString(&bytes) &&
         connection.answer(static_cast<std::uint16_t>(TransportMessageType::Envelope), bytes);
}

}  // namespace vesk
