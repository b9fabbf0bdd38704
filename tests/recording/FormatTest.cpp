/*
 * Checks the two recording layouts, raw frames behind a small header and an MP4 with JPEG
 * pictures, by writing small known recordings and reading them back. Expected frames are made
 * afresh from their number, so nothing that was written has to be kept. Input with an unusual
 * layout or with damage is assembled byte by byte or cut from a good file. Refusals are compared
 * by their text through errorOf, where an empty string means that nothing was thrown.
 */
#include <fstream>
#include <iterator>
#include <nlohmann/json.hpp>
#include <random>
#include <sstream>

#include "TestRecording.h"
#include "recording/BigEndian.h"
#include "recording/Bin2Recording.h"
#include "recording/BinRecordingFormat.h"
#include "recording/CborMap.h"
#include "recording/GrayJpeg.h"
#include "recording/Mp4Reader.h"
#include "recording/Mp4RecordingFormat.h"
#include "support/ErrorOf.h"

namespace vesk::test {
namespace {

using Bytes = std::vector<uint8_t>;

TEST_F(RecordingTest, WritesRawFramesBehindTheirHeader) {
  const std::filesystem::path path = folder / "a.bin";
  const RecordingHeader header = MakeHeader();
  WriteRecording<qm::BinRecordingFormat>(path, 3);

  std::ifstream file(path, std::ios::binary);
  const qm::BinFileHeader read = qm::readBinHeader(file);
  // Images are counted, not frames: three frames of two cameras make 6.
  EXPECT_EQ(read.image_count, 6);
  EXPECT_EQ(read.rows, 32);
  EXPECT_EQ(read.columns, 48);
  for (uint64_t number : {1, 2, 3}) {
    Bytes frame(header.frame_size());
    qm::readExact(file, frame.data(), frame.size());
    EXPECT_EQ(frame, MakeFrame(header, number).data);
  }
}

TEST(BinRecordingFormat, RefusesHeadersThatDoNotFitTheData) {
  struct Case {
    std::array<uint32_t, 4> header;
    size_t data_size;
    const char* error;
  };
  // The data has to be 2 × 3 × 4 = 24 bytes, or four times that. None or twice as much is an
  // unknown content type, and 23 or 25 bytes fit no whole number of times. In the last row 2^31 ×
  // 2^31 × 4 wraps to 0 in 64 bits, so a plain product would hide how much is missing.
  for (const auto& [words, data_size, error] : {
           Case{{0x803, 2, 3, 4}, 24, ""}, Case{{0x803, 2, 3, 4}, 96, ""}, Case{{0x803, 0, 3, 4}, 0, ""},
           Case{{0, 0, 0, 0}, 24, "Unrecognized magic number"},
           Case{{0x803, 0, 3, 4}, 1, "Invalid header in file"},
           Case{{0x803, 2, 3, 4}, 25, "Insufficient amount of data in file"},
           Case{{0x803, 2, 3, 4}, 23, "Insufficient amount of data in file"},
           Case{{0x803, 2, 3, 4}, 0, "Unrecognized file content type"},
           Case{{0x803, 2, 3, 4}, 48, "Unrecognized file content type"},
           Case{{0x803, 1u << 31, 1u << 31, 4}, 16, "Insufficient amount of data in file"},  // 2^64 pixels
       }) {
    Bytes bytes;
    for (uint32_t word : words) qm::AppendBigEndian(bytes, word);
    bytes.resize(bytes.size() + data_size);
    std::istringstream stream(std::string(bytes.begin(), bytes.end()));
    EXPECT_EQ(errorOf([&] { qm::readBinHeader(stream); }), error) << words[1] << " " << data_size;
  }
}

TEST_F(RecordingTest, KeepsMp4FramesAndTheirMetadata) {
  const std::string path = folder / "a.bin2";
  const RecordingHeader header = MakeHeader();
  RecordedFrame posed = MakeFrame(header, 2);
  posed.head_pose.emplace();
  // Halves are exact in a float, so the poses can be compared for equality after their way through
  // the file.
  for (size_t i = 0; i < 16; ++i) (*posed.head_pose)[i] = static_cast<float>(i) + 0.5F;
  posed.extrinsics.emplace(2, *posed.head_pose);

  qm::Mp4RecordingFormat file(path, header);
  file.write(MakeFrame(header, 1));
  file.write(posed);
  RecordedFrame cropped = MakeFrame(header, 3);
  // One byte short of the 3072 that two images of 32 × 48 need. The refused frame must leave no
  // trace: the file still finishes, with two frames in it.
  cropped.data.pop_back();
  EXPECT_THROW(file.write(cropped), std::runtime_error);
  file.finish();

  const qm::Bin2Recording recording(path);
  EXPECT_EQ(recording.header.num_cameras, 2);
  EXPECT_EQ(recording.header.calibration, header.calibration);
  EXPECT_TRUE(recording.header.visible_light_filtering);
  ASSERT_EQ(recording.frames.size(), 2);
  for (const auto& frame : recording.frames) {
    const RecordedFrame written = MakeFrame(header, frame.frame_number);
    EXPECT_EQ(frame.illuminated, written.illuminated);
    EXPECT_EQ(frame.exposure, written.exposure);
    EXPECT_EQ(frame.timestamp, written.timestamp);
    EXPECT_EQ(frame.pulse_width, written.pulse_width);
    EXPECT_EQ(frame.gain, written.gain);
    // The images of both cameras lie one below the other in a single JPEG, hence 2 × 32 = 64 rows.
    cv::Mat image(64, 48, CV_8UC1);
    ASSERT_TRUE(qm::DecompressGrayJpeg(frame.jpeg, image));
    EXPECT_LT(
        cv::norm(image, cv::Mat(64, 48, CV_8UC1, const_cast<uint8_t*>(written.data.data())), cv::NORM_INF),
        4);
  }
  EXPECT_FALSE(recording.frames[0].head_pose || recording.frames[0].extrinsics);
  EXPECT_EQ(recording.frames[1].head_pose, posed.head_pose);
  EXPECT_EQ(recording.frames[1].extrinsics, posed.extrinsics);
}

/// Boxes as other programs write them.
Bytes box(const std::string& type, const Bytes& content, bool wide = false) {
  Bytes bytes;
  // The size counts the box's own header: four bytes of content give 12.
  qm::AppendBigEndian(bytes, static_cast<uint32_t>(wide ? 1 : content.size() + 8));
  bytes.insert(bytes.end(), type.begin(), type.end());
  if (wide) qm::AppendBigEndian(bytes, uint64_t{content.size() + 16});
  bytes.insert(bytes.end(), content.begin(), content.end());
  return bytes;
}
Bytes words(const std::vector<uint32_t>& numbers) {
  Bytes bytes;
  for (uint32_t number : numbers) qm::AppendBigEndian(bytes, number);
  return bytes;
}
Bytes operator+(Bytes a, const Bytes& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

TEST_F(RecordingTest, FindsSamplesWhereverOtherWritersPutThem) {
  // Five samples of three bytes: two chunks of two, one of one, the last beyond 4 GiB.
  constexpr uint64_t kFar = uint64_t{5} << 30;
  // From chunk 1 on there are two samples in each, from chunk 3 on one. The chunks begin at 100,
  // 50 and 5 GiB, so the second lies before the first, and the last needs both halves of its
  // offset: 5 × 2^30 splits into 1 and 2^30.
  const Bytes table = box("stsz", words({0, 3, 5})) + box("stsc", words({0, 2, 1, 2, 1, 3, 1, 1})) +
                      box("co64", words({0, 3, 0, 100, 0, 50, kFar >> 32, static_cast<uint32_t>(kFar)}));
  // The handler type spells FRM and a zero, which is the name the test asks the reader for.
  const Bytes media = box("hdlr", words({0, 0, 0x46524D00})) + box("minf", box("stbl", table));
  const Bytes track = box("trak", box("tkhd", words({1})) + box("mdia", media));
  const Bytes index = box("moov", box("udta", box("name", words({7}))) + track);

  const std::string path = folder / "a.bin2";
  std::ofstream file(path, std::ios::binary);
  const auto put = [&](uint64_t position, const Bytes& bytes) {
    file.seekp(static_cast<std::streamoff>(position));
    file.write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
  };
  // These take 12 + 16 = 28 bytes, where the media box then begins. That box is kFar bytes long,
  // so it ends at kFar + 28, just where the index goes.
  put(0, box("ftyp", words({0})) + box("free", Bytes(8)));
  Bytes data_header = words({1, 0x6D646174});  // a wide "mdat"
  qm::AppendBigEndian(data_header, kFar);
  put(28, data_header);
  put(50, {7, 8, 9, 10, 11, 12});
  put(100, {1, 2, 3, 4, 5, 6});
  put(kFar, {13, 14, 15});
  put(kFar + 28, index);
  file.close();

  qm::Mp4Reader reader(path);
  Bytes sample;
  // Samples come in the order of the chunk table, not of their positions: those at 100 before
  // those at 50.
  for (uint8_t first : {1, 4, 7, 10, 13}) {
    ASSERT_TRUE(reader.read_next("FRM", sample));
    EXPECT_EQ(sample, Bytes({first, uint8_t(first + 1), uint8_t(first + 2)}));
  }
  // The end of a track and a track that does not exist both give false, not an exception.
  EXPECT_FALSE(reader.read_next("FRM", sample));
  EXPECT_FALSE(reader.read_next("HDR", sample));
}

TEST_F(RecordingTest, RefusesDamagedMp4Files) {
  const std::filesystem::path path = folder / "a.bin2";
  const auto load = [&](const std::string& content) {
    // The temporary stream closes at the end of this statement, so the content is in the file
    // before it is read.
    std::ofstream(path, std::ios::binary) << content;
    return errorOf([&] { qm::Bin2Recording recording(path); });
  };
  EXPECT_EQ(errorOf([&] { qm::Bin2Recording recording(folder / "none.bin2"); }),
            "Failed to load file: " + (folder / "none.bin2").string());
  for (const char* content : {"", "ftyp", "no MP4 file at all"})
    EXPECT_EQ(load(content), "Failed to read metadata header sample") << content;

  WriteRecording<qm::Mp4RecordingFormat>(path, 0);
  EXPECT_EQ(errorOf([&] { qm::Bin2Recording recording(path); }), "");
  WriteRecording<qm::Mp4RecordingFormat>(path, 2);
  const std::string sound = read_file(path);
  // No beginning of a recording may pass for a complete one, wherever it is cut.
  for (size_t size = 0; size < sound.size(); size += 37) EXPECT_NE(load(sound.substr(0, size)), "") << size;

  std::string damaged_picture = sound;
  // A JPEG starts with these three bytes, so the last match is the picture of frame 2. Eight bytes
  // are overwritten in place, which keeps all sizes and offsets valid and leaves the decoding to
  // fail.
  const size_t last_picture = sound.rfind("\xFF\xD8\xFF");
  damaged_picture.replace(last_picture + 400, 8, 8, '\xFF');
  EXPECT_EQ(load(damaged_picture), "Failed to read image for frame: 2 of " + path.string());

  // Whatever the damage, it throws at worst.
  std::mt19937 random(1);
  for (int round = 0; round < 300; ++round) {
    std::string damaged = sound;
    // The fixed seed repeats the same damage in each run. The outcome is not compared, because a
    // changed byte may go unnoticed, in a timestamp for instance.
    for (int i = 0; i < 3; ++i) damaged[random() % damaged.size()] = static_cast<char>(random());
    load(damaged);
  }
}

TEST(CborMap, SaysWhatIsWrong) {
  const auto map = [](const char* json) {
    return qm::CborMap(nlohmann::json::to_cbor(nlohmann::json::parse(json)));
  };
  EXPECT_EQ(map(R"({"a": 255})").number<uint8_t>("a"), 255);  // whatever width it is stored in
  EXPECT_EQ(errorOf([&] { map("[1]"); }), "CBOR root is not a map");
  EXPECT_EQ(errorOf([&] { map("{}").text("a"); }), "Field not found: a");
  EXPECT_EQ(errorOf([&] { map(R"({"a": 256})").number<uint8_t>("a"); }), "Unexpected value type for key: a");
  EXPECT_EQ(errorOf([&] { map(R"({"a": -1})").number<uint64_t>("a"); }), "Unexpected value type for key: a");
  EXPECT_EQ(errorOf([&] { map(R"({"a": 1})").text("a"); }), "Unexpected value type for key: a");
  EXPECT_EQ(errorOf([&] { map(R"({"a": [0.5, 0.5]})").transform("a"); }),
            "Unexpected cbor array size: expecting: 16, received: 2");
  EXPECT_EQ(errorOf([&] { map(R"({"a": [1]})").transforms("a"); }), "Unexpected value type for key: a");
  // A map of one entry whose key, a text of one character, is cut off. The count stops before the
  // item that could not be read: 1 behind the map's own byte, and 0 below, where the array itself
  // fails.
  EXPECT_EQ(errorOf([] { qm::CborMap({0xA1, 0x61}); }), "Failed to load CBOR root. Bytes read: 1");
  const Bytes endless_array{0x9B, 0x10, 0, 0, 0, 0, 0, 0, 0};  // 2^60 elements
  EXPECT_EQ(errorOf([&] { qm::CborMap map(endless_array); }), "Failed to load CBOR root. Bytes read: 0");
}

}  // namespace
}  // namespace vesk::test
