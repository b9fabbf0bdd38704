/*
 * Opens simulated cameras of several models and checks what a caller gets from them: reported
 * data, frames, calibration, and the behaviour when accesses are refused, threads compete or the
 * cable is pulled. A test picks settings, lets plug() put such a camera into the simulation and
 * return its capture device, and then calls open() on that device. Scenes and refusals are set
 * through `simulated`, and that comes after plug(). Configuration has to be in place before the
 * opening that should obey it. The rig also needs a calibration file on disk, which the fixture
 * provides for the length of each test.
 */
#include <fmt/format.h>
#include <gmock/gmock.h>

#include <atomic>
#include <opencv2/imgproc.hpp>
#include <thread>
#include <tuple>

#include "Calibration/Calibration.h"
#include "Cameras.h"
#include "support/WaitUntil.h"

namespace vesk::uvc {
namespace {

using testing::ElementsAre;

/// The rig looks for its calibration beside the program.
class Opening : public WithCameras {
 protected:
  // Members are initialised before this body runs, so rig_file_ is known here. The stream is a
  // temporary and closes at the end of the statement, which leaves a complete file before a test
  // opens a camera.
  Opening() { std::ofstream(rig_file_) << camwright::simulation::RigCalibration(); }
  ~Opening() override { std::filesystem::remove(rig_file_); }

