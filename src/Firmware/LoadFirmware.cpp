#include "Firmware/LoadFirmware.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <string_view>

#include "log/Log.h"
#include "resource_bundle/VeskResource.h"
#include "resource_key/ResourceKey.h"

namespace vesk::firmware {
namespace {

std::shared_ptr<VeskResourceFile> readBundle(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  try {
    auto bundle = read_resource_file(file);
    set_resource_container(*bundle, path);
    return bundle;
  } catch (const std::exception&) {
    VESK_LOG_ERROR(console, "Failed to deserialize QDAT: {}", path);
    throw;
  }
}

}  // namespace

bool load_qdat(const std::string& path, std::vector<uint8_t>& out,
               std::optional<std::string> expected_version) {
  const auto bundle = readBundle(path);
  if (bundle->resources.size() != 1) {
    VESK_LOG_ERROR(console, "Incorrect number of resources ({}) found in qdat: {}. Only 1 expected.",
                   bundle->resources.size(), path);
    return false;
  }
  const VeskResource& resource = bundle->resources.front();
  if (resource.type != "firmware") {
    VESK_LOG_ERROR(console, "Incorrect QDAT type \"{}\". Expected \"firmware\".", resource.type);
    return false;
  }
  const std::string version = resource.version.ToString();
  if (expected_version && version != *expected_version) {
    VESK_LOG_ERROR(console, "Incorrect QDAT version (v{}\"). Expected {}.", version, *expected_version);
    return false;
  }

  const auto stream = OpenResource(resource, ResourceKey::Firmware);
  std::vector<uint8_t> image;
  uint8_t chunk[4096];
  while (!stream->IsEof()) {
    const auto count = stream->Read(chunk, sizeof chunk);
    if (count < 0) throw std::runtime_error("The firmware in " + path + " is damaged");
    if (count == 0) break;
    image.insert(image.end(), chunk, chunk + count);
  }
  out.insert(out.end(), image.begin(), image.end());
  return true;
}

bool load_binary_file(const std::string& path, std::vector<uint8_t>& out) {
  std::error_code error;
  const auto size = std::filesystem::file_size(path, error);
  std::vector<uint8_t> content(error ? 0 : size);
  std::ifstream file(path, std::ios::binary);
  if (error || !file.read(reinterpret_cast<char*>(content.data()), content.size())) {
    VESK_LOG_ERROR(console, "Failed to load file: {}", path);
    return false;
  }
  out = std::move(content);
  return true;
}

void check_ov580_magic(const std::vector<uint8_t>& payload) {
  constexpr std::string_view magic = "OVTI";
  if (payload.size() < magic.size() || !std::equal(magic.begin(), magic.end(), payload.begin())) {
    throw std::runtime_error("Firmware payload has incorrect magic header value");
  }
}

}  // namespace vesk::firmware
