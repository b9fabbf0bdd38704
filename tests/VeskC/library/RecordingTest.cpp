/*
 * Drives the recording functions of the C interface on one file in a temporary folder, with and
 * without compression. The fixture's Write stores two fixed events, and its Read flattens what
 * comes back into a vector of ints that ends with the code that stopped it, so a test can compare
 * a whole session with kAll or kNothing. Between the two, the damage tests change the raw file
 * through Bytes and SetBytes. Read opens an existing file, so Write or SetBytes has to come first.
 */
#include <gmock/gmock.h>

#include <cstring>
#include <fstream>
#include <iterator>
#include <random>
#include <set>
#include <vector>

#include "VeskC/VeskC.h"
#include "support/TemporaryFolder.h"
#include "support/makeHand.h"

namespace vesk {
namespace {

constexpr uint32_t kRead = eVeskRecordingFlags_Reading;
constexpr uint32_t kWrite = eVeskRecordingFlags_Writing;
constexpr uint32_t kCompressed = eVeskRecordingFlags_Compressed;

class Recording : public testing::Test {
 protected:
  std::string Path() const { return folder_ / "recording"; }

  /// Two events, with two hands and with none.
  void Write(uint32_t more = 0) {
    // The first event only points to this array, so it has to stay alive until the calls that
    // write it are done.
    VESK_HAND hands[] = {test::makeHand(1, eVeskHandType_Left), test::makeHand(2, eVeskHandType_Right)};
    const VESK_TRACKING_EVENT events[] = {{{nullptr, 1, 1000}, 7, 2, hands, 90},
                                          {{nullptr, 2, 2000}, 8, 0, nullptr, 91}};
    VESK_RECORDING recording;
    ASSERT_EQ(VeskRecordingOpen(&recording, Path().c_str(), {kWrite | more}), eVeskRS_Success);
    uint64_t size = 0;
    // Both calls get the same size variable, so the check after the loop sees what the last one
    // left in it.
    for (const VESK_TRACKING_EVENT& event : events)
      EXPECT_EQ(VeskRecordingWrite(recording, &event, &size), eVeskRS_Success);
    EXPECT_GT(size, 8u);
    EXPECT_EQ(VeskRecordingClose(&recording), eVeskRS_Success);
  }

  /// The frame ids and how many hands they have; ends with the code of the last call.
  std::vector<int> Read(uint32_t more = 0) {
    // Loops over pairs of calls: ReadSize tells how large the next event is, then Read fills a
    // buffer of that size. The loop stops at the first code other than success, which Read appends
    // as its last element. A file with no readable event therefore gives a vector of one element,
    // never an empty one.
    VESK_RECORDING recording;
    EXPECT_EQ(VeskRecordingOpen(&recording, Path().c_str(), {kRead | more}), eVeskRS_Success);
    std::vector<int> found;
    std::vector<char> buffer;
    uint64_t size = 0;
    eVeskRS result;
    while ((result = VeskRecordingReadSize(recording, &size)) == eVeskRS_Success) {
      buffer.resize(size);
      auto* const event = reinterpret_cast<VESK_TRACKING_EVENT*>(buffer.data());
      // A buffer that is one byte short has to be refused without using up the event, because the
      // call after it asks for the same one with the full size.
      EXPECT_EQ(VeskRecordingRead(recording, event, size - 1), eVeskRS_InsufficientBuffer);
      EXPECT_EQ(VeskRecordingRead(recording, event, size), eVeskRS_Success);
      found.push_back(static_cast<int>(event->info.frame_id));
      found.push_back(static_cast<int>(event->hand_count));
    }
    // Starts at 1, so that the 0 expected below shows that the call has written it.
    VESK_RECORDING_STATUS status{1};
    EXPECT_EQ(VeskRecordingGetStatus(recording, &status), eVeskRS_Success);
    EXPECT_EQ(+status.mode, 0u) << "it has ended";
    // The end is reported once with the code that left the loop. After that the recording counts
    // as ended, and asking again is an invalid argument.
    EXPECT_EQ(VeskRecordingReadSize(recording, &size), eVeskRS_InvalidArgument);
    EXPECT_EQ(VeskRecordingClose(&recording), eVeskRS_Success);
    EXPECT_EQ(recording, nullptr);
    found.push_back(result);
    return found;
  }

