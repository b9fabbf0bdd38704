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
#include <optional>

#include "platform/Thread.h"
#include "recording/RecordingFormat.h"

namespace qm {

/// Writes frames to a file on a thread of its own, so that whoever captures them never waits for the disk.
///
/// Frames are never dropped: a disk that is too slow costs memory, and above a gigabyte `push` waits for it.
/// No camera gets there, only playback at full speed. Once the file can't be written the recorder has failed,
/// logs why and takes no more frames.
class FrameRecorder {
 public:
  /// `open` creates the file; it runs on the writer thread.
  explicit FrameRecorder(std::function<std::unique_ptr<RecordingFormat>()> open);
  ~FrameRecorder() { finish(); }

  /// Throws what `open` has thrown. Call it once at most.
  void wait_until_open() { opened_.get(); }

  void push(vesk::RecordedFrame frame);

  /// Writes what is queued, completes the file and returns how many frames it holds; nothing when it can't be
  /// completed. Gives up the rest when the disk makes no progress for five seconds.
  std::optional<uint64_t> finish();

  bool has_failed() const { return failed_; }

 private:
  void run(const std::function<std::unique_ptr<RecordingFormat>()>& open, std::promise<void> opened);
  /// Waits for the next frame; false once there is none left.
  bool next(vesk::RecordedFrame& frame);
  void fail(const std::exception& reason);

  std::mutex mutex_;                 // guards the five below
  std::condition_variable changed_;  // any of them
  std::deque<vesk::RecordedFrame> queue_;
  size_t queued_bytes_ = 0;
  uint64_t taken_ = 0;  // frames that have left the queue
  bool finishing_ = false;

  std::atomic<bool> failed_ = false;
  std::optional<uint64_t> written_;  ///< frames in the complete file; the writer thread's while that runs

  std::future<void> opened_;
  vesk::platform::Thread writer_;
};

}  // namespace qm
