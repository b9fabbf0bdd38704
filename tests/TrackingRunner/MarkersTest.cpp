/*
 * Checks that a fiducial marker keeps its place in the device's frame while the camera orientation
 * changes again and again. A simulated device shows a still picture of one marker to each of its
 * two cameras, and a real TrackingRunner looks for it. The listener stores each place it is told,
 * and the test compares them all once the runner has stopped.
 */
#include "../Capture/uvc/Cameras.h"
#include "../fiducial_tracker/Pictures.h"
#include "TrackingRunner/Fixture.h"

namespace vesk::test {
namespace {

/// Keeps where markers are, seen from the centre of the device.
struct MarkerListener : DiaryListener {
  using DiaryListener::DiaryListener;

  void onFiducialsDetected(uint32_t id, const std::vector<qm::fiducial::Data>& markers,
                           const TrackingRunner::Source& source) override {
    const Eigen::Vector3f seen(markers.at(0).translation.data());
    {
      // Reports come from the runner while the test goes on. The place is stored before the base
      // class is called, so a diary line for it means that it's already in the list.
      const std::lock_guard lock(mutex);
      places.push_back((source.transforms.toLegacyFrame * seen.homogeneous()).head<3>());
    }
    DiaryListener::onFiducialsDetected(id, markers, source);
  }

  std::mutex mutex;
  std::vector<Eigen::Vector3f> places;
};

class MarkersTest : public uvc::WithCameras {};

TEST_F(MarkersTest, StayInPlaceWhileTheCameraTurns) {
  configure(R"({"fiducial_tracker": {"size": 0.06}})");
  const auto camera = plug(uvc::Model::Tq880);
  ASSERT_TRUE(camera->open());
  const auto calibration = std::dynamic_pointer_cast<qm::KbRad4>(camera->get_calibration());
  ASSERT_TRUE(calibration);
  const auto marker = qm::fiducial::placed({0.03, 0.02, 0.12}, 0.2, 0.1);
  const std::array views{qm::fiducial::picture(calibration->cameras()[0], marker),
                         qm::fiducial::picture(calibration->cameras()[1], marker)};
  simulated->set_scene([views](int side, cv::Size, double) { return views[side]; });

  Diary diary;
  MarkerListener listener(diary);
  const Config config("");
  const auto resources = std::make_shared<DiaryResources>(diary);
  resources->models = {modelNamed("large", 1, false, 384)};
  TrackingRunner runner(config, listener, 7, camera, CameraOrientation::FixedNormal, MaskConfig(), resources);
  runner.start();
  runner.pushMessage(std::make_shared<FiducialTrackerStateMessage>(true));
  runner.pushMessage(std::make_shared<ControlMessage<Message::StartTracking>>());
  for (int turn = 0; turn < 20; ++turn) {
    // Three reports between turns make sure that each orientation really yields places.
    ASSERT_TRUE(diary.has("7 markers", 3));
    diary.clear();
    runner.pushMessage(std::make_shared<CameraOrientationMessage>(
        turn % 2 == 0 ? CameraOrientation::FixedInverted : CameraOrientation::FixedNormal));
  }
  runner.stop();

  // Upside down, left is right, and up is down.
  const Eigen::Vector3f first = listener.places.at(0);
  // No lock is needed, as the runner has stopped.
  for (const Eigen::Vector3f& place : listener.places) {
    const Eigen::Vector3f turned(-place.x(), place.y(), -place.z());
    // A place may match the first one directly or after a half turn about the y axis. If the first
    // is (3, 12, -2), then (-3, 12, 2) turns into it and the distance is 0. A mix of old images
    // with a new orientation fits neither.
    EXPECT_LT(std::min((place - first).norm(), (turned - first).norm()), 2) << place.transpose();
  }
}

}  // namespace
}  // namespace vesk::test
