#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace vesk {

/// What hints are matched against, and what the control channel tells about a model.
struct ModelDescription {
  std::string name;  ///< of the archive
  std::string id;
  int64_t modelNumber = -1;
  /// Its properties, as `ModelInfo::getTags` writes them: "384x384", "camera_count:2", "cpu" ...
  std::vector<std::string> tags;
  std::vector<std::string> features;
};

}  // namespace vesk
