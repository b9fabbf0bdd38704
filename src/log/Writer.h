#pragma once

#include <spdlog/details/log_msg_buffer.h>
#include <spdlog/logger.h>

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <mutex>

namespace zorvalith::log {

/// The spdlog logger of a category. It writes its lines itself, until there is a `Writer` to do it.
class Backend final : public spdlog::logger {
 public:
  using spdlog::logger::logger;

  /// To all sinks. Waits for the disk and for whoever reads the console.
  void write(const spdlog::details::log_msg& line) { logger::sink_it_(line); }

 private:
  void sink_it_(const spdlog::details::log_msg& line) override;
};

/// Writes the lines of all categories on a thread of its own, so that nobody who logs waits.
///
/// Any thread may push. A line that doesn't fit any more is dropped, and the next one that does tells how
/// many were. The process has at most one, to its very end: the thread may be stuck in a write that nothing
/// interrupts.
class Writer {
 public:
  /// Starts the writer of this process, unless there is one.
  static void Start();
  /// Null while there is none.
  static Writer* Get();

  void push(Backend& backend, const spdlog::details::log_msg& line);
  /// Waits until everything is written; false when that takes longer.
  bool drain(std::chrono::milliseconds patience);

 private:
  struct Line {
    Backend* backend;  // lives as long as the process
    spdlog::details::log_msg_buffer text;
  };

  void run();

  std::mutex mutex_;  // held for moments only; guards all below
  std::condition_variable pushed_, written_;
  std::deque<Line> lines_;  // each stays until it is written
  size_t bytes_ = 0;
  uint64_t dropped_ = 0;
};

}  // namespace zorvalith::log
