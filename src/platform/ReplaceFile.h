#pragma once

#include <filesystem>
#include <string_view>

namespace vesk::platform {

/// Gives a file new content as one step: whoever reads it, even after a crash or a power cut, sees the old
/// content or the new one. Keeps the file's mode and owner; a new file gets 0644. Throws "failed to open: "
/// or "failed to update: " with the path and the reason; the old content then stands.
void ReplaceFile(const std::filesystem::path& path, std::string_view content);

/// Removes what calls that were cut short have left in a folder.
void RemoveUnfinishedFiles(const std::filesystem::path& folder);

}  // namespace vesk::platform
