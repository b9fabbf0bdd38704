/*
 * Wraps descriptors, their limit and complete writes around the POSIX calls.
 */
#include "platform/FileDescriptor.h"

#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

namespace vesk::platform {

FileDescriptor::~FileDescriptor() {
  if (descriptor_ >= 0) ::close(descriptor_);
}

void RaiseDescriptorLimit() {
  rlimit limit{};
  ::getrlimit(RLIMIT_NOFILE, &limit);
  // Raising the soft limit up to the hard one needs no privilege.
  limit.rlim_cur = limit.rlim_max;
  ::setrlimit(RLIMIT_NOFILE, &limit);
}

bool DescriptorsAreScarce(int newest) {
  rlimit limit{};
  ::getrlimit(RLIMIT_NOFILE, &limit);
  // A small limit reserves only a quarter: with 1024 this is true from descriptor 924, with 256
  // from 192.
  return static_cast<rlim_t>(newest) + std::min<rlim_t>(limit.rlim_cur / 4, 100) >= limit.rlim_cur;
}

bool WriteAll(const FileDescriptor& file, std::string_view content) {
  while (!content.empty()) {
    const ssize_t written = ::write(file.get(), content.data(), content.size());
    if (written < 0 && errno == EINTR) continue;
    if (written <= 0) return false;
    // A write may take only part of the content; the loop goes on with the rest.
    content.remove_prefix(written);
  }
  return true;
}

}  // namespace vesk::platform
