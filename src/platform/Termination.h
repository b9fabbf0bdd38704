#pragma once

#include <chrono>

namespace vesk::platform {

/// Hears the request to end this process while it exists: SIGINT, SIGTERM, or SIGHUP when the terminal is
/// closed. A process has one at a time.
///
/// The request is only remembered, so whoever made the object decides when to obey. A second signal of the
/// same kind ends the process at once.
class TerminationRequest {
 public:
  TerminationRequest();
  ~TerminationRequest();
  TerminationRequest(const TerminationRequest&) = delete;
  TerminationRequest& operator=(const TerminationRequest&) = delete;

  /// Waits up to the timeout; true once the request has come, and from then on.
  bool wait(std::chrono::milliseconds timeout) const;
  /// Waits up to the timeout; true when a line has come from the standard input, that has ended, or the
  /// request has come.
  bool waitForLine(std::chrono::milliseconds timeout) const;
};

}  // namespace vesk::platform
