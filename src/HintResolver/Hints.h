#pragma once

#include <string>

#include "HintResolver/ModelFilter.h"

/// The words by which clients describe their situation.
namespace qm::Hints {

/// Applies a hint to the filter's working state. On false the caller rolls the filter back.
using Handler = bool (*)(const std::string& hint, ModelFilter& filter);

/// Null for a word that is no hint.
Handler findHandler(const std::string& hint);

/// Whether it does nothing but choose the camera's frame rate.
bool setsFrameRate(const std::string& hint);

}  // namespace qm::Hints
