#pragma once

#include <memory>
#include <opencv2/core.hpp>
#include <string>
#include <vector>

#include "recording/RecordingFormat.h"

namespace qm {

/// A whole MP4 recording, decoded into memory.
struct Bin2Recording {
  /// A frame's metadata, without its pixels, and its picture.
  struct Frame : vesk::RecordedFrame {
    cv::Mat image;
  };

  /// Throws when the file is damaged or its frames would not fit into memory.
  explicit Bin2Recording(const std::string& path);

  vesk::RecordingHeader header;
  std::vector<Frame> frames;
  std::shared_ptr<const void> pixels;  ///< what the images are in
};

}  // namespace qm
