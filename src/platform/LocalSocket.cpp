/*
 * Lists the folders for local sockets and probes a socket by connecting to it.
 */
#include "platform/LocalSocket.h"

#include <sys/socket.h>
#include <sys/un.h>

#include <cerrno>

#include "platform/Environment.h"
#include "platform/FileDescriptor.h"

namespace vesk::platform {

std::vector<std::filesystem::path> LocalSocketDirectories() {
  if (const auto chosen = EnvironmentVariable("VESK_SOCKET_DIRECTORY"); chosen && !chosen->empty())
    return {*chosen};

  std::vector<std::filesystem::path> directories{"/run/vesk"};
  const auto runtime = EnvironmentVariable("XDG_RUNTIME_DIR");
  if (runtime && !runtime->empty()) directories.push_back(std::filesystem::path(*runtime) / "vesk");
  return directories;
}

bool IsListening(const std::filesystem::path& socket) {
  sockaddr_un address{};
  address.sun_family = AF_UNIX;
  const std::string& path = socket.native();
  // The path needs a terminating zero, which `copy` doesn't write but the zeroed address supplies.
  // With the 108 bytes of Linux, 107 characters are the most that fit.
  if (path.size() >= sizeof address.sun_path) return false;
  path.copy(address.sun_path, path.size());

  const FileDescriptor client(::socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
  if (!client) return false;
  const bool connected = ::connect(client.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
  // `errno` is read before `client` closes its descriptor. A socket file left behind without a
  // server refuses the connection and gives false.
  return connected || errno == EAGAIN;  // the server is there, but has many callers waiting
}

}  // namespace vesk::platform
