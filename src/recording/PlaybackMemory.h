#pragma once

#include <cstdint>
#include <memory>
#include <opencv2/core/mat.hpp>

namespace qm {

/// Room for the pixels of a whole recording, since playback holds it in memory. It goes back to the system as
/// one piece, where the heap would keep it.
class PlaybackMemory {
 public:
  /// Throws when no frame can have this size, or when all would take more than half of what is free and not
  /// promised to recordings that are being loaded at the same time.
  PlaybackMemory(uint64_t frames, uint64_t rows, uint64_t columns);

  /// Where the next frame goes. Lives as long as `pixels`.
  cv::Mat next_frame();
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

  const int rows_;
  const int columns_;
  Promise promise_;
  std::shared_ptr<uint8_t> pixels_;
  uint8_t* next_;
};

}  // namespace qm
