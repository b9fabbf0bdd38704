/*
 * Checks that a device transform set by the user is found again when the camera is turned or
 * plugged in anew. One runner stores it relative to an origin, then further runners with either
 * orientation read their transforms, and taking the origin out again must give the same mount.
 * This is done for two calibration versions, two origins and both orientations before and after.
 */
#include <Eigen/LU>

#include "../Capture/uvc/Cameras.h"
#include "TrackingRunner/Fixture.h"

namespace vesk::test {
namespace {

using MountTest = uvc::WithCameras;

TEST_F(MountTest, IsWhatWasSetHoweverTheCameraIsTurned) {
  Diary diary;
  DiaryListener listener(diary);
  const auto track = [&](const std::shared_ptr<CaptureDevice>& camera, CameraOrientation orientation) {
    return std::make_unique<TrackingRunner>(Config(""), listener, 7, camera, orientation, MaskConfig(),
                                            std::make_shared<DiaryResources>(diary));
  };
  Eigen::Matrix4f mount = Eigen::Matrix4f::Identity() / 1000;  // from millimetres to metres
  // The division has also shrunk the bottom right element to 0.001, so the whole column is
  // written, with its 1.
  mount.col(3) << 0.1F, 0.2F, 0.3F, 1;

  constexpr CameraOrientation kBoth[]{CameraOrientation::FixedNormal, CameraOrientation::FixedInverted};
  for (const int calibration_version : {2, 3}) {
    uvc::Settings settings = uvc::Settings::of(uvc::Model::Tq880);
    settings.calibration_version = calibration_version;
    const auto plugAgain = [&] {
      // A new backend stands for a fresh start, so what the next camera knows doesn't come from
      // the old camera object.
      cameras = std::make_shared<camwright::simulation::Backend>();
      const auto camera = plug(settings);
      EXPECT_TRUE(camera->open());
      return camera;
    };
    for (const CoordinateFrame origin : {CoordinateFrame::VeskLegacy, CoordinateFrame::CamZero}) {
      for (const CameraOrientation before : kBoth) {
        const auto camera = plugAgain();
        EXPECT_TRUE(track(camera, before)->setDeviceTransform(mount, origin));
        // Once the camera that was told, once one plugged in afterwards.
        for (const auto& user : {camera, plugAgain()}) {
          for (const CameraOrientation after : kBoth) {
            const TransformSet transforms = track(user, after)->source().transforms;
            const Matrix4& to_origin =
                origin == CoordinateFrame::CamZero ? transforms.toCameraZeroFrame : transforms.toLegacyFrame;
            EXPECT_TRUE((transforms.deviceTransform * to_origin.inverse()).isApprox(mount, 1e-5F))
                << "calibration " << calibration_version << ", origin " << int(origin) << ", from "
                << CameraOrientationToString(before) << " to " << CameraOrientationToString(after) << '\n'
                << transforms.deviceTransform;
          }
        }
      }
    }
  }
}

}  // namespace
}  // namespace vesk::test
