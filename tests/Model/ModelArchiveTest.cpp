/*
 * These tests load archives from memory and check what they tell about their models: tags, number,
 * stages with their files, tracking modes and hardware. Each archive is built from a manifest
 * text, put into a loader and opened under a name of the test's choice, since the model number is
 * read from that name. Odd or missing entries mostly lead to default values, not to errors.
 */
#include <gmock/gmock.h>

#include "Archives.h"
#include "Model/ModelArchive.h"
#include "resource_bundle/VeskResourceLoader.h"

namespace vesk {
namespace {

using testing::ElementsAre;

ModelArchive archiveOf(const std::string& bundle, const std::string& name, bool allTrackingModes = false) {
  const auto loader = std::make_shared<VeskResourceLoader>(std::make_shared<ResourceFinder>());
  loader->AddMemory(bundle.data(), bundle.size());
  return ModelArchive::create(loader, name, allTrackingModes);
}

// Uses the engine's name as the stage's id as well. Further members must begin with a comma, as
// they follow the arch object directly.
std::string stageOf(const std::string& engine, const std::string& more = "") {
  return R"({"id": ")" + engine + R"(", "engine": {"name": ")" + engine + R"("}, "os": {"name": "darwin"},)" +
         R"("arch": {"name": "ALL", "extensions": ["avx", "avx2"]})" + more + "}";
}

TEST(ModelArchive, DescribesItsModels) {
  const std::string aot = "\"stages\": [" + stageOf("aot") + "]";
  const struct {
    std::string members;
    std::vector<std::string> tags;
  } cases[] = {
      {aot, {"0x0", "camera_count:2", "cpu", "calibration:kbrad4", "model_id:3", "model_name:m"}},
      {aot + R"(, "image_resolution": [384, 256], "camera_count": 1, "frame_subtraction": true)",
       {"384x256", "camera_count:1", "framesub", "cpu", "calibration:kbrad4", "model_id:3", "model_name:m"}},
      {"\"stages\": [" + stageOf("aot") + "," + stageOf("snpe") + "]" +
           R"(, "image_resolution": [384], "camera_count": "1", "frame_subtraction": 1)",
       {"0x0", "camera_count:2", "dsp", "calibration:kbrad4", "model_id:3", "model_name:m"}},
  };
  for (const auto& [members, tags] : cases) {
    const auto archive = archiveOf(makeBundle(manifestOf("m", members)), "a-3.qdat");
    ASSERT_EQ(archive.getModels().size(), 1u);
    const auto description = archive.getModels()[0].getTags();
    EXPECT_EQ(description.tags, tags);
    EXPECT_TRUE(archive.getModel("m") == description);
    // An id that is not in the archive still returns a description, but not that of another model.
    EXPECT_FALSE(archive.getModel("n") == description);
  }
}

TEST(ModelArchive, NumbersItsModelsByItsName) {
  const std::string bundle = makeBundle(manifestOf("m", "\"stages\": []"));
  // The number follows a single hyphen and needs the file ending behind it; -1 means none. Digits
  // are read up to the first other character, so 12x gives 12, while a second hyphen, a missing
  // ending or a number too large for an int gives -1.
  const std::pair<const char*, int> cases[] = {{"hands-1234.qdat", 1234}, {"hands.qdat", -1},
                                               {"hands-vb.qdat", -1},     {"hands-12x.qdat", 12},
                                               {"a-b-7.qdat", -1},        {"hands-99999999999.qdat", -1},
                                               {"hands-12", -1},          {"hands.1-12", -1}};
  for (const auto& [name, number] : cases)
    EXPECT_EQ(archiveOf(bundle, name).getModels()[0].getModelNumber(), number) << name;
}

TEST(ModelArchive, HandsOutTheFilesOfItsStages) {
  const std::string network(40'000, '\x5A');
  // A path is made of a resource's type and name. The second one names a file that is not in the
  // archive.
  const std::string files = R"(, "model_path": "models/hand.net", "metadata_path": "models/gone")";
  const std::string bundle = makeBundle(manifestOf("m", "\"stages\": [" + stageOf("aot", files) + "]"),
                                        {makeResource("models", "hand.net", network)});
  // The archive is a temporary and gone after this line, so the stage must hold on to whatever it
  // needs to read its files.
  const auto stage = archiveOf(bundle, "a").getModels()[0].getStage("aot");
  const auto bytes = stage.getModelBytes();
  EXPECT_EQ(std::string(bytes.begin(), bytes.end()), network);
  EXPECT_TRUE(stage.hasMetadataPath());
  // A path without a file behind it gives empty data and no error.
  EXPECT_TRUE(stage.getMetadata().empty());

  std::vector<std::string> missing;
  // The stage is for all architectures but asks for avx and avx2. The device has only the first,
  // so the other is reported as missing.
  EXPECT_FALSE(stage.supportsArch("x86_64", {"avx"}, &missing));
  EXPECT_THAT(missing, ElementsAre("avx2"));
  // The manifest says darwin, which has to match this name too.
  EXPECT_TRUE(stage.supportsOs("MacOS"));
  EXPECT_FALSE(stage.supportsOs("Linux"));

  // There is only the stage with index 0. An index beyond it gives an empty stage with the engine
  // aot and does not fail.
  const ModelStageInfo none = archiveOf(bundle, "a").getModels()[0].getStage(1);
  EXPECT_EQ(none.getEngineName(), "aot");
  EXPECT_TRUE(none.getModelBytes().empty());
}

TEST(ModelArchive, TakesTheManifestsModesUnlessAllAreAskedFor) {
  // An unknown mode keeps the archive from loading, unless all modes are asked for; then the
  // manifest's list has no influence and the result is 7. An empty list is allowed and gives no
  // modes.
  const struct {
    std::string modes;
    bool all;
    bool loaded;
    uint32_t bits;
  } cases[] = {{"\"HMD\", \"Desktop\"", false, true, 3},
               {"", false, true, 0},
               {"", true, true, 7},
               {"\"none such\"", true, true, 7},
               {"\"none such\"", false, false, 1}};
  for (const auto& [modes, all, loaded, bits] : cases) {
    const auto archive = archiveOf(makeBundle(manifestOf("m", "\"stages\": []", modes)), "a", all);
    EXPECT_EQ(archive.isLoaded(), loaded) << modes;
    EXPECT_EQ(archive.getTrackingModes().bits, bits) << modes;
  }
}

TEST(ModelArchive, SupportsHardwareByAnyPartOfItsName) {
  const auto archive = archiveOf(makeBundle(manifestOf("m", "\"stages\": []")), "a");
  // Matches a part of camera-x2, whatever the case of the letters.
  EXPECT_TRUE(archive.supportsHardware("CAMERA-X"));
  EXPECT_FALSE(archive.supportsHardware("camera-y"));
  // Without a manifest there is no hardware list, so nothing is supported.
  EXPECT_FALSE(archiveOf(makeBundle(""), "a").supportsHardware("camera-x2"));
}

}  // namespace
}  // namespace vesk
