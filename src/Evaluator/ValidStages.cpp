#include "Evaluator/ValidStages.h"

#include <algorithm>
#include <optional>
#include <set>
#include <sstream>
#include <string>
#include <vector>

#include "Execution/FileMetadata.h"
#include "log/Log.h"
#include "utility/Json.h"

namespace vesk {
namespace {

std::optional<FileMetadata> createFileMetadata(const ModelStageInfo& stage) {
  if (!stage.hasMetadataPath() || stage.getEngineName() != "tflite") return std::nullopt;
  const std::vector<uint8_t> file = stage.getMetadata();
  try {
    std::istringstream text(std::string(file.begin(), file.end()));
    if (!file.empty()) ReadValue(text);
  } catch (const std::exception& error) {
    VESK_LOG_WARN(console, "The metadata file is no JSON text: {}", error.what());
  }
  return FileMetadata(file);
}

bool takesImages(const ITensorMetadata& stage) {
  const auto images = stage.GetTensorsByClassPrefix("input_image", TensorDirection::Input);
  for (const char* format : {"stereo_nhwc_var", "stereo_nchw_var"})
    if (!images.empty() && std::all_of(images.begin(), images.end(),
                                       [&](const TensorInfo& image) { return image.format == format; }))
      return true;
  return false;
}

bool givesHands(const ITensorMetadata& stage) {
  const auto outputs = stage.GetTensors("hand_data", TensorDirection::Output);
  return std::any_of(outputs.begin(), outputs.end(),
                     [](const TensorInfo& output) { return output.format == "hands184"; });
}

}  // namespace

bool ValidStages(const ModelInfo& model) {
  if (model.getStage(0).getEngineName() == "aot") return true;

  std::set<std::string> known;  // the classes that earlier stages give out
  const size_t last = model.getStages().size() - 1;
  for (size_t i = 0; i <= last; ++i) {
    const auto stage = createFileMetadata(model.getStage(i));
    if (!stage) {
      VESK_LOG_WARN(console, "Model {} in {} does not describe its stage {}", model.getId(), model.getName(),
                    i);
      return false;
    }
    const auto inputs = stage->GetTensorsByDirection(TensorDirection::Input);
    if (i == 0 && !takesImages(*stage)) {
      VESK_LOG_WARN(console, "Image Class for model {} in {} is not supported", model.getId(),
                    model.getName());
      return false;
    }
    if (i > 0 && !std::all_of(inputs.begin(), inputs.end(),
                              [&](const TensorInfo& input) { return known.count(input.class_) > 0; })) {
      VESK_LOG_WARN(console, "Model {} in {} does not have connected stages", model.getId(), model.getName());
      return false;
    }
    if (i == last && !givesHands(*stage)) {
      VESK_LOG_WARN(console, "Output Class for model {} in {} is not supported", model.getId(),
                    model.getName());
      return false;
    }
    for (const TensorInfo& output : stage->GetTensorsByDirection(TensorDirection::Output))
      known.insert(output.class_);
  }
  return true;
}

}  // namespace vesk
