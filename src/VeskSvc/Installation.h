#pragma once

#include <string>

namespace vesk {

constexpr char kServiceName[] = "ZorvalithTracking";

/// Registers the running program with systemd, to be started with the machine, and restarts a service that
/// runs already. Says on the standard output what has become of it; false when it failed.
bool InstallService();
/// Stops the service and removes it again; its user and its settings stay.
bool RemoveService();

/// What systemd is told about a service program at that path. Throws for a path that systemd can't take.
std::string ServiceUnit(const std::string& program);

}  // namespace vesk
