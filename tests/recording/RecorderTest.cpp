/*
 * Records from a fake camera that plays five frames in a loop, then reads the files back to see
 * what the recorder kept, replaced or refused. Frames go from camera->read() to
 * Recorder::record(), which may tell of a failure only some frames later, so some tests poll it;
 * stop() then yields the files and an error text. The camera keeps its place in the loop from one
 * recording to the next within a test, which decides where the dark frames fall. A replaced fsync
 * lets tests watch or fail the syncing of a file through on_sync.
 */
#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <fstream>
#include <functional>
#include <set>
#include <thread>

#include "Capture/fake/CaptureDevice.h"
#include "TestRecording.h"
#include "recording/Bin2Recording.h"
#include "recording/BinRecordingFormat.h"
#include "recording/Mp4RecordingFormat.h"
#include "recording/RecordedCamera.h"
#include "recording/Recorder.h"
#include "recording/RecordingIndex.h"
#include "support/ErrorOf.h"
#include "support/WaitUntil.h"

namespace vesk::test {
namespace {

/// Told of each file that is about to be made safe from a power cut. False when the disk fails.
std::function<bool(const std::filesystem::path&)> on_sync;

/// A camera to record: it plays a recording of five frames again and again.
class RecorderTest : public RecordingTest {
 protected:
  // The frames are numbered 1 to 5 and MakeFrame makes number 3 dark. Counted from 0, the frames
  // read from this camera are therefore dark where i % 5 == 2.
  RecorderTest() {
    FakeDeviceSettings settings;
    settings.video = "camera.bin2";
    WriteRecording<qm::Mp4RecordingFormat>(folder / settings.video, 5);
    camera = std::make_shared<fake::CaptureDevice>(1, settings);
    camera->open();
  }

  // For recordings that do not end by themselves, as each frame has to be accepted. Without a
  // single frame the list is empty.
  std::vector<RecordingResult> record(const RecordingSettings& settings, int frame_count) {
    Recorder recorder(camera, settings);
    for (int i = 0; i < frame_count; ++i) EXPECT_TRUE(recorder.record(*camera->read()));
    return recorder.stop().files;
  }

