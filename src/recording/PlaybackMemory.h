#pragma once

#include <cstdint>
#include <memory>
#include <opencv2/core/mat.hpp>

namespace qm {

/// Throws when the images of no recording can have this size.
void CheckImageSize(uint64_t rows, uint64_t columns);

/// Room for the frames of a whole recording, since playback holds it in memory. It goes back to the system as
/// one piece, where the heap would keep it.
class PlaybackMemory {
 public:
  /// Throws when they would take more than half of what is free and not promised to recordings that are being
  /// loaded at the same time.
  PlaybackMemory(uint64_t frames, uint64_t bytes);

  /// Where the next frame goes, within the bytes asked for. Lives as long as `pixels`.
  cv::Mat next(uint64_t rows, uint64_t columns);
  std::shared_ptr<const void> pixels() const { return pixels_; }

 private:
  /// Bytes that have been promised and not yet taken.
  class Promise {
   public:
    explicit Promise(uint64_t bytes);
    ~Promise() { take(bytes_); }
    void take(uint64_t bytes);

   private:
    uint64_t bytes_;
  };

  Promise promise_;
  std::shared_ptr<uint8_t> pixels_;
  uint8_t* next_;
};

}  // namespace qm
