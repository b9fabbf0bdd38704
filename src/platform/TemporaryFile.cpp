/*
 * Makes, takes over and clears away files whose lock shows that their owner is alive. The kernel
 * drops the lock when the owner's process ends, even in a crash, so a file that can be locked at
 * once is stale. `Create` locks what it has made, while `TakeOver` and `RemoveStaleFile` only try
 * the lock and leave the file alone when somebody holds it.
 */
#include "platform/TemporaryFile.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <system_error>

namespace vesk::platform {
namespace {

std::system_error Failure(const std::string& path) { return {errno, std::generic_category(), path}; }

}  // namespace

std::unique_ptr<TemporaryFile> TemporaryFile::Create(const std::string& path) {
  const int descriptor = ::open(path.c_str(), O_CREAT | O_EXCL | O_NOFOLLOW | O_WRONLY | O_CLOEXEC, 0600);
  if (descriptor < 0 && errno == EEXIST) return nullptr;
  if (descriptor < 0) throw Failure(path);
  // Owned from here on, so the file is closed and removed if one of the next steps throws.
  std::unique_ptr<TemporaryFile> file(new TemporaryFile(path, descriptor));

  // Somebody's clean-up may have taken the file for a stale one before it was locked.
  struct stat status {};
  if (::flock(descriptor, LOCK_EX) != 0 || ::fstat(descriptor, &status) != 0) throw Failure(path);
  // No links left means that the name was removed between opening and locking; a file without a
  // name would be of no use to the caller.
  return status.st_nlink > 0 ? std::move(file) : nullptr;
}

std::unique_ptr<TemporaryFile> TemporaryFile::TakeOver(const std::string& path) {
  const int descriptor = ::open(path.c_str(), O_RDWR | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
  if (descriptor < 0) return nullptr;
  if (::flock(descriptor, LOCK_EX | LOCK_NB) == 0)
    return std::unique_ptr<TemporaryFile>(new TemporaryFile(path, descriptor));
  ::close(descriptor);
  return nullptr;
}

// The body runs before `file_` is destroyed, so the name goes while the lock is still held, and
// nobody can take the file over in between.
TemporaryFile::~TemporaryFile() {
  if (!kept_) ::unlink(path_.c_str());
}

void TemporaryFile::Write(std::string_view content) {
  if (!WriteAll(file_, content)) throw Failure(path_);
}

// Needs a file from `TakeOver`: `Create` opens for writing only, and reading then throws. `pread`
// starts at 0 and leaves the position for writing where it is.
std::string TemporaryFile::Read() const {
  struct stat status {};
  if (::fstat(file_.get(), &status) != 0) throw Failure(path_);
  std::string content(status.st_size, '\0');
  const ssize_t count = ::pread(file_.get(), content.data(), content.size(), 0);
  if (count < 0) throw Failure(path_);
  // The file may have become shorter since its size was asked.
  content.resize(count);
  return content;
}

void TemporaryFile::Sync() const { ::fsync(file_.get()); }

void RemoveStaleFile(const std::string& path) {
  const FileDescriptor file(::open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  if (!file && errno == EACCES) return;  // another user's
  if (file && ::flock(file.get(), LOCK_EX | LOCK_NB) != 0) return;
  std::error_code ignored;
  // Also reached when opening failed for another reason, such as a link, which O_NOFOLLOW refuses;
  // the link itself is removed then, not what it leads to.
  std::filesystem::remove(path, ignored);
}

}  // namespace vesk::platform