  // The process id keeps test programs that run side by side from deleting each other's file. The
  // file name carries only the part of the serial before the first hyphen: process 4711 has the
  // serial T4711-17-B and the file dravik-fdg-cal-T4711.json.
  const std::string rig_serial_ = "T" + std::to_string(getpid()) + "-17-B";
  const std::filesystem::path rig_file_ = std::filesystem::path(ResourceManager::ExecutableDirectory()) /
                                          ("dravik-fdg-cal-T" + std::to_string(getpid()) + ".json");
};

// Plugs in one camera per row and compares what it reports and delivers with the row. The same
// device type appears with different USB speeds, calibration versions, firmware and configuration,
// because each of these can change the rate, the size or the calibration.
TEST_F(Opening, GivesEveryModelItsFramesAndCalibration) {
  const struct {
    const char* device_type;
    Model model;
    int usb_speed;
    int calibration_version;
    const char* firmware;
    const char* config;
    double fps;
    // A frame stacks two images, so it is normally as wide as the reported image and twice as
    // high: 384x384 becomes 384x768. With full_res_fiducials the delivered images are also doubled
    // in both directions, so 512x512 is reported and 1024x2048 arrives.
    ImageResolution image, frame;  // as reported and as delivered
    const char* calibration;
  } cases[] = {
      {"TQ880", Model::Tq880, 3, 3, "3.8.6", "", 90, {384, 384}, {384, 768}, "kbrad4"},
      {"TQ880", Model::Tq880, 3, 2, "3.8.6", "", 90, {384, 384}, {384, 768}, "vesk"},
      {"6Wz", Model::SixWz, 3, 3, "3.9.0", "", 90, {384, 384}, {384, 768}, "kbrad4"},
      {"Vesk Sensor 2", Model::Vesk2, 3, 3, "3.8.7", "", 120, {512, 512}, {512, 1024}, "kbrad4"},
      {"Vesk Sensor 2", Model::Vesk2, 2, 3, "3.8.7", "", 90, {512, 512}, {512, 1024}, "kbrad4"},
      {"Vesk Sensor 2", Model::Vesk2, 3, 0, "3.8.6", "", 120, {384, 384}, {384, 768}, "vesk"},
      {"Vesk Sensor 2", Model::Vesk2, 3, 3, "4.0.5", "", 30, {512, 512}, {512, 1024}, "kbrad4"},
      {"Vesk Sensor 2",
       Model::Vesk2,
       3,
       3,
       "3.8.7",
       R"({"vesk2_force_vesk_calibration": 2})",
       120,
       {384, 384},
       {384, 768},
       "vesk"},
      {"Vesk Sensor 2",
       Model::Vesk2,
       2,
       3,
       "3.8.7",
       R"({"vesk2_force_vesk_calibration": true})",
       90,
       {384, 384},
       {384, 768},
       "vesk"},
      {"Vesk Sensor 2",
       Model::Vesk2,
       3,
       3,
       "3.8.7",
       R"({"full_res_fiducials": true})",
       88,
       {512, 512},
       {1024, 2048},
       "kbrad4"},
      {"Vesk Sensor 2",
       Model::MVista,
       2,
       3,
       "3.8.7",
       R"({"resolution_fps_from_device": true})",
       90,
       {512, 512},
       {512, 1024},
       "kbrad4"},
      {"Dravik Rig 2", Model::DravikRig2, 3, 3, "3.8.7", "", 30, {320, 240}, {320, 480}, "dravik"},
      {"Dravik Rig 2",
       Model::DravikRig2,
       3,
       3,
       "3.8.7",
       R"({"dravik_rig2_force_resolution_binning": "0", "dravik_rig2_fps_value": "60"})",
       60,
       {640, 480},
       {640, 960},
       "dravik"},
  };
  for (const auto& expected : cases) {
    SCOPED_TRACE(std::string(expected.device_type) + " " + expected.firmware + " " + expected.config);
    configure(expected.config);
    // Only the rig gets a chosen serial, since its calibration file is found by it.
    Settings settings = Settings::of(expected.model, expected.model == Model::DravikRig2 ? rig_serial_ : "");
    settings.usb_speed = expected.usb_speed;
    settings.calibration_version = expected.calibration_version;
    settings.firmware = expected.firmware;
    // Four different values, so that a mix-up of their order shows. The frame has to report them
    // with the middle two exchanged, as 6, 2, -4, -8.
    settings.image_offsets = {6, -4, 2, -8};
    cameras = std::make_shared<camwright::simulation::Backend>();
    const auto camera = plug(settings);
    // The device type is learned while opening; before that even a plugged camera is UNKNOWN.
    EXPECT_EQ(camera->get_device_type(), "UNKNOWN");

    ASSERT_TRUE(camera->open());
    // Opening a camera that is already open has to succeed and leave it usable for the checks
    // below.
    EXPECT_TRUE(camera->open());
    EXPECT_EQ(camera->get_device_type(), expected.device_type);
    EXPECT_EQ(camera->get_serial_number(), settings.serial);
    EXPECT_EQ(camera->get_firmware_version(), expected.firmware);
    EXPECT_EQ(camera->get_image_size(), expected.image);
    EXPECT_EQ(camera->get_fps(), expected.fps);
    EXPECT_TRUE(camera->is_valid_fps(expected.fps));
    EXPECT_EQ(camera->get_calibration_type(), expected.calibration);

    const auto frame = camera->read();
    ASSERT_TRUE(frame);
    EXPECT_EQ((ImageResolution{uint64_t(frame->width()), uint64_t(frame->height())}), expected.frame);
    EXPECT_THAT(frame->camera_offsets, ElementsAre(6, 2, -4, -8));
    EXPECT_FALSE(frame->dark);

    // The last option is taken as the highest, so the list has to be ascending. It must reach the
    // rate the camera opened with, and each rate on offer must also be accepted.
    const std::vector<double> rates = camera->get_selection_attributes().framerate.options;
    EXPECT_GE(rates.back(), expected.fps);
    for (const double rate : rates) EXPECT_TRUE(camera->set_fps(rate)) << rate;

    camera->set_camera_orientation(CameraOrientation::FixedInverted);
    EXPECT_EQ(camera->get_calibration_type(), expected.calibration);
    // The camera is closed while `frame` still holds an image from it. The time of the last frame
    // has to outlive the closing.
    camera->close();
    EXPECT_GT(camera->get_last_frame_time(), 0u) << "of a frame that is still being tracked";
  }
}

// Paints a spot where a lens would show a known ray, then checks that the calibration maps the ray
// to the place where the spot is found. This ties the images and the calibration together, in both
// mounts.
TEST_F(Opening, ShowsThingsWhereTheCalibrationSays) {
  const vesk::Point2 ray(0.4F, -0.25F);
  // The scene captures this by reference, so changing it later turns the images that are painted
  // from then on.
  bool inverted = false;
  const auto scene = [&](int, cv::Size size, double) {
    // The lens places a ray by its angle, with 1.3 radians reaching half the image width. For a
    // width of 512, the ray has length 0.472 and angle 0.441, which makes bend about 184. The spot
    // then lies 73.6 pixels right of and 46 above the centre, near (329.1, 209.5).
    const float bend = std::atan(ray.norm()) / ray.norm() * static_cast<float>(size.width) / 2 / 1.3F;
    cv::Mat view(size, CV_8UC1, cv::Scalar(0));
    const vesk::Point2 place = vesk::Point2(size.width - 1, size.height - 1) / 2 + bend * ray;
    // The final 4 tells OpenCV that coordinates and radius carry four fractional bits, hence the
    // factors of 16. Without them the centre would be rounded to whole pixels.
    cv::circle(view, cv::Point2f(place.x() * 16, place.y() * 16), 12 * 16, 255, -1, cv::LINE_8, 4);
    if (inverted) cv::rotate(view, view, cv::ROTATE_180);
    return view;
  };
  const std::pair<Model, int> cases[] = {{Model::Tq880, 3},  {Model::Tq880, 2},     {Model::Vesk2, 3},
                                         {Model::Vesk2, 2},  {Model::Vesk2, 0},     {Model::MVista, 2},
                                         {Model::MVista, 3}, {Model::DravikRig2, 3}};
  for (const auto& [model, version] : cases) {
    Settings settings = Settings::of(model, model == Model::DravikRig2 ? rig_serial_ : "");
    settings.calibration_version = version;
    cameras = std::make_shared<camwright::simulation::Backend>();
    const auto camera = plug(settings);
    simulated->set_scene(scene);
    ASSERT_TRUE(camera->open());
    // Taken before the mount is set. The place of the second lens relative to the first must be
    // the same in either mount.
    const Matrix4 beside = camera->get_calibration()->get_extrinsic_matrix(1);
    for (const auto mount : {CameraOrientation::FixedNormal, CameraOrientation::FixedInverted}) {
      SCOPED_TRACE(
          fmt::format("model {}, version {}, {}", int(model), version, CameraOrientationToString(mount)));
      camera->set_camera_orientation(mount);
      inverted = mount == CameraOrientation::FixedInverted;
      EXPECT_EQ(camera->image_turn(), inverted ? ImageTurn::Half : ImageTurn::None);
      EXPECT_TRUE(camera->get_calibration()->get_extrinsic_matrix(1).isApprox(beside, 1e-5F));
      camera->read();  // perhaps taken before
      cv::Mat both = camera->read()->matrix;
      // Half a turn of the whole frame turns both images and also exchanges them, so index 0 is
      // then the image that arrived at the bottom. The inverted calibration has to count the
      // images in that order.
      if (inverted) cv::rotate(both, both, cv::ROTATE_180);
      for (const int index : {0, 1}) {
        // The first and last row of each image are left out, and the + 1 in `seen` restores the
        // row cut off at the top: a spot in image row 209 is row 208 of the cut.
        const cv::Mat image = both.rowRange(index * both.rows / 2 + 1, (index + 1) * both.rows / 2 - 1) > 100;
        const cv::Moments spot = cv::moments(image, true);
        const vesk::Point2 seen(spot.m10 / spot.m00, spot.m01 / spot.m00 + 1);
        const vesk::Point2 expected = camera->get_calibration()->RectilinearToPixel(ray, index);
        EXPECT_LT((seen - expected).norm(), 1) << seen.transpose() << " is not " << expected.transpose();
      }
    }
  }
}

/// Whatever a camera refuses once, it ends up ready for use or closed, and the next attempt succeeds.
TEST_F(Opening, NeverLeavesACameraHalfPrepared) {
  // Puts what a caller can see of an open camera into one string, calibration bytes included, so
  // that two openings compare with a single check. A read without a frame shows as 0x0.
  const auto describe = [](OV580CaptureDevice& camera) {
    const auto frame = camera.read();
    const auto calibration = camera.get_calibration();
    return fmt::format("{} {} {} {}x{} {:.0f} {} {:x}", camera.get_device_type(), camera.get_serial_number(),
                       calibration->get_type_name(), frame ? frame->width() : 0, frame ? frame->height() : 0,
                       camera.get_fps(), camera.is_valid_fps(30), fmt::join(calibration->to_blob().data, ""));
  };
  const struct {
    Model model;
    int calibration_version;
  } cases[] = {{Model::Tq880, 3}, {Model::Vesk2, 3}, {Model::Vesk2, 0}, {Model::DravikRig2, 3}};
  for (const auto& [model, calibration_version] : cases) {
    Settings settings = Settings::of(model, model == Model::DravikRig2 ? rig_serial_ : "");
    settings.calibration_version = calibration_version;
    settings.firmware = calibration_version == 0 ? "3.8.6" : "3.8.7";
    cameras = std::make_shared<camwright::simulation::Backend>();
    const auto camera = plug(settings);
    int steps = 0;
    // This refuses nothing; the condition is true from the first access on. It counts the accesses
    // of one undisturbed opening, and is removed before describe() adds its own.
    simulated->intercept([&](Access&) { return ++steps > 0; });
    ASSERT_TRUE(camera->open());
    simulated->intercept({});
    const std::string expected = describe(*camera);

    // Repeats the opening once for each counted access and refuses exactly that one. The camera is
    // closed first, since an open one would not go through the steps again.
    for (int refused = 1; refused <= steps; ++refused) {
      camera->close();
      int step = 0;
      std::string what;
      simulated->intercept([&](Access& access) {
        // Accesses before and after the chosen one pass, so a camera that carries on after the
        // refusal meets no second one.
        if (++step != refused) return true;
        what = fmt::format("model {}, target {}, number {}", int(settings.model), int(access.target),
                           access.number);
        return false;
      });
      const bool opened = camera->open();
      // Removed at once, so that neither the retry nor describe() is refused anything.
      simulated->intercept({});
      // Some refusals may be survived and others not. Either way the result of open() and the
      // state of the camera must agree.
      EXPECT_EQ(camera->is_open(), opened) << what;
      if (!opened) {
        ASSERT_TRUE(camera->open()) << what;
      }
      // The camera must match the undisturbed opening exactly, which exposes a setting that was
      // skipped without an error.
      EXPECT_EQ(describe(*camera), expected) << what;
    }
  }
}

// The rig opens only at USB 3 and with a serial that leads to its file. The serial becomes part of
// a file name, so one with path parts in front is refused as well. The first case also shows that
// a serial without a hyphen is used whole.
TEST_F(Opening, NeedsTheCalibrationFileOfTheRig) {
  const std::string serial = rig_serial_.substr(0, rig_serial_.find('-'));
  for (const auto& [name, usb_speed, opens] : {std::tuple(serial, 3, true),
                                               {serial, 2, false},
                                               {"unknown", 3, false},
                                               {"/../" + serial, 3, false}}) {
    Settings settings = Settings::of(Model::DravikRig2, name);
    settings.usb_speed = usb_speed;
    cameras = std::make_shared<camwright::simulation::Backend>();
    const auto camera = plug(settings);
    EXPECT_EQ(camera->open(), opens) << name;
    EXPECT_EQ(camera->is_open(), opens) << name;
    if (!opens) continue;
    const auto to_legacy = *camera->get_calibration()->get_transform_to(CoordinateFrame::VeskLegacy);
    // Three entries of a rotation followed by a shift, so a wrong axis order, sign or unit in the
    // conversion would show here.
    const Eigen::RowVector4f second_row(0.06873781F, 0.6951429F, 0.7155777F, -12.67985F);
    EXPECT_TRUE(to_legacy.row(1).isApprox(second_row, 1e-5F)) << to_legacy;
  }
}

// Three threads use one camera until it is unplugged. Their loops end only when is_open() turns
// false, so a camera that does not notice the unplugging would hang the joins below.
TEST_F(Opening, ServesManyThreadsUntilItIsUnplugged) {
  for (const Model model : {Model::Tq880, Model::Vesk2}) {
    const auto camera = plug(model);
    ASSERT_TRUE(camera->open());
    camera->OpenImu();
    std::atomic<int> frames = 0;
    std::thread reader([&] {
      while (camera->is_open()) frames += camera->read() != nullptr;
    });
    std::thread controls([&] {
      for (int i = 0; camera->is_open(); ++i) {
        // The values change from turn to turn, because a repeated exposure or pulse width need not
        // reach the camera at all.
        camera->set_exposure(100'000 + i * 1000, false);
        camera->set_led_pulse_width(100'000 + i * 1000);
        camera->set_isp_enabled(i % 2);
        camera->set_fps(i % 2 ? 60 : 90);
        camera->get_imu_sample();
        EXPECT_GE(camera->get_fps() + camera->get_gain(), 0);
      }
    });
    std::thread mount([&] {
      for (int i = 0; camera->is_open(); ++i) {
        camera->set_camera_orientation(i % 2 ? CameraOrientation::FixedInverted
                                             : CameraOrientation::FixedNormal);
        // The calibration is exchanged while other threads work, and there must be no moment
        // without one.
        EXPECT_TRUE(camera->get_calibration());
      }
    });
    // Waits for a few delivered frames, so that the unplugging interrupts reading that is truly
    // under way.
    EXPECT_TRUE(test::waitUntil([&] { return frames >= 5; }));
    simulated->unplug();
    for (std::thread* thread : {&reader, &controls, &mount}) thread->join();
    EXPECT_FALSE(camera->read());
    EXPECT_FALSE(camera->set_fps(60));
    EXPECT_FALSE(camera->open());
  }
}

}  // namespace
}  // namespace vesk::uvc
