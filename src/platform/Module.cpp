#include "platform/Module.h"

#include <dlfcn.h>
#include <link.h>

#include <cstdio>
#include <filesystem>

namespace vesk::platform {
namespace {

std::string FindModuleFile() {
  Dl_info info{};
  link_map* module = nullptr;
  if (!dladdr1(reinterpret_cast<void*>(&FindModuleFile), &info, reinterpret_cast<void**>(&module),
               RTLD_DL_LINKMAP)) {
    std::fprintf(stderr, "The file of the running module is unknown\n");
    return {};
  }
  if (!module->l_name || !*module->l_name) return ProcessImagePath();  // the program itself bears no name
  std::error_code error;
  return std::filesystem::absolute(module->l_name, error).lexically_normal();
}

// A library may be loaded by a relative path, which holds only until the application changes its directory.
[[maybe_unused]] const std::string& foundWhenLoaded = ModuleFilePath();

}  // namespace

const std::string& ModuleFilePath() {
  static const auto& path =
      *new std::string(FindModuleFile());  // threads may still ask while the process ends
  return path;
}

void KeepModuleLoaded() { ::dlopen(ModuleFilePath().c_str(), RTLD_LAZY | RTLD_NOLOAD | RTLD_NODELETE); }

std::string ProcessImagePath() {
  std::error_code error;
  const auto path = std::filesystem::read_symlink("/proc/self/exe", error);
  if (error)
    std::fprintf(stderr, "The file of the running program is unknown: %s\n", error.message().c_str());
  return path;
}

}  // namespace vesk::platform
