#pragma once

#include <string>

/// What the machine is, for people.
namespace vesk::platform {

std::string PlatformName();
/// The distribution with its version, or "Unknown".
std::string OsVersionName();
std::string KernelVersion();

/// "Intel", "AMD", or what the processor calls its maker; "Unknown" for one that doesn't tell.
std::string CpuManufacturer();
std::string CpuModel();

}  // namespace vesk::platform
