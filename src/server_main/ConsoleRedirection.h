#pragma once

#include <memory>

namespace vesk {

/// Sends the standard output and error stream to a file in the log directory while it lives, for a service
/// that has no console.
class ConsoleRedirection {
 public:
  /// Null, with a message on the console, when the file can't be opened.
  static std::unique_ptr<ConsoleRedirection> Create();
  ~ConsoleRedirection();
  ConsoleRedirection(const ConsoleRedirection&) = delete;
  ConsoleRedirection& operator=(const ConsoleRedirection&) = delete;

 private:
  explicit ConsoleRedirection(int file);

  const int saved_output_;
  const int saved_error_;
};

}  // namespace vesk