  std::shared_ptr<fake::CaptureDevice> camera;
};

TEST_F(RecorderTest, RecordsWhatTheCameraShows) {
  RecordingSettings settings{"bin2"};
  settings.tracking_mode = TrackingMode::Hmd;
  const auto files = record(settings, 7);
  ASSERT_EQ(files.size(), 1);
  EXPECT_EQ(files[0].frames, 7);
  EXPECT_THAT(files[0].path.filename().string(), testing::MatchesRegex("[0-9]+_recording\\.bin2"));
  const qm::Bin2Recording recording(files[0].path);
  ASSERT_EQ(recording.frames.size(), 7);
  const RecordedCamera recorded(Value::parse(recording.header.calibration));
  EXPECT_EQ(recorded.type, "FakeCaptureDevice");
  EXPECT_EQ(recorded.fps, 100);
  EXPECT_EQ(recorded.tracking_mode, TrackingMode::Hmd);
  for (size_t i = 0; i < 7; ++i) {
    EXPECT_EQ(recording.frames[i].frame_number, i + 1);
    EXPECT_EQ(recording.frames[i].illuminated, i % 5 != 2);
    EXPECT_EQ(recording.frames[i].timestamp, recording.frames[0].timestamp + i * 10'000) << "as at 100 fps";
  }

  const auto raw = record({"bin", "raw.bin"}, 5);
  EXPECT_EQ(raw[0].path, folder / "raw.bin");
  const RecordingHeader header = MakeHeader();
  ASSERT_EQ(file_size(raw[0].path), 16 + 5 * header.frame_size());
  std::ifstream pixels(raw[0].path);
  for (size_t i = 0; i < 5; ++i) {
    std::string word(4, '?');
    // Columns 4 to 7 in the last row of the first image, from byte 16 + 31 × 48 + 4 = 1508 for the
    // first frame. The picture made for a dark frame is about 8 × 3 + 4 = 28 there, so four zeros
    // are a mark and not its pixels. Seven frames were read before, which makes the first one here
    // the dark one: (0 + 7) % 5 = 2.
    pixels.seekg(16 + i * header.frame_size() + (header.frame_height - 1) * header.frame_width + 4);
    pixels.read(word.data(), 4);
    EXPECT_EQ(word == std::string(4, '\0'), (i + 7) % 5 == 2) << "is dark";
  }
  EXPECT_TRUE(exists(folder / "raw.bin_calibration.json"));
}

TEST_F(RecorderTest, TellsInEachFileInWhichModeTheCameraRan) {
  RecordingSettings settings{"bin2"};
  settings.frame_count = 1;
  settings.repeat = true;
  settings.tracking_mode = TrackingMode::Desktop;
  Recorder recorder(camera, settings);
  // The first file has its mode from the settings since the recorder was made. A change shows only
  // from the next file on, even when no frame has been recorded yet.
  recorder.set_tracking_mode(TrackingMode::Hmd);
  for (int i = 0; i < 2; ++i) EXPECT_TRUE(recorder.record(*camera->read()));
  const auto files = recorder.stop().files;
  ASSERT_EQ(files.size(), 2);
  for (size_t i = 0; i < 2; ++i) {
    const qm::Bin2Recording recording(files[i].path);
    EXPECT_EQ(RecordedCamera(Value::parse(recording.header.calibration)).tracking_mode,
              i == 0 ? TrackingMode::Desktop : TrackingMode::Hmd);
  }
}

TEST_F(RecorderTest, MakesRecordingsOfOlderOnesThatPlayLikeThem) {
  camera->set_camera_orientation(CameraOrientation::FixedInverted);
  FakeDeviceSettings settings;
  settings.video = record({"bin2"}, 1).at(0).path.filename();
  fake::CaptureDevice copy(2, settings);
  copy.open();
  // Both cameras get the same orientation. A recording that stored an already turned calibration
  // would be turned a second time here and differ.
  copy.set_camera_orientation(CameraOrientation::FixedInverted);
  EXPECT_EQ(copy.image_turn(), camera->image_turn());
  EXPECT_EQ(copy.get_calibration()->as_vector(), camera->get_calibration()->as_vector());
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
  // This fifth frame is kept although the answer is false, which tells that no more frames are
  // wanted, not that this one was lost. The sixth is refused and not counted.
  EXPECT_FALSE(recorder.record(*camera->read()));
  EXPECT_FALSE(recorder.record(*camera->read()));
  EXPECT_EQ(recorder.stop().files.at(0).frames, 5);
}

TEST_F(RecorderTest, EndsWhenItCanNotGoOn) {
  RecordingSettings settings{"bin2"};
  settings.frame_count = 1;
  settings.repeat = true;
  Recorder recorder(camera, settings);
  // Without its folder the recorder cannot make the next file. That shows with a delay, so the
  // loop offers frames until one is refused, for about 1000 × 5 ms = 5 s at most.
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
  // By default this signal kills a process that writes beyond its file size limit. When it is
  // ignored, the write fails with an error that the recorder can report.
  std::signal(SIGXFSZ, SIG_IGN);
  // Forty frames are 122,880 bytes, and the 16 bytes of header push the last one over the limit,
  // so 39 raw frames fit; JPEG makes room for more. The hard limit stays unlimited, since an
  // ordinary process could not raise it again afterwards.
  const rlimit forty_frames{40 * MakeHeader().frame_size(), RLIM_INFINITY};
  ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &forty_frames), 0);
  // Nothing from here to the reset may leave the test early, or the limit would outlast it; hence
  // EXPECT and not ASSERT.
  std::vector<RecordingResult> files;
  for (const char* format : {"bin", "bin2"}) {
    Recorder recorder(camera, {format});
    for (int i = 0; i < 1000 && recorder.record(*camera->read()); ++i)
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    const RecordingOutcome outcome = recorder.stop();
    EXPECT_THAT(outcome.error, testing::HasSubstr("File too large"));
    files.insert(files.end(), outcome.files.begin(), outcome.files.end());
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

TEST_F(RecorderTest, LeavesTheEarlierRecordingAloneUntilItHasAFrame) {
  for (const char* format : {"bin", "bin2"}) {
    const std::string name = std::string("a.") + format;
    record({format, name}, 3);
    const std::string earlier = read_file(folder / name);
    std::ofstream(folder / "a.bin_calibration.json") << R"({"name": "flat"})";

    EXPECT_TRUE(record({format, name}, 0).empty());
    EXPECT_EQ(read_file(folder / name), earlier);
    EXPECT_EQ(read_file(folder / "a.bin_calibration.json"), R"({"name": "flat"})");
    EXPECT_EQ(record({format, name}, 1).at(0).frames, 1);
    EXPECT_LT(file_size(folder / name), earlier.size());
  }
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder), {}), 4);  // nothing is left behind
}

