#pragma once

#include <filesystem>
#include <memory>
#include <stdexcept>
#include <string>

#include "platform/NewFile.h"

namespace qm {

/// A file of a recording that is being made, under the name that a client has given it.
///
/// Clients must not be able to harm other files: whatever has the name stays as it is until `take_name`, and
/// then a recording replaces only a recording, a calibration only a calibration, and nothing one of the
/// service's own files. No two recordings write the same file: all that are being made in this process are
/// known here. Any thread may make one; then it belongs to the thread that writes it.
class ClientFile {
 public:
  class InUse : public std::runtime_error {
   public:
    using std::runtime_error::runtime_error;
  };

  /// For a recording, still empty. This and the next throw when the name can't be written,
  /// `InUse` when another recording does that already.
  explicit ClientFile(const std::filesystem::path& path) : ClientFile(path, "") {}
  /// With the calibration of a recording. Several may have the same one under one name.
  ClientFile(const std::filesystem::path& path, const std::string& calibration);
  ~ClientFile();

  /// A recording that a process has left unfinished: the file that has the name, if it has this inode.
  static std::unique_ptr<ClientFile> reopen(const std::filesystem::path& path, uint64_t inode);

  const std::filesystem::path& path() const { return file_->path(); }
  vesk::platform::NewFile& file() { return *file_; }
  /// Throws when something else has got the name meanwhile.
  void take_name();

 private:
  ClientFile(std::unique_ptr<vesk::platform::NewFile> file, const std::string& calibration);
  void check_present() const;

  const std::unique_ptr<vesk::platform::NewFile> file_;
  const std::string calibration_;  ///< empty for a recording
  const std::string identity_;
};

}  // namespace qm
