// What two hands cost on the road of a frame, once the network has given their joints. A frame lasts 8.3 ms
// at 120 Hz; the hands should take less than a hundredth of it.
#include <benchmark/benchmark.h>

#include "DataStructures/TrackingResult.h"
#include "HandTracker/hand_model/HandRecords.h"
#include "HandTracker/hand_model/HandTransform.h"
#include "HandTracker/hand_model/TrackedHand.h"

namespace {

void fitMeasureAndReport(benchmark::State& state) {
  CapsuleHand hands[2];
  HandJoints joints[2];
  for (int i = 0; i < 2; ++i) {
    // Negating one column mirrors the basis, which makes this a hand of the other side. It has to
    // come before update() and the joints, so that they belong to the mirrored hand.
    if (i == 1) hands[i].basis.col(0) = -hands[i].basis.col(0);
    hands[i].update();
    joints[i] = hands[i].getJointPositions();
  }
  vesk::TrackingResult result;
  for (auto _ : state) {
    // A new frame for each iteration, so that it holds these two hands and none from before.
    FakeProtocol::Message::Frame frame;
    for (int i = 0; i < 2; ++i) {
      CapsuleHand& hand = hands[i];
      // The joints are the hand's own from the start, so the fit has a target it can reach. The
      // flag is true for the first hand, whose basis isn't mirrored.
      joints[i].updateCapsuleHand(hand, i == 0, 1, false);
      HandMetrics metrics;
      metrics.grabStrength = hand.grabStrength();
      metrics.pinchStrength = hand.pinchStrength();
      metrics.curlSum = hand.curlSum();
      metrics.pinchDistance = hand.pinchDistance();
      addHand({hand, metrics}, frame);
    }
    convertFrame(frame, result.event(), vesk::TrackingResult::kMaxHands, false);
    benchmark::DoNotOptimize(result);
  }
}
BENCHMARK(fitMeasureAndReport)->Unit(benchmark::kMicrosecond);

void fit(benchmark::State& state) {
  // Joints of a default hand, so they have the proportions of a real model and not arbitrary ones.
  const HandJoints joints = CapsuleHand().getJointPositions();
  CapsuleHand hand;
  for (auto _ : state) benchmark::DoNotOptimize(joints.fitCapsuleHand(hand, true, 1, 1));
}
BENCHMARK(fit)->Unit(benchmark::kMicrosecond);

void place(benchmark::State& state) {
  CapsuleHand hand;
  for (auto _ : state) {
    hand.update();
    benchmark::DoNotOptimize(hand);
  }
}
BENCHMARK(place)->Unit(benchmark::kMicrosecond);

void transformHands(benchmark::State& state) {
  vesk::TrackingResult result;
  Eigen::Matrix4f matrix = Eigen::Matrix4f::Identity();
  // The entry in row 0 and column 3 is the shift along x, so the matrix moves by 1 and doesn't
  // turn.
  matrix(0, 3) = 1;
  for (auto _ : state) {
    // The transform is built inside the loop, so its preparation from the matrix counts too.
    HandTransform(matrix).transformHands(result.hands(), vesk::TrackingResult::kMaxHands);
    benchmark::DoNotOptimize(result);
  }
}
BENCHMARK(transformHands)->Unit(benchmark::kMicrosecond);

}  // namespace
