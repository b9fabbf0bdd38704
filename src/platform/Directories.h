#pragma once

#include <string>

/// The directories that the operating system sets aside. Every program of the system asks here, so that they
/// find each other's files.
namespace vesk::platform {

/// Machine-wide data: the variable "programdata", or /var/lib.
std::string ProgramDataDirectory();

/// The user's data: the variable "appdata", or `$XDG_DATA_HOME`, or ~/.local/share. Empty for a user without
/// home.
std::string AppDataDirectory();

/// `$TMPDIR` or /tmp, with a trailing "/".
std::string TempDirectory();

}  // namespace vesk::platform
