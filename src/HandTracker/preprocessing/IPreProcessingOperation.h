#pragma once

#include "Capture/ImageFrame.h"

namespace vesk {

/// One step between the camera and the models. It changes the frame's own pixels.
///
/// The hand tracker owns the steps, decides which are enabled and applies them to every frame, all on one
/// thread at a time.
class IPreProcessingOperation {
 public:
  explicit IPreProcessingOperation(bool enabled) : enabled(enabled) {}
  virtual ~IPreProcessingOperation() = default;

  virtual void apply(ImageFrame& frame) = 0;

  bool enabled;
};

}  // namespace vesk
