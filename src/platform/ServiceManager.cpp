/*
 * Talks to the service manager through the datagram socket that NOTIFY_SOCKET names, and to the
 * system log through syslog. Each notification reads the variable again and uses a socket of its
 * own, so no connection is kept, and a message that can't be sent is dropped silently.
 */
#include "platform/ServiceManager.h"

#include <sys/socket.h>
#include <sys/un.h>
#include <syslog.h>

#include <cstddef>
#include <cstring>

#include "platform/Environment.h"
#include "platform/FileDescriptor.h"

namespace vesk::platform {

bool HasServiceManager() { return !EnvironmentVariable("NOTIFY_SOCKET").value_or("").empty(); }

void NotifyServiceManager(const std::string& state) {
  const std::string path = EnvironmentVariable("NOTIFY_SOCKET").value_or("");
  sockaddr_un address{};
  if (path.empty() || path.size() >= sizeof address.sun_path) return;
  address.sun_family = AF_UNIX;
  std::memcpy(address.sun_path, path.data(), path.size());
  if (path[0] == '@') address.sun_path[0] = 0;  // a name that is no file

  const FileDescriptor socket(::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  // The length ends with the name's last byte: in a name that is no file, zeros after it would
  // count as part of it.
  const auto size = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + path.size());
  ::sendto(socket.get(), state.data(), state.size(), MSG_NOSIGNAL,
           reinterpret_cast<const sockaddr*>(&address), size);
}

// The text goes in as an argument, not as the format, so a percent sign in it stays as it is.
void WriteSystemLog(bool error, const std::string& text) {
  ::syslog(LOG_DAEMON | (error ? LOG_ERR : LOG_INFO), "%s", text.c_str());
}

}  // namespace vesk::platform
