#include "platform/ReplaceFile.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <stdexcept>
#include <string>

namespace vesk::platform {
namespace {

class Descriptor {
 public:
  explicit Descriptor(int descriptor) : descriptor_(descriptor) {}
  ~Descriptor() {
    if (descriptor_ >= 0) ::close(descriptor_);
  }
  Descriptor(const Descriptor&) = delete;
  Descriptor& operator=(const Descriptor&) = delete;

  int get() const { return descriptor_; }
  explicit operator bool() const { return descriptor_ >= 0; }

 private:
  int descriptor_;
};

bool WriteAll(int descriptor, std::string_view content) {
  while (!content.empty()) {
    const ssize_t written = ::write(descriptor, content.data(), content.size());
    if (written < 0 && errno == EINTR) continue;
    if (written <= 0) return false;
    content.remove_prefix(written);
  }
  return true;
}

}  // namespace

void ReplaceFile(const std::filesystem::path& path, std::string_view content) {
  std::error_code error;
  const auto target = std::filesystem::weakly_canonical(path, error);  // a link stays a link
  const std::runtime_error cannotOpen("failed to open: " + path.string());
  if (error) throw cannotOpen;

  // Renaming over a file needs no right to write it, so that right is asked for here.
  const Descriptor old(::open(target.c_str(), O_WRONLY | O_CLOEXEC));
  if (!old && errno != ENOENT) throw cannotOpen;
  struct stat status {};
  if (old && ::fstat(old.get(), &status) != 0) throw cannotOpen;

  std::string temporary = target.string() + ".XXXXXX";
  const Descriptor file(::mkostemp(temporary.data(), O_CLOEXEC));
  if (!file) throw cannotOpen;

  // Only root may give a file away; for others the owner already fits or can't be kept.
  [[maybe_unused]] const int owned = old ? ::fchown(file.get(), status.st_uid, status.st_gid) : 0;
  const bool replaced = ::fchmod(file.get(), old ? status.st_mode & 07777 : 0644) == 0 &&
                        WriteAll(file.get(), content) && ::fsync(file.get()) == 0 &&
                        ::rename(temporary.c_str(), target.c_str()) == 0;
  if (!replaced) {
    ::unlink(temporary.c_str());
    throw std::runtime_error("failed to update: " + path.string());
  }
  const Descriptor directory(::open(target.parent_path().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (directory) ::fsync(directory.get());  // makes the new name last, too
}

}  // namespace vesk::platform