TEST_F(RecorderTest, RefusesWhatAnotherRecordingWrites) {
  const std::filesystem::path link = folder / "link";
  // Gives the same file a second path. The claim has to hold for the file however its path is
  // spelled, while the message repeats the path as it was given.
  create_directory_symlink(folder, link);
  Recorder first(camera, {"bin", "a.bin", "same.json"});
  const auto start = [](const std::shared_ptr<CaptureDevice>& device, const RecordingSettings& settings) {
    return errorOf([&] { Recorder recorder(device, settings); });
  };
  const std::string refusal = " belongs to a recording that is being made";
  EXPECT_EQ(start(camera, {"bin2", link / "a.bin"}), (link / "a.bin").string() + refusal);
  EXPECT_EQ(start(camera, {"bin", "b.bin", "same.json"}), "");  // the calibration is the same, too

  FakeDeviceSettings settings;
  settings.video = "other.bin2";
  RecordingHeader other = MakeHeader();
  const size_t focal_length = other.calibration.find("20.0");
  ASSERT_NE(focal_length, std::string::npos);
  // Makes 30.0 of the 20.0, so this camera's calibration differs from the first one's and the two
  // can not share same.json.
  other.calibration[focal_length] = '3';
  WriteRecording<qm::Mp4RecordingFormat>(folder / settings.video, 1, other);
  const auto other_camera = std::make_shared<fake::CaptureDevice>(2, settings);
  other_camera->open();
  EXPECT_EQ(start(other_camera, {"bin", "b.bin", "same.json"}), (folder / "same.json").string() + refusal);

  // The claims have to end with stop(), while the recorder itself lives on.
  first.record(*camera->read());
  first.stop();
  EXPECT_EQ(start(other_camera, {"bin", "a.bin", "same.json"}), "");
}

