#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "platform/TemporaryFile.h"
#include "recording/ClientFile.h"
#include "recording/RecordingFormat.h"

namespace qm {

/// What it takes to complete a recording, should this process die before: kept in the user accessible
/// directory, where the next start looks for it, while the recording is being made.
///
/// Belongs to the thread that writes the recording, which goes on without an index that can't be written.
class RecordingIndex {
 public:
  /// The calibration may be null.
  RecordingIndex(const std::string& format, ClientFile& recording, ClientFile* calibration,
                 const vesk::RecordingHeader& header);

  /// One more frame, with samples of these sizes.
  void add(const std::vector<uint32_t>& sample_sizes);
  /// Waits until a power cut can't harm it.
  void sync();

 private:
  void write(const std::vector<uint8_t>& bytes);

  std::unique_ptr<vesk::platform::TemporaryFile> file_;
  bool failed_ = false;
};

/// Completes the recordings that processes have left when they died. Waits for the disk.
void CompleteRecordings();

}  // namespace qm
