/*
 * Uses the C library as an application would, against a service inside the test that sends device
 * lists as text. The fixture opens a connection and takes its first event, after which FindCamera
 * announces a camera and returns its reference. On this rest checks of refused arguments, of
 * device queries and of point mapping against OpenCV. The other tests put the library into harder
 * surroundings: a cancelled thread, a forked process, the end of the program, and devices that
 * vanish while they are read.
 */
#include <gmock/gmock.h>
#include <pthread.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <opencv2/calib3d.hpp>
#include <thread>

#include "../session/Service.h"
#include "VeskC/VeskC.h"
#include "support/WaitUntil.h"

namespace vesk {
namespace {

using testing::HasSubstr;

// A camera as the service lists it.
constexpr char kCamera[] = R"(kind: Event event { type: Device devices { devices {
    serial_number: "serial" streaming: true frame_rate: 90 image_width: 384 image_height: 384
    transform_translation { x: 1 y: 2 z: 3 }
    calibration { type: 3 data: "{\"cameras\": [{\"calibration\": {\"intrinsics\": {
        \"affine\": {\"fx\": 150, \"fy\": 151, \"cx\": 190, \"cy\": 195},
        \"distortion\": {\"radial\": {\"k1\": 0.1, \"k2\": -0.02, \"k3\": 0.003, \"k4\": -0.001}}},
        \"extrinsics\": {\"rotation\": {\"r11\": 1, \"r22\": 1, \"r33\": 1}}}}]}" } } } })";

class Library : public testing::Test {
 protected:
  Library() {
    service.Start();
    const VESK_CONNECTION_CONFIG config{sizeof config, 0, R"({"tracking_server_pipe_name": "service"})", 0};
    EXPECT_EQ(VeskCreateConnection(&config, &connection), eVeskRS_Success);
    EXPECT_EQ(VeskOpenConnection(connection), eVeskRS_Success);
    // Takes the connection event out of the queue, so that the next poll in a test gets the event
    // which that test has caused.
    EXPECT_EQ(Poll().type, eVeskEventType_Connection);
  }
  ~Library() { VeskDestroyConnection(connection); }

  VESK_CONNECTION_MESSAGE Poll() {
    VESK_CONNECTION_MESSAGE message{};
    EXPECT_EQ(VeskPollConnection(connection, 10000, &message), eVeskRS_Success);
    return message;
  }
  VESK_DEVICE_REF FindCamera() {
    std::string list = kCamera;
    // The calibration is a quoted string that runs over several lines here, and the text format of
    // protobuf allows no line break inside quotes.
    list.erase(std::remove(list.begin(), list.end(), '\n'), list.end());
    service.Say(list);
    const VESK_CONNECTION_MESSAGE message = Poll();
    // The plus makes a copy of the value, so that the macro binds no reference to a member of the
    // C struct.
    EXPECT_EQ(+message.type, eVeskEventType_Device);
    return static_cast<const VESK_DEVICE_EVENT*>(message.event)->device;
  }

  test::Service service;
  VESK_CONNECTION connection = nullptr;
};

