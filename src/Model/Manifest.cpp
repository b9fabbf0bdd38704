#include "Model/Manifest.h"

#include <rapidjson/encodedstream.h>
#include <rapidjson/memorystream.h>
#include <rapidjson/schema.h>
#include <rapidjson/stringbuffer.h>

#include <stdexcept>

namespace vesk {
namespace {

constexpr char modelInfoSchema[] = R"({
  "$schema": "http://json-schema.org/draft-04/schema#",
  "type": "object",
  "required": ["version", "hardware", "tracking_modes", "models"],
  "properties": {
    "version": {"type": "number"},
    "hardware": {"type": "array", "items": {"type": "string"}},
    "tracking_modes": {"type": "array", "items": {"type": "string"}},
    "baseline": {"type": "number"},
    "models": {
      "type": "array",
      "items": {
        "type": "object",
        "required": ["id", "stages", "calibration_format"],
        "properties": {
          "id": {"type": "string"},
          "calibration_format": {"type": "string"},
          "image_resolution": {"type": "array", "items": {"type": "number"}},
          "stages": {
            "type": "array",
            "items": {
              "type": "object",
              "required": ["id", "engine", "arch", "os"],
              "properties": {
                "id": {"type": "string"},
                "model_path": {"type": "string"},
                "metadata_path": {"type": "string"},
                "engine": {
                  "type": "object",
                  "required": ["name"],
                  "properties": {"name": {"type": "string"}, "min_version": {"type": "string"}}
                },
                "arch": {
                  "type": "object",
                  "required": ["name"],
                  "properties": {
                    "name": {"type": "string"},
                    "extensions": {"type": "array", "items": {"type": "string"}}
                  }
                },
                "os": {
                  "type": "object",
                  "required": ["name"],
                  "properties": {"name": {"type": "string"}, "api_version": {"type": "string"}}
                }
              }
            }
          }
        }
      }
    }
  }
})";

/// Stops at text that nests so deeply that whoever walks through it could run out of stack.
class NestingLimit : public rapidjson::BaseReaderHandler<rapidjson::UTF8<>, NestingLimit> {
 public:
  bool StartObject() { return ++depth_ <= 64; }
  bool EndObject(rapidjson::SizeType) { return depth_-- > 0; }
  bool StartArray() { return StartObject(); }
  bool EndArray(rapidjson::SizeType count) { return EndObject(count); }

 private:
  int depth_ = 0;
};

const rapidjson::Value* find(const rapidjson::Value& object, const char* key) {
  const auto member = object.FindMember(key);
  return member == object.MemberEnd() ? nullptr : &member->value;
}

std::string textOf(const rapidjson::Value& value) { return {value.GetString(), value.GetStringLength()}; }

}  // namespace

rapidjson::Document parseManifest(const std::vector<uint8_t>& bytes) {
  using namespace rapidjson;
  if (bytes.empty()) throw std::runtime_error("Empty model info json was found in this model.");

  const auto* text = reinterpret_cast<const char*>(bytes.data());
  MemoryStream memory(text, bytes.size());
  EncodedInputStream<UTF8<>, MemoryStream> stream(memory);  // passes over a byte order mark
  NestingLimit limit;
  Document document;
  if (!Reader().Parse<kParseStopWhenDoneFlag | kParseIterativeFlag>(stream, limit) ||
      document.Parse<kParseStopWhenDoneFlag>(text, bytes.size()).HasParseError())
    throw std::runtime_error("model archive's model_info.json was present but invalid JSON");

  const auto version = document.IsObject() ? readInteger(document, "version") : std::nullopt;
  if (!version) throw std::runtime_error("missing or invalid model_info JSON");
  if (*version == 1) throw std::runtime_error("Rejecting unsupported V1 models");
  if (*version != 2) throw std::runtime_error("unknown model_info version " + std::to_string(*version));
  validateModelInfoSchema(document);
  return document;
}

void validateModelInfoSchema(const rapidjson::Value& document) {
  static const rapidjson::SchemaDocument schema(rapidjson::Document().Parse(modelInfoSchema));
  rapidjson::SchemaValidator validator(schema);
  if (document.Accept(validator)) return;

  rapidjson::StringBuffer place;
  validator.GetInvalidDocumentPointer().StringifyUriFragment(place);
  throw std::runtime_error("model_info validation error: failed schema validation (" +
                           std::string(place.GetString()) + ")");
}

std::optional<std::string> readText(const rapidjson::Value& object, const char* key) {
  const auto* value = find(object, key);
  return value && value->IsString() ? std::optional(textOf(*value)) : std::nullopt;
}

std::vector<std::string> readTexts(const rapidjson::Value& object, const char* key) {
  std::vector<std::string> texts;
  const auto* value = find(object, key);
  if (!value || !value->IsArray()) return texts;
  for (const auto& element : value->GetArray())
    if (element.IsString()) texts.push_back(textOf(element));
  return texts;
}

std::optional<int32_t> readInteger(const rapidjson::Value& object, const char* key) {
  const auto* value = find(object, key);
  return value && value->IsInt() ? std::optional(value->GetInt()) : std::nullopt;
}

}  // namespace vesk
