#pragma once

#include <string>

/// Libraries that are loaded while the program runs.
namespace vesk::platform {

/// Binds all of the library's symbols at once and shows them to nobody else. Throws with the system's reason.
void* load_library(const std::string& path);

/// The address of an export; null when the library has none of that name.
void* get_symbol(void* library, const char* name);

bool free_library(void* library);

}  // namespace vesk::platform
