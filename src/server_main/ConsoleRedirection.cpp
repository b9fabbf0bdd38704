#include "server_main/ConsoleRedirection.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <string>

#include "log/Log.h"
#include "platform/FileDescriptor.h"

namespace vesk {
namespace {

int duplicate(int descriptor) { return ::fcntl(descriptor, F_DUPFD_CLOEXEC, STDERR_FILENO + 1); }

void restore(int saved, int descriptor) {
  if (saved < 0) return;
  ::dup2(saved, descriptor);
  ::close(saved);
}

}  // namespace

std::unique_ptr<ConsoleRedirection> ConsoleRedirection::Create() {
  const std::string path = zorvalith::log::log_directory() + "/tracker.console.txt";
  std::printf("Redirecting stderr/out to: %s\n", path.c_str());
  std::error_code ignored;
  std::filesystem::create_directories(std::filesystem::path(path).parent_path(), ignored);
  // Both streams append to one open file, or they would overwrite each other.
  const platform::FileDescriptor file(
      ::open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_APPEND | O_CLOEXEC, 0644));
  if (!file) {
    std::printf("Failed to open path %s, error code: (%d): %s\n", path.c_str(), errno, std::strerror(errno));
    return nullptr;
  }
  return std::unique_ptr<ConsoleRedirection>(new ConsoleRedirection(file.get()));
}

ConsoleRedirection::ConsoleRedirection(int file)
    : saved_output_(duplicate(STDOUT_FILENO)), saved_error_(duplicate(STDERR_FILENO)) {
  std::fflush(nullptr);
  ::dup2(file, STDOUT_FILENO);
  ::dup2(file, STDERR_FILENO);
}

ConsoleRedirection::~ConsoleRedirection() {
  std::fflush(nullptr);
  restore(saved_output_, STDOUT_FILENO);
  restore(saved_error_, STDERR_FILENO);
  std::printf("Successfully reset\n");
}

}  // namespace vesk
