/*
 * Guards the names under which recordings and calibrations are written. A new object first enters
 * the file's identity in a table for the whole process, then looks at what has the name already,
 * and only then creates its file. `take_name` looks once more before it takes the name. The
 * destructor removes the entry, so an identity stays reserved as long as its object lives.
 */
#include "recording/ClientFile.h"

#include <map>
#include <mutex>
#include <sstream>
#include <stdexcept>
#include <string_view>
#include <system_error>
#include <utility>

#include "resource_manager/ResourceManager.h"
#include "utility/Json.h"

namespace qm {
namespace {

using vesk::Value;
using vesk::platform::NewFile;

// The longest start that `is_recording` compares: 4 + 8 + 4 + 8 bytes.
constexpr size_t kRecordingStart = 24;
constexpr size_t kLargestCalibration = 8 << 20;

/// The files that are being written, by identity, with what the calibrations among them hold.
struct FilesInUse {
  std::mutex mutex;
  std::multimap<std::string, std::string> files;  // guarded by the mutex
};

FilesInUse& files_in_use() {
  static auto& all = *new FilesInUse;  // never destroyed: threads may ask while the process ends
  return all;
}

/// By its first bytes, also when it wasn't completed. Only recordings are called ".bin2".
bool is_recording(const std::filesystem::path& path, std::string_view content) {
  using namespace std::string_view_literals;
  const std::string_view start = content.substr(0, 16);
  // The literals need their lengths because they contain zero bytes. The last one is split after
  // \x18, as the f that follows would be read as another hex digit.
  return path.extension() == ".bin2" || start.substr(0, 4) == "\0\0\x08\x03"sv ||
         start == std::string_view("\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0", 16) ||
         content.substr(0, kRecordingStart) ==
             "\0\0\0\x18"
             "ftypmp42\0\0\0\0mp42isom"sv;
}

/// Whether it has the form of any camera model.
bool is_calibration(const std::string& content) {
  // Whatever throws in here counts as no calibration, so the present file is kept.
  try {
    std::istringstream stream(content);
    const Value json = vesk::ReadValue(stream);
    const auto name = json.getOr<std::string>("name", "");
    if (name == "vesk" || name == "fisheye" || name == "flat") return true;
    if (json.contains("intrinsics") && json.contains("transformations")) return true;
    const Value::Array cameras = json.getArray("cameras", {});  // also in files that aren't ours
    return !cameras.empty() && cameras[0].contains("calibration");
  } catch (const std::exception&) {
    return false;
  }
}

}  // namespace

ClientFile::ClientFile(const std::filesystem::path& path, const std::string& calibration)
    : ClientFile(std::make_unique<NewFile>(path), calibration) {
  // The delegated constructor is done by now, so if this throws, the destructor still runs and
  // removes the entry.
  check_present();
  file_->Create();
  file_->Write(0, calibration.data(), calibration.size());
}

ClientFile::ClientFile(std::unique_ptr<NewFile> file, const std::string& calibration)
    : file_(std::move(file)), calibration_(calibration), identity_(file_->Identity()) {
  auto& [mutex, files] = files_in_use();
  const std::lock_guard lock(mutex);
  const auto [first, last] = files.equal_range(identity_);
  for (auto other = first; other != last; ++other) {
    // An empty calibration marks a recording, which shares its identity with nobody. Two equal
    // calibrations get an entry each.
    if (calibration_.empty() || calibration_ != other->second)
      throw InUse(this->path().string() + " belongs to a recording that is being made");
  }
  files.emplace(identity_, calibration_);
}

ClientFile::~ClientFile() {
  auto& [mutex, files] = files_in_use();
  const std::lock_guard lock(mutex);
  // Erases by iterator, since erasing by key would also drop the entries of others with the same
  // calibration.
  files.erase(files.find(identity_));
}

std::unique_ptr<ClientFile> ClientFile::reopen(const std::filesystem::path& path, uint64_t inode) {
  // The private constructor is out of reach for `make_unique`. It only registers the file; what
  // has the name is checked in `take_name`.
  return std::unique_ptr<ClientFile>(new ClientFile(NewFile::Reopen(path, inode), ""));
}

void ClientFile::take_name() {
  check_present();
  file_->TakeName();
}

void ClientFile::check_present() const {
  const std::string name = path().string();
  // Comes first, so that such a name is refused even when the file is absent or empty.
  if (vesk::ResourceManager::IsServiceFile(file_->FixedPath()))
    throw std::runtime_error(name + " is one of the service's own files");
  const bool for_calibration = !calibration_.empty();
  std::optional<std::string> present;
  try {
    present = file_->ReadPresent(for_calibration ? kLargestCalibration : kRecordingStart);
  } catch (const std::system_error& error) {
    if (error.code() != std::errc::too_many_symbolic_link_levels) throw;
    throw std::runtime_error(name + " can't be replaced: it is a link");
  }
  if (!present || present->empty()) return;
  if (!for_calibration && !is_recording(path(), *present))
    throw std::runtime_error(name + " exists and is no recording");
  if (for_calibration && !is_calibration(*present))
    throw std::runtime_error(name + " exists and is no calibration of a recording");
}

}  // namespace qm
