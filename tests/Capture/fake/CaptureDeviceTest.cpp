/*
 * Plays small recordings through the fake CaptureDevice and checks its frames, pace, calibration,
 * orientation, motion samples and error messages. PlaybackTest writes the same four frames in two
 * formats: mp4() names the one that brings its own calibration, raw() the one that needs a
 * calibration file and a description of the camera. A test changes a copy of these settings and
 * builds a device from them, which already loads the recording and throws if it can't. Frames come
 * only between open() and close(). With fast_playback off, read() waits until the next frame is
 * due.
 */
#include <sys/stat.h>
#include <zstd.h>

#include <chrono>
#include <fstream>
#include <thread>

#include "../../recording/TestRecording.h"
#include "Calibration/LegacyConvention.h"
#include "Capture/camwright/Simulation.h"
#include "Capture/fake/CaptureDevice.h"
#include "config/Config.h"
#include "recording/BinRecordingFormat.h"
#include "recording/Mp4RecordingFormat.h"
#include "support/ErrorOf.h"

namespace vesk::fake {
namespace {

using test::MakeFrame;
using test::MakeHeader;
using test::WriteRecording;

class PlaybackTest : public test::RecordingTest {
 protected:
  PlaybackTest() {
    WriteRecording<qm::Mp4RecordingFormat>(folder / "a.bin2", 4);
    WriteRecording<qm::BinRecordingFormat>(folder / "a.bin", 4);
    std::ofstream(folder / "a.json") << MakeHeader().calibration;
  }

  static FakeDeviceSettings mp4() {
    FakeDeviceSettings settings;
    settings.video = "a.bin2";
    return settings;
  }
  /// The same recording by a camera that writes no metadata into its images.
  static FakeDeviceSettings raw() {
    FakeDeviceSettings settings;
    settings.video = "a.bin";
    settings.calibration = "a.json";
    settings.characteristics = CaptureDeviceCharacteristics::CreateDefault(0);
    // Assigned directly and not by setFps(), so it is only a fallback. A rate stored with the
    // recording takes precedence over it, and own_settings() doesn't report it as chosen.
    settings.characteristics.fps = 90;
    return settings;
  }

  // What is known about the recorded camera travels inside the calibration's JSON, so it reaches
  // both formats: in the header of one and in the calibration file of the other.
  static RecordingHeader headerOf(const RecordedCamera& camera) {
    RecordingHeader header = MakeHeader();
    Value calibration = Value::parse(header.calibration);
    camera.add_to(calibration);
    header.calibration = WriteJson(calibration);
    return header;
  }

