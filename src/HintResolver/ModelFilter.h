#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "DataStructures/SelectionAttributes.h"
#include "Model/ModelDescription.h"

namespace qm {

/// Narrows a list of models step by step. Each step changes the working state, which is then committed or
/// rolled back. Lives for one choice of a model.
class ModelFilter {
 public:
  ModelFilter(const vesk::SelectionAttributes& attributes, std::vector<vesk::ModelDescription> models);

  void commit() { committed_ = working_; }
  void rollback() { working_ = committed_; }

  void requireTag(const std::string& tag) { working_.requiredTags.insert(tag); }
  void excludeTag(const std::string& tag) { working_.excludedTags.insert(tag); }
  vesk::SelectionAttributes& attributes() { return working_.attributes; }
  const vesk::SelectionAttributes& committedAttributes() const { return committed_.attributes; }

  /// The models that carry all tags that the working state requires, and none that it excludes. Features
  /// count as tags.
  std::vector<vesk::ModelDescription> getMatchingModels() const;

 private:
  struct FilterState {
    vesk::SelectionAttributes attributes;
    std::set<std::string> requiredTags;
    std::set<std::string> excludedTags;
  };

  FilterState committed_;
  FilterState working_;
  const std::vector<vesk::ModelDescription> models_;
};

/// The model with the lowest cost; among equals the one with the fewest features, then the newest, then the
/// first.
std::optional<vesk::ModelDescription> tiebreakModelSelection(
    const std::vector<vesk::ModelDescription>& models);

/// One bit for each thing that makes a model a special or a slow one, the weightiest highest.
uint64_t modelFeatureCost(const vesk::ModelDescription& model);

}  // namespace qm
