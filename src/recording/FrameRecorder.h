#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <exception>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <string>

#include "platform/Thread.h"
#include "recording/RecordingFormat.h"

namespace qm {

/// Writes frames to a file on a thread of its own, so that whoever captures them never waits for the disk.
///
/// Frames are never dropped: a disk that is too slow costs memory. Above a gigabyte the recorder takes no
/// more frames and has failed, or lets `push` wait when the source can wait. It has also failed, and logs
/// why, once the file can't be written. Any thread may call it.
class FrameRecorder {
 public:
  /// `open` creates the file; it runs on the writer thread.
  FrameRecorder(std::function<std::unique_ptr<RecordingFormat>()> open, bool source_waits);
  ~FrameRecorder() { finish(); }

  /// Throws what `open` has thrown. Call it once at most.
  void wait_until_open() { opened_.get(); }

  void push(vesk::RecordedFrame frame);
  bool has_failed() const { return failed_; }

  /// Lets the writer complete the file once it has written what is queued. Doesn't wait for that.
  void close();
  /// Whether the writer has come to its end.
  bool has_ended() const { return ended_; }

  struct Outcome {
    vesk::RecordingResult file;  ///< complete; without frames there is none
    std::string error;           ///< why some are missing, if so
  };
  /// Closes and waits. Gives up the rest when the disk makes no progress for five seconds.
  Outcome finish();

 private:
  void run(std::function<std::unique_ptr<RecordingFormat>()> open, std::promise<void> opened);
  void write(RecordingFormat& file);
  /// Waits for the next frame; false once there is none left.
  bool next(vesk::RecordedFrame& frame);
  void fail(const std::exception& reason);
  /// With the mutex held.
  void note(const std::string& error);

  const bool source_waits_;
  std::mutex mutex_;                 // guards the six below
  std::condition_variable changed_;  // any of them
  std::deque<vesk::RecordedFrame> queue_;
  size_t queued_bytes_ = 0;
  uint64_t taken_ = 0;  // frames that have left the queue
  bool closed_ = false;
  Outcome outcome_;

  std::atomic<bool> failed_ = false;
  std::atomic<bool> ended_ = false;

  std::future<void> opened_;
  vesk::platform::Thread writer_;
};

}  // namespace qm
