/*
 * Decides which models fit a state of attributes and tags, and which of several fitting ones wins.
 * For each query the attributes are translated into tags and joined with the explicitly required
 * ones, so that a model is judged by sets of words alone. The tiebreak then orders the fitting
 * models by a cost built from bits.
 */
#include "HintResolver/ModelFilter.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <tuple>
#include <utility>

#include "log/Log.h"

namespace qm {
namespace {

using vesk::ModelDescription;
using Tags = std::set<std::string>;

/// What the attributes demand of a model, in the words of its tags.
Tags requiredAttributeTags(const vesk::SelectionAttributes& attributes) {
  // An attribute without a value demands nothing. Frame subtraction that is off demands nothing
  // either; keeping framesub models out takes an excluded tag.
  Tags tags;
  if (const auto& size = attributes.resolution.value)
    tags.insert(fmt::format("{}x{}", size->width, size->height));
  if (const auto& count = attributes.cameraCount.value) tags.insert(fmt::format("camera_count:{}", *count));
  if (attributes.frameSubtraction.value == true) tags.insert("framesub");
  return tags;
}

bool matches(const ModelDescription& model, const Tags& required, const Tags& excluded) {
  // Tags and features go into one set, so a demand is met by either, and an exclusion hits either.
  Tags carried(model.tags.begin(), model.tags.end());
  carried.insert(model.features.begin(), model.features.end());

  for (const std::string& tag : required) {
    if (carried.count(tag)) continue;
    VESK_LOG_DEBUG(console, "Failed to match required tag: {}", tag);
    VESK_LOG_DEBUG(console, "Model tags:");
    for (const std::string& own : model.tags) VESK_LOG_DEBUG(console, "- {}", own);
    return false;
  }
  return std::none_of(excluded.begin(), excluded.end(),
                      [&](const std::string& tag) { return carried.count(tag) > 0; });
}

}  // namespace

// working_ is copied from committed_, which relies on committed_ being declared first in the
// class.
ModelFilter::ModelFilter(const vesk::SelectionAttributes& attributes, std::vector<ModelDescription> models)
    : committed_{attributes, {}, {}}, working_(committed_), models_(std::move(models)) {}

std::vector<ModelDescription> ModelFilter::getMatchingModels() const {
  // Derived anew on each call, so a rollback of the attributes also takes back the tags that they
  // demanded.
  Tags required = requiredAttributeTags(working_.attributes);
  required.insert(working_.requiredTags.begin(), working_.requiredTags.end());

  std::vector<ModelDescription> matching;
  for (const ModelDescription& model : models_) {
    VESK_LOG_DEBUG(console, "Checking Model Matched: {} {} {}", model.modelNumber, model.name, model.id);
    if (!matches(model, required, working_.excludedTags)) continue;
    VESK_LOG_DEBUG(console, "Model Matched: {} {}", model.modelNumber, model.name);
    matching.push_back(model);
  }
  return matching;
}

std::optional<ModelDescription> tiebreakModelSelection(const std::vector<ModelDescription>& models) {
  if (models.empty()) return {};
  const auto rank = [](const ModelDescription& model) {
    // Tuples compare from left to right, so a later entry counts only when the earlier ones are
    // equal. The number is negated to let the higher one win.
    return std::tuple(modelFeatureCost(model), model.features.size(), -model.modelNumber);
  };
  // min_element returns the first of equals, which makes the order of the list the last criterion.
  const auto best = std::min_element(
      models.begin(), models.end(),
      [&](const ModelDescription& a, const ModelDescription& b) { return rank(a) < rank(b); });
  VESK_LOG_INFO(console, "Tiebreak selected model {} with cost {}", best->name, modelFeatureCost(*best));
  return *best;
}

uint64_t modelFeatureCost(const ModelDescription& model) {
  constexpr uint64_t kUnknownFeature = 64;
  // Each cost is a power of two, so one weightier thing outweighs all lighter ones together: cpu
  // alone costs 32, the five below it 31. A new entry needs a bit of its own to keep this.
  static const std::map<std::string, uint64_t> kCosts = {{"dsp", 1},
                                                         {"featured", 2},
                                                         {"hand-on-object", 4},
                                                         {"microgestures", 8},
                                                         {"ui_mode", 16},
                                                         {"cpu", 32},
                                                         {"unknown-feature", kUnknownFeature}};
  const auto costOf = [](const std::string& name, uint64_t otherwise) {
    const auto known = kCosts.find(name);
    return known == kCosts.end() ? otherwise : known->second;
  };

  uint64_t cost = 0;
  // Joined with OR, so a thing named both as tag and as feature counts once. An unlisted tag is
  // free, while any number of unlisted features cost 64 together: the tag dsp with the features
  // microgestures and another unlisted one give 1 | 8 | 64 = 73.
  for (const std::string& tag : model.tags) cost |= costOf(tag, 0);
  for (const std::string& feature : model.features) cost |= costOf(feature, kUnknownFeature);
  return cost;
}

}  // namespace qm
