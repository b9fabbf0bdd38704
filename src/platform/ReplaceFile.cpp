#include "platform/ReplaceFile.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <stdexcept>
#include <string>

#include "platform/FileDescriptor.h"
#include "platform/FileFinder.h"
#include "platform/TemporaryFile.h"

namespace vesk::platform {

namespace {

/// Where a path leads, also through a link to a file that doesn't exist yet.
std::filesystem::path FollowLinks(std::filesystem::path path, std::error_code& error) {
  for (int links = 0; links < 40 && std::filesystem::is_symlink(path, error); ++links)
    path = path.parent_path() / std::filesystem::read_symlink(path, error);
  return std::filesystem::weakly_canonical(path, error);
}

/// For a file that can't be replaced because something is mounted on it, such as a container's settings.
bool WriteInPlace(const std::filesystem::path& path, std::string_view content) {
  const FileDescriptor file(::open(path.c_str(), O_WRONLY | O_TRUNC | O_CLOEXEC));
  return file && WriteAll(file, content) && ::fsync(file.get()) == 0;
}

}  // namespace

void ReplaceFile(const std::filesystem::path& path, std::string_view content) {
  const auto failure = [&](const char* what) {
    return std::runtime_error(what + path.string() + ": " + std::strerror(errno));
  };
  std::error_code error;
  const auto target = FollowLinks(path, error);  // a link stays a link
  if (error) throw std::runtime_error("failed to open: " + path.string() + ": " + error.message());

  // Renaming over a file needs no right to write it, so that right is asked for here.
  const FileDescriptor old(::open(target.c_str(), O_WRONLY | O_CLOEXEC));
  if (!old && errno != ENOENT) throw failure("failed to open: ");
  struct stat status {};
  if (old && ::fstat(old.get(), &status) != 0) throw failure("failed to open: ");

  std::string temporary = target.parent_path() / ".tmp-XXXXXX";
  const FileDescriptor file(::mkostemp(temporary.data(), O_CLOEXEC));
  if (!file || ::flock(file.get(), LOCK_EX) != 0) throw failure("failed to open: ");

  // Only root may give a file away; for others the owner already fits or can't be kept.
  [[maybe_unused]] const int owned = old ? ::fchown(file.get(), status.st_uid, status.st_gid) : 0;
  const bool written = ::fchmod(file.get(), old ? status.st_mode & 07777 : 0644) == 0 &&
                       WriteAll(file, content) && ::fsync(file.get()) == 0;
  if (!written || ::rename(temporary.c_str(), target.c_str()) != 0) {
    const bool mounted = written && errno == EBUSY;
    ::unlink(temporary.c_str());
    if (!mounted || !WriteInPlace(target, content)) throw failure("failed to update: ");
  }
  const FileDescriptor directory(::open(target.parent_path().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (directory) ::fsync(directory.get());  // makes the new name last, too
}

void RemoveUnfinishedFiles(const std::filesystem::path& folder) {
  FileFinder finder;
  finder.Open(folder / ".tmp-??????");
  for (std::string name; finder.Next(name);) RemoveStaleFile(folder / name);
}

}  // namespace vesk::platform
