#pragma once

#include <filesystem>
#include <functional>

#include "utility/Value.h"

namespace vesk {

/// Changes a JSON settings file that has several writers, and returns its new content.
///
/// `edit` gets what the file holds now and changes only what its caller owns; the others' settings stay.
/// Writers of one file take turns, and a crash leaves the file as it was or as it became. A file that isn't a
/// JSON object is copied to "<file>.invalid" and begun anew.
///
/// Who changes a setting applies it first. When the file can't be written this throws an error that tells so
/// to people: what they have changed holds, but not for long.
Value UpdateSettingsFile(const std::filesystem::path& path, const std::function<void(Value::Hash&)>& edit);

}  // namespace vesk
