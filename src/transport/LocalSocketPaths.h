#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace ykt::net {

/// Where the local socket of a server of this name may be, in the order in which server and clients try the
/// places: in the directory that the environment variable VESK_SOCKET_DIRECTORY names; without it in
/// /run/vesk, then in the folder vesk of the user's runtime directory. Throws when the name or a path cannot
/// be used.
std::vector<std::filesystem::path> localSocketPaths(std::string name);

}  // namespace ykt::net
