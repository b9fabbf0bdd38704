/*
 * These tests check how a model manifest is parsed and validated, by the exact error messages.
 * Parsing works in stages: the text must be JSON, then the version must be a supported one, and
 * only then is the schema applied. The first test goes through all stages from the text, the
 * second calls the schema check alone on variants of one good manifest.
 */
#include <gtest/gtest.h>
#include <rapidjson/pointer.h>

#include "Model/Manifest.h"
#include "support/ErrorOf.h"

namespace vesk {
namespace {

// Conforms to the schema and is the base of the cases below. The second stage has no extensions,
// which shows that they are optional.
constexpr char kManifest[] = R"({"version": 2, "hardware": ["all"], "tracking_modes": ["HMD", "Desktop"],
  "models": [{"id": "m", "calibration_format": "kb", "image_resolution": [384, 384], "stages": [
    {"id": "a", "engine": {"name": "aot"}, "arch": {"name": "all", "extensions": ["avx"]},
     "os": {"name": "all"}},
    {"id": "b", "engine": {"name": "aot"}, "arch": {"name": "all"}, "os": {"name": "all"}}]}]})";

// Gives the message of the error that parsing throws; the cases below expect an empty one for a
// manifest that is accepted.
std::string errorOf(const std::string& manifest) {
  return test::errorOf([&] { parseManifest({manifest.begin(), manifest.end()}); });
}

TEST(Manifest, IsAcceptedOrRejectedAsAWhole) {
  const std::string no_json = "model archive's model_info.json was present but invalid JSON";
  const std::string invalid = "missing or invalid model_info JSON";
  // A byte order mark in front and text after the closing brace do not matter. The million open
  // brackets must end in an error and not use up the stack. The version is read before the schema
  // is applied, so a version 1 manifest is named as such although its other members are missing
  // too, and 2.0 does not count as an integer.
  const std::pair<std::string, std::string> cases[] = {
      {kManifest, ""},
      {"\xEF\xBB\xBF" + std::string(kManifest) + "} and more", ""},
      {R"({"version": 2, "hardware": [], "tracking_modes": [], "models": []})", ""},
      {"", "Empty model info json was found in this model."},
      {"  ", no_json},
      {std::string(kManifest).substr(0, 200), no_json},
      {std::string(1'000'000, '['), no_json},
      {R"([{"version": 2}])", invalid},
      {R"({"hardware": []})", invalid},
      {R"({"version": 2.0})", invalid},
      {R"({"version": 1})", "Rejecting unsupported V1 models"},
      {R"({"version": -1})", "unknown model_info version -1"},
      {R"({"version": 2})", "model_info validation error: failed schema validation (#)"},
  };
  // Shortened so that a failure does not print a million brackets.
  for (const auto& [manifest, error] : cases) EXPECT_EQ(errorOf(manifest), error) << manifest.substr(0, 300);
}

TEST(Manifest, SchemaTellsThePlaceOfTheFault) {
  // A member of the wrong type is reported at its own place, a missing one at the object that
  // should hold it: without /hardware the fault is at the root, "#". Unknown keys are accepted,
  // and so are a camera count or features of an unexpected type, which the schema leaves alone.
  const struct {
    const char* member;
    const char* value;  // null removes it
    const char* fault;  // null for a manifest that conforms
  } cases[] = {
      {"/hardware", nullptr, "#"},
      {"/hardware/0", "1", "#/hardware/0"},
      {"/tracking_modes", "\"HMD\"", "#/tracking_modes"},
      {"/baseline", "\"64\"", "#/baseline"},
      {"/baseline", "64.5", nullptr},
      {"/no such key", "[{}]", nullptr},
      {"/models", "{}", "#/models"},
      {"/models/0", "[]", "#/models/0"},
      {"/models/0/id", nullptr, "#/models/0"},
      {"/models/0/calibration_format", "null", "#/models/0/calibration_format"},
      {"/models/0/image_resolution", "[384, \"384\"]", "#/models/0/image_resolution/1"},
      {"/models/0/image_resolution", "[]", nullptr},
      {"/models/0/camera_count", "\"two\"", nullptr},
      {"/models/0/features", "1", nullptr},
      {"/models/0/stages/0/model_path", "true", "#/models/0/stages/0/model_path"},
      {"/models/0/stages/0/engine/name", nullptr, "#/models/0/stages/0/engine"},
      {"/models/0/stages/0/arch/extensions/0", "{}", "#/models/0/stages/0/arch/extensions/0"},
      {"/models/0/stages/1/os", nullptr, "#/models/0/stages/1"},
      {"/models/0/stages/1/os/api_version", "7", "#/models/0/stages/1/os/api_version"},
  };
  for (const auto& [member, value, fault] : cases) {
    rapidjson::Document manifest;
    // Parsed anew for each case, so that changes do not add up.
    manifest.Parse(kManifest);
    const rapidjson::Pointer place(member);
    if (value) {
      // Shares the manifest's allocator, because the value is moved into the manifest and must
      // outlive this block.
      rapidjson::Document replacement(&manifest.GetAllocator());
      place.Set(manifest, replacement.Parse(value));
    } else {
      place.Erase(manifest);
    }
    std::string error;
    // Only this type of error is expected. Any other exception fails the test.
    try {
      validateModelInfoSchema(manifest);
    } catch (const std::runtime_error& thrown) {
      error = thrown.what();
    }
    const std::string prefix = "model_info validation error: failed schema validation (";
    EXPECT_EQ(error, fault ? prefix + fault + ")" : "") << member;
  }
}

}  // namespace
}  // namespace vesk
