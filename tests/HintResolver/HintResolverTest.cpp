/*
 * These tests install small model archives in a temporary folder and check which model is picked
 * for a set of hints and a device. The models come from a real manager, so archive loading and
 * device filtering run before the hints are resolved. resolveHints works in place on the hint list
 * and the attributes, so each case hands it fresh copies and compares what is left of them. The
 * last test feeds the tie-break hand-made descriptions and needs no archives.
 */
#include <gtest/gtest.h>
#include <stdlib.h>

#include <filesystem>

#include "../Model/Archives.h"
#include "HintResolver/HintResolver.h"
#include "HintResolver/ModelFilter.h"
#include "Model/ModelManager.h"
#include "support/TemporaryFolder.h"

namespace qm {
namespace {

namespace fs = std::filesystem;
using vesk::SelectionAttributes;

using Hints = std::vector<std::string>;

/// A folder of model archives, and the models that fit a device.
std::vector<vesk::ModelDescription> installedModels() {
  // Declared before the manager and so destroyed after it. The function returns descriptions only,
  // so nothing in the result needs the folder again.
  const vesk::test::TemporaryFolder folder;
  // Set before the manager is made, and overwriting any earlier value, since each call uses a
  // folder of its own.
  setenv("OSTREL_QDAT_DIR", folder.c_str(), 1);
  // The number in a file name becomes the model's number: hands-12.qdat holds model 12, and
  // hands.qdat holds one without a number. The features are spliced in as raw JSON, so they carry
  // their own quotes.
  const auto install = [&](const std::string& file, const std::string& id, const std::string& features,
                           const std::string& more = "", const std::string& mode = "\"hmd\"") {
    const std::string members =
        R"("image_resolution": [384, 384], "stages": [], "features": [)" + features + "]";
    vesk::writeBundle(folder / file, vesk::manifestOf(id, members + more, mode));
  };
  install("hands-12.qdat", "twelve", "");
  install("hands-3.qdat", "three", "\"microgestures\"");
  install("hands.qdat", "unnumbered", "\"hand-on-object\", \"microgestures\"");
  install("subtracting-20.qdat", "subtracting", "", R"(, "frame_subtraction": true)");
  install("ambient-25.qdat", "dim", "\"ambient\", \"ultra_performance_mode\"");
  install("desk-30.qdat", "desk", "", "", "\"desktop\"");
  install("broken-40.qdat", "broken", "");
  // Cutting the finished archive to 200 bytes leaves a damaged file beside good ones, which must
  // not keep the others from loading.
  fs::resize_file(folder / "broken-40.qdat", 200);

  const vesk::ModelManager manager(vesk::ResourceManager::Get());
  std::vector<vesk::ModelDescription> models;
  for (const auto& model : manager.getPlatformModels({"KVN", vesk::TrackingMode::Hmd, "kbrad4", 2, false}))
    models.push_back(model.getTags());
  return models;
}

/// A camera that offers everything.
SelectionAttributes camera() {
  SelectionAttributes attributes;
  attributes.framerate = {{30, 45, 90, 120}, 90.0};
  attributes.frameSubtraction = {{false, true}, false};
  attributes.resolution = {{{384, 384}}, vesk::Resolution{384, 384}};
  attributes.cameraCount = {{2}, 2};
  // Only the options are filled in. The processor has no value until a hint sets one.
  attributes.processor.options = {"point_index_finger"};
  return attributes;
}

TEST(HintResolver, ChoosesAModelByHintsAndDevice) {
  const auto models = installedModels();
  // Seven archives were installed. The desktop one does not fit an HMD device and the truncated
  // one cannot be loaded, which leaves five.
  ASSERT_EQ(models.size(), 5u);

  SelectionAttributes dim = camera();
  dim.ambient = {{false, true}, true};
  SelectionAttributes subtracting = camera();
  subtracting.frameSubtraction.value = true;
  SelectionAttributes large = camera();
  large.resolution.value = vesk::Resolution{512, 512};

  // Hints are taken in order, and one that no remaining model can meet is dropped. With
  // hand_on_object first, only the unnumbered model is left and model_id:3 goes; in the opposite
  // order model 3 wins and hand_on_object goes. A misspelt or empty hint is dropped as well. An
  // ambient device adds "ambient" to the accepted hints by itself, and a resolution outside the
  // offered ones leaves no model at all.
  const struct {
    SelectionAttributes attributes;
    Hints hints;
    std::string chosen;
    Hints accepted;
  } cases[] = {
      {camera(), {}, "twelve", {}},
      {camera(), {"microgestures"}, "three", {"microgestures"}},
      {camera(), {"hand_on_object", "model_id:3"}, "unnumbered", {"hand_on_object"}},
      {camera(), {"model_id:3", "hand_on_object"}, "three", {"model_id:3"}},
      {camera(), {"model_id:99", "model_tag:model_name:three"}, "three", {"model_tag:model_name:three"}},
      {camera(), {"hand-on-object", "Microgestures", "model_tag:", "model_id:"}, "twelve", {}},
      {camera(), {"high_background_illumination"}, "subtracting", {"high_background_illumination"}},
      {camera(), {"model_id:20"}, "subtracting", {"model_id:20"}},
      {camera(), {"app_immersive", "app_passthrough"}, "twelve", {}},
      {camera(), {"user_input", "user_input"}, "twelve", {"user_input", "user_input"}},
      // What only ambient models offer.
      {camera(), {"ambient", "high_hand_fidelity"}, "twelve", {}},
      {dim, {"high_hand_fidelity"}, "dim", {"high_hand_fidelity", "ambient"}},
      {dim, {"microgestures"}, "none", {"microgestures", "ambient"}},
      {subtracting, {}, "subtracting", {}},
      {large, {"fast_hand_motion"}, "none", {}},
  };
  for (const auto& [device, hints, chosen, accepted] : cases) {
    // Copies, because resolveHints narrows the hints to the accepted ones and writes its choices
    // into the attributes.
    SelectionAttributes attributes = device;
    Hints active = hints;
    const auto model = resolveHints(models, active, attributes);
    const std::string context = testing::PrintToString(hints);
    EXPECT_EQ(model ? model->id : "none", chosen) << context;
    EXPECT_EQ(active, accepted) << context;
  }
}

TEST(HintResolver, FixesTheAttributesOfTheDevice) {
  const auto models = installedModels();
  // Of two hints that contradict each other the first one wins. The camera offers 30 to 120
  // frames, so low_resource_usage takes 30 and fast_hand_motion 120, whichever comes first. The
  // only model with frame subtraction has no microgestures, so these two hints exclude each other
  // in the same way.
  const struct {
    Hints hints;
    double framerate;
    bool frameSubtraction;
    std::string processor;
  } cases[] = {{{}, 90, false, ""},
               {{"low_resource_usage", "fast_hand_motion"}, 30, false, ""},
               {{"fast_hand_motion", "low_resource_usage"}, 120, false, ""},
               {{"microgestures", "high_background_illumination"}, 90, false, ""},
               {{"high_background_illumination", "microgestures"}, 90, true, ""},
               {{"straight_index_fingers"}, 90, false, "point_index_finger"}};
  for (const auto& [hints, framerate, frameSubtraction, processor] : cases) {
    SelectionAttributes attributes = camera();
    Hints active = hints;
    EXPECT_TRUE(resolveHints(models, active, attributes));
    const std::string context = testing::PrintToString(hints);
    EXPECT_EQ(attributes.framerate.value, framerate) << context;
    EXPECT_EQ(attributes.frameSubtraction.value, frameSubtraction) << context;
    EXPECT_EQ(attributes.processor.value.value_or(""), processor) << context;
  }
}

// The number decides only between models that are equal otherwise: newer beats plain by 4 to 3,
// but repeated loses in spite of its 9 because it lists a feature. Newer and twin tie in
// everything, and the earlier one in the list is taken.
TEST(TiebreakModelSelection, PrefersCheapThenPlainThenNewModels) {
  const vesk::ModelDescription rich{
      "rich", "", 9, {"dsp"}, {"featured", "hand-on-object", "microgestures", "ui_mode"}};
  const vesk::ModelDescription plain{"plain", "", 3, {"cpu"}, {}};
  const vesk::ModelDescription newer{"newer", "", 4, {"cpu"}, {}};
  const vesk::ModelDescription twin{"twin", "", 4, {"cpu"}, {}};
  const vesk::ModelDescription repeated{"repeated", "", 9, {"cpu"}, {"cpu"}};
  const vesk::ModelDescription unknown{"unknown", "", 9, {"dsp"}, {"sixth_finger"}};
  EXPECT_EQ(modelFeatureCost(rich), 31u);
  // One feature the code does not know outweighs the four known ones of rich, 65 to 31, so rich
  // wins the first selection below.
  EXPECT_EQ(modelFeatureCost(unknown), 65u);
  EXPECT_EQ(tiebreakModelSelection({plain, rich, unknown})->name, "rich");
  EXPECT_EQ(tiebreakModelSelection({unknown, repeated, plain, newer, twin})->name, "newer");
  EXPECT_FALSE(tiebreakModelSelection({}));
}

}  // namespace
}  // namespace qm
