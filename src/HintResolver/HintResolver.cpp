/*
 * Turns the hints of a client into one model by narrowing a ModelFilter. Each hint is looked up,
 * applied to the working state, and then committed or rolled back, so that the next one starts
 * from a committed state. Rules for ambient and frame subtraction frame the hints, and a tiebreak
 * picks among the models that are left.
 */
#include "HintResolver/HintResolver.h"

#include <fmt/format.h>

#include <utility>

#include "HintResolver/Hints.h"
#include "HintResolver/ModelFilter.h"
#include "log/Log.h"

namespace qm {
namespace {

/// Keeps what has been done to the filter if a model is left.
bool commitIfMatching(ModelFilter& filter) {
  if (filter.getMatchingModels().empty()) {
    filter.rollback();
    return false;
  }
  filter.commit();
  return true;
}

bool accept(const std::string& hint, ModelFilter& filter) {
  const auto apply = Hints::findHandler(hint);
  if (!apply) {
    VESK_LOG_INFO(console, "Hint {} is unknown hint string, ignoring", hint);
    return false;
  }
  if (apply(hint, filter)) return commitIfMatching(filter);
  // A handler may have changed the state before it failed, so its changes have to go before the
  // next hint.
  filter.rollback();
  return false;
}

void logAccepted(const std::vector<std::string>& hints) {
  if (hints.empty()) {
    VESK_LOG_INFO(console, "HintResolver did not accept any hints");
  } else {
    VESK_LOG_INFO(console, "HintResolver accepted hints: {} ", fmt::join(hints, " "));
  }
}

}  // namespace

std::optional<vesk::ModelDescription> resolveHints(std::vector<vesk::ModelDescription> models,
                                                   std::vector<std::string>& hints,
                                                   vesk::SelectionAttributes& attributes) {
  if (const auto& size = attributes.resolution.value)
    VESK_LOG_INFO(console, "Camera resolution: {}x{}", size->width, size->height);

  ModelFilter filter(attributes, std::move(models));
  const bool ambient = attributes.ambient.value == true;
  if (!ambient) {
    // Before the hints, or one that only ambient models satisfy would be accepted and leave no model.
    filter.excludeTag("ambient");
    // Committed without a look at what is left, so that the rollback of a failed hint can't bring
    // the ambient models back.
    filter.commit();
  }

  std::vector<std::string> accepted;
  for (const std::string& hint : hints)
    if (accept(hint, filter)) accepted.push_back(hint);

  // Comes after the hints because one of them may turn frame subtraction on. The exclusion is only
  // a preference: if just framesub models are left, it is rolled back.
  if (filter.attributes().frameSubtraction.value != true) {
    filter.excludeTag("framesub");
    commitIfMatching(filter);
  }
  if (ambient) {
    // A firm demand, unlike the one above: without an ambient model the result is empty. It needs
    // no commit, since matching reads the working state and the attributes don't change here.
    filter.requireTag("ambient");
    accepted.push_back("ambient");
  }

  logAccepted(accepted);
  hints = std::move(accepted);
  attributes = filter.committedAttributes();
  return tiebreakModelSelection(filter.getMatchingModels());
}

}  // namespace qm
