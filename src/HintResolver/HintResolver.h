#pragma once

#include <optional>
#include <string>
#include <vector>

#include "DataStructures/SelectionAttributes.h"
#include "Model/ModelDescription.h"

namespace qm {

/// Chooses the model that a device runs; empty when none fits.
///
/// The hints are applied in their order, each as long as a model is left. `hints` becomes the list of those
/// that were accepted, `attributes` what they make of the device's attributes.
std::optional<vesk::ModelDescription> resolveHints(std::vector<vesk::ModelDescription> models,
                                                   std::vector<std::string>& hints,
                                                   vesk::SelectionAttributes& attributes);

}  // namespace qm
