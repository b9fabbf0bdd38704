/*
 * Checks how tracking modes, sets of them and camera orientations are read from text and written
 * back, and what unknown names and values turn into.
 */
#include <gmock/gmock.h>

#include "DataStructures/CameraOrientation.h"
#include "DataStructures/TrackingMode.h"
#include "support/ErrorOf.h"

using namespace vesk;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {}  // namespace

TEST(TrackingMode, ConvertsFromAndToText) {
  EXPECT_EQ(TrackingModeFromString("hMd"), TrackingMode::Hmd);
  EXPECT_EQ(TrackingModeFromString("DESKTOP"), TrackingMode::Desktop);
  EXPECT_EQ(TrackingModeFromString("ScreenTop"), TrackingMode::Screentop);
  // White space is not trimmed from a mode, unlike from an orientation, so this name is unknown.
  EXPECT_EQ(TrackingModeFromString("screentop "), std::nullopt);
  EXPECT_EQ(TrackingModeToString(TrackingMode::Screentop), "Screentop");
  EXPECT_EQ(TrackingModeToString(static_cast<TrackingMode>(3)), "Unsupported: 3");
  EXPECT_EQ(TrackingModeToString(std::nullopt), "Any");
}

TEST(TrackingMode, CombinesToSets) {
  // Each mode is one bit, so two modes make 1 + 2 = 3, and naming Hmd twice changes nothing.
  EXPECT_EQ(TrackingModeSet::FromModes({"Hmd", "desktop", "Hmd"}).bits, 3u);
  EXPECT_THAT(TrackingModeSet{7}.ToStrings(), ElementsAre("Hmd", "Desktop", "Screentop"));
  EXPECT_THAT(TrackingModeSet::FromModes({}).ToStrings(), IsEmpty());
  EXPECT_EQ(test::errorOf([] {
              TrackingModeSet::FromModes({"Hmd", "X"});
            }),
            "Could not create a tracking mode set from mode: X");
}

TEST(CameraOrientation, ConvertsFromAndToText) {
  EXPECT_EQ(CameraOrientationFromString("automatic"), CameraOrientation::Automatic);
  EXPECT_EQ(CameraOrientationFromString("fixed normal"), CameraOrientation::FixedNormal);
  // White space is dropped wherever it stands, and the dash is optional, as the line before shows.
  EXPECT_EQ(CameraOrientationFromString(" fixed-\tinver ted\n"), CameraOrientation::FixedInverted);
  // The message quotes the text after its white space has been taken out.
  EXPECT_EQ(test::errorOf([] { CameraOrientationFromString("In verted"); }),
            "Could not create Camera Orientation from: Inverted");
  EXPECT_EQ(CameraOrientationToString(CameraOrientation::FixedInverted), "fixed-inverted");
  EXPECT_EQ(CameraOrientationToString(static_cast<CameraOrientation>(-1)), "Unsupported: -1");
}