TEST_F(RecorderTest, LeavesOtherFilesAlone) {
  const std::filesystem::path outside = folder / "outside";
  create_directory(outside);
  for (const char* name : {"config.json", "text", "old.bin", "old_calibration.json", "outside/a.txt"})
    std::ofstream(folder / name) << "{}";
  std::ofstream(folder / "simulation.json") << R"({"cameras": [{"model": "TQ880"}]})";
  for (const char* name : {"link.bin", "link.json", "linked.bin_calibration.json"})
    std::filesystem::create_symlink("config.json", folder / name);
  // Opening a pipe for writing waits for a reader, so a recorder that tried it would hang here.
  ASSERT_EQ(mkfifo((folder / "pipe.bin").c_str(), 0600), 0);
  ASSERT_EQ(mkfifo((folder / "pipe.json").c_str(), 0600), 0);

  struct Case {
    RecordingSettings settings;
    bool allowed;
  };
  // The order of the rows matters: the second "new" and the later rows for new.bin replace what
  // earlier rows recorded, also in another format. The name with a zero byte ends in .bin, but a C
  // function would stop at the zero and open a.txt; the length 5 keeps the zero in the string. In
  // the last row the format itself would lead out of the folder, as it becomes part of the default
  // file name.
  for (const auto& [settings, allowed] : std::vector<Case>{
           {{"bin", "new"}, true},
           {{"bin", "new"}, true},  // a recording by its content
           {{"bin", "outside/new.dat"}, true},
           {{"bin", "new.bin", "new.json"}, true},
           {{"mp4", "new.bin", "new.json"}, true},
           {{"bin", "new.bin", "new.json"}, true},
           {{"bin", outside / "new.bin", outside / "new.json"}, true},
           {{"mp4", outside / "new.mp4"}, true},
           {{"bin", "config.json"}, false},
           {{"bin", "hand_tracker_config.json"}, false},  // there is none yet
           {{"bin", "outside/model.qdat"}, false},
           {{"bin", ".tmp-abcdef"}, false},  // the next start would remove it
           {{"bin", "text"}, false},
           {{"bin", "old.bin"}, false},
           {{"bin", "link.bin"}, false},
           {{"bin", "linked.bin"}, false},
           {{"bin", "pipe.bin"}, false},
           {{"bin", "new.bin", "config.json"}, false},
           {{"bin", "new.bin", "hand_tracker_config.json"}, false},
           {{"bin", "new.bin", "old_calibration.json"}, false},
           {{"bin", "new.bin", "simulation.json"}, false},
           {{"bin", "new.bin", "link.json"}, false},
           {{"bin", "new.bin", "pipe.json"}, false},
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
  EXPECT_EQ(read_file(folder / "config.json"), "{}");
  EXPECT_EQ(file_size(outside / "a.txt"), 2);
}

TEST_F(RecorderTest, TellsWhyNoFileCanBeWritten) {
  const std::string missing = folder / "missing" / "a", reason = ": No such file or directory";
  const std::pair<RecordingSettings, std::string> cases[] = {
      {{"bin", missing + ".bin"}, "Cannot write frame to: " + missing + ".bin" + reason},
      {{"bin2", missing + ".bin2"}, "Cannot open recording file: " + missing + ".bin2" + reason},
      {{"bin", "a.bin", missing + ".json"},
       "Cannot write calibration to: \"" + missing + ".json\"" + reason}};
  // The constructor has to report these, before there is any frame. The capture names settings
  // explicitly because a lambda can not capture a structured binding by default before C++20.
  for (const auto& [settings, error] : cases)
    EXPECT_EQ(errorOf([&, &settings = settings] { Recorder recorder(camera, settings); }), error);
}

TEST_F(RecorderTest, WritesWhereItsNameLedAtTheStart) {
  const std::filesystem::path outside = folder / "outside", link = folder / "link";
  create_directory(outside);
  create_directory_symlink(outside, link);
  Recorder recorder(camera, {"bin", "new.bin", link / "config.json"});
  // Removes the link alone, not the folder behind it. The recorder must have followed the link
  // when it was made, or the calibration would now go to the other folder.
  remove(link);
  create_directory_symlink(folder, link);  // whose "config.json" would be one of the service's own

  recorder.record(*camera->read());
  EXPECT_EQ(recorder.stop().error, "");
  EXPECT_TRUE(exists(outside / "config.json"));
  EXPECT_FALSE(exists(folder / "config.json"));
}

TEST_F(RecorderTest, TellsWhatHasBecomeOfItsFileMeanwhile) {
  const std::filesystem::path takes = folder / "takes", moved = folder / "moved";
  for (const char* format : {"bin", "bin2"}) {
    const std::string name = std::string("a.") + format;
    const std::filesystem::path path = takes / name;
    // Makes a change between two frames of one recording. The file may appear under its name some
    // time after the first frame, and a change before that would find nothing to move or remove.
    const auto record_while = [&](const std::function<void()>& change) {
      create_directory(takes);
      Recorder recorder(camera, {format, path});
      recorder.record(*camera->read());
      EXPECT_TRUE(waitUntil([&] { return exists(path); }));
      change();
      recorder.record(*camera->read());
      return recorder.stop();
    };
    const auto expect_at = [&](const std::filesystem::path& place, const RecordingOutcome& outcome) {
      EXPECT_EQ(outcome.error, "");
      ASSERT_EQ(outcome.files.size(), 1);
      EXPECT_EQ(outcome.files[0].path, place);
      EXPECT_EQ(outcome.files[0].frames, 2);
    };
    expect_at(moved / name, record_while([&] { rename(takes, moved); }));
    // The old path now leads to a foreign file, so the recorder has to follow the file it is
    // writing and must not report the path it was given.
    expect_at(moved / "b", record_while([&] {
                rename(path, moved / "b");
                std::ofstream(path) << "somebody else's";
              }));
    remove_all(takes);
    const RecordingOutcome removed = record_while([&] { remove_all(takes); });
    EXPECT_EQ(removed.error, path.string() + " was removed while it was recorded");
    EXPECT_TRUE(removed.files.empty());
    // The next format renames takes to moved again, which would fail if a folder with files in it
    // were still there.
    remove_all(moved);
  }
}

TEST_F(RecorderTest, CompletesWhatADeadServiceHasLeft) {
  struct Case {
    const char* format;
    std::string index_end;  ///< as a power cut leaves it
    std::string recording_end;
    uint32_t frames;
  };
  const auto damage = [](const std::filesystem::path& file, const std::string& end) {
    // Open for reading and writing, the file keeps its length: the given bytes replace as many at
    // its end, and an empty string changes nothing.
    std::fstream stream(file, std::ios::binary | std::ios::in | std::ios::out);
    stream.seekp(-static_cast<std::streamoff>(end.size()), std::ios::end);
    stream << end;
  };
  // Of seven frames, nine zeros at the end of the index cost two, and at the end of the recording
  // one. What lies before the damage has to survive.
  for (const auto& [format, index_end, recording_end, frames] :
       {Case{"bin", "", "", 7}, Case{"bin2", "", "", 7},
        Case{"bin2", std::string(9, '\0'), "", 5},  // from the middle of a number on
        Case{"bin2", "", std::string(9, '\0'), 6}}) {
    const std::filesystem::path path = folder / (std::string("a.") + format);
    // Several rounds use this path, and an old file would let the child's loop end before its own
    // recording is there.
    std::filesystem::remove(path);
    // The child plays the service. SIGKILL ends it without running destructors, so its recorders
    // can neither complete a file nor remove an index.
    const pid_t service = fork();
    if (service == 0) {
      // Takes the first index number, so the index damaged below is that of the second recorder.
      Recorder without_frames(camera, {"bin", folder / "none.bin"});
      Recorder recorder(camera, {format, path});
      for (int i = 0; i < 7; ++i) recorder.record(*camera->read());
      std::string written;
      // Two equal readings 300 ms apart count as settled. Killed earlier, the child would leave a
      // number of frames that depends on chance.
      do {  // until nothing is on its way any more
        written = exists(path) ? read_file(path) : "";
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
      } while (written.empty() || written != read_file(path));
      raise(SIGKILL);
    }
    ASSERT_EQ(waitpid(service, nullptr, 0), service);
    damage(folder / "recording-2.unfinished", index_end);
    damage(path, recording_end);

    // Completing the dead recording must not touch the one that this process is still making.
    Recorder alive(camera, {format});  // has an index, too
    alive.record(*camera->read());
    rename(path, folder / "away");  // as on a disk that comes late
    // While the recording can not be found its index has to stay, or the second call would have
    // nothing to complete it from.
    qm::CompleteRecordings();
    rename(folder / "away", path);
    qm::CompleteRecordings();
    EXPECT_EQ(alive.stop().files.at(0).frames, 1);
    if (path.extension() == ".bin2") {
      EXPECT_EQ(qm::Bin2Recording(path).frames.size(), frames);
    } else {
      std::ifstream file(path, std::ios::binary);
      EXPECT_EQ(qm::readBinHeader(file).image_count, 2 * frames);
    }
  }
  for (const std::string& name : ResourceManager::Get().ListFiles("", "", ResourceLocation::User))
    EXPECT_TRUE(name.find(".unfinished") == name.npos && name.find(".tmp-") == name.npos) << name;
}

TEST_F(RecorderTest, LooksCompleteOnlyOnceAPowerCutCanNotHarmTheRest) {
  // Collects the files that are synced while the 16 bytes at the given position are still zero,
  // that is, before the recording looks complete. They start at 0 in the raw file and at 24 in the
  // MP4, which must have at least that length at each sync, as substr() throws beyond the end.
  const auto safe_before_header = [&](const std::string& format, size_t header) {
    std::set<std::string> files;
    on_sync = [&](const std::filesystem::path& file) {
      if (read_file(folder / ("a." + format)).substr(header, 16) == std::string(16, '\0'))
        files.insert(file.filename());
      return true;
    };
    EXPECT_EQ(record({format, "a." + format}, 3).size(), 1);
    // The hook refers to locals of this lambda and must not outlive them.
    on_sync = nullptr;
    return files;
  };
  EXPECT_THAT(safe_before_header("bin", 0),
              testing::ElementsAre("a.bin", "a.bin_calibration.json", "recording-1.unfinished"));
  EXPECT_THAT(safe_before_header("bin2", 24), testing::ElementsAre("a.bin2", "recording-1.unfinished"));
}

TEST_F(RecorderTest, CompletesItsFileAlsoWhenTheDiskReportsAnError) {
  Recorder recorder(camera, {"bin", "a.bin"});
  recorder.record(*camera->read());
  int syncs = 0;
  // Fails the calibration alone. The error is reported, yet the header still gets its count: one
  // frame of two cameras makes 2 images.
  on_sync = [&](const std::filesystem::path& file) {
    syncs += file.filename() == "a.bin";
    return file.extension() != ".json";
  };
  EXPECT_THAT(recorder.stop().error, testing::EndsWith("a.bin_calibration.json: Input/output error"));
  on_sync = nullptr;
  EXPECT_EQ(syncs, 2) << "before the header and after it";
  std::ifstream file(folder / "a.bin", std::ios::binary);
  EXPECT_EQ(qm::readBinHeader(file).image_count, 2);
}

}  // namespace
}  // namespace vesk::test

// Takes the place of the C library's fsync in this test program. The link in /proc gives the hook
// the path behind the descriptor. The system call is made directly, since calling fsync here would
// end up in this function again. False from the hook becomes EIO, as from a failing disk.
extern "C" int fsync(int file) {
  const std::filesystem::path link = "/proc/self/fd/" + std::to_string(file);
  if (!vesk::test::on_sync || vesk::test::on_sync(std::filesystem::read_symlink(link)))
    return static_cast<int>(syscall(SYS_fsync, file));
  errno = EIO;
  return -1;
}
