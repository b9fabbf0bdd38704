#pragma once

#include <memory>
#include <opencv2/core.hpp>
#include <string>
#include <vector>

#include "recording/RecordingFormat.h"

namespace qm {

/// A whole MP4 recording in memory, its pictures still compressed.
struct Bin2Recording {
  /// A frame's metadata, without its pixels, and its picture for `DecompressGrayJpeg`.
  struct Frame : vesk::RecordedFrame {
    cv::Mat jpeg;
  };

  /// Throws when the file is damaged, down to the last picture, or its frames would not fit into memory.
  explicit Bin2Recording(const std::string& path);

  vesk::RecordingHeader header;
  std::vector<Frame> frames;
  std::shared_ptr<const void> pictures;  ///< what the frames' are in
};

}  // namespace qm
