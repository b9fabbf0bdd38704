/*
 * Moves the writing of lines from the threads that log to a single detached one. `Backend` writes
 * each line itself until `Start` has published the writer, and from then on pushes it to a bounded
 * queue. A line leaves the queue only after it is written, so an empty queue means that nothing is
 * outstanding, which is what `drain` waits for.
 */
#include "log/Writer.h"

#include <fmt/format.h>

#include <atomic>
#include <utility>

#include "platform/Thread.h"

namespace zorvalith::log {
namespace {

using spdlog::details::log_msg;

constexpr size_t kMostBytes = 1 << 20;

std::atomic<Writer*> the_writer = nullptr;

size_t SizeOf(const log_msg& line) { return sizeof(spdlog::details::log_msg_buffer) + line.payload.size(); }

}  // namespace

void Backend::sink_it_(const log_msg& line) {
  if (Writer* writer = Writer::Get()) return writer->push(*this, line);
  write(line);
}

void Writer::Start() {
  static Writer& writer = *new Writer;
  // Only the first call finds null here and goes on to start the thread.
  if (the_writer.exchange(&writer)) return;
  vesk::platform::Thread("log", [] { writer.run(); }).detach();
}

Writer* Writer::Get() { return the_writer; }

void Writer::push(Backend& backend, const log_msg& line) {
  {
    const std::lock_guard lock(mutex_);
    if (bytes_ + SizeOf(line) > kMostBytes) {
      ++dropped_;
      return;
    }
    const auto add = [&](const log_msg& text) {
      // The copy is needed because a `log_msg` merely refers to its caller's text.
      lines_.push_back({&backend, spdlog::details::log_msg_buffer(text)});
      bytes_ += SizeOf(text);
    };
    if (const uint64_t dropped = std::exchange(dropped_, 0))
      add({line.logger_name, spdlog::level::warn,
           fmt::format("{} lines are missing here: the log could not be written fast enough", dropped)});
    add(line);
  }
  pushed_.notify_one();
}

bool Writer::drain(std::chrono::milliseconds patience) {
  std::unique_lock lock(mutex_);
  return written_.wait_for(lock, patience, [this] { return lines_.empty(); });
}

void Writer::run() {
  std::unique_lock lock(mutex_);
  while (true) {
    pushed_.wait(lock, [this] { return !lines_.empty(); });
    // Stays valid without the lock: appending to a deque moves no elements, and only this thread
    // removes them.
    const Line& line = lines_.front();
    lock.unlock();
    line.backend->write(line.text);
    lock.lock();
    bytes_ -= SizeOf(line.text);
    lines_.pop_front();
    if (lines_.empty()) written_.notify_all();
  }
}

}  // namespace zorvalith::log