TEST_F(Library, RefusesWhatItCannotUse) {
  VESK_DEVICE device;
  ASSERT_EQ(VeskOpenDevice(FindCamera(), &device), eVeskRS_Success);
  VESK_CONNECTION other;
  // This size is refused, whereas the shorter ones in ReadsOldConfigurations are accepted.
  VESK_CONNECTION_CONFIG too_long{21, 0, nullptr, 0};
  VESK_CONNECTION_INFO info{};
  VESK_DEVICE_INFO device_info{};
  VESK_VERSION version;
  VESK_TELEMETRY_DATA telemetry{};
  VESK_VARIANT text{};
  text.type = eVeskValueType_String;
  const std::string endless(1 << 20, 'x');
  const char* const long_hint[] = {endless.c_str(), nullptr};
  // There are 1001 hints before the closing null, one too many. The case that starts at data() + 1
  // passes 1000 and succeeds.
  std::vector<const char*> hints(1001, "hint");
  hints.push_back(nullptr);
  VESK_TRACKING_EVENT event;
  uint32_t count = 1;
  uint64_t size = 0;
  float value;

  // The cases share the variables above and run from top to bottom, so their order matters: the
  // first query for the connection info fills in the size that the second one needs.
  const std::pair<std::function<eVeskRS()>, eVeskRS> cases[] = {
      {[&] { return VeskCreateConnection(nullptr, nullptr); }, eVeskRS_InvalidArgument},
      {[&] { return VeskCreateConnection(&too_long, &other); }, eVeskRS_InvalidArgument},
      {[&] { return VeskPollConnection(nullptr, 0, nullptr); }, eVeskRS_InvalidArgument},
      {[&] { return VeskGetConnectionInfo(connection, &info); }, eVeskRS_InsufficientBuffer},
      {[&] { return VeskGetConnectionInfo(connection, &info); }, eVeskRS_Success},  // it has told its size
      {[&] { return VeskGetVersion(nullptr, eVeskVersionPart_ServerLibrary, &version); },
       eVeskRS_InvalidArgument},
      {[&] { return VeskGetVersion(nullptr, eVeskVersionPart(7), &version); }, eVeskRS_InvalidArgument},
      {[&] { return VeskSetConnectionMetadata(connection, nullptr, 5); }, eVeskRS_InvalidArgument},
      {[&] { return VeskSetConnectionMetadata(connection, "{}", 3); }, eVeskRS_Unsupported},
      {[&] { return VeskTelemetryProfiling(connection, &telemetry); }, eVeskRS_InvalidArgument},
      {[&] { return VeskGetServerStatus(0, nullptr); }, eVeskRS_InvalidArgument},
      {[&] { return VeskReleaseServerStatus(nullptr); }, eVeskRS_InvalidArgument},
      {[&] { return VeskGetDeviceList(connection, nullptr, &count); }, eVeskRS_InvalidArgument},
      {[&] {
         return VeskOpenDevice({nullptr, 1}, &device);
       },
       eVeskRS_InvalidArgument},
      {[&] { return VeskGetDeviceInfo(device, &device_info); }, eVeskRS_InsufficientBuffer},
      {[&] { return VeskSetPolicyFlagsEx(nullptr, nullptr, 4, 4); }, eVeskRS_InvalidArgument},
      {[&] { return VeskSetTrackingMode(nullptr, eVeskTrackingMode_HMD); }, eVeskRS_InvalidArgument},
      {[&] { return VeskSetTrackingMode(connection, eVeskTrackingMode(-1)); }, eVeskRS_InvalidArgument},
      {[&] { return VeskSetPause(connection, true); }, eVeskRS_InvalidArgument},
      {[&] { return VeskSetClassifierThresholds(connection, 0.5f, NAN); }, eVeskRS_InvalidArgument},
      {[&] { return VeskSaveConfigValue(connection, "key", &text, nullptr); }, eVeskRS_InvalidArgument},
      {[&] { return VeskSetDeviceHints(connection, nullptr, long_hint); }, eVeskRS_InvalidArgument},
      {[&] { return VeskSetDeviceHints(connection, nullptr, hints.data()); }, eVeskRS_InvalidArgument},
      {[&] { return VeskSetDeviceHints(connection, nullptr, hints.data() + 1); }, eVeskRS_Success},
      {[&] { return VeskGetFrameSize(connection, 0, &size); }, eVeskRS_RoutineIsNotSeer},
      {[&] { return VeskInterpolateFrame(connection, 0, &event, 0); }, eVeskRS_RoutineIsNotSeer},
      {[&] { return VeskInterpolateHeadPose(nullptr, 0, nullptr); }, eVeskRS_Unsupported},
      {[&] { return VeskGetPointMapping(connection, nullptr, &size); }, eVeskRS_NotAvailable},
      {[&] { return VeskCreateClockRebaser(nullptr); }, eVeskRS_InvalidArgument},
  };
  for (size_t i = 0; i < std::size(cases); ++i) EXPECT_EQ(cases[i].first(), cases[i].second) << "case " << i;
  // These calls return nothing to compare. The test passes them if it gets beyond them.
  VeskCameraMatrix(connection, eVeskCameraSide_Left, nullptr);
  VeskCloseDevice(nullptr);
  VeskCloseDevice(device);

  VeskCloseConnection(connection);
  VESK_CONNECTION_MESSAGE message;
  // After closing, the handle can still be used for calls and gets a clear refusal. It ends only
  // with the fixture's destructor.
  EXPECT_EQ(VeskPollConnection(connection, 0, &message), eVeskRS_NotConnected);
  EXPECT_EQ(VeskGetDeviceFrameRate(connection, &value), eVeskRS_UnknownError);
}

