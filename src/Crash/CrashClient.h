#pragma once

#include <memory>

namespace qm {

/// Writes a report when the process crashes: the signal, the call stack, and where its code lay in memory.
/// The file lands in the crash dump directory, which need not exist yet, and the log tells so. The ten newest
/// are kept.
///
/// The process has one, from the start of the service to its end. Threads that overflow their stack, other
/// than the one that made it, end without a report.
class CrashClient {
 public:
  /// When it can't be set up, the log tells why and the process runs on without reports.
  CrashClient();
  ~CrashClient();
  CrashClient(const CrashClient&) = delete;
  CrashClient& operator=(const CrashClient&) = delete;

 private:
  class Handler;
  std::unique_ptr<Handler> handler_;
};

}  // namespace qm
