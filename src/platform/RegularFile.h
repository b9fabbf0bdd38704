#pragma once

#include <filesystem>
#include <fstream>

namespace vesk::platform {

/// Opens a file that somebody else has named, to read it. The stream has failed unless it is a regular file:
/// opening or reading a pipe or a device may block for ever, or never come to an end.
std::ifstream OpenRegularFile(const std::filesystem::path& path);

}  // namespace vesk::platform
