#include "Model/ModelStageInfo.h"

#include <algorithm>
#include <utility>

#include "Model/IgnoreCase.h"
#include "Model/Manifest.h"
#include "Model/ModelResource.h"
#include "log/Log.h"

namespace vesk {
namespace {

std::vector<uint8_t> readFile(const VeskResourceLoader* loader, const std::optional<std::string>& path) {
  if (!path || !loader) return {};
  std::vector<uint8_t> bytes = readResourceBytes(*loader, *path);
  if (bytes.empty()) VESK_LOG_WARN(console, "The model's archive has no {}, or an empty one", *path);
  return bytes;
}

/// One of two names for the same thing.
std::string renamed(std::string name, const char* from, const char* to) { return name == from ? to : name; }

}  // namespace

ModelStageInfo::ModelStageInfo(std::shared_ptr<const VeskResourceLoader> loader,
                               const rapidjson::Value& stage)
    : loader_(std::move(loader)),
      id_(*readText(stage, "id")),
      modelPath_(readText(stage, "model_path")),
      metadataPath_(readText(stage, "metadata_path")) {
  const auto& engine = stage["engine"];
  engineName_ = *readText(engine, "name");
  engineMinVersion_ = readText(engine, "min_version").value_or("");

  const auto& arch = stage["arch"];
  archName_ = renamed(*readText(arch, "name"), "aarch64", "arm64");
  archExtensions_ = readTexts(arch, "extensions");

  const auto& os = stage["os"];
  osName_ = renamed(*readText(os, "name"), "darwin", "macos");
  osApiVersion_ = readText(os, "api_version").value_or("");
}

std::vector<uint8_t> ModelStageInfo::getModelBytes() const { return readFile(loader_.get(), modelPath_); }

std::vector<uint8_t> ModelStageInfo::getMetadata() const { return readFile(loader_.get(), metadataPath_); }

bool ModelStageInfo::supportsArch(const std::string& host, const std::vector<std::string>& hostExtensions,
                                  std::vector<std::string>* missing) const {
  if (!iequals(archName_, "all") && !iequals(archName_, host)) return false;

  bool supported = true;
  for (const std::string& extension : archExtensions_) {
    if (std::find(hostExtensions.begin(), hostExtensions.end(), extension) != hostExtensions.end()) continue;
    supported = false;
    if (missing) missing->push_back(extension);
  }
  return supported;
}

bool ModelStageInfo::supportsOs(const std::string& host) const {
  return iequals(osName_, host) || iequals(osName_, "all");
}

}  // namespace vesk
