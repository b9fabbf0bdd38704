/*
 * These tests check a single timing, which keeps its last few measurements, and the registry that
 * arranges timed scopes as a tree. A scope is filed under the one open around it, so the same name
 * can have several rows. Each thread has a registry of its own.
 */
#include <gmock/gmock.h>

#include <thread>

#include "Metrics/ScopeTimingRegistry.h"

using namespace vesk;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::StartsWith;

TEST(ScopeTiming, RemembersItsLastMeasurements) {
  ScopeTiming timing(2);
  EXPECT_EQ(timing.stop(), 0ns);
  EXPECT_EQ(timing.mean(), 0ns);

  const auto measure = [&timing](auto time) {
    timing.start();
    std::this_thread::sleep_for(time);
    // If this second start counted, the sleep would be lost and the first measurement would fall
    // short of 20ms.
    timing.start();  // keeps the earlier start
    return timing.stop();
  };
  // The timing holds two measurements, so the third pushes out the first and the figures below
  // cover the last two.
  const auto first = measure(20ms), second = measure(1ms), third = measure(3ms);
  EXPECT_GE(first, 20ms);
  EXPECT_EQ(timing.min(), std::min(second, third));
  EXPECT_EQ(timing.max(), std::max(second, third));
  EXPECT_EQ(timing.mean(), (second + third) / 2);
  // For two values the deviation is half their distance: 1ms and 3ms give 1ms. The tolerance
  // absorbs rounding to whole counts.
  EXPECT_NEAR(timing.deviation().count(), std::abs((third - second).count()) / 2, 2);
}

TEST(ScopeTimingRegistry, ListsScopesInsideTheirParents) {
  const auto scope = [](const char* name, auto inside) {
    const ScopedTiming timing(name, 60);
    inside();
  };
  const auto nothing = [] {};
  // The second round must add to the existing rows and not append new ones.
  for (int frame = 0; frame < 2; ++frame) {
    scope("evaluate", [&] {
      scope("output", nothing);
      scope("evaluate", [&] { scope("output", nothing); });
    });
    scope("output", [&] { scope("evaluate", nothing); });
  }
  auto& registry = ScopeTimingRegistry::instance();
  // Still open when the table is made, so it is listed with zeros.
  registry.begin("open", 60);
  EXPECT_THAT(
      registry.table(),
      ElementsAre(
          "Scope                                   Average     Min         Max         Deviation   ",
          StartsWith("evaluate  "), StartsWith("   output  "), StartsWith("   evaluate  "),
          StartsWith("      output  "), StartsWith("output  "), StartsWith("   evaluate  "),
          "open                                    0           0           0           0           "));
  registry.end();
  EXPECT_THROW(registry.end(), std::out_of_range);
  // The new thread has timed nothing and sees the heading only.
  std::thread([] { EXPECT_EQ(ScopeTimingRegistry::instance().table().size(), 1u); }).join();
}
