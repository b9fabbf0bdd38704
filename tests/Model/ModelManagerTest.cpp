/*
 * Installs small model archives in a temporary folder and checks which of their models the two
 * model managers return, in what order, and with what errors. The fixture points OSTREL_QDAT_DIR
 * at the folder; install() writes an archive whose manifest takes its single stage from
 * stagesOf(), and find() asks a new ModelManager about kHost. SpecificModelManager is asked for
 * one archive by its path instead.
 */
#include <gmock/gmock.h>
#include <stdlib.h>

#include <filesystem>

#include "Archives.h"
#include "Model/ModelManager.h"
#include "Model/SpecificModelManager.h"
#include "resource_bundle/Sha1.h"
#include "support/TemporaryFolder.h"

namespace vesk {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;

// The cases below lean on this host: it has the extension "avx" but not "avx2", and the engines
// "tflite" and "aot" but not "snpe".
const HostPlatform kHost{"Linux", "gcc", "x86_64", {"avx"}, {"tflite", "aot"}};

struct Stage {
  std::string engine = "tflite";
  std::string os = "all";
  std::string arch = "all";
  std::string extensions;
};

// The extensions go between the brackets as they are, so a caller passes JSON strings with their
// quotes, such as "avx", "avx2"; an empty text gives an empty list.
std::string stagesOf(const Stage& stage) {
  return R"("stages": [{"id": "s", "engine": {"name": ")" + stage.engine + R"("}, "os": {"name": ")" +
         stage.os + R"("}, "arch": {"name": ")" + stage.arch + R"(", "extensions": [)" + stage.extensions +
         R"(]}, "model_path": "models/hand.net"}])";
}

class ModelManagerTest : public testing::Test {
 protected:
  ModelManagerTest() {
    fs::create_directory(bundles);
    setenv("OSTREL_QDAT_DIR", bundles.c_str(), 1);
  }

  void install(const std::string& file, const std::string& id, const Stage& stage = {},
               const std::string& mode = "hmd") const {
    writeBundle(bundles / file, manifestOf(id, stagesOf(stage), '"' + mode + '"'));
  }

  std::vector<std::string> find(const ModelQuery& query) const {
    std::vector<std::string> ids;
    for (const ModelInfo& model : ModelManager(ResourceManager::Get(), kHost).getPlatformModels(query))
      ids.push_back(model.getId());
    return ids;
  }

  const vesk::test::TemporaryFolder root;
  // Built from `root`, so it has to be declared after it; both exist before the constructor's body
  // makes the directory.
  const fs::path bundles = root / "bundles";
};

TEST_F(ModelManagerTest, ListsTheModelsThatFitNewestFirst) {
  EXPECT_TRUE(find({}).empty());
  writeBundle(
      bundles / "demonstration.qdat",
      manifestOf("demonstration", R"("features": ["demonstration"], )" + stagesOf({}), "\"desktop\""));
  // Found while it is alone; once others are installed, the lists below leave it out.
  EXPECT_THAT(find({}), ElementsAre("demonstration"));
  install("hands.qdat", "unnumbered");
  install("hands-3.qdat", "three for KVN");
  install("hands-12.qdat", "twelve");
  install("desk-20.qdat", "desk", {}, "desktop");
  install("broken-30.qdat", "broken");
  // Cut off after 100 bytes, the archive can't be read whole. Its number 30 would otherwise put it
  // ahead of "desk", as 40 would the folder below.
  fs::resize_file(bundles / "broken-30.qdat", 100);
  fs::create_directory(bundles / "folder-40.qdat");

  const auto of = [](TrackingMode mode) { return ModelQuery{"KVN", mode, "kbrad4", 2, false}; };
  // The number in the file name counts as a number: 12 comes before 3, and a name without one
  // comes last.
  EXPECT_THAT(find({}), ElementsAre("desk", "twelve", "three for KVN", "unnumbered"));
  EXPECT_THAT(find(of(TrackingMode::Hmd)), ElementsAre("twelve", "three for KVN", "unnumbered"));
  EXPECT_THAT(find(of(TrackingMode::Screentop)), ElementsAre());
  // With true as the last field the text has to occur in the id; with false, as in of(), "twelve"
  // is listed too.
  EXPECT_THAT(find({"KVN", TrackingMode::Hmd, {}, {}, true}), ElementsAre("three for KVN"));
  EXPECT_THAT(find({"KVN", {}, "vesk", {}, false}), ElementsAre());
  EXPECT_THAT(find({"KVN", {}, {}, 1, false}), ElementsAre());

  // The only model that fits but for the mode.
  EXPECT_THAT(find({"three", TrackingMode::Desktop, {}, {}, true}), ElementsAre("three for KVN"));
}

