#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "platform/Library.h"
#include "platform/TemporaryFile.h"

namespace vesk::aot {

/// What `get_api_version` answers.
inline constexpr int32_t kByNameVersion = 1;          ///< each function is an export
inline constexpr int32_t kInterfaceTableVersion = 3;  ///< one export hands out a table of functions

/// Holds a model's library. The system loads libraries from files only, so the model is written to a
/// temporary one, which lives as long as the library is loaded.
class AOTLoader {
 public:
  /// Called once, before all else. False when the file can't be written; the log tells. Throws when the model
  /// is no library.
  bool load_from_data(const std::vector<uint8_t>& model);

  /// The library's generation. Throws when it is none of ours.
  int32_t get_api_version() const;

  /// What a by-name library calls itself; -1 when it says nothing.
  int32_t get_abi_version() const;

  /// Looks up an exported function; false when there is none of that name.
  template <typename Function>
  bool find(const char* name, Function*& function) const {
    function = reinterpret_cast<Function*>(platform::get_symbol(library_.get(), name));
    return function != nullptr;
  }

 private:
  struct Unload {
    void operator()(void* library) const { platform::free_library(library); }
  };

  std::unique_ptr<platform::TemporaryFile> file_;
  std::unique_ptr<void, Unload> library_;  // unloaded before its file goes
};

/// Removes the library files that a crash has left behind. Throws when the temporary directory can't be read.
void remove_stale_temporary_files();

}  // namespace vesk::aot
