#pragma once

#include <string>

namespace vesk::platform {

/// The program or library file that holds this code, as an absolute path: in the client library it is the
/// library, not the application that loaded it. Empty, with a message on the standard error stream, when
/// unknown.
const std::string& ModuleFilePath();

/// Keeps the library that holds this code from being unloaded, for threads that nobody can wait for.
void KeepModuleLoaded();

/// The file of the running program. Empty, with a message on the standard error stream, when unknown.
std::string ProcessImagePath();

}  // namespace vesk::platform
