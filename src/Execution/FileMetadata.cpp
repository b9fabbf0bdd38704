#include "Execution/FileMetadata.h"

#include <stdexcept>
#include <string_view>
#include <unordered_map>

namespace vesk {
namespace {

const std::unordered_map<std::string, float> kBuiltinParams{
    {"filter_finger_base", 0.08f},      {"filter_finger_half", 0.12f},
    {"filter_finger_vel", 1.5f},        {"filter_palm_base", 0.06f},
    {"filter_palm_half", 0.1f},         {"filter_palm_vel", 0.3f},
    {"filter_arm_base", 0.4f},          {"filter_arm_vel", 0.07f},
    {"filter_arm_half", 0.15f},         {"init_threshold_classifier", 0.55f},
    {"init_threshold_variance", 0.01f}, {"kill_threshold_classifier", 0.25f},
    {"kill_threshold_variance", 0.02f},
};

std::string normalised(const std::string& name) { return name.substr(0, name.find(':')); }

/// The string under `key`; throws when there is none.
std::string text(const Value& entry, std::string_view key) {
  const Value* member = entry.find(key);
  if (!member || !member->is<std::string>())
    throw std::runtime_error("The metadata file gives no " + std::string(key) + " in " + entry.ToString());
  return member->ToString();
}

}  // namespace

FileMetadata::FileMetadata(const std::vector<uint8_t>& file, bool normaliseNames)
    : document_(Value::parse({reinterpret_cast<const char*>(file.data()), file.size()})),
      normaliseNames_(normaliseNames) {}

std::vector<TensorInfo> FileMetadata::GetTensorsByDirection(TensorDirection direction) const {
  const Value* entries = document_.find(direction == TensorDirection::Input ? "inputs" : "outputs");
  if (!entries || !entries->is<Value::Array>()) return {};

  std::vector<TensorInfo> tensors;
  for (const Value& entry : entries->asArray()) {
    if (!entry.contains("class")) continue;
    const std::string name = text(entry, "name");
    tensors.push_back(
        {normaliseNames_ ? normalised(name) : name, text(entry, "class"), text(entry, "format"), direction});
  }
  return tensors;
}

float FileMetadata::GetParam(const std::string& name) const {
  const auto builtin = kBuiltinParams.find(name);
  if (builtin != kBuiltinParams.end()) return builtin->second;

  const Value arguments = document_.get("arg_dict");
  if (!arguments.is<Value::Hash>()) throw std::runtime_error("Value is not a hash");
  return arguments.getOr(name, 0.0f);
}

std::vector<std::string> FileMetadata::GetInputNames(const std::string& key) const {
  std::vector<std::string> names;
  if (const Value* group = document_.find(key))
    for (const Value& entry : group->asArray()) names.push_back(text(entry, "input"));
  return names;
}

std::map<std::string, std::string> FileMetadata::GetInputMapping(const std::string& key) const {
  std::map<std::string, std::string> mapping;
  if (const Value* group = document_.find(key))
    for (const Value& entry : group->asArray()) mapping[text(entry, "input")] = text(entry, "value");
  return mapping;
}

std::string FileMetadata::GetUniqueIdentifier(const std::string& tensorName) const {
  const std::string name = normalised(tensorName);
  for (const char* key : {"inputs", "outputs"}) {
    const Value* entries = document_.find(key);
    if (!entries) continue;
    for (const Value& entry : entries->asArray())
      if (normalised(entry.getOr<std::string>("name", "")) == name)
        return make_unique_identifier(entry.getOr<std::string>("class", ""),
                                      entry.getOr<std::string>("format", ""));
  }
  return name;
}

}  // namespace vesk
