#pragma once

#include <rapidjson/fwd.h>

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "Model/ModelDescription.h"
#include "Model/ModelStageInfo.h"

namespace vesk {

/// One hand-tracking model of an archive. A plain value that any thread may read; copies are independent of
/// the archive and of the model manager that gave them out.
class ModelInfo {
 public:
  /// The size of the images that a model takes.
  struct ImageResolution {
    uint64_t width = 0;
    uint64_t height = 0;
    bool unset = true;
  };

  /// Reads a model object of an accepted manifest. `name` is that of the archive.
  ModelInfo(std::shared_ptr<const VeskResourceLoader> loader, const rapidjson::Value& model,
            std::string name);
  /// A model without stages.
  ModelInfo(std::string name, int32_t modelNumber, std::string id, int32_t cameraCount,
            ImageResolution imageResolution, std::string calibrationFormat, bool frameSubtraction,
            std::vector<std::string> features, bool usesDsp, std::optional<int32_t> threadCount,
            std::filesystem::file_time_type time = {});

  /// The archive's name, which all its models share.
  const std::string& getName() const { return name_; }
  /// When the archive's file was written, by which a model differs from one that it has replaced.
  std::filesystem::file_time_type getTime() const { return time_; }
  /// The number in the archive's name, -1 if there is none. Higher is newer.
  int32_t getModelNumber() const { return modelNumber_; }
  const std::string& getId() const { return id_; }
  int32_t getCameraCount() const { return cameraCount_; }
  const ImageResolution& getImageResolution() const { return imageResolution_; }
  const std::string& getCalibrationFormat() const { return calibrationFormat_; }
  bool getFrameSubtraction() const { return frameSubtraction_; }
  const std::vector<std::string>& getFeatures() const { return features_; }
  std::optional<int32_t> getThreadCount() const { return threadCount_; }

  const std::vector<ModelStageInfo>& getStages() const { return stages_; }
  /// A default stage when there is no such one.
  const ModelStageInfo& getStage(const std::string& id) const;
  const ModelStageInfo& getStage(size_t index) const;

  ModelDescription getTags() const;

  /// Whether the description is this model's.
  bool operator==(const ModelDescription& description) const;

 private:
  std::string name_;
  std::filesystem::file_time_type time_{};
  int32_t modelNumber_ = -1;
  std::string id_;
  int32_t cameraCount_ = 2;
  ImageResolution imageResolution_;
  std::string calibrationFormat_;
  bool frameSubtraction_ = false;
  std::vector<std::string> features_;
  bool usesDsp_ = false;
  std::optional<int32_t> threadCount_;
  std::vector<ModelStageInfo> stages_;
};

}  // namespace vesk
