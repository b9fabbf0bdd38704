/*
 * Checks the frames that FrameHistory computes for times between and after the ones it stores.
 * FrameAt puts the palm at an x equal to the timestamp, so the right answer for a time is mostly
 * the time itself. Answer asks for the size and then for the frame, as a caller of both functions
 * would. The last test does the same from two threads while a third adds frames and removes the
 * history.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "Client.h"
#include "VeskC/session/FrameHistory.h"
#include "VeskCProtobuf/vesk_message.pb.h"

namespace vesk {
namespace {

using test::FailureOf;

// How far past its newest frame a history still answers. With the newest at 300, a query for 301
// plus this value fails.
constexpr uint32_t kFuture = 300'000;

/// A palm that moves by 1 mm in each microsecond. The other hands stay where they are.
Message::Frame FrameAt(int64_t time, int hands = 1) {
  // Only hand 0 gets a position, and a frame without hands must skip that step, as there is no
  // element 0 to change.
  Message::Frame frame;
  frame.set_frame_id(time);
  frame.set_timestamp(time);
  for (int i = 0; i < hands; ++i) frame.add_hands()->set_id(i);
  if (hands > 0) frame.mutable_hands(0)->mutable_palm()->mutable_position()->set_x(static_cast<float>(time));
  return frame;
}

/// The answer to a query, which must fit the size that was told.
struct Answer {
  // The private constructor allocates exactly the size that was told, so a size that is too small
  // makes the query itself fail. A time that the history can't serve already throws here.
  Answer(const FrameHistory& history, int64_t time) : Answer(history.GetFrameSize(time)) {
    history.InterpolateFrame(time, event, memory.size());
  }
  Answer(const FrameHistory& history, int64_t time, int64_t source) : Answer(history.GetFrameSize(time)) {
    history.InterpolateFrameFromTime(time, source, event, memory.size());
  }
  float palm() const { return event->hands[0].palm.position.x; }

  std::vector<std::byte> memory;
  // Points into memory, which is declared first so that it exists by then. A copied Answer would
  // still point into the original's memory.
  VESK_TRACKING_EVENT* const event;

 private:
  explicit Answer(uint64_t size)
      : memory(size), event(reinterpret_cast<VESK_TRACKING_EVENT*>(memory.data())) {}
};

TEST(FrameHistory, AnswersForTimesNearItsFrames) {
  FrameHistory history(kFuture);
  const qm::TimestampCorrection correction;
  EXPECT_THROW(history.GetFrameSize(100), api_exception);
  history.Add(FrameAt(100), correction);
  EXPECT_EQ(Answer(history, 100 + kFuture).palm(), 100) << "there is only one frame";

  history.Add(FrameAt(200), correction);
  history.Add(FrameAt(300), correction);
  const struct {
    int64_t time;
    // The id comes from the nearest stored frame, and a tie goes to the newer one: 149 belongs to
    // 100, 150 to 200. Past the newest frame the id stays 300, while the palm moves on to 350 or
    // 1300.
    int64_t frame_id;
  } cases[] = {{100, 100}, {149, 100}, {150, 200}, {200, 200}, {300, 300}, {350, 300}, {1300, 300}};
  for (const auto& [time, frame_id] : cases) {
    const Answer answer(history, time);
    EXPECT_EQ(answer.palm(), time);
    EXPECT_EQ(+answer.event->info.timestamp, time);
    EXPECT_EQ(+answer.event->info.frame_id, frame_id) << time;
  }
  EXPECT_EQ(Answer(history, 250, 120).palm(), 250);
  // The id follows the time that is asked for, 190, and not the source time 120, whose nearest
  // frame would be 100.
  EXPECT_EQ(+Answer(history, 190, 120).event->info.frame_id, 200);

  // Differences between the extremes and a stored timestamp may not fit 64 bits, so the limits
  // must hold without relying on them.
  constexpr int64_t kNever = std::numeric_limits<int64_t>::max();
  for (const int64_t time : {int64_t{99}, 301 + int64_t{kFuture}, kNever, -kNever})
    EXPECT_NE(FailureOf([&] { history.GetFrameSize(time); }), "") << time;
  // One byte less than a frame with one hand needs, 48 + 1084 = 1132. The null pointer shows that
  // the size is checked before anything is written.
  EXPECT_EQ(FailureOf([&] { history.InterpolateFrame(150, nullptr, 1131); }), "InsufficientBuffer");
}

TEST(FrameHistory, ForetellsNoLeapsAfterLateFrames) {
  struct Frame {
    // The time is the frame's timestamp, and taken is the moment its position belongs to, which
    // lies further back when the frame was held up.
    int64_t time, taken;
  };
  const auto add = [](FrameHistory& history, const Frame& frame) {
    Message::Frame message = FrameAt(frame.time);
    message.mutable_hands(0)->mutable_palm()->mutable_position()->set_x(static_cast<float>(frame.taken));
    history.Add(message, {});
  };
  // In the first case the two newest frames are 400 apart while the palm moves by 100000, a speed
  // of 250 instead of 1. Going on like that for 30000 would add 7.5 million. The answer has to
  // stay between the last position and the time asked for.
  const std::pair<const char*, std::vector<Frame>> cases[] = {
      {"one was held up", {{0, 0}, {11000, 11000}, {122000, 22000}, {122400, 122000}}},
      {"and tracking takes its time",
       {{0, 0}, {11000, 11000}, {122000, 22000}, {126000, 122000}, {133000, 133000}}},
      {"a recording catches up",
       {{0, 0}, {11000, 11000}, {55000, 22000}, {57000, 33000}, {59000, 44000}, {61000, 55000}}}};
  for (const auto& [name, frames] : cases) {
    FrameHistory history(kFuture);
    for (const Frame& frame : frames) add(history, frame);
    const auto [newest, taken] = frames.back();
    const int64_t time = newest + 30000;
    for (const float palm : {Answer(history, time).palm(), Answer(history, time, newest).palm(),
                             Answer(history, time, newest - 100).palm()}) {
      EXPECT_GE(palm, taken) << name;
      EXPECT_LE(palm, time) << name;
    }
  }

  // While frames come evenly, the two newest count. Here the hand has just begun to move.
  for (const int64_t step : {5000, 8333, 33333}) {
    FrameHistory even(kFuture);
    // The palm rests at 0 for four frames and is at one step in the fifth. Two steps later it
    // should be at three: with 5000, it is at 5000 at time 20000 and is expected at 15000 at time
    // 30000.
    for (const int64_t i : {0, 1, 2, 3, 4}) add(even, {i * step, i < 4 ? 0 : step});
    EXPECT_NEAR(Answer(even, 6 * step).palm(), 3 * step, 1);
  }

  // Hand 0 is missing from the first frame, and its two positions are only 400 apart, too little
  // to tell a speed. The last position is kept.
  FrameHistory appearing(kFuture);
  for (const auto& [time, hands] : {std::pair(0, 0), {100000, 1}, {100400, 2}})
    appearing.Add(FrameAt(time, hands), {});
  EXPECT_EQ(Answer(appearing, 130000).palm(), 100400) << "nobody knows yet how the hand moves";
}

TEST(FrameHistory, KeepsTheLastHundredFrames) {
  FrameHistory history(kFuture);
  const qm::TimestampCorrection correction;
  for (int i = 0; i < 105; ++i) {
    Message::Frame frame = FrameAt(1000 + i, 1 + i % 4);
    // Only odd frames carry statistics, so an even one has to come back without them and must not
    // show those of an earlier frame.
    if (i % 2) frame.mutable_profiling_statistics()->set_statistic_2(static_cast<float>(i));
    const VESK_TRACKING_EVENT event = history.Add(frame, correction);
    ASSERT_EQ(+event.hand_count, 1u + i % 4);
    ASSERT_EQ(event.hands[0].palm.position.x, 1000 + i);
    const auto* const statistics = static_cast<const float*>(event.info.reserved);
    ASSERT_EQ(statistics ? statistics[1] : 0, i % 2 ? i : 0);
  }
  // The frames run from 1000 to 1104, so the last hundred start at 1005 and 1004 is already gone.
  EXPECT_NE(FailureOf([&] { history.GetFrameSize(1004); }), "");
  // Frame 1007 has i = 7, which gives 1 + 7 % 4 = 4 hands.
  EXPECT_EQ(history.GetFrameSize(1007), 48 + 4 * 1084u);

  history.Add(FrameAt(1007, 1), correction);  // takes the other's place, and 1005 makes room
  EXPECT_EQ(history.GetFrameSize(1007), 48 + 1084u);
  EXPECT_EQ(FailureOf([&] { history.Add(FrameAt(1, 101), correction); }), "ProtocolError");
}

TEST(FrameHistory, AnswersWhileFramesArriveAndDevicesLeave) {
  FrameHistories histories(kFuture);
  const qm::TimestampCorrection correction;
  // One frame is there before the threads start, so they have something to find.
  histories.GetFrameHistory(1)->Add(FrameAt(0), correction);
  std::atomic<int64_t> newest = 0;
  std::atomic<bool> stop = false;
  const auto ask = [&](int64_t ahead) {
    while (!stop) {
      const int64_t time = newest + ahead;
      const std::string failure = FailureOf([&] {
        const auto history = histories.Find(1);
        // Has room for exactly one hand, which is what FrameAt adds by default.
        alignas(8) std::byte memory[48 + 1084];
        auto* const event = reinterpret_cast<VESK_TRACKING_EVENT*>(memory);
        history->InterpolateFrame(time, event, sizeof memory);
        // Position and timestamp of an answer must agree. A result mixed from a frame that is
        // being replaced would not.
        EXPECT_NEAR(event->hands[0].palm.position.x, static_cast<float>(event->info.timestamp), 1);
      });
      // A failure is no error here: just after a removal, the new history holds a single frame,
      // and earlier times can't be answered.
      if (!failure.empty()) std::this_thread::yield();
    }
  };
  std::thread past(ask, -50), future(ask, 50);
  for (int i = 1; i <= 3000; ++i) {
    if (i % 500 == 0) histories.Remove(1);
    histories.GetFrameHistory(1)->Add(FrameAt(i * 100), correction);
    // Set only after the frame is stored, so a thread doesn't count on a frame that hasn't arrived
    // yet.
    newest = i * 100;
  }
  // Has to come before the joins, since the threads loop until they see it.
  stop = true;
  past.join();
  future.join();
}

}  // namespace
}  // namespace vesk
