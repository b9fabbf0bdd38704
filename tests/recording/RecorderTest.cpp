#include <gmock/gmock.h>
#include <sys/resource.h>

#include <csignal>
#include <fstream>
#include <set>
#include <thread>

#include "Capture/fake/CaptureDevice.h"
#include "TestRecording.h"
#include "recording/Bin2Recording.h"
#include "recording/BinRecordingFormat.h"
#include "recording/Mp4RecordingFormat.h"
#include "recording/Recorder.h"

namespace vesk::test {
namespace {

/// A camera to record: it plays a recording of five frames again and again.
class RecorderTest : public RecordingTest {
 protected:
  RecorderTest() {
    FakeDeviceSettings settings;
    settings.video = "camera.bin2";
    WriteRecording<qm::Mp4RecordingFormat>(folder / settings.video, 5);
    camera = std::make_shared<fake::CaptureDevice>(1, settings);
    camera->open();
  }

  std::vector<RecordingResult> record(const RecordingSettings& settings, int frame_count) {
    Recorder recorder(camera, settings);
    for (int i = 0; i < frame_count; ++i) EXPECT_TRUE(recorder.record(*camera->read()));
    return recorder.stop();
  }

  std::shared_ptr<fake::CaptureDevice> camera;
};

TEST_F(RecorderTest, RecordsWhatTheCameraShows) {
  const auto files = record({"bin2"}, 7);
  ASSERT_EQ(files.size(), 1);
  EXPECT_EQ(files[0].frames, 7);
  EXPECT_THAT(files[0].path.filename().string(), testing::MatchesRegex("[0-9]+_recording\\.bin2"));
  const qm::Bin2Recording recording(files[0].path);
  ASSERT_EQ(recording.frames.size(), 7);
  EXPECT_EQ(recording.header.calibration, MakeHeader().calibration);
  for (size_t i = 0; i < 7; ++i) {
    EXPECT_EQ(recording.frames[i].frame_number, i + 1);
    EXPECT_EQ(recording.frames[i].illuminated, i % 5 != 2);
  }

  const auto raw = record({"bin", "raw.bin"}, 2);
  EXPECT_EQ(raw[0].path, folder / "raw.bin");
  EXPECT_EQ(file_size(raw[0].path), 16 + 2 * MakeHeader().frame_size());
  EXPECT_TRUE(exists(folder / "raw.bin_calibration.json"));
}

TEST_F(RecorderTest, StartsTheNextFileWhenOneIsComplete) {
  RecordingSettings settings{"bin2", "five.bin2"};
  settings.frame_count = 5;
  settings.repeat = true;
  const auto files = record(settings, 22);
  ASSERT_EQ(files.size(), 5);
  std::set<std::filesystem::path> names;
  for (const RecordingResult& file : files) {
    EXPECT_TRUE(names.insert(file.path).second) << file.path;
    EXPECT_EQ(file.frames, &file == &files.back() ? 2 : 5);
    EXPECT_EQ(qm::Bin2Recording(file.path).frames.size(), file.frames);
  }

  settings.repeat = false;
  Recorder recorder(camera, settings);
  for (int i = 0; i < 4; ++i) EXPECT_TRUE(recorder.record(*camera->read()));
  EXPECT_FALSE(recorder.record(*camera->read()));
  EXPECT_FALSE(recorder.record(*camera->read()));
  EXPECT_EQ(recorder.stop().at(0).frames, 5);
}

TEST_F(RecorderTest, EndsWhenItCanNotGoOn) {
  RecordingSettings settings{"bin2"};
  settings.frame_count = 1;
  settings.repeat = true;
  Recorder recorder(camera, settings);
  std::filesystem::remove_all(folder);
  for (int i = 0; recorder.record(*camera->read()); ++i) {
    ASSERT_LT(i, 1000);
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }

  EXPECT_THROW(record({"bin2"}, 1), std::runtime_error);
  camera->close();  // and has no calibration then
  EXPECT_THROW(record({"bin2"}, 1), std::runtime_error);
}

TEST_F(RecorderTest, KeepsTheFramesThatTheDiskHadRoomFor) {
  std::signal(SIGXFSZ, SIG_IGN);
  const rlimit forty_frames{40 * MakeHeader().frame_size(), RLIM_INFINITY};
  ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &forty_frames), 0);
  std::vector<RecordingResult> files;
  for (const char* format : {"bin", "bin2"}) {
    Recorder recorder(camera, {format});
    for (int i = 0; i < 1000 && recorder.record(*camera->read()); ++i)
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    for (const RecordingResult& file : recorder.stop()) files.push_back(file);
  }
  const rlimit unlimited{RLIM_INFINITY, RLIM_INFINITY};
  ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &unlimited), 0);  // for the tests that follow in this process
  ASSERT_EQ(files.size(), 2);
  EXPECT_EQ(files[0].frames, 39);
  std::ifstream file(files[0].path, std::ios::binary);
  EXPECT_EQ(qm::readBinHeader(file).image_count, 2 * 39);
  EXPECT_GT(files[1].frames, 39);
  EXPECT_EQ(qm::Bin2Recording(files[1].path).frames.size(), files[1].frames);
}

TEST_F(RecorderTest, GivesEachRecordingItsOwnFile) {
  Recorder first(camera, {"bin", "same.bin"});
  for (int i = 0; i < 3; ++i) first.record(*camera->read());
  Recorder second(camera, {"bin", "same.bin"});
  for (int i = 0; i < 2; ++i) second.record(*camera->read());
  second.stop();
  first.record(*camera->read());
  first.stop();
  EXPECT_EQ(file_size(folder / "same.bin"), 16 + 2 * MakeHeader().frame_size());
}

TEST_F(RecorderTest, LeavesOtherFilesAlone) {
  const std::filesystem::path outside = folder / "outside";
  create_directory(outside);
  for (const char* name : {"config.json", "old.bin", "old_calibration.json", "outside/a.txt"})
    std::ofstream(folder / name) << "{}";

  struct Case {
    RecordingSettings settings;
    bool allowed;
  };
  for (const auto& [settings, allowed] : std::vector<Case>{
           {{"bin", "new"}, true},
           {{"bin", "outside/new.dat"}, true},
           {{"bin", "old.bin", "old_calibration.json"}, true},
           {{"bin", "new.bin", "new.json"}, true},
           {{"bin", "new.bin", "new.json"}, true},  // holds the same calibration
           {{"bin", outside / "new.bin", outside / "new.json"}, true},
           {{"bin", "config.json"}, false},
           {{"bin", "new.bin", "config.json"}, false},
           {{"bin", "../new.bin"}, false},
           {{"bin", "outside/../../new.bin"}, false},
           {{"bin", "new.bin", "../new_calibration.json"}, false},
           {{"bin", outside / "new.txt"}, false},
           {{"bin", "new.bin", outside / "new.txt"}, false},
           {{"bin", (outside / "a.txt").string() + std::string("\0.bin", 5)}, false},
           {{"/../../new"}, false},
       }) {
    const std::string name = settings.format + " " + settings.file_name.value_or("") + " " +
                             settings.calibration_path.value_or("");
    if (allowed) {
      EXPECT_EQ(record(settings, 1).size(), 1) << name;
    } else {
      EXPECT_ANY_THROW(record(settings, 1)) << name;
    }
  }
  EXPECT_EQ(file_size(folder / "config.json"), 2);
  EXPECT_EQ(file_size(outside / "a.txt"), 2);
}

}  // namespace
}  // namespace vesk::test
