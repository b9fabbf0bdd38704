#include "transport/LocalSocketPaths.h"

#include <fmt/format.h>

#include <algorithm>
#include <stdexcept>

#include "platform/LocalSocket.h"

namespace ykt::net {
namespace {

constexpr std::size_t kLongestPath = 107;  // that the address of a local socket can hold

}  // namespace

std::vector<std::filesystem::path> localSocketPaths(std::string name) {
  std::replace(name.begin(), name.end(), '/', '\\');  // a name is one file, never a path
  if (name.empty() || name == "." || name == "..")
    throw std::invalid_argument(fmt::format("\"{}\" cannot be the name of a local server", name));

  std::vector<std::filesystem::path> paths;
  for (const auto& directory : vesk::platform::LocalSocketDirectories())
    if ((directory / name).native().size() <= kLongestPath) paths.push_back(directory / name);
  if (paths.empty())
    throw std::invalid_argument(
        fmt::format("The path of the local server \"{}\" is longer than {} bytes", name, kLongestPath));
  return paths;
}

}  // namespace ykt::net