TEST_F(ModelManagerTest, KnowsWhatRunsOnTheHost) {
  // Names of systems and architectures match in any case, extensions only as written. A tflite
  // stage for Windows runs on this Linux host, an aot stage for Windows does not.
  const std::pair<Stage, bool> cases[] = {
      {{"aot", "linux", "X86_64", "\"avx\""}, true},
      {{"aot", "ALL", "all", ""}, true},
      {{"aot", "Windows", "x86_64", ""}, false},
      {{"tflite", "windows", "x86_64", ""}, true},
      {{"tflite", "android", "x86_64", ""}, false},
      {{"tflite", "all", "aarch64", ""}, false},
      {{"tflite", "all", "x86_64", "\"avx\", \"avx2\""}, false},
      {{"tflite", "all", "x86_64", "\"AVX\""}, false},
      {{"snpe", "all", "all", ""}, false},
  };
  for (const auto& [stage, runs] : cases) {
    // Each round writes the same file, so one model at most is found and the size, 0 or 1, can be
    // compared with a bool.
    install("a.qdat", "a", stage);
    EXPECT_EQ(find({}).size(), runs) << stage.engine << " " << stage.os << " " << stage.arch << " "
                                     << stage.extensions;
  }
}

TEST_F(ModelManagerTest, SpecificArchivesLieInTheDataBundleDirectory) {
  // This engine doesn't run on kHost, yet the model is returned when its archive is asked for by
  // path.
  install("a.qdat", "inside", {"snpe", "all", "all", ""});
  install("../x.qdat", "outside");
  // A link to a file is followed out of the directory, while a path through a linked directory is
  // refused.
  fs::create_symlink(root / "x.qdat", bundles / "link.qdat");
  fs::create_directory_symlink(root, bundles / "up");
  writeBundle(bundles / "text.qdat", "");

  const auto open = [](const std::string& path) {
    try {
      // at(0) on an empty list throws std::out_of_range, which is no runtime_error and so fails
      // the test instead of passing for a refusal.
      return SpecificModelManager(path, ResourceManager::Get()).getPlatformModels({}).at(0).getId();
    } catch (const std::runtime_error& error) {
      return std::string(error.what());
    }
  };
  const std::string refused = "Could not find model at: " + bundles.string();
  const std::pair<std::string, std::string> cases[] = {
      {"a.qdat", "inside"},   {bundles / "a.qdat", "inside"}, {"../bundles/a.qdat", "inside"},
      {"../x.qdat", refused}, {root / "x.qdat", refused},     {"link.qdat", "outside"},
      {"up/x.qdat", refused}, {"text.qdat", refused},
  };
  for (const auto& [path, result] : cases) EXPECT_EQ(open(path), result) << path;
  EXPECT_THAT(open("gone.qdat"), HasSubstr("Could not find resource file: "));
}

TEST_F(ModelManagerTest, EncryptedModelsNeedTheKeySetting) {
  auto secret = makeResource("models", "hand.net", "network");
  secret.encryption = VeskResource::EncryptionType::Aes256Cfc;
  // Has to be made from the same text that the environment variable gets in the second exit test.
  secret.encryption_key = sha1_key("open sesame");
  writeBundle(bundles / "a.qdat", manifestOf("a", stagesOf({})), {secret});

  const auto load = [&]() -> std::string {
    try {
      const auto models = ModelManager(ResourceManager::Get(), kHost).getPlatformModels({});
      const auto bytes = models.at(0).getStage(0).getModelBytes();
      return {bytes.begin(), bytes.end()};
    } catch (const std::runtime_error& error) {
      return error.what();
    }
  };
  // The setting is read once in a process, so each look at it gets a new one.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // Runs in the child process, which in this style goes through the test from its start and so has
  // a folder of its own. std::exit doesn't destroy the fixture, hence the removal by hand.
  const auto exitWhether = [&](const std::string& expected) {
    const bool same = load() == expected;
    fs::remove_all(root);
    std::exit(same ? 0 : 1);
  };
  const testing::ExitedWithCode well(0);
  EXPECT_EXIT(exitWhether("failed to load resource data with provided key"), well, "");
  EXPECT_EXIT(
      {
        setenv("VESK_MODEL_RESOURCE_KEY", "open sesame", 1);
        exitWhether("network");
      },
      well, "");
}

}  // namespace
}  // namespace vesk
