#pragma once

#include <string>

/// The program that starts the machine's services and watches over them.
namespace vesk::platform {

/// Whether it has started this process and wants to hear from it.
bool HasServiceManager();
/// Tells it "READY=1" or "STOPPING=1". Nobody hears it without a service manager.
void NotifyServiceManager(const std::string& state);

/// Lines for the system's own log, which the service manager shows beside the service.
void WriteSystemLog(bool error, const std::string& text);

}  // namespace vesk::platform
