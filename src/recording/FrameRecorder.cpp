#include "recording/FrameRecorder.h"

#include <utility>

#include "log/Log.h"

namespace qm {
namespace {

constexpr std::chrono::seconds kPatience(5);
constexpr size_t kMostQueuedBytes = size_t{1} << 30;

}  // namespace

FrameRecorder::FrameRecorder(std::function<std::unique_ptr<RecordingFormat>()> open) {
  std::promise<void> opened;
  opened_ = opened.get_future();
  writer_ = vesk::platform::Thread(
      "recording",
      [this, open = std::move(open), opened = std::move(opened)]() mutable { run(open, std::move(opened)); });
}

void FrameRecorder::push(vesk::RecordedFrame frame) {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [this] { return queued_bytes_ < kMostQueuedBytes || failed_; });
  if (failed_) return;
  queued_bytes_ += frame.data.size();
  queue_.push_back(std::move(frame));
  changed_.notify_all();
}

std::optional<uint64_t> FrameRecorder::finish() {
  if (writer_.joinable()) {
    std::unique_lock lock(mutex_);
    finishing_ = true;
    changed_.notify_all();
    while (!queue_.empty()) {
      const uint64_t taken = taken_;
      if (changed_.wait_for(lock, kPatience, [&] { return taken_ != taken || queue_.empty(); })) continue;
      VESK_LOG_ERROR(console, "Queue still had {} frames", queue_.size());
      queue_.clear();
      queued_bytes_ = 0;
    }
    lock.unlock();
    writer_.join();
  }
  return written_;
}

void FrameRecorder::run(const std::function<std::unique_ptr<RecordingFormat>()>& open,
                        std::promise<void> opened) {
  std::unique_ptr<RecordingFormat> file;
  try {
    file = open();
    opened.set_value();
  } catch (const std::exception& error) {
    fail(error);
    opened.set_exception(std::current_exception());
    return;
  }

  try {
    for (vesk::RecordedFrame frame; next(frame);) file->write(frame);
  } catch (const std::exception& error) {
    fail(error);
  }

  try {
    written_ = file->finish();  // also after a failure: the frames before it may be saved
  } catch (const std::exception& error) {
    fail(error);
  }
}

bool FrameRecorder::next(vesk::RecordedFrame& frame) {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [this] { return !queue_.empty() || finishing_; });
  if (queue_.empty()) return false;
  frame = std::move(queue_.front());
  queue_.pop_front();
  queued_bytes_ -= frame.data.size();
  ++taken_;
  changed_.notify_all();
  return true;
}

void FrameRecorder::fail(const std::exception& reason) {
  VESK_LOG_ERROR(console, "Recording failed: {}", reason.what());
  std::deque<vesk::RecordedFrame> dropped;  // freed after the lock is given up
  const std::lock_guard lock(mutex_);
  failed_ = true;
  queue_.swap(dropped);
  changed_.notify_all();
}

}  // namespace qm