  // Binary mode on both sides keeps the bytes as they are, zeros and line ends included.
  std::string Bytes() const {
    std::ifstream file(Path(), std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  // Opening truncates the old content, and the temporary stream closes at the end of the
  // statement, so a Read that follows sees the new bytes.
  void SetBytes(const std::string& bytes) const { std::ofstream(Path(), std::ios::binary) << bytes; }

 private:
  const test::TemporaryFolder folder_;
};

// Frame 1 with 2 hands, frame 2 with 0 hands, then the code that ended the reading.
const std::vector<int> kAll{1, 2, 2, 0, eVeskRS_UnknownError};
const std::vector<int> kNothing{eVeskRS_UnknownError};

TEST_F(Recording, GivesBackWhatWasWritten) {
  // Only the compression flag is passed on to the reading side. Its inverse asks for the wrong
  // kind: a plain file is read as compressed and a compressed one as plain, and both must end
  // without an event.
  for (const uint32_t mode : {0u, kCompressed, kCompressed | eVeskRecordingFlags_Flushing}) {
    Write(mode);
    EXPECT_EQ(Read(mode & kCompressed), kAll);
    EXPECT_EQ(Read(~mode & kCompressed), kNothing) << "not that kind of file";
  }
}

TEST_F(Recording, ReadsRecordsWithALength) {
  Write();
  // Each record is a 1, the message and a 0. The second one is short.
  const std::string bytes = Bytes();
  // The 0 that ends the first record and the 1 that starts the second mark the border, and the + 1
  // steps onto that 1. The explicit length 2 is needed because the pattern starts with a zero. In
  // a file of 100 bytes with second at 80, the message is bytes 81 to 98, without the 1 before it
  // and the 0 after it.
  const size_t second = bytes.rfind(std::string("\x00\x01", 2)) + 1;
  const std::string message = bytes.substr(second + 1, bytes.size() - second - 2);
  // One char holds the length, which works only because the second event has no hands and its
  // message is short.
  const std::string record = static_cast<char>(message.size()) + message;
  // Both ways to mark a record are mixed in one file. Expected are frame 2 from the front, frames
  // 1 and 2 from the original bytes, and frame 2 again from the end.
  SetBytes(record + bytes + record);
  EXPECT_EQ(Read(), (std::vector<int>{2, 0, 1, 2, 2, 0, 2, 0, eVeskRS_UnknownError}));

  // What is left can still be parsed as a message of its own, so only the length in front tells
  // that five bytes are missing.
  SetBytes(record.substr(0, record.size() - 5));
  EXPECT_EQ(Read(), kNothing) << "cut between two fields";
  SetBytes("\xff\xff\xff\xff\x0f" + message);
  EXPECT_EQ(Read(), kNothing);
}

TEST_F(Recording, EndsWhereItWasCutOff) {
  for (const uint32_t mode : {0u, kCompressed}) {
    Write(mode);
    const std::string bytes = Bytes();
    std::set<std::vector<int>> found;
    // Starts with an empty file and grows in steps of 19 bytes, always short of the full size. The
    // set folds equal results together. kAll is allowed too, as a cut near the end may leave both
    // events readable.
    for (size_t size = 0; size < bytes.size(); size += 19) {
      SetBytes(bytes.substr(0, size));
      found.insert(Read(mode));
    }
    EXPECT_THAT(found, testing::IsSubsetOf({kNothing, {1, 2, eVeskRS_UnknownError}, kAll}));
  }
}

TEST_F(Recording, SurvivesDamage) {
  // The fixed seed makes a failing round come back in the next run.
  std::mt19937 random(1);
  for (const uint32_t mode : {0u, kCompressed}) {
    Write(mode);
    const std::string bytes = Bytes();
    for (int i = 0; i < 300; ++i) {
      // Even rounds cut the file at a random length, possibly 0. Odd rounds keep the length and
      // flip a single bit. Changed events may still be readable, so only the final code is
      // compared.
      std::string damaged = bytes.substr(0, i % 2 ? bytes.size() : random() % bytes.size());
      if (i % 2) damaged[random() % damaged.size()] ^= static_cast<char>(1 << random() % 8);
      SetBytes(damaged);
      EXPECT_EQ(Read(mode).back(), eVeskRS_UnknownError);
    }
  }
}

TEST_F(Recording, TellsWhenTheDiskIsFull) {
  const VESK_TRACKING_EVENT event{};
  for (const uint32_t mode : {0u, kCompressed}) {
    VESK_RECORDING recording;
    // On Linux, /dev/full can be opened but fails writes as a full disk does. Without flushing,
    // the failure shows up when Close empties the buffer. With flushing, the write itself reports
    // it and ends the recording, so Close has nothing left to report.
    ASSERT_EQ(VeskRecordingOpen(&recording, "/dev/full", {kWrite | mode}), eVeskRS_Success);
    EXPECT_EQ(VeskRecordingWrite(recording, &event, nullptr), eVeskRS_Success) << "still in memory";
    EXPECT_EQ(VeskRecordingClose(&recording), eVeskRS_UnknownError);

    ASSERT_EQ(VeskRecordingOpen(&recording, "/dev/full", {kWrite | eVeskRecordingFlags_Flushing | mode}),
              eVeskRS_Success);
    EXPECT_EQ(VeskRecordingWrite(recording, &event, nullptr), eVeskRS_UnknownError);
    EXPECT_EQ(VeskRecordingWrite(recording, &event, nullptr), eVeskRS_InvalidArgument) << "it has ended";
    EXPECT_EQ(VeskRecordingClose(&recording), eVeskRS_Success);
  }
  VESK_RECORDING recording;
  EXPECT_EQ(VeskRecordingOpen(&recording, "/nowhere/recording", {kRead}), eVeskRS_UnknownError);
  EXPECT_EQ(VeskRecordingOpen(&recording, Path().c_str(), {kRead | kWrite}), eVeskRS_InvalidArgument);
}

}  // namespace
}  // namespace vesk
