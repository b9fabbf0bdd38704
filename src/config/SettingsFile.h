#pragma once

#include <filesystem>
#include <functional>

#include "utility/Json.h"

namespace vesk {

/// Changes a JSON settings file that has several writers, and returns its new content.
///
/// `edit` gets what the file holds now and changes only what its caller owns; the others' settings stay.
/// Writers of one file take turns, and a crash leaves the file as it was or as it became. A file that isn't a
/// JSON object is copied to "<file>.invalid" and begun anew. Throws "failed to open: " or "failed to update:
/// " with the path.
Value UpdateSettingsFile(const std::filesystem::path& path, const std::function<void(Value::Hash&)>& edit,
                         JsonFormat format = kIndentedJson);

}  // namespace vesk
