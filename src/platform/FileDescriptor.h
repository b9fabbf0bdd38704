#pragma once

#include <string_view>

namespace vesk::platform {

/// Closes a file when it goes out of scope.
class FileDescriptor {
 public:
  explicit FileDescriptor(int descriptor) : descriptor_(descriptor) {}
  ~FileDescriptor();
  FileDescriptor(const FileDescriptor&) = delete;
  FileDescriptor& operator=(const FileDescriptor&) = delete;

  int get() const { return descriptor_; }
  explicit operator bool() const { return descriptor_ >= 0; }

 private:
  const int descriptor_;
};

/// Lets this process open as many files and connections as the system grants it.
void RaiseDescriptorLimit();
/// Whether only a hundred descriptors are left, which a connection should leave to files. `newest` is the
/// one that was opened last: the system always takes the lowest that is free.
bool DescriptorsAreScarce(int newest);

/// False, with the reason in `errno`, when not everything could be written.
bool WriteAll(const FileDescriptor& file, std::string_view content);

}  // namespace vesk::platform