TEST_F(Library, ReadsOldConfigurations) {
  // Only what an application's record covers whole is looked at: here the pointer leads nowhere.
  for (const uint32_t size : {0u, 4u, 8u, 9u, 15u}) {
    const VESK_CONNECTION_CONFIG config{size, 0, reinterpret_cast<const char*>(8), 0};
    VESK_CONNECTION other;
    EXPECT_EQ(VeskCreateConnection(&config, &other), eVeskRS_Success);
    VeskDestroyConnection(other);
  }
}

TEST_F(Library, DescribesDevices) {
  VESK_DEVICE device;
  ASSERT_EQ(VeskOpenDevice(FindCamera(), &device), eVeskRS_Success);
  char serial[7];
  VESK_DEVICE_INFO info{};
  info.size = sizeof info;
  EXPECT_EQ(VeskGetDeviceInfo(device, &info), eVeskRS_Success);
  // Without a buffer the call succeeds and tells the length needed: six letters and the closing
  // null.
  EXPECT_EQ(+info.serial_length, 7u);
  EXPECT_EQ(+info.status, eVeskDeviceStatus_Streaming);
  info.serial = serial;
  // One byte short. The failing call puts the needed 7 into serial_length, which is why the same
  // call succeeds right after.
  info.serial_length = 6;
  EXPECT_EQ(VeskGetDeviceInfo(device, &info), eVeskRS_InsufficientBuffer);
  EXPECT_EQ(VeskGetDeviceInfo(device, &info), eVeskRS_Success);
  EXPECT_STREQ(serial, "serial");

  // Starts with a 5, so the check for zeros shows that the output is cleared even when the call
  // fails.
  float transform[16] = {5};
  EXPECT_EQ(VeskGetDeviceTransform(device, transform), eVeskRS_Unsupported) << "it has no rotation";
  EXPECT_THAT(transform, testing::Each(0));
  uint8_t cameras = 0;
  EXPECT_EQ(VeskGetDeviceCameraCount(device, &cameras), eVeskRS_Success);
  // The count is two although the calibration in the list describes a single camera.
  EXPECT_EQ(cameras, 2);
  VeskCloseDevice(device);
  EXPECT_STREQ(VeskDevicePIDToString(eVeskDevicePID_Sorrel), "Sorrel");
  EXPECT_EQ(VeskDevicePIDToString(0), nullptr);
}

/// The library has an OpenCV of its own inside. This program uses the shared one at the same time.
TEST_F(Library, MapsPointsLikeTheApplicationsOpenCV) {
  // The matrix and the coefficients come from the calibration in this list, so the camera has to
  // be announced first.
  FindCamera();
  float matrix[9];
  float distortion[8] = {};
  VeskCameraMatrix(connection, eVeskCameraSide_Left, matrix);
  VeskDistortionCoeffs(connection, eVeskCameraSide_Left, distortion);
  for (float x = 40; x < 384; x += 50) {
    // The points cross the image at a slant, from (40, 364) to (340, 214), so both coordinates
    // vary.
    const std::vector<cv::Point2f> pixels{{x, 384 - x / 2}};
    std::vector<cv::Point2f> rays;
    cv::fisheye::undistortPoints(pixels, rays, cv::Matx33f(matrix), cv::Vec4f(distortion));
    const VESK_VECTOR ray =
        VeskPixelToRectilinear(connection, eVeskCameraSide_Left, {pixels[0].x, pixels[0].y, 0});
    // The tolerance grows with the ray, but needs a fixed part too: at x = 190, which is cx, the
    // ray is 0 and a relative tolerance would be nothing.
    EXPECT_NEAR(ray.x, rays[0].x, 1e-3 * std::abs(rays[0].x) + 1e-4);
    EXPECT_NEAR(ray.y, rays[0].y, 1e-3 * std::abs(rays[0].y) + 1e-4);
    // Takes the ray back to the image, this time addressing the camera by index, and has to meet
    // the pixel it came from.
    const VESK_VECTOR pixel = VeskRectilinearToPixelByIndex(connection, 0, ray);
    EXPECT_NEAR(pixel.x, pixels[0].x, 0.1);
  }
  EXPECT_TRUE(std::isnan(VeskPixelToRectilinear(nullptr, eVeskCameraSide_Left, {}).x));
}

