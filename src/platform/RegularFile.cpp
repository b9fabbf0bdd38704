#include "platform/RegularFile.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <string>

#include "platform/FileDescriptor.h"

namespace vesk::platform {

std::ifstream OpenRegularFile(const std::filesystem::path& path) {
  const FileDescriptor file(::open(path.c_str(), O_RDONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
  struct stat status {};
  std::ifstream stream;
  if (!file || ::fstat(file.get(), &status) != 0 || !S_ISREG(status.st_mode)) {
    stream.setstate(std::ios::failbit);
    return stream;
  }
  // What only looks like a file, such as the kernel's log, says that it is empty and may block, too.
  stream.open(status.st_size > 0 ? "/proc/self/fd/" + std::to_string(file.get()) : "/dev/null",
              std::ios::binary);
  return stream;
}

}  // namespace vesk::platform