  // The first read only starts the clock, then four intervals are timed. At 100 fps they should
  // take 40 ms, and 29 to 139 ms are accepted.
  static void expectPace(CaptureDevice& device, double fps) {
    device.read();
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < 4; ++i) device.read();
    const std::chrono::duration<double> elapsed = std::chrono::steady_clock::now() - start;
    EXPECT_GT(elapsed.count(), 2.9 / fps);  // less than four intervals, if the first frame was late
    EXPECT_LT(elapsed.count(), 3.9 / fps + 0.1);
  }
};

TEST_F(PlaybackTest, ShowsTheRecordingAgainAndAgain) {
  for (FakeDeviceSettings settings : {mp4(), raw()}) {
    CaptureDevice device(7, settings);
    // The recording is loaded by now, but until open() the device shows neither frames nor image
    // size nor calibration. Only the serial number, made from the device's number, is there.
    EXPECT_EQ(device.read(), nullptr);
    EXPECT_EQ(device.get_image_size(), ImageResolution{});
    EXPECT_EQ(device.get_calibration(), nullptr);
    EXPECT_EQ(device.get_serial_number(), "FAKE-DEVICE-SERIAL-NUMBER-7");

    device.open();
    EXPECT_EQ(device.get_image_size(), (ImageResolution{48, 32}));
    const auto calibration = std::dynamic_pointer_cast<const qm::KbRad4>(device.get_calibration());
    ASSERT_TRUE(calibration);
    EXPECT_EQ(calibration->cameras().at(1).width, 48);
    std::vector<cv::Mat> first_round;
    // Eight reads go through the four frames twice; read 5 shows recorded frame 2 again.
    for (int i = 0; i < 8; ++i) {
      if (i == 2) {  // closing changes nothing but that there are no frames meanwhile
        device.close();
        EXPECT_EQ(device.read(), nullptr);
        device.open();
      }
      const auto frame = device.read();
      EXPECT_EQ(frame->image_count, 2);
      // Only the third frame was recorded dark, and only the MP4 settings describe a camera whose
      // images say so.
      EXPECT_EQ(frame->dark, settings.video == "a.bin2" && i % 4 == 2);
      const RecordedFrame recorded = MakeFrame(MakeHeader(), 1 + i % 4);
      // Two images of 32 rows each, stacked. The Mat borrows the memory of recorded, which
      // therefore has to live as long as it does.
      const cv::Mat expected(64, 48, CV_8UC1, const_cast<uint8_t*>(recorded.data.data()));
      const cv::Range pixels(8, 48);  // without the camera's word about its light
      EXPECT_LT(cv::norm(frame->matrix.colRange(pixels), expected.colRange(pixels), cv::NORM_INF), 4) << i;
      // If the device handed out its own copy of the recording, the second round would find black
      // frames.
      frame->matrix = 0;  // tracking writes into its frames
    }

    // Without looping the four frames come once, and the reads after them give null.
    settings.looping = false;
    CaptureDevice once(8, settings);
    once.open();
    for (int i = 0; i < 6; ++i) EXPECT_EQ(once.read() != nullptr, i < 4);
  }
}

TEST_F(PlaybackTest, KeepsThePaceOfTheRecording) {
  using Clock = std::chrono::steady_clock;
  for (FakeDeviceSettings settings : {mp4(), raw()}) {
    settings.fast_playback = false;
    CaptureDevice device(1, settings);
    device.open();
    const double recorded_fps = device.get_fps();
    // The MP4 recording yields its rate from the time stamps, the raw one takes it from the
    // characteristics.
    EXPECT_NEAR(recorded_fps, settings.video == "a.bin2" ? 100 : 90, 1e-6);
    for (double refused : {0.0, -30.0, std::nan("")}) EXPECT_FALSE(device.set_fps(refused));

    for (const double fps : {recorded_fps, 40.0}) {
      EXPECT_TRUE(device.set_fps(fps));
      expectPace(device, fps);
    }

    // Closing ends a wait, and the first frame after it is there at once.
    device.set_fps(0.01);
    const auto start = Clock::now();
    std::thread closer([&] {
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
      device.close();
    });
    device.read();
    closer.join();
    EXPECT_LT(Clock::now() - start, std::chrono::milliseconds(900));
    device.open();
    EXPECT_NE(device.read(), nullptr);
  }
}

TEST_F(PlaybackTest, UsesTheCameraAsItWasRecordedUnlessAskedOtherwise) {
  RecordedCamera camera;
  camera.type = "Vesk Sensor 2";
  camera.fps = 45;
  camera.tracking_mode = TrackingMode::Hmd;
  const RecordingHeader header = headerOf(camera);
  qm::Mp4RecordingFormat file(folder / "b.mp4", header);
  for (int number = 1; number <= 7; ++number) {
    RecordedFrame frame = MakeFrame(header, number);
    // Time stamps count microseconds, so this is ten seconds. Frames 6 and 7 are both shifted,
    // which puts a single gap between 5 and 6.
    if (number > 5) frame.timestamp += 10'000'000;  // there was a pause
    file.write(frame);
  }
  file.finish();
  std::ofstream(folder / "b.json") << header.calibration;

  FakeDeviceSettings named_mp4 = mp4(), described = raw();
  named_mp4.video = "b.mp4";
  described.calibration = "b.json";
  for (FakeDeviceSettings settings : {named_mp4, described}) {
    settings.fast_playback = false;
    for (const bool asked : {false, true}) {
      // In the second round the settings ask for a mode and a rate of their own, which override
      // those of the recorded camera.
      if (asked) {
        settings.default_tracking_mode = TrackingMode::Screentop;
        settings.characteristics.setFps(30);
      }
      CaptureDevice device(1, settings);
      device.open();
      EXPECT_EQ(device.get_device_type(), "Vesk Sensor 2");
      EXPECT_EQ(device.default_tracking_mode(), asked ? TrackingMode::Screentop : TrackingMode::Hmd);
      EXPECT_EQ(device.get_fps(), asked ? 30 : 45);
      // The MP4 recording knows that its camera was faster than that most of the time.
      const bool was_faster = settings.video == "b.mp4";
      // Unasked, the MP4 recording follows its time stamps at 100 fps although get_fps() says 45.
      // Asked for 30, it must stretch them by the measured rate: going by the 45 would play at 100
      // * 30 / 45, about 67 fps, which is too fast for the limits.
      expectPace(device, asked ? 30 : was_faster ? 100 : 45);
      EXPECT_EQ(device.get_selection_attributes().framerate.options, std::vector{device.get_fps()});
      EXPECT_TRUE(device.own_settings().frame_rate && device.own_settings().tracking_mode);
    }
  }
  EXPECT_TRUE(CaptureDevice(1, mp4()).own_settings().frame_rate);
  EXPECT_FALSE(CaptureDevice(1, mp4()).own_settings().tracking_mode);
  EXPECT_FALSE(CaptureDevice(1, raw()).own_settings().frame_rate);
}

/// Rates that are asked for are set against this one.
TEST_F(PlaybackTest, MeasuresHowFastTheCameraRan) {
  struct Case {
    const char* recording;
    double fps;
    /// How many frames came after how many milliseconds, all of it three times.
    std::vector<std::pair<int, uint64_t>> frames;
  };
  // A burst makes up for the gap before it: 82 + 9 * 2 ms for ten frames is 100 fps. Gaps that
  // keep coming back without that lower the rate: 9 * 10 + 310 ms for ten frames is 25 fps. A rare
  // one is a pause and is left out; counting the 300 ms after 50 frames would give about 64 fps.
  for (const auto& [recording, fps, frames] : {
           Case{"steady", 100, {{50, 10}}},
           Case{"slow", 2, {{5, 400}, {5, 600}}},
           Case{"in bursts", 100, {{1, 82}, {9, 2}}},
           Case{"in long bursts", 100, {{1, 402}, {49, 2}}},
           Case{"held up now and then", 100, {{30, 10}, {1, 82}, {9, 2}}},
           Case{"held up again and again", 25, {{9, 10}, {1, 310}}},
           Case{"with short pauses", 100, {{50, 10}, {1, 300}}},
           Case{"with long pauses", 100, {{50, 10}, {1, 60'000}}},
           Case{"with damaged time stamps", 100, {{50, 10}, {1, uint64_t{1} << 40}}},
           Case{"without time stamps", 90, {{5, 0}}},
       }) {
    RecordedCamera camera;
    // Used only if the time stamps don't advance, as in the last case. The other cases expect
    // different rates, so they can't pass by falling back on this one.
    camera.fps = 90;
    const RecordingHeader header = headerOf(camera);
    qm::Mp4RecordingFormat file(folder / "a.bin2", header);
    RecordedFrame frame = MakeFrame(header, 1);
    file.write(frame);
    for (int round = 0; round < 3; ++round) {
      for (const auto& [count, milliseconds] : frames) {
        for (int i = 0; i < count; ++i) {
          // Milliseconds to the microseconds of the time stamps.
          frame.timestamp += 1000 * milliseconds;
          file.write(frame);
        }
      }
    }
    file.finish();
    EXPECT_NEAR(LoadRecording(mp4()).fps, fps, 1e-6) << recording;
  }
}

TEST_F(PlaybackTest, PutsImagesUprightAsItsCalibrationNeedsThem) {
  struct Case {
    // Empty if the recording doesn't say which way up its camera was.
    std::optional<bool> recorded_inverted;
    CameraOrientation orientation;
    ImageTurn turn;
    bool turns_calibration;
  };
  constexpr auto kNormal = CameraOrientation::FixedNormal, kInverted = CameraOrientation::FixedInverted;
  // The turn of the images depends on the orientation asked for, and for the inverted one also on
  // whether the recorded one is known: if not, the two images are exchanged and the calibration
  // stays as it is. If it is known, the images get half a turn, and the calibration is turned just
  // where the orientation asked for differs from the recorded one.
  for (const auto& [recorded_inverted, orientation, turn, turns_calibration] :
       {Case{{}, kNormal, ImageTurn::None, false}, Case{{}, kInverted, ImageTurn::Exchange, false},
        Case{false, kNormal, ImageTurn::None, false}, Case{false, kInverted, ImageTurn::Half, true},
        Case{true, kNormal, ImageTurn::None, true}, Case{true, kInverted, ImageTurn::Half, false}}) {
    RecordedCamera camera;
    camera.inverted = recorded_inverted;
    WriteRecording<qm::Mp4RecordingFormat>(folder / "a.bin2", 1, headerOf(camera));

    CaptureDevice device(1, mp4());
    device.open();
    // Cloned before the orientation is set, as the calibration to compare with must not follow the
    // device.
    const auto recorded = device.get_calibration()->clone();
    EXPECT_EQ(device.own_settings().orientation.has_value(), recorded_inverted.has_value());
    device.set_camera_orientation(orientation);
    EXPECT_EQ(device.image_turn(), turn);
    if (turns_calibration) recorded->Rotate180();
    EXPECT_EQ(device.get_calibration()->as_vector(), recorded->as_vector());
  }
}

TEST(Pacer, MakesUpForLateDeliveries) {
  using std::chrono::milliseconds;
  for (const int interval : {40, 2}) {  // as frames and as motion samples
    const auto start = std::chrono::steady_clock::now();
    Pacer pacer;
    // Ten or 200 intervals, 400 ms either way. The loop waits once more than that because the
    // first wait only starts the clock.
    const int count = 400 / interval;
    for (int i = 0; i <= count; ++i) {
      pacer.wait(milliseconds(interval));
      // Delivers late four times at 40 ms and five times at 2 ms, each time by 25 ms more than an
      // interval. Without catching up this would add 100 or 125 ms and break the upper limit. None
      // of the delays falls on the last two rounds, so there is time left to make up for it.
      if (i % (count / 5) == 1 && i < count - 1) std::this_thread::sleep_for(milliseconds(interval + 25));
    }
    const auto elapsed = std::chrono::steady_clock::now() - start;
    EXPECT_GE(elapsed, milliseconds(400));
    EXPECT_LT(elapsed, milliseconds(480));
  }
}

TEST_F(PlaybackTest, ReadsTheIlluminationOutOfTheImages) {
  RecordingHeader header = MakeHeader();
  qm::BinRecordingFormat file(folder / "b.bin", header);
  for (int number = 1; number <= 3; ++number) {
    RecordedFrame frame = MakeFrame(header, number);
    // Clears the light's word of the second frame: bytes 4 to 7 in row 31, the last row of the
    // upper image, which is 32 rows high and 48 wide. Zero there means that the light was off.
    if (number == 2) std::fill_n(frame.data.begin() + 31 * 48 + 4, 4, 0);
    file.write(frame);
  }
  file.finish();

  FakeDeviceSettings settings = raw();
  settings.video = "b.bin";
  // This type writes metadata into its images, unlike the one that raw() describes, so the light
  // can be read from them.
  settings.characteristics = CaptureDeviceCharacteristics::CreateDefault(2);
  settings.characteristics.frameHeight = 32;
  CaptureDevice device(1, settings);
  device.open();
  EXPECT_EQ(device.get_device_type(), "Vesk Sensor 2");
  for (bool dark : {false, true, false}) EXPECT_EQ(device.read()->dark, dark);

  SelectionAttributes subtract;
  subtract.frameSubtraction.value = true;
  EXPECT_TRUE(device.applySelectionAttributes(subtract));
  EXPECT_EQ(device.get_selection_attributes().frameSubtraction.options, (std::vector{false, true}));
  // The device accepts the wish but doesn't keep it: the value it reports is the one in Config,
  // and it changes only after that was set. A camera without metadata can't tell dark frames apart
  // and refuses.
  EXPECT_EQ(device.get_selection_attributes().frameSubtraction.value, false);
  Config::Get().set(settings::kFrameSubtraction.key, true);
  EXPECT_FALSE(CaptureDevice(2, raw()).applySelectionAttributes(subtract));
  EXPECT_EQ(device.get_selection_attributes().frameSubtraction.value, true);
}

TEST_F(PlaybackTest, MovesTheCamerasAsRecorded) {
  RecordingHeader header = MakeHeader();
  const std::string rig = camwright::simulation::RigCalibration();
  RecordedFrame frame = MakeFrame(header, 1);
  // Row by row: turned by a quarter about z, then moved by (1, 2, 3).
  const RecordedFrame::Transform moved{0, -1, 0, 1, 1, 0, 0, 2, 0, 0, 1, 3, 0, 0, 0, 1};
  for (const std::string& calibration : {rig, MakeHeader().calibration}) {
    header.calibration = calibration;
    qm::Mp4RecordingFormat file(folder / "b.bin2", header);
    // The frame is used in both rounds, so the movement of the round before has to be removed.
    // Each recording starts with a frame that has none and moves in its second.
    frame.extrinsics.reset();
    frame.head_pose.reset();
    file.write(frame);
    // One transform for each of the two cameras, both the same as the head pose. That is why the
    // head pose can serve below to work out the expected extrinsics.
    frame.extrinsics.emplace(2, moved);
    frame.head_pose = moved;
    file.write(frame);
    file.finish();

    FakeDeviceSettings settings = mp4();
    settings.video = "b.bin2";
    CaptureDevice device(1, settings);
    device.open();
    device.read();
    // Keeps the calibration that was current at the first frame. A movement must come as a new
    // calibration, because changing this one would alter it under those who still hold it.
    const auto before = device.get_calibration();
    const Matrix4 where = before->get_extrinsic_matrix(1);
    EXPECT_TRUE(device.get_head_pose().isIdentity());
    device.read();
    EXPECT_EQ(before->get_extrinsic_matrix(1), where);  // others may be reading it
    EXPECT_EQ(device.get_head_pose()(0, 1), -1);
    EXPECT_EQ(device.get_head_pose()(2, 3), 3);
    // Only the rig's calibration can follow.
    const Matrix4 expected = calibration == rig ? ToLegacyConvention(device.get_head_pose()) : where;
    EXPECT_EQ(device.get_calibration()->get_extrinsic_matrix(1), expected);
  }
}

/// It comes with the program, wherever the settings are.
TEST_F(PlaybackTest, HasADefaultRecording) {
  // The default recording is looked for beside the program, so a link to the data goes there
  // unless something of that name exists already.
  const std::string installed = ResourceManager::ExecutableDirectory() + "/test_assets";
  if (!std::filesystem::exists(installed))
    std::filesystem::create_directory_symlink(VESK_DATA "/test_assets", installed);
  CaptureDevice device(1, makeDefaultFakeDeviceConfig());
  device.open();
  EXPECT_EQ(device.get_calibration_type(), "vesk");
  EXPECT_EQ(device.get_image_size(), (ImageResolution{384, 384}));
  const auto frame = device.read();
  EXPECT_FALSE(frame->dark);
  // A picture that failed to decode would be black, or close to it.
  EXPECT_GT(cv::mean(frame->matrix)[0], 20);
}

TEST_F(PlaybackTest, RefusesWhatItCanNotPlay) {
  // A text calibration has to hold exactly 71 numbers. They are written as 0e-2, 1e-2 and so on,
  // so exponents must be understood as well.
  const auto write_numbers = [&](const char* name, int count) {
    std::ofstream file(folder / name);
    for (int i = 0; i < count; ++i) file << i << "e-2\n";
  };
  write_numbers("71.txt", 71);
  write_numbers("70.txt", 70);
  write_numbers("71.TXT", 71);
  std::ofstream(folder / "other.json") << "{}";
  const auto make_pipe = [&](const char* name) {
    // Opening a pipe for reading waits until somebody writes into it, and here nobody does. The
    // device has to refuse it by its kind, or the test would hang.
    EXPECT_EQ(mkfifo((folder / name).c_str(), 0600), 0);
    return "Failed to load file: " + (folder / name).string();
  };
  const std::string pipe = make_pipe("pipe"), pipe_json = make_pipe("pipe.json"),
                    pipe_mp4 = make_pipe("pipe.bin2");

  struct Case {
    const char* video;
    const char* calibration;
    const char* backend;
    const char* error;
  };
  // Each case changes the raw settings, and an empty error means that the device could be built.
  // The MP4 recording needs neither calibration nor backend. The missing none.txt is not what gets
  // reported, so the backend is checked before the calibration is read.
  for (const auto& [video, calibration, backend, error] : {
           Case{"a.bin", "71.txt", "uvc", ""},
           Case{"a.bin", "70.txt", "uvc", "FakeCapture incorrect calibration length"},
           Case{"a.bin", "71.TXT", "uvc", "FakeCapture unsupported calibration extension"},
           Case{"a.bin", "none.txt", "qvr", "FakeCapture unsupported capture_backend"},
           Case{"a.bin", "other.json", "uvc", "FakeCapture Unsupported json calibration"},
           Case{"a.bin2", "", "", ""},
           Case{"a.json", "a.json", "uvc", "Unrecognized magic number"},
           Case{"pipe", "a.json", "uvc", pipe.c_str()},
           Case{"a.bin", "pipe.json", "uvc", pipe_json.c_str()},
           Case{"pipe.bin2", "", "uvc", pipe_mp4.c_str()},
       }) {
    FakeDeviceSettings settings = raw();
    settings.video = video;
    settings.calibration = calibration;
    settings.characteristics.captureBackend = backend;
    std::string what;
    try {
      CaptureDevice device(1, settings);
    } catch (const std::exception& exception) {
      what = exception.what();
    }
    EXPECT_EQ(what, error) << calibration;
  }
}

/// As the outside tools write them, with what the plain file would hold.
TEST_F(PlaybackTest, LooksAtCompressedRecordingsBeforeItTakesMemory) {
  const auto compress = [&](uint32_t images, size_t size) {
    std::string content;
    // The header is four words, highest byte first, ending in the number of images, the rows and
    // the columns. The number of images can contradict the amount of data that follows.
    for (const uint32_t word : {0x803u, images, 32u, 48u})
      for (int shift = 24; shift >= 0; shift -= 8) content.push_back(static_cast<char>(word >> shift));
    content.resize(16 + size, 'x');
    std::string compressed(ZSTD_compressBound(content.size()), '\0');
    // The buffer is first made large enough for the worst case and then cut to the size that was
    // really written.
    compressed.resize(ZSTD_compress(compressed.data(), compressed.size(), content.data(), content.size(), 1));
    std::ofstream(folder / "b.bin.zst", std::ios::binary) << compressed;
    FakeDeviceSettings settings = raw();
    settings.video = "b.bin.zst";
    return test::errorOf([&] { CaptureDevice device(1, settings); });
  };
  constexpr size_t kImage = 32 * 48;
  EXPECT_EQ(compress(4, 4 * kImage), "");
  EXPECT_EQ(compress(4, 4 * 4 * kImage), "");  // of four bytes each
  // One byte more than the images account for is refused, and so are 153.6 MB of data announced as
  // four images. These compress to very little, so the size of the file gives no warning.
  EXPECT_EQ(compress(4, 4 * kImage + 1), "Insufficient amount of data in file");
  EXPECT_EQ(compress(4, 100'000 * kImage), "Insufficient amount of data in file");
  // Four billion images of 1536 bytes would take about 6 TB. The header alone must be enough to
  // refuse this.
  EXPECT_EQ(compress(4'000'000'000, 4 * kImage), "The recording is too large to be held in memory");
}

TEST_F(PlaybackTest, RemembersWhereItIsMounted) {
  Eigen::Matrix4f transform = Eigen::Matrix4f::Identity();
  transform(0, 3) = 5;
  CaptureDevice fixed(1, mp4());
  // A transform can only be set if the settings allow it.
  EXPECT_FALSE(fixed.set_device_transform(transform));

  FakeDeviceSettings settings = mp4();
  settings.device_transform_configurable = true;
  CaptureDevice device(1, settings);
  int changes = 0;
  device.set_on_device_change_callback([&] { ++changes; });
  EXPECT_TRUE(device.set_device_transform(transform));
  EXPECT_EQ(device.get_device_transform(), transform);
  EXPECT_TRUE(CaptureDevice(1, settings).get_device_transform().isIdentity());  // another one
  // With a serial number of its own a camera is recognised again: what device 1 stored under
  // "mine" is found by device 2.
  settings.serial_override = "mine";
  CaptureDevice(1, settings).set_device_transform(transform);
  EXPECT_EQ(CaptureDevice(2, settings).get_device_transform(), transform);
  EXPECT_TRUE(device.unset_device_transform());
  EXPECT_TRUE(device.get_device_transform().isIdentity());
  EXPECT_TRUE(device.has_custom_device_transform());
  // One call for setting and one for unsetting. The other devices have no part in this count.
  EXPECT_EQ(changes, 2);
}

TEST_F(PlaybackTest, PlaysMotionSamples) {
  // Only the first and the last row are usable, and the rest must be skipped without ending the
  // file. The last one shows what is tolerated: a space before a number, letters after it and one
  // extra field.
  std::ofstream(folder / "imu.csv") << "host,device,ax,ay,az,gx,gy,gz,temperature\n"
                                       "1,1000,1,2,3,4,5,6,30\n"
                                       "1,2000,1,2,3,4,5,6\n"         // a field too few
                                       "1,2000,x,2,3,4,5,6,30\n"      // no number
                                       "1,2000,1,2,3,4,5,6,30,7,8\n"  // two fields too many
                                       "\n"
                                       "1,21000, 1.5abc,2,3,4,5,6,30,7\n";  // sound
  const std::string twelve = R"({"0": [1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12]})";
  std::ofstream(folder / "good.json")
      << R"({"accelerometer": )" << twelve << R"(, "gyroscope": )" << twelve << "}";
  std::ofstream(folder / "bad.json") << R"({"accelerometer": )" << twelve << R"(, "gyroscope": {"0": [1]}})";

  FakeDeviceSettings settings = mp4();
  settings.imu = "imu.csv";
  settings.imu_calibration = "good.json";
  // Naming the files isn't enough; motion samples have to be asked for with load_imu.
  EXPECT_FALSE(CaptureDevice(1, settings).OpenImu());
  settings.load_imu = true;
  settings.fast_playback = false;
  CaptureDevice device(1, settings);
  EXPECT_EQ(device.get_imu_sample(), std::nullopt);
  device.open();
  EXPECT_EQ(device.GetImuCalibration()->gyroscope[11], 12);
  const auto first = device.get_imu_sample();
  const auto second = device.get_imu_sample();
  const auto third = device.get_imu_sample();
  EXPECT_EQ(first->accelerometer, Eigen::Vector3f(1, 2, 3));
  EXPECT_EQ(second->accelerometer, Eigen::Vector3f(1.5, 2, 3));
  // The device times 1000 and 21000 are 20,000 microseconds apart, and the host times must be at
  // least as far apart because playback keeps the pace.
  EXPECT_GE(second->host_time - first->host_time, 20'000);
  // After the second sample the playback starts again with the first.
  EXPECT_EQ(third->device_time, 1000);

  // A missing file of samples and a gyroscope entry with one number instead of twelve don't keep
  // the camera from opening. It then has no samples and no motion calibration.
  settings.imu = "none.csv";
  settings.imu_calibration = "bad.json";
  CaptureDevice without(1, settings);
  without.open();
  EXPECT_EQ(without.get_imu_sample(), std::nullopt);
  EXPECT_EQ(without.GetImuCalibration(), std::nullopt);
}

}  // namespace
}  // namespace vesk::fake
