/*
 * Writes a file under a temporary name beside its target and renames it when it is complete, so
 * that readers of the path find either the old content or the new. The usual order is `Create`,
 * `Write`, `Sync`, `TakeName`; without the last, the destructor removes the temporary file.
 * `Reopen` instead attaches to a file that already bears the name. Files are opened, renamed and
 * removed relative to a folder descriptor held from the constructor on, so a changed working
 * directory doesn't matter.
 */
#include "platform/NewFile.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <random>
#include <system_error>
#include <utility>

namespace vesk::platform {
namespace {

// The default argument reads `errno` at the call, so a caller must not do anything in between that
// could change it.
[[noreturn]] void Fail(const std::filesystem::path& path, int reason = errno) {
  throw std::system_error(reason, std::generic_category(), path.string());
}

struct stat StatusOf(const FileDescriptor& file, const std::filesystem::path& path) {
  struct stat status {};
  if (::fstat(file.get(), &status) != 0) Fail(path);
  return status;
}

std::string ReadFrom(const FileDescriptor& file, const std::filesystem::path& path, uint64_t position,
                     size_t most) {
  // Limiting the buffer to the file's size keeps a huge `most` from allocating as much. For 50
  // bytes at position 90 of a 100-byte file, the buffer has 50 and is cut to the 10 that were
  // read.
  std::string content(std::min<uint64_t>(most, StatusOf(file, path).st_size), '\0');
  const ssize_t count = ::pread(file.get(), content.data(), content.size(), static_cast<off_t>(position));
  if (count < 0) Fail(path);
  content.resize(count);
  return content;
}

/// In a folder like /tmp only the owner of a file, or of the folder, may take away its name.
bool MayRemove(const struct stat& file, const struct stat& folder) {
  const uid_t user = ::geteuid();
  return (folder.st_mode & S_ISVTX) == 0 || user == 0 || user == file.st_uid || user == folder.st_uid;
}

// There are 26^6, about 309 million, endings; `Create` draws again when one is taken.
std::string SixLetters() {
  std::random_device random;
  std::string letters;
  for (int i = 0; i < 6; ++i) letters.push_back(static_cast<char>('a' + random() % 26));
  return letters;
}

}  // namespace

NewFile::NewFile(const std::filesystem::path& path)
    : path_(path),
      name_(path.filename()),
      folder_(::open(path.has_parent_path() ? path.parent_path().c_str() : ".",
                     O_PATH | O_DIRECTORY | O_CLOEXEC)) {
  if (!folder_) Fail(path_);
  // A path that ends in a slash has an empty file name and is refused like "." and "..".
  if (name_.empty() || name_ == "." || name_ == "..") Fail(path_, EISDIR);
}

NewFile::~NewFile() {
  // The name is empty after `TakeName` and for a reopened file, so neither is removed.
  if (!temporary_.empty()) ::unlinkat(folder_.get(), temporary_.c_str(), 0);
}

std::unique_ptr<NewFile> NewFile::Reopen(const std::filesystem::path& path, uint64_t inode) {
  auto file = std::make_unique<NewFile>(path);
  file->file_ = std::make_unique<FileDescriptor>(
      ::openat(file->folder_.get(), file->name_.c_str(), O_RDWR | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  if (!*file->file_) Fail(path);
  // Another file may have taken the name since. A different inode therefore counts as the wanted
  // file being gone.
  if (!S_ISREG(StatusOf(*file->file_, path).st_mode) || file->Inode() != inode) Fail(path, ENOENT);
  return file;
}

// Uses the folder's device and inode instead of its path, so that different spellings of one
// folder give the same text.
std::string NewFile::Identity() const {
  const struct stat folder = StatusOf(folder_, path_);
  return std::to_string(folder.st_dev) + ":" + std::to_string(folder.st_ino) + "/" + name_;
}

// Holds only within this process and while this object keeps the folder open.
std::filesystem::path NewFile::FixedPath() const {
  return "/proc/self/fd/" + std::to_string(folder_.get()) + "/" + name_;
}

std::optional<std::string> NewFile::ReadPresent(size_t most) const {
  // Renaming over a file needs no right to write it, so that right is asked for here.
  const FileDescriptor file(
      ::openat(folder_.get(), name_.c_str(), O_RDWR | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
  if (!file && errno == ENOENT) return std::nullopt;
  if (!file) Fail(path_);
  const struct stat status = StatusOf(file, path_);
  if (!S_ISREG(status.st_mode)) Fail(path_, EINVAL);
  // Asked before anything is written; otherwise the refusal would come only with the rename in
  // `TakeName`.
  if (!MayRemove(status, StatusOf(folder_, path_))) Fail(path_, EPERM);
  return ReadFrom(file, path_, 0, most);
}

void NewFile::Create() {
  constexpr size_t kLongestStart = 200;  // names may have 255 characters
  // O_EXCL refuses a name that exists, even a link, so no other file is overwritten. Only that
  // refusal leads to another try.
  do {
    temporary_ = name_.substr(0, kLongestStart) + ".tmp-" + SixLetters();
    file_ = std::make_unique<FileDescriptor>(::openat(
        folder_.get(), temporary_.c_str(), O_RDWR | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, 0666));
  } while (!*file_ && errno == EEXIST);
  if (*file_) return;
  // Nothing was created, so the destructor must not find a name to remove.
  temporary_.clear();
  Fail(path_);
}

std::filesystem::path NewFile::PresentPath() const {
  // No links left means that the file was deleted while open.
  if (StatusOf(*file_, path_).st_nlink == 0) return {};
  const std::filesystem::path file = "/proc/self/fd/" + std::to_string(file_->get());
  std::error_code ignored;
  // If the path leads to another file or to none, the kernel's link tells the name that the open
  // file has now, such as the temporary one before `TakeName`.
  return std::filesystem::equivalent(path_, file, ignored) ? path_ : std::filesystem::read_symlink(file);
}

uint64_t NewFile::Inode() const { return StatusOf(*file_, path_).st_ino; }

uint64_t NewFile::Size() const { return StatusOf(*file_, path_).st_size; }

std::string NewFile::Read(uint64_t position, size_t most) const {
  return ReadFrom(*file_, path_, position, most);
}

void NewFile::Write(uint64_t position, const void* data, size_t size) {
  const auto* rest = static_cast<const char*>(data);
  while (size > 0) {
    // May write less than asked; pointer, size and position then advance together. The
    // descriptor's own offset stays unused.
    const ssize_t written = ::pwrite(file_->get(), rest, size, static_cast<off_t>(position));
    if (written < 0 && errno == EINTR) continue;
    if (written <= 0) Fail(path_);
    rest += written;
    size -= written;
    position += written;
  }
}

void NewFile::Truncate(uint64_t size) {
  if (::ftruncate(file_->get(), static_cast<off_t>(size)) != 0) Fail(path_);
}

void NewFile::Sync() {
  // Comes before `TakeName`, so that a crash doesn't leave the final name on content that never
  // reached the disk.
  if (::fsync(file_->get()) != 0) Fail(path_);
}

void NewFile::TakeName() {
  if (temporary_.empty()) return;
  // Replaces an existing file in one step, and the open descriptor stays usable. If it fails, the
  // temporary name is kept for the destructor to remove.
  if (::renameat(folder_.get(), temporary_.c_str(), folder_.get(), name_.c_str()) != 0) Fail(path_);
  temporary_.clear();
}

}  // namespace vesk::platform
