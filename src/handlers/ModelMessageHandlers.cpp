#include "handlers/ModelMessageHandlers.h"

#include <fmt/format.h>

#include <stdexcept>

namespace vesk {
namespace {

void getHints(CoreLayer& core, JsonMessage& answer) {
  const int32_t device_id = DeviceIdOf(answer);
  if (!core.HasDevice(device_id)) return answer.setError("Could not get hints - device ID does not exist");
  answer.setPayload(Value::Hash{{"requested_hints", ArrayToValue(core.GetRequestedHints(device_id))},
                                {"active_hints", ArrayToValue(core.GetActiveHints(device_id))},
                                {"device_id", device_id}});
}

Value summarise(const std::vector<ModelInfo>& models) {
  Value::Array summaries;
  for (const ModelInfo& model : models) {
    const ModelDescription description = model.getTags();
    summaries.push_back(Value::Hash{{"archive_name", description.name},
                                    {"model_name", description.id},
                                    {"model_id", description.modelNumber},
                                    {"tags", ArrayToValue(description.tags)}});
  }
  return summaries;
}

void getModelInfo(CoreLayer& core, JsonMessage& answer) {
  const int32_t device_id = DeviceIdOf(answer);
  answer.setPayload(
      Value::Hash{{"active_models", summarise(core.GetActiveModels(device_id))}, {"device_id", device_id}});
}

void getCandidateModels(CoreLayer& core, JsonMessage& answer) {
  const int32_t device_id = DeviceIdOf(answer);
  const auto mode = TrackingModeFromString(answer.getPayload().getOr<std::string>("tracking_mode", ""));
  try {
    answer.setPayload(Value::Hash{{"candidate_models", summarise(core.GetCandidateModels(device_id, mode))},
                                  {"device_id", device_id}});
  } catch (const std::exception& error) {
    answer.setError(error.what());
  }
}

void setModel(CoreLayer& core, JsonMessage& answer) {
  const Value& payload = answer.getPayload();
  if (!payload.contains("device_id")) return answer.setError("Expected \"device_id\" field.");
  const auto model_name = payload.getOr<std::string>("model_name", "");
  try {
    if (!core.SetModel(DeviceIdOf(answer), model_name))
      answer.setError(fmt::format("Failed to set model {}.", model_name));
  } catch (const std::exception& error) {
    answer.setError(fmt::format("Exception caught: {}", error.what()));
  }
}

ModelCandidate readCandidate(const Value& model) {
  const Value::Hash members = model.getHash();
  const auto name = members.find("model_name");
  if (name == members.end()) throw std::runtime_error("Key: 'model_name' not present");
  return {name->second.ToString(), model.getOptionalBool("bone_length_correction")};
}

void startMultiModelMode(CoreLayer& core, JsonMessage& answer) {
  Value payload = answer.getPayload();
  Value::Array models = payload.getArray("models", {});
  std::vector<ModelCandidate> candidates;
  for (Value& model : models) {
    candidates.push_back(readCandidate(model));
    model.set("serial_number", candidates.back().serial_number());
  }
  core.EnableMultiModel(DeviceIdOf(answer), candidates);

  payload.set("models", std::move(models));
  answer.setPayload(std::move(payload));
}

void stopMultiModelMode(CoreLayer& core, JsonMessage&) { core.DisableMultiModel(); }

}  // namespace

HintsMessageHandler::HintsMessageHandler(CoreLayer& core)
    : RequestHandler("Hints handler", core, {{"GetHints", getHints}}) {}

ModelInfoMessageHandler::ModelInfoMessageHandler(CoreLayer& core)
    : RequestHandler("Model info handler", core, {{"GetModelInfo", getModelInfo}}) {}

}  // namespace vesk

qm::MultiModelMessageHandler::MultiModelMessageHandler(vesk::CoreLayer& core)
    : RequestHandler("", core,
                     {{"StartMultiModelMode", vesk::startMultiModelMode},
                      {"StopMultiModelMode", vesk::stopMultiModelMode},
                      {"GetCandidateModelsInfo", vesk::getCandidateModels},
                      {"SetModel", vesk::setModel}}) {}
