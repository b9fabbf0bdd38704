// What a call of the client library costs an application, beside its work.
#include <benchmark/benchmark.h>
#include <unistd.h>

#include <filesystem>
#include <vector>

#include "VeskC/VeskC.h"
#include "VeskC/shared/InterpolateTrackingEvent.h"

namespace {

constexpr VESK_BONE kBone{{0, 0, 0}, {10, 20, 30}, 15, {0, 0, 0, 1}};

// Builds a hand whose fingers and arm are the same bone. Two hands differ only in their id.
VESK_HAND MakeHand(uint32_t id) {
  VESK_HAND hand{};
  hand.id = id;
  hand.palm.normal = hand.palm.direction = {0, 1, 0};
  hand.palm.orientation = {0, 0, 0, 1};
  hand.arm = kBone;
  for (VESK_DIGIT& digit : hand.digits)
    for (VESK_BONE& bone : digit.bones) bone = kBone;
  return hand;
}

/// An exported function with next to no work of its own, while the trace is off.
void Call(benchmark::State& state) {
  VESK_VERSION version;
  for (auto _ : state)
    benchmark::DoNotOptimize(VeskGetVersion(nullptr, eVeskVersionPart_ClientLibrary, &version));
}
BENCHMARK(Call);

void BlendTwoHands(benchmark::State& state) {
  // The same ids are in both events, so each hand has its counterpart to be blended with.
  VESK_HAND before[] = {MakeHand(1), MakeHand(2)}, after[] = {MakeHand(1), MakeHand(2)}, blended[2];
  const VESK_TRACKING_EVENT a{{nullptr, 1, 1000}, 1, 2, before, 90}, b{{nullptr, 2, 2000}, 2, 2, after, 90};
  VESK_TRACKING_EVENT event{};
  // The result needs room from the caller: blended holds two hands, as many as each input has, and
  // is written over in each iteration.
  event.hands = blended;
  for (auto _ : state) {
    vesk::InterpolateTrackingEvent(a, b, 0.3f, &event);
    // Makes the compiler assume that the blended hands are read, so it can't leave out the writes.
    benchmark::ClobberMemory();
  }
}
BENCHMARK(BlendTwoHands);

void RecordTwoHands(benchmark::State& state) {
  const auto path = std::filesystem::temp_directory_path() / ("vesk-bench-" + std::to_string(getpid()));
  VESK_HAND hands[] = {MakeHand(1), MakeHand(2)};
  const VESK_TRACKING_EVENT event{{nullptr, 1, 1000}, 1, 2, hands, 90};
  VESK_RECORDING recording;
  // The argument of the benchmark holds the flags, so the same loop measures plain and compressed
  // writing. The file grows by one event with each iteration.
  VeskRecordingOpen(&recording, path.c_str(), {static_cast<uint32_t>(state.range(0))});
  for (auto _ : state) VeskRecordingWrite(recording, &event, nullptr);
  // Closing comes before the removal, so that nothing is left to be written to the path.
  VeskRecordingClose(&recording);
  std::filesystem::remove(path);
}
BENCHMARK(RecordTwoHands)
    ->Arg(eVeskRecordingFlags_Writing)
    ->Arg(eVeskRecordingFlags_Writing | eVeskRecordingFlags_Compressed);

}  // namespace
