#include <benchmark/benchmark.h>

#include "VeskProtocol/Events.h"

namespace vesk::VeskCProtobuf {
namespace {

VESK_HAND hands[2] = {};

Message::Message makeEnvelope() {
  Message::Message envelope;
  envelope.set_kind(Message::Message::Event);
  envelope.mutable_event()->set_type(Message::Event::Frame);
  TrackingEvent_ToPB(envelope.mutable_event()->mutable_frame(), 1, 1, 1, 2, 90, 90, hands);
  return envelope;
}

/// The service's work for each frame, up to the bytes.
void WriteTwoHands(benchmark::State& state) {
  std::size_t bytes = 0;
  for (auto _ : state) bytes = makeEnvelope().SerializeAsString().size();
  state.counters["bytes"] = static_cast<double>(bytes);
}
BENCHMARK(WriteTwoHands);

/// The client library's.
void ReadTwoHands(benchmark::State& state) {
  const std::string bytes = makeEnvelope().SerializeAsString();
  VESK_HAND received[2];
  VESK_TRACKING_EVENT event{{nullptr, 0, 0}, 0, 2, received, 0};
  for (auto _ : state) {
    Message::Message envelope;
    if (!envelope.ParseFromString(bytes)) return state.SkipWithError("not a message");
    TrackingEvent_FromPB(envelope.event().frame(), &event, false);
  }
}
BENCHMARK(ReadTwoHands);

}  // namespace
}  // namespace vesk::VeskCProtobuf
