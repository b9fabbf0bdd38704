#pragma once

#include <string>
#include <vector>

namespace vesk {

/// The machine and the build that models have to fit.
struct HostPlatform {
  /// This one.
  static HostPlatform Current();

  std::string os;
  std::string osApiVersion;  ///< for the log only
  std::string arch;
  std::vector<std::string> cpuExtensions;
  std::vector<std::string> engines;
};

/// The engines that models may use: "tflite" and "aot", without those that `VESK_NO_TFLITE` and `VESK_NO_AOT`
/// switched off when the program started.
const std::vector<std::string>& availableEngineNames();

}  // namespace vesk
