#include "Execution/aot/AOTLoader.h"

#include <filesystem>
#include <random>
#include <stdexcept>
#include <string_view>
#include <system_error>

#include "log/Log.h"
#include "resource_manager/ResourceManager.h"

namespace vesk::aot {
namespace {

constexpr std::string_view kPrefix = "qm_tmp_";

/// What a library of the interface-table generation says about itself.
struct AOTAPIVersion {
  uint32_t version;
  uint32_t unused[2];
};

std::string random_string(size_t length) {
  constexpr std::string_view kAlphabet = "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";
  thread_local std::mt19937 generator(std::random_device{}());
  std::uniform_int_distribution<size_t> index(0, kAlphabet.size() - 1);
  std::string text(length, '\0');
  for (char& character : text) character = kAlphabet[index(generator)];
  return text;
}

}  // namespace

bool AOTLoader::load_from_data(const std::vector<uint8_t>& model) {
  const std::string start = ResourceManager::Get().TempDirectory().append(kPrefix);
  try {
    while (!file_) file_ = platform::TemporaryFile::Create(start + random_string(8) + ".dat");
    file_->Write({reinterpret_cast<const char*>(model.data()), model.size()});
  } catch (const std::system_error& error) {
    VESK_LOG_ERROR(console, "The AOT file stream isn't good{}. State is: {}", file_ ? " after writing" : "",
                   error.what());
    return false;
  }
  library_.reset(platform::load_library(file_->path()));
  return true;
}

int32_t AOTLoader::get_api_version() const {
  AOTAPIVersion (*getVersion)();
  if (find("GetAOTAPIVersion", getVersion)) {
    const uint32_t version = getVersion().version;
    if (version == kInterfaceTableVersion) return kInterfaceTableVersion;
    throw std::runtime_error("AOT API version error, expected 3, got " + std::to_string(version));
  }
  int32_t (*getABIVersion)();
  if (find("get_abi_version", getABIVersion)) return kByNameVersion;
  throw std::runtime_error("Library is probably not an AOT model");
}

int32_t AOTLoader::get_abi_version() const {
  int32_t (*getVersion)();
  return find("get_abi_version", getVersion) ? getVersion() : -1;
}

void remove_stale_temporary_files() {
  std::vector<std::string> stale;
  for (const auto& entry : std::filesystem::directory_iterator(ResourceManager::Get().TempDirectory())) {
    const std::string name = entry.path().filename();
    if (name.size() > kPrefix.size() && name.compare(0, kPrefix.size(), kPrefix) == 0)
      stale.push_back(entry.path());
  }
  for (const std::string& path : stale) platform::RemoveStaleFile(path);
}

}  // namespace vesk::aot
