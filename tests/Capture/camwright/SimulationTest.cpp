/*
 * Drives simulated cameras through VideoCapture and checks their pictures, timing, controls,
 * flash, calibration and firmware updates. Plugged puts one camera into a backend of its own and
 * opens it. A test then uses capture for what a program would ask of the camera, and camera for
 * what happens to it from outside, such as being unplugged or shown another scene. Much of this
 * runs in real time, so the limits leave room for a busy machine. After an unplugging or a restart
 * the path can't be opened at once, which is what comesBack is for.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <set>
#include <thread>

#include "Calibration/ForwardDistortionGrid.h"
#include "Calibration/KbRad4.h"
#include "Calibration/VeskCalibration.h"
#include "Capture/camwright/RegisterKnock.h"
#include "Capture/camwright/Simulation.h"
#include "support/WaitUntil.h"
#include "utility/Value.h"

namespace camwright::simulation {
namespace {

using std::chrono::milliseconds;
using Clock = std::chrono::steady_clock;
using Bytes = std::vector<uint8_t>;

// Copies the bytes instead of casting the pointer, because the offset need not be aligned for T.
// The caller must make sure that sizeof(T) bytes follow the offset.
template <typename T>
T at(const void* bytes, size_t offset) {
  T value;
  std::memcpy(&value, static_cast<const uint8_t*>(bytes) + offset, sizeof value);
  return value;
}

/// One camera in its machine, open.
struct Plugged {
  explicit Plugged(const Settings& settings) : camera(cameras->plug(settings)) {
    EXPECT_TRUE(capture.open_path(settings.path));
  }
  explicit Plugged(Model model) : Plugged(Settings::of(model)) {}

  // The command control takes blocks of exactly 64 bytes. The resize fills up with zeros, so
  // {0x09, 0x80} goes out as these two bytes and 62 zeros.
  HandlerResult bridge(Bytes block) {
    block.resize(64);
    return capture.set_xu(OVT_XU::Command, block.data(), 64);
  }

  double block(int property) {
    double value = -1;
    EXPECT_TRUE(capture.get(property, &value, sizeof value));
    return value;
  }

  // The order of these members matters: camera comes from a call on cameras, and capture is built
  // from it, so cameras has to be initialised first.
  std::shared_ptr<Backend> cameras = std::make_shared<Backend>();
  std::shared_ptr<Camera> camera;
  VideoCapture capture{cameras};
};

// Returns -1 if no frame came, which can't be mistaken for the mean of an 8-bit picture.
double mean(VideoCapture& capture) {
  cv::Mat frame;
  return capture.read(frame) ? cv::mean(frame)[0] : -1;
}

std::vector<device_info> attached(backend& cameras) {
  std::vector<device_info> devices;
  cameras.enumerate(devices);
  return devices;
}

// Tries again until the path can be opened or waitUntil gives up. On success the capture is left
// open.
bool comesBack(VideoCapture& capture, const std::string& path) {
  return vesk::test::waitUntil([&] { return capture.open_path(path); });
}

TEST(Simulation, StacksTheImagesThatTheCableCarriesSideBySide) {
  // The usb size holds two images side by side. Stacking them halves the width and doubles the
  // height, so 1280x240 becomes 640x480. The size is asked for in the first form and reported in
  // the second.
  const struct {
    Model model;
    cv::Size usb, frame;
  } cases[] = {{Model::Kvn, {1280, 240}, {640, 480}},    {Model::Tq880, {768, 384}, {384, 768}},
               {Model::Vesk2, {1024, 512}, {512, 1024}}, {Model::Vesk2, {2048, 1024}, {1024, 2048}},
               {Model::MVista, {512, 512}, {256, 1024}}, {Model::DravikRig2, {640, 240}, {320, 480}}};
  for (const auto& [model, usb, size] : cases) {
    Plugged it(model);
    EXPECT_TRUE(it.capture.set(CAP_PROP_FRAME_WIDTH, usb.width));
    EXPECT_TRUE(it.capture.set(CAP_PROP_FRAME_HEIGHT, usb.height));
    EXPECT_EQ(it.capture.get(CAP_PROP_FRAME_WIDTH), size.width);
    EXPECT_EQ(it.capture.get(CAP_PROP_FRAME_HEIGHT), size.height);

    cv::Mat first, second;
    ASSERT_TRUE(it.capture.read(first) && it.capture.read(second));
    EXPECT_EQ(first.size(), size);
    EXPECT_EQ(first.type(), CV_8UC1);
    // Both frames are still held here, so the second read must not have written into the memory of
    // the first.
    EXPECT_NE(first.data, second.data);
  }
}

TEST(Simulation, KeepsThePaceThatItWasGiven) {
  Plugged it(Model::Vesk2);
  // Counted in units of 100 ns: 10,000,000 / 333,333 is just over 30 fps. The duration in cycles
  // is eight times this number, 2,666,664.
  const int32_t interval = 333'333;
  ASSERT_EQ(it.capture.set_xu(VESK_XU::FrameInterval, &interval, 4), HandlerResult::Success);
  EXPECT_NEAR(it.capture.get(CAP_PROP_FPS), 30, 0.01);
  EXPECT_EQ(it.block(CAP_PROP_OVT_FRAME_DURATION_CYCLES), 2'666'664);

  cv::Mat frame;
  // The first frame is read before the clock starts, so that the time covers six intervals and not
  // the start of the stream.
  ASSERT_TRUE(it.capture.read(frame));
  const auto start = Clock::now();
  for (int i = 0; i < 6; ++i) ASSERT_TRUE(it.capture.read(frame));
  const std::chrono::duration<double, std::milli> time = Clock::now() - start;
  EXPECT_GT(time.count(), 130);  // 200 ms, less what a busy machine was late for the first frame
  EXPECT_LT(time.count(), 1500);

  // This would be 125 fps, which the camera refuses.
  const int32_t too_fast = 80'000;
  EXPECT_EQ(it.capture.set_xu(VESK_XU::FrameInterval, &too_fast, 4), HandlerResult::Failed);
}

TEST(Simulation, BrightnessFollowsExposureAndGain) {
  Plugged it(Model::Vesk2);
  // An even scene makes the mean predictable. It is 40 at the initial settings, 80 with the
  // exposure doubled and 160 once the gain is 30 as well, all of it below 255, where clipping
  // would spoil the ratios.
  it.camera->set_scene([](int, cv::Size size, double) { return cv::Mat(size, CV_32F, 40.0); });
  const double nominal = mean(it.capture);
  EXPECT_NEAR(nominal, 40, 1);
  it.capture.set(CAP_PROP_EXPOSURE, 2 * it.capture.get(CAP_PROP_EXPOSURE));
  EXPECT_NEAR(mean(it.capture), 80, 1);
  it.capture.set(CAP_PROP_GAIN, 30);
  EXPECT_NEAR(mean(it.capture), 160, 1);

  const uint8_t every_second = 2;
  ASSERT_EQ(it.capture.set_xu(VESK_XU::StrobeInterval, &every_second, 1), HandlerResult::Success);
  std::set<bool> seen;
  // Either kind of frame may come first, so this reads until both a lit and a dark one were seen,
  // and gives up after 50. In each frame the light's word in the metadata must agree with the
  // picture: zero there means a black corner pixel.
  for (int i = 0; i < 50 && seen.size() < 2; ++i) {
    cv::Mat frame;
    ASSERT_TRUE(it.capture.read(frame));
    const bool lit = at<uint32_t>(frame.ptr(frame.rows / 2 - 1), 4) != 0;
    EXPECT_EQ(frame.at<uint8_t>(0, 0) > 0, lit);
    seen.insert(lit);
  }
  EXPECT_EQ(seen.size(), 2u);
}

TEST(Simulation, FramesCarryTheirMetadata) {
  auto settings = Settings::of(Model::Tq880);
  settings.image_offsets = {10, -20, 30, -40};
  Plugged it(settings);
  it.capture.set(CAP_PROP_EXPOSURE, 132);
  it.capture.set(CAP_PROP_GAIN, 3);
  cv::Mat frame;
  ASSERT_TRUE(it.capture.read(frame));
  // The metadata lies in the last row of the upper image, which is row 383 in a frame of 768 rows.
  // Exposure is at byte 8, gain at byte 12 and the four 16-bit offsets start at byte 16.
  const auto* metadata = frame.ptr(frame.rows / 2 - 1);
  EXPECT_EQ(at<uint32_t>(metadata, 8), 132u);
  EXPECT_EQ(at<uint32_t>(metadata, 12), 3u);
  EXPECT_EQ((at<std::array<int16_t, 4>>(metadata, 16)), settings.image_offsets);
}

TEST(Simulation, UnpluggingEndsEverythingAtOnce) {
  const auto settings = Settings::of(Model::Tq880);
  Plugged it(settings);
  // The controls thread below runs only as long as it gets motion samples, so they have to be
  // switched on before it starts.
  double on = 1;
  ASSERT_TRUE(it.capture.set(CAP_PROP_IMU, &on, sizeof on));

  std::atomic<int> frames{0};
  // Both threads loop until a call fails. Nothing else stops them, so the joins below return only
  // if unplugging makes the pending and following calls fail.
  std::thread reader([&] {
    for (cv::Mat frame; it.capture.read(frame);) ++frames;
  });
  std::thread controls([&] {
    for (uint8_t sample[24]; it.capture.get(CAP_PROP_IMU, sample, 24);)
      it.capture.set(CAP_PROP_EXPOSURE, 200);
  });
  // Makes sure that frames are flowing when the camera is pulled out; otherwise the test could
  // pass without having interrupted anything.
  EXPECT_TRUE(vesk::test::waitUntil([&] { return frames >= 5; }));
  const auto unplugged = Clock::now();
  it.camera->unplug();
  reader.join();
  controls.join();
  EXPECT_FALSE(it.capture.isOpened());
  EXPECT_FALSE(it.capture.set(CAP_PROP_EXPOSURE, 200));
  EXPECT_EQ(it.capture.get_opaque_calibration(), nullptr);
  EXPECT_TRUE(attached(*it.cameras).empty());

  // Being plugged in again is not enough: the first attempt to open fails, and success comes no
  // sooner than 2.5 seconds after the unplugging.
  it.camera->plug();
  EXPECT_FALSE(it.capture.open_path(settings.path));
  EXPECT_TRUE(comesBack(it.capture, settings.path));
  EXPECT_GE(Clock::now() - unplugged, milliseconds(2500));
}

TEST(Simulation, ReaderWaitsUntilReleasedOrUnplugged) {
  // Measures how long a read lasts that gets no frame. Left alone it gives up after 200 ms or
  // more, while releasing the capture or unplugging the camera must end it sooner. The thread is
  // joined before the function returns because it uses the local camera.
  const auto waitingTime = [](auto interrupt) {
    Plugged it(Model::Tq880);
    it.camera->intercept([](Access& access) { return access.target != Access::Frame; });  // no frames come
    const auto start = Clock::now();
    std::thread reader([&] {
      cv::Mat frame;
      EXPECT_FALSE(it.capture.read(frame));
    });
    // Gives the reader time to get into read(), so that the interruption meets a waiting call.
    std::this_thread::sleep_for(milliseconds(5));
    interrupt(it);
    reader.join();
    return Clock::now() - start;
  };
  EXPECT_GE(waitingTime([](Plugged&) {}), milliseconds(200));
  EXPECT_LT(waitingTime([](Plugged& it) { it.capture.release(); }), milliseconds(200));
  EXPECT_LT(waitingTime([](Plugged& it) { it.camera->unplug(); }), milliseconds(200));
}

TEST(Simulation, FlashBehavesAsFlash) {
  Plugged it(Model::Vesk2);
  // Reading takes two steps: a command with address and count, then fetching the answer, whose
  // data starts at byte 8. The camera answers in whole words of four bytes, so a count of 6 is
  // rounded up to 8.
  const auto read = [&](uint8_t address, uint8_t count) {
    Bytes block(64);
    EXPECT_EQ(it.bridge({0x09, 0x83, address, 0, 0, count}), HandlerResult::Success);
    EXPECT_EQ(it.capture.get_xu(OVT_XU::Command, block.data(), 64), HandlerResult::Success);
    return Bytes(block.begin() + 8, block.begin() + 8 + (count + 3) / 4 * 4);
  };
  const auto seek = [&](uint8_t address) { return it.bridge({0x09, 0x81, address}); };

  EXPECT_EQ(it.bridge({0x09, 0x80}), HandlerResult::Success);
  EXPECT_EQ(seek(0), HandlerResult::Success);
  // The second write goes on at address 4 without a new seek. Reading returns each word with its
  // bytes reversed: "OVTI" comes back as "ITVO", and 12 34 followed by two unwritten bytes of FF
  // comes back as FF FF 34 12.
  EXPECT_EQ(it.bridge({0x09, 0x82, 4, 0, 'O', 'V', 'T', 'I'}), HandlerResult::Success);
  EXPECT_EQ(it.bridge({0x09, 0x82, 2, 0, 0x12, 0x34}), HandlerResult::Success);
  EXPECT_EQ(read(0, 6), (Bytes{'I', 'T', 'V', 'O', 0xFF, 0xFF, 0x34, 0x12}));

  // Address 4 holds 0x12 by now, and 0x12 & 0xF1 is 0x10. Because of the reversed words, this byte
  // is the last one of the answer.
  seek(4);
  it.bridge({0x09, 0x82, 1, 0, 0xF1});
  EXPECT_EQ(read(4, 1).back(), 0x10);  // writing only clears bits

  EXPECT_EQ(it.bridge({0x09, 0x82, 33}), HandlerResult::Failed);
  EXPECT_EQ(it.bridge({0x09, 0x82, 1, 0, 0, 1}), HandlerResult::Failed);  // more data than announced
  // An answer has room for 64 - 8 = 56 bytes of data, so 57 are refused.
  EXPECT_EQ(it.bridge({0x09, 0x83, 0, 0, 0, 57}), HandlerResult::Failed);

  // The version lies low byte first, so these bytes mean 0x0399. The camera reports it only after
  // the next command, which makes it restart and closes the capture.
  const uint8_t target[4] = {0x99, 0x03};
  EXPECT_EQ(it.capture.set_xu(VESK_XU::UpgradeTarget, target, 4), HandlerResult::Success);
  EXPECT_EQ(it.bridge({0x02, 0x00, 0x22, 0x18, 0x80, 0xDA}), HandlerResult::Success);
  EXPECT_FALSE(it.capture.isOpened());
  ASSERT_TRUE(comesBack(it.capture, Settings::of(Model::Vesk2).path));
  EXPECT_EQ(it.block(CAP_PROP_FIRMWARE_VERSION), 0x399);
}

TEST(Simulation, SendsImuCalibrationInPackets) {
  Plugged it(Model::Tq880);
  std::string texts[2];
  for (auto& text : texts) {
    // The number of packets is known only from the first one, so count starts at 1 and is
    // corrected from byte 2. Bytes 0 and 1 hold the length of the text, which starts at byte 4. No
    // packet number is sent: the camera keeps its place, and the second round shows that it starts
    // over after the last packet.
    for (int packet = 0, count = 1; packet < count; ++packet) {
      uint8_t data[156];
      ASSERT_TRUE(it.capture.get(CAP_PROP_IMU_CALIBRATION, data, 156));
      count = data[2];
      text.append(data + 4, data + 4 + at<uint16_t>(data, 0));
    }
  }
  EXPECT_EQ(texts[0], texts[1]);
  // A packet of 156 bytes carries at most 152 of text, so anything longer proves that several were
  // joined.
  EXPECT_GT(texts[0].size(), 152u);
  const auto calibration = vesk::Value::parse(texts[0]);
  EXPECT_EQ(calibration.get("accelerometer").get("0").size(), 12u);
  EXPECT_EQ(calibration.get("gyroscope").get("0").size(), 12u);
}

TEST(Simulation, EveryCalibrationDescribesTheSameLens) {
  const auto record = [](Model model, int version) {
    auto settings = Settings::of(model);
    settings.calibration_version = version;
    // The camera exists only for this statement; what it had stored stays readable afterwards.
    const auto stored = Plugged(settings).capture.get_opaque_calibration();
    EXPECT_EQ(stored->size(), sizeof(vesk::SerializedCalibration));
    EXPECT_EQ(stored->data()[2], version);
    const auto record = at<vesk::SerializedCalibration>(stored->data(), 0);
    EXPECT_TRUE(verifyCalibrationChecksum(record));
    return record;
  };
  const auto rig = vesk::Value::parse(RigCalibration());
  const qm::ForwardDistortionGrid grid(640, 480, rig);
  EXPECT_EQ(grid.invalid_fields(), 0u);

  const struct {
    std::shared_ptr<vesk::Calibration> calibration;
    float width, height;  // of an image; the pixels of the first model are twice as high as wide
    float aspect;
  } cases[] = {
      {std::make_shared<qm::KbRad4>(384, 384, record(Model::Tq880, 3)), 384, 384, 1},
      {std::make_shared<qm::KbRad4>(512, 512, record(Model::Vesk2, 3)), 512, 512, 1},
      {std::make_shared<qm::ForwardDistortionGrid>(grid), 640, 480, 1},
      {std::make_shared<vesk::VeskCalibration>(384, 384, record(Model::Tq880, 0),
                                               vesk::ImageOffsets{-383.5, -383.5, -383.5, -383.5},
                                               std::array<float, 2>{2, 2}),
       384, 384, 1},
      {std::make_shared<vesk::VeskCalibration>(640, 240, record(Model::Kvn, 2),
                                               vesk::ImageOffsets{-320, -240, -320, -240},
                                               std::array<float, 2>{1, 2}),
       640, 240, 0.5},
  };
  for (const auto& [calibration, width, height, aspect] : cases) {
    for (const vesk::Point2& ray : {vesk::Point2(0.1, 0.1), vesk::Point2(1, -0.5), vesk::Point2(-0.3, 0.8)}) {
      // The distance from the centre grows with the angle of the ray, and 1.3 radians reach the
      // edge of the image. For ray (1, -0.5) and 384 pixels, atan(1.118) / 1.118 * 192 / 1.3 is
      // 111.1, so the pixel expected is (303.1, 136.4).
      const float bend = std::atan(ray.norm()) / ray.norm() * width / 2 / 1.3f;
      const vesk::Point2 expected(width / 2 + bend * ray.x(), height / 2 + bend * ray.y() * aspect);
      for (const int camera : {0, 1}) {
        EXPECT_LT((calibration->RectilinearToPixel(ray, camera) - expected).norm(), 1)
            << calibration->get_type_name() << " " << width << " at " << ray.transpose();
      }
    }
    EXPECT_NEAR(calibration->get_baseline(), 64'000, 1);
  }
}

TEST(Simulation, FirstModelTakesFirmwareWordByWord) {
  auto settings = Settings::of(Model::Kvn);
  settings.firmware = "1.6.0";
  Plugged it(settings);
  // Registers are read in two steps, address first. A refused address gives -1, which is how the
  // test notices that the camera is busy with an update.
  const auto read = [&](int address) {
    return it.capture.set(CAP_PROP_REGISTER_ADDRESS, address) ? it.capture.get(CAP_PROP_REGISTER_DATA) : -1;
  };
  // Spreads the word over four registers in a row, lowest byte first.
  const auto command = [&](uint32_t word) {
    for (uint32_t i = 0; i < 4; ++i) {
      it.capture.set(CAP_PROP_REGISTER_ADDRESS, knock::kCommandRegister + i);
      it.capture.set(CAP_PROP_REGISTER_DATA, word >> 8 * i & 0xFF);
    }
  };
  EXPECT_EQ(read(0), settings.serial[0]);
  // Register 99 holds the high byte and 98 the low one: 0x01 and 0x60 for version 1.6.0.
  EXPECT_EQ(read(99) * 256 + read(98), 0x160);

  std::vector<uint32_t> image(64);
  image[0] = 0xB0005943;
  image[1] = 4;  // words in the only section
  std::memcpy(&image[3], settings.serial.data(), settings.serial.size());
  // Word 9 is the sum of the four words of the section, 3 to 6, wrapping at 32 bits.
  for (int i = 3; i < 7; ++i) image[9] += image[i];

  for (const bool sound : {false, true}) {
    // In the first round this flips the lowest bit of the sum, and the camera must come back with
    // its old firmware. The same operation after the restart repairs the image for the second
    // round, in which neither changes anything.
    image[9] ^= !sound;
    // Firmware words are refused until an update was started.
    EXPECT_FALSE(it.capture.set(CAP_PROP_FIRMWARE_WORD, 0));
    command(knock::kStartUpdate);
    EXPECT_EQ(read(0), -1);
    const auto limit = Clock::now() + std::chrono::seconds(1);
    while (read(knock::kCommandRegister) != knock::kAnswer) ASSERT_LT(Clock::now(), limit);
    // Each word travels in two halves, the low one first.
    for (const uint32_t word : image) {
      EXPECT_TRUE(it.capture.set(CAP_PROP_FIRMWARE_WORD, word & 0xFFFF));
      EXPECT_TRUE(it.capture.set(CAP_PROP_FIRMWARE_WORD, word >> 16));
    }
    command(knock::kRestart);
    image[9] ^= !sound;
    EXPECT_FALSE(it.capture.isOpened());
    EXPECT_EQ(it.camera->firmware(), sound ? "1.7.0" : "1.6.0");
    ASSERT_TRUE(comesBack(it.capture, settings.path));
  }
}

TEST(Simulation, FileSaysWhichCamerasAreAttached) {
  std::string file = testing::TempDir() + "cameras.XXXXXX";
  // mkstemp replaces the X's in the string itself, so file holds the real name from here on. Its
  // descriptor isn't needed.
  close(mkstemp(file.data()));
  const auto list = [&](const std::string& cameras) {
    std::ofstream(file) << "{\"cameras\": [" << cameras << "]}";
  };
  unsetenv("VESK_SIMULATED_CAMERAS");
  EXPECT_EQ(create_backend(), nullptr);

  setenv("VESK_SIMULATED_CAMERAS", file.c_str(), 1);
  list(R"({"model": "KVN"}, {"model": "TQ880", "serial": "A", "usb_speed": 2})");
  const auto cameras = create_backend();
  ASSERT_EQ(attached(*cameras).size(), 2u);
  VideoCapture capture(cameras);
  ASSERT_TRUE(capture.open_path("simulated/A"));
  EXPECT_EQ(capture.get_usb_speed(), 2);

  // An unknown model makes the whole list invalid. The cameras of the last good list stay
  // attached, and the open one stays open.
  list(R"({"model": "no such"})");
  EXPECT_EQ(attached(*cameras).size(), 2u);
  EXPECT_TRUE(capture.isOpened());
  // Camera A is no longer in the list, which counts as unplugging it and closes the capture.
  list(R"({"model": "KVN"}, {"model": "TQ880", "serial": "B"})");
  EXPECT_EQ(attached(*cameras).back().path, "simulated/B");
  EXPECT_FALSE(capture.isOpened());

  std::remove(file.c_str());
  // A link to itself exists but fails to open, unlike a file that is missing. The last good list
  // must survive this, and three enumerations must complain only once.
  std::filesystem::create_symlink(file, file);  // is there, and can't be read
  testing::internal::CaptureStdout();
  for (int i = 0; i < 3; ++i) EXPECT_EQ(attached(*cameras).size(), 2u);
  const std::string told = testing::internal::GetCapturedStdout();
  EXPECT_THAT(told, testing::HasSubstr(file + " can't be read: "));
  EXPECT_EQ(std::count(told.begin(), told.end(), '\n'), 1);
  std::remove(file.c_str());
}

}  // namespace
}  // namespace camwright::simulation
