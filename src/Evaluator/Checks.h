#pragma once

#include <filesystem>
#include <memory>

#include "Execution/Tensor.h"
#include "utility/Value.h"

/// What the parts of the evaluator check alike: what comes from a model or a user may be anything.
namespace vesk {

/// The tensor's floats; null when there is no tensor, or one of another type or of fewer elements.
float* floatsOf(const std::shared_ptr<OwningTensor>& tensor, int64_t count = 1);

/// The JSON text of a file that exists; null when it holds none. Logs `failure` and throws it when the file
/// can't be opened.
Value readUserFile(const std::filesystem::path& file, const char* failure);

/// Faults of models that users can live with stop a developer, who has set `OSTREL_DEV`.
void throwForDevelopers();

}  // namespace vesk
