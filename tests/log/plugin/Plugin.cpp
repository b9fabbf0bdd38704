#include "log/Log.h"
#include "resource_manager/ResourceManager.h"

/// Logs a line and tells where the library believes to be.
extern "C" __attribute__((visibility("default"))) const char* LogFromPlugin() {
  static const std::string directory = vesk::ResourceManager::ExecutableDirectory();
  VESK_LOG_INFO(console, "from the library");
  return directory.c_str();
}
