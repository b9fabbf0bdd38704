#pragma once

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "Capture/ImageFrame.h"

namespace vesk::tracking_runner {

/// Collects the dark, the lit and the next dark frame that a model with frame subtraction looks at together.
/// Every dark frame ends one such triple and begins the next. Used by the tracking thread.
class FrameSubtractionBuffer {
 public:
  using Frame = std::shared_ptr<ImageFrame>;

  /// Drops a frame that doesn't come in turn.
  void push(const Frame& frame, int64_t timestamp) {
    if (!frame->dark && !lit_) {
      lit_ = frame;
      timestamp_ = timestamp;
    } else if (frame->dark && !first_dark_) {
      first_dark_ = frame;
    } else if (frame->dark && lit_ && !second_dark_) {
      second_dark_ = frame;
    }
  }

  bool isComplete() const { return second_dark_ != nullptr; }
  /// Dark, lit, dark; empty until complete.
  std::vector<Frame> frames() const {
    return isComplete() ? std::vector{first_dark_, lit_, second_dark_} : std::vector<Frame>();
  }
  /// Of the lit frame.
  int64_t timestamp() const { return timestamp_; }

  void advance() {
    first_dark_ = std::exchange(second_dark_, nullptr);
    lit_ = nullptr;
  }
  void reset() { first_dark_ = lit_ = second_dark_ = nullptr; }

 private:
  Frame first_dark_;
  Frame lit_;
  Frame second_dark_;
  int64_t timestamp_ = 0;
};

}  // namespace vesk::tracking_runner
