#pragma once

#include <filesystem>
#include <vector>

/// Where programs of one machine meet.
namespace vesk::platform {

/// The folders that hold the sockets of local servers, in the order in which everybody tries them: the
/// variable VESK_SOCKET_DIRECTORY, or else /run/vesk and the folder vesk of the user's runtime directory.
std::vector<std::filesystem::path> LocalSocketDirectories();

/// Whether a server accepts connections there. Connects and hangs up at once, without ever waiting.
bool IsListening(const std::filesystem::path& socket);

}  // namespace vesk::platform
