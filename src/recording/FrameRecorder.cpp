/*
 * Hands frames from the capturing threads to one writer thread through a queue. `push` adds at the
 * back, `next` takes from the front, and both sides wait on `changed_`. `closed_` ends the intake,
 * not the writing: the writer still drains the queue, completes the file and ends. Only the first
 * error is kept for the outcome.
 */
#include "recording/FrameRecorder.h"

#include <utility>

#include "log/Log.h"

namespace qm {
namespace {

constexpr std::chrono::seconds kPatience(5);
constexpr size_t kMostQueuedBytes = size_t{1} << 30;

}  // namespace

FrameRecorder::FrameRecorder(std::function<std::unique_ptr<RecordingFormat>()> open, bool source_waits)
    : source_waits_(source_waits) {
  std::promise<void> opened;
  opened_ = opened.get_future();
  writer_ = vesk::platform::Thread(
      "recording",
      [this, open = std::move(open), opened = std::move(opened)]() mutable { run(open, std::move(opened)); });
}

void FrameRecorder::push(vesk::RecordedFrame frame) {
  std::unique_lock lock(mutex_);
  // Tested before a frame is added, so the last one may carry the queue over the limit. Closing
  // counts as room, or a waiting `push` would never return.
  const auto has_room = [this] { return queued_bytes_ < kMostQueuedBytes || closed_; };
  if (source_waits_) changed_.wait(lock, has_room);
  if (!has_room()) {
    note("The disk is too slow");
    failed_ = closed_ = true;  // what is queued is still written
  }
  if (closed_) return;
  queued_bytes_ += frame.data.size();
  queue_.push_back(std::move(frame));
  changed_.notify_all();
}

void FrameRecorder::close() {
  const std::lock_guard lock(mutex_);
  closed_ = true;
  changed_.notify_all();
}

FrameRecorder::Outcome FrameRecorder::finish() {
  close();
  std::unique_lock lock(mutex_);
  while (!queue_.empty()) {
    const uint64_t taken = taken_;
    // Each frame taken starts a new five seconds: a hundred frames of four seconds each are all
    // written.
    if (changed_.wait_for(lock, kPatience, [&] { return taken_ != taken || queue_.empty(); })) continue;
    VESK_LOG_ERROR(console, "Queue still had {} frames", queue_.size());
    note("The disk was too slow for the last " + std::to_string(queue_.size()) + " frames");
    queue_.clear();
    queued_bytes_ = 0;
  }
  // The writer needs the mutex to end, so joining with it held would deadlock.
  lock.unlock();
  if (writer_.joinable()) writer_.join();
  return outcome_;
}

void FrameRecorder::run(std::function<std::unique_ptr<RecordingFormat>()> open, std::promise<void> opened) {
  std::unique_ptr<RecordingFormat> file;
  try {
    file = open();
  } catch (const std::exception& error) {
    fail(error);
    // Set before the promise, so that whoever gets the exception already sees that the writer has
    // ended.
    ended_ = true;
    opened.set_exception(std::current_exception());
    return;
  }
  open = nullptr;  // and with it what it holds
  opened.set_value();
  write(*file);
  file.reset();
  ended_ = true;
}

void FrameRecorder::write(RecordingFormat& file) {
  bool has_frames = false;
  try {
    // `has_frames` is set only after a successful write; if the first one fails, the file isn't
    // finished.
    for (vesk::RecordedFrame frame; next(frame); has_frames = true) file.write(frame);
  } catch (const std::exception& error) {
    fail(error);
  }
  if (!has_frames) return;
  try {  // also after a failure: the frames before it may be saved
    // Runs without the mutex, so that slow disk work holds up no caller.
    vesk::RecordingResult complete = file.finish();
    const std::lock_guard lock(mutex_);
    outcome_.file = std::move(complete);
  } catch (const std::exception& error) {
    fail(error);
  }
}

bool FrameRecorder::next(vesk::RecordedFrame& frame) {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [this] { return !queue_.empty() || closed_; });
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
  note(reason.what());
  // Closing also releases any `push` that waits for room.
  failed_ = closed_ = true;
  queue_.swap(dropped);
  changed_.notify_all();
}

void FrameRecorder::note(const std::string& error) {
  if (outcome_.error.empty()) outcome_.error = error;
}

}  // namespace qm
