#pragma once

#include <rapidjson/fwd.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace vesk {

class VeskResourceLoader;

/// One stage of a model: one network, the engine that runs it and where that can be done.
///
/// A plain value that any thread may read. It keeps the way to its archive, so it can hand out the network's
/// files as long as it lives.
class ModelStageInfo {
 public:
  ModelStageInfo() = default;
  /// Reads a stage object of an accepted manifest.
  ModelStageInfo(std::shared_ptr<const VeskResourceLoader> loader, const rapidjson::Value& stage);

  const std::string& getId() const { return id_; }
  const std::string& getEngineName() const { return engineName_; }
  const std::string& getEngineMinVersion() const { return engineMinVersion_; }
  const std::string& getArchName() const { return archName_; }
  const std::vector<std::string>& getArchExtensions() const { return archExtensions_; }
  const std::string& getOsName() const { return osName_; }
  const std::string& getOsApiVersion() const { return osApiVersion_; }

  bool hasModelPath() const { return modelPath_.has_value(); }
  bool hasMetadataPath() const { return metadataPath_.has_value(); }
  std::string getModelPath() const { return modelPath_.value_or(""); }
  std::string getMetadataPath() const { return metadataPath_.value_or(""); }

  /// The whole file, read from the archive each time; empty when there is none. Throws when it can't be read.
  std::vector<uint8_t> getModelBytes() const;
  std::vector<uint8_t> getMetadata() const;

  /// Appends the processor extensions that the host lacks to `missing`.
  bool supportsArch(const std::string& host, const std::vector<std::string>& hostExtensions,
                    std::vector<std::string>* missing = nullptr) const;
  bool supportsOs(const std::string& host) const;

 private:
  std::shared_ptr<const VeskResourceLoader> loader_;
  std::string id_;
  std::optional<std::string> modelPath_;
  std::optional<std::string> metadataPath_;
  std::string engineName_ = "aot";
  std::string engineMinVersion_;
  std::string archName_;
  std::vector<std::string> archExtensions_;
  std::string osName_;
  std::string osApiVersion_;
};

}  // namespace vesk
