#include "transport/server/LocalAsioServer.h"

#include <system_error>

#include "platform/CloseOnExec.h"
#include "transport/LocalSocketPaths.h"

namespace ykt::net {
namespace {

using std::filesystem::path;
using std::filesystem::perms;
using Socket = asio::local::stream_protocol::socket;

constexpr perms kReadable =
    perms::owner_all | perms::group_read | perms::group_exec | perms::others_read | perms::others_exec;
constexpr perms kConnectable = perms::owner_read | perms::owner_write | perms::group_read |
                               perms::group_write | perms::others_read | perms::others_write;

/// Makes the directory of the socket, or checks that nobody else can replace files in the one that exists.
void prepareDirectory(const path& directory) {
  if (create_directories(directory)) permissions(directory, kReadable);
  if ((status(directory).permissions() & (perms::group_write | perms::others_write)) != perms::none)
    throw std::system_error(std::make_error_code(std::errc::operation_not_permitted),
                            "Other users can write to " + directory.string());
}

/// Removes the socket that a server has left behind when it ended without warning.
void removeStaleSocket(asio::io_context& io, const path& path) {
  if (!is_socket(path)) return;
  asio::error_code error;
  Socket probe(io, asio::local::stream_protocol());
  vesk::platform::CloseOnExec closeOnExec;
  probe.io_control(closeOnExec);
  probe.non_blocking(true);
  probe.connect(path.string(), error);
  if (error == asio::error::connection_refused) remove(path);
}

/// Whether a failure only means that this user has no place there.
bool isOutOfReach(const std::error_code& error) {
  return error == std::errc::permission_denied || error == std::errc::read_only_file_system ||
         error == std::errc::no_such_file_or_directory;
}

}  // namespace

void LocalAsioServer::openListener(Acceptor& acceptor) {
  const auto paths = localSocketPaths(name_);
  for (const auto& path : paths) {
    try {
      listenAt(acceptor, path);
      path_ = path;
      return;
    } catch (const std::system_error& error) {
      if (path == paths.back() || !isOutOfReach(error.code())) throw;
      acceptor.close();
    }
  }
}

void LocalAsioServer::listenAt(Acceptor& acceptor, const path& path) const {
  restrictAccess_ ? prepareDirectory(path.parent_path()) : void(create_directories(path.parent_path()));
  removeStaleSocket(context_->ioContext(), path);

  acceptor.open();
  vesk::platform::CloseOnExec closeOnExec;
  acceptor.io_control(closeOnExec);
  asio::error_code error;
  acceptor.bind(path.string(), error);
  if (error) throw std::system_error(error, "Cannot listen on " + path.string());
  if (restrictAccess_) permissions(path, kConnectable);
  acceptor.listen();
}

void LocalAsioServer::stopListening() {
  std::error_code ignored;
  remove(path_, ignored);  // before a successor can take the name
  AsioServer::stopListening();
}

}  // namespace ykt::net
