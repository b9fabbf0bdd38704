#include "recording/RecordingIndex.h"

#include <chrono>
#include <filesystem>
#include <sstream>
#include <stdexcept>
#include <string_view>

#include "log/Log.h"
#include "recording/BigEndian.h"
#include "recording/BinRecordingFormat.h"
#include "recording/Mp4RecordingFormat.h"
#include "resource_manager/ResourceManager.h"
#include "utility/Json.h"

namespace qm {
namespace {

using vesk::ResourceManager;
using vesk::Value;
using vesk::platform::TemporaryFile;

constexpr char kExtension[] = "unfinished";

std::string file_name(int number) {
  return ResourceManager::UserAccessibleDirectory() + "/recording-" + std::to_string(number) + "." +
         kExtension;
}

/// Takes the next number off the text. Throws at its end.
uint32_t take_number(std::string_view& text) {
  if (text.size() < 4) throw std::runtime_error("The index ends early");
  const auto number = ReadBigEndian<uint32_t>(reinterpret_cast<const uint8_t*>(text.data()));
  text.remove_prefix(4);
  return number;
}

Value take_description(std::string_view& index) {
  const uint32_t length = take_number(index);
  std::istringstream text(std::string(index.substr(0, length)));
  index.remove_prefix(std::min<size_t>(length, index.size()));
  return vesk::ReadValue(text);
}

/// Files without a frame have never taken their names. True when the recording was one.
bool remove_unnamed(const Value& description) {
  const auto remove = [&](const char* file) {
    std::error_code ignored;
    return std::filesystem::remove(description.getOr<std::string>(file, ""), ignored);
  };
  remove("temporary_calibration");
  return remove("temporary");
}

/// Whether the recording may be on a disk that isn't there yet. After a month, nobody waits for it any more.
bool may_come(const Value& description, const std::string& index) {
  std::error_code ignored;
  const auto age =
      std::filesystem::file_time_type::clock::now() - last_write_time(std::filesystem::path(index));
  return !exists(std::filesystem::symlink_status(description.getOr<std::string>("path", ""), ignored)) &&
         age < std::chrono::hours(24 * 30);
}

vesk::RecordingResult complete(const Value& description, std::string_view index) {
  vesk::RecordingHeader header;
  header.num_cameras = description.getOr<uint32_t>("num_cameras", 0);
  header.frame_height = description.getOr<uint32_t>("frame_height", 0);
  header.frame_width = description.getOr<uint32_t>("frame_width", 0);
  header.calibration = description.getOr<std::string>("calibration", "");
  auto file =
      ClientFile::reopen(description.getOr<std::string>("path", ""), description.getOr<uint64_t>("inode", 0));
  const std::string path = file->path().string();
  const bool is_raw = description.getOr<std::string>("format", "") == "bin";

  // Somebody may have completed or replaced it. Until it is complete, this part is void.
  if (file->file().Read(is_raw ? 0 : 24, 16) != std::string(16, '\0'))
    throw std::runtime_error(path + " isn't unfinished any more");

  if (is_raw) {
    const uint64_t size = file->file().Size();
    BinRecordingFormat recording({std::move(file), nullptr, nullptr}, header);
    recording.restore(size);
    return recording.finish();
  }
  std::vector<uint32_t> sample_sizes;
  while (index.size() >= 4) sample_sizes.push_back(take_number(index));
  Mp4RecordingFormat recording({std::move(file), nullptr, nullptr}, header);
  if (recording.restore(sample_sizes) == 0) throw std::runtime_error(path + " has no whole frame");
  return recording.finish();
}

}  // namespace

RecordingIndex::RecordingIndex(const std::string& format, ClientFile& recording, ClientFile* calibration,
                               const vesk::RecordingHeader& header) {
  const auto temporary = [](ClientFile& file) {
    return std::filesystem::absolute(file.file().TemporaryPath()).string();
  };
  const std::string description =
      vesk::WriteJson(Value::Hash{{"format", format},
                                  {"path", std::filesystem::absolute(recording.path()).string()},
                                  {"inode", recording.file().Inode()},
                                  {"temporary", temporary(recording)},
                                  {"temporary_calibration", calibration ? temporary(*calibration) : ""},
                                  {"num_cameras", header.num_cameras},
                                  {"frame_height", header.frame_height},
                                  {"frame_width", header.frame_width},
                                  {"calibration", header.calibration}});
  try {
    for (int number = 1; !file_; ++number) file_ = TemporaryFile::Create(file_name(number));
    std::vector<uint8_t> bytes;
    AppendBigEndian(bytes, static_cast<uint32_t>(description.size()));
    bytes.insert(bytes.end(), description.begin(), description.end());
    write(bytes);
  } catch (const std::exception& error) {
    VESK_LOG_WARN(console, "{} would be lost if the service died: {}", recording.path().string(),
                  error.what());
    failed_ = true;
  }
}

void RecordingIndex::add(const std::vector<uint32_t>& sample_sizes) {
  if (failed_) return;
  std::vector<uint8_t> bytes;
  for (const uint32_t size : sample_sizes) AppendBigEndian(bytes, size);
  try {
    write(bytes);
  } catch (const std::exception&) {  // a full disk, as a rule: the frames so far can still be saved
    failed_ = true;
  }
}

void RecordingIndex::sync() {
  if (file_) file_->Sync();
}

void RecordingIndex::write(const std::vector<uint8_t>& bytes) {
  file_->Write({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
}

void CompleteRecordings() {
  for (const std::string& name :
       ResourceManager::Get().ListFiles("", kExtension, vesk::ResourceLocation::User)) {
    try {
      const auto index = TemporaryFile::TakeOver(ResourceManager::UserAccessibleDirectory() + "/" + name);
      if (!index) continue;  // the recording is still being made
      const std::string content = index->Read();
      std::string_view rest = content;
      const Value description = take_description(rest);
      if (remove_unnamed(description)) continue;
      if (may_come(description, index->path())) index->Keep();
      const uint64_t frames = complete(description, rest).frames;
      VESK_LOG_INFO(console, "Completed a recording that the service had left unfinished, with {} frames",
                    frames);
    } catch (const std::exception& error) {
      VESK_LOG_WARN(console, "A recording stays unfinished: {}", error.what());
    }
  }
}

}  // namespace qm
