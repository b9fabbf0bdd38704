#pragma once

#include <rapidjson/document.h>

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

/// The manifest of a model archive: a JSON text that lists its models.
namespace vesk {

/// Parses a manifest and accepts or rejects it as a whole: throws unless it is a version 2 manifest that
/// conforms to the schema. Text behind the manifest doesn't matter.
rapidjson::Document parseManifest(const std::vector<uint8_t>& text);

/// Throws, with the place of the first fault, unless the document conforms to the manifest's schema.
void validateModelInfoSchema(const rapidjson::Value& document);

// Members of an object. One that is absent or of another type counts as not given.
std::optional<std::string> readText(const rapidjson::Value& object, const char* key);
std::vector<std::string> readTexts(const rapidjson::Value& object, const char* key);
std::optional<int32_t> readInteger(const rapidjson::Value& object, const char* key);

}  // namespace vesk