TEST_F(Library, LetsApplicationsCancelAThread) {
  pthread_t thread;
  const auto poll = [](void* connection) -> void* {
    VESK_CONNECTION_MESSAGE message;
    // The loop has no end of its own, so the thread can only finish by being cancelled.
    for (;;) VeskPollConnection(static_cast<VESK_CONNECTION>(connection), 10000, &message);
  };
  ASSERT_EQ(pthread_create(&thread, nullptr, poll, connection), 0);
  // Gives the thread time to get into the poll, so that the cancellation meets it while it waits.
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  pthread_cancel(thread);
  void* result = nullptr;
  pthread_join(thread, &result);
  EXPECT_EQ(result, PTHREAD_CANCELED);
  FindCamera();  // the connection is still of use
}

TEST_F(Library, LeavesTheConnectionToTheParentOfAFork) {
  const pid_t child = fork();
  // A fork copies only the calling thread, so the child has none of the library's own. Its calls
  // must be refused rather than wait for the 60000 that the poll allows.
  if (child == 0) {
    VESK_CONNECTION_MESSAGE message;
    const bool refused = VeskPollConnection(connection, 60000, &message) == eVeskRS_NotConnected &&
                         VeskSetPolicyFlags(connection, 4, 0) == eVeskRS_NotConnected;
    VeskDestroyConnection(connection);
    // The child reports by its exit code and leaves at once. Returning would let it run the
    // remaining tests a second time.
    _exit(refused ? 0 : 1);
  }
  int status = -1;
  // With WNOHANG the result is 0 as long as the child runs. If it hangs, status keeps its -1 and
  // the test fails, and the child is killed below.
  test::waitUntil([&] { return waitpid(child, &status, WNOHANG) != 0; });
  kill(child, SIGKILL);
  EXPECT_EQ(status, 0);
  FindCamera();  // the connection is still of use
}

/// Made before the library has threads, so it goes after those objects of the library that they use.
struct LooksForThreads {
  ~LooksForThreads() {
    for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
      std::string name;
      // A thread can end while the folder is read. Then its name can't be read and it is passed
      // over. As exit is already under way here, only _exit can still change the exit code.
      if (std::getline(std::ifstream(thread.path() / "comm"), name) && name == "vesk network") _exit(1);
    }
  }
};

TEST(LibraryAtExit, LeavesNoThreadBehind) {
  // This style starts the program anew for the death test instead of going on in a fork, so no
  // earlier test has left library threads there.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto leave_open = [] {
    // Has to stay ahead of the first library call, because static objects are destroyed in the
    // reverse order of their making.
    static const LooksForThreads at_exit;
    VESK_CONNECTION connection;
    VESK_CONNECTION_MESSAGE message;
    VeskCreateConnection(nullptr, &connection);
    VeskOpenConnection(connection);
    VeskPollConnection(connection, 10, &message);
    // Runs the destructors of static objects, while the connection is neither closed nor
    // destroyed.
    exit(0);
  };
  EXPECT_EXIT(leave_open(), testing::ExitedWithCode(0), "");
}

TEST_F(Library, ReadsDevicesWhileTheyComeAndGo) {
  std::atomic<bool> stop = false;
  std::thread application([&] {
    while (!stop) {
      VESK_DEVICE_REF devices[4];
      uint32_t count = 4;
      // The list is empty whenever the loop below has just taken the camera away, so this is no
      // failure.
      if (VeskGetDeviceList(connection, devices, &count) != eVeskRS_Success || count == 0) continue;
      VESK_DEVICE device;
      // The camera can also vanish between the listing and the opening. Once it is open, though,
      // its data must remain readable, which is why the calls below are checked strictly.
      if (VeskOpenDevice(devices[0], &device) != eVeskRS_Success) continue;
      char serial[16];
      VESK_DEVICE_INFO info{sizeof info, {}, 0, 0, 0, sizeof serial, serial, 0, 0, 0};
      float transform[16];
      float rate;
      EXPECT_EQ(VeskGetDeviceInfo(device, &info), eVeskRS_Success);
      EXPECT_STREQ(serial, "serial");
      VeskGetDeviceTransform(device, transform);
      VeskGetDeviceFrameRateEx(connection, device, &rate);
      VeskCloseDevice(device);
    }
  });
  for (int i = 0; i < 100; ++i) {
    FindCamera();
    // An empty list removes the camera, which the library reports as a device failure. Both events
    // are awaited in each round, so every change has arrived before the next one is sent.
    service.Say("kind: Event event { type: Device devices { } }");
    EXPECT_EQ(Poll().type, eVeskEventType_DeviceFailure);
  }
  // The thread must be joined before the test returns, since the fixture then destroys the
  // connection that it uses.
  stop = true;
  application.join();
}

}  // namespace
}  // namespace vesk
