/*
 * Passes library handling on to the dynamic loader and turns only a failed load into an exception.
 */
#include "platform/Library.h"

#include <dlfcn.h>

#include <stdexcept>

namespace vesk::platform {

void* load_library(const std::string& path) {
  // RTLD_NOW makes an unresolved function fail here rather than at its first call.
  void* library = ::dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
  if (!library) throw std::runtime_error("Error loading " + path + ", code: " + ::dlerror());
  return library;
}

void* get_symbol(void* library, const char* name) { return ::dlsym(library, name); }

bool free_library(void* library) { return ::dlclose(library) == 0; }

}  // namespace vesk::platform
