#pragma once

#include <string>
#include <vector>

namespace vesk::platform {

/// Hands out the names of the files that match a pattern like "/folder/*.qdat", one by one and in
/// alphabetical order.
class FileFinder {
 public:
  /// Starts a new search; false when nothing matches.
  bool Open(const std::string& pattern);
  /// False when there is no further name.
  bool Next(std::string& name);
  void Close() { names_.clear(); }

 private:
  std::vector<std::string> names_;  ///< those still to come, the next one last
};

}  // namespace vesk::platform
