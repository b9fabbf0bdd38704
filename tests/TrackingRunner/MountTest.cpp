#include <Eigen/LU>

#include "../Capture/uvc/Cameras.h"
#include "TrackingRunner/Fixture.h"

namespace vesk::test {
namespace {

using MountTest = uvc::WithCameras;

/// A device transform reads back from the origin that it was set from, and the centre of the camera stays
/// where that puts it, however the camera is turned later.
TEST_F(MountTest, StaysWhileTheCameraIsTurned) {
  Diary diary;
  DiaryListener listener(diary);
  const Config config("");
  const auto track = [&](const std::shared_ptr<CaptureDevice>& camera, CameraOrientation orientation) {
    return std::make_unique<TrackingRunner>(config, listener, 7, camera, orientation, MaskConfig(),
                                            std::make_shared<DiaryResources>(diary));
  };
  Eigen::Matrix4f mount = Eigen::Matrix4f::Identity() / 1000;  // from millimetres to metres
  mount.col(3) << 0.1F, 0.2F, 0.3F, 1;

  constexpr CameraOrientation kBoth[]{CameraOrientation::FixedNormal, CameraOrientation::FixedInverted};
  for (const int calibration_version : {2, 3}) {
    uvc::Settings settings = uvc::Settings::of(uvc::Model::Tq880);
    settings.calibration_version = calibration_version;
    const auto plugAgain = [&] {
      cameras = std::make_shared<camwright::simulation::Backend>();
      const auto camera = plug(settings);
      EXPECT_TRUE(camera->open());
      return camera;
    };
    for (const CoordinateFrame origin : {CoordinateFrame::VeskLegacy, CoordinateFrame::CamZero}) {
      for (const CameraOrientation before : kBoth) {
        const auto camera = plugAgain();
        const auto runner = track(camera, before);
        EXPECT_TRUE(runner->setDeviceTransform(mount, origin));
        const TransformSet set = runner->source().transforms;
        const Matrix4& to_origin =
            origin == CoordinateFrame::CamZero ? set.toCameraZeroFrame : set.toLegacyFrame;
        EXPECT_TRUE((set.deviceTransform * to_origin.inverse()).isApprox(mount, 1e-5F))
            << set.deviceTransform;

        const Matrix4 centre = set.deviceTransform * set.toLegacyFrame.inverse();
        for (const auto& user : {camera, plugAgain()}) {
          for (const CameraOrientation after : kBoth) {
            const TransformSet turned = track(user, after)->source().transforms;
            EXPECT_TRUE((turned.deviceTransform * turned.toLegacyFrame.inverse()).isApprox(centre, 1e-5F))
                << "calibration " << calibration_version << ", origin " << int(origin) << ", from "
                << CameraOrientationToString(before) << " to " << CameraOrientationToString(after) << '\n'
                << turned.deviceTransform;
          }
        }
      }
    }
  }
}

}  // namespace
}  // namespace vesk::test
