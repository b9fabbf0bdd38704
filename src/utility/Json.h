#pragma once

#include <fstream>
#include <istream>
#include <string>

#include "utility/Value.h"

/// JSON text of values. The reader takes a superset of JSON (commas may be missing, strings may hold any
/// byte); the writer writes standard JSON. Neither looks at any locale.
namespace vesk {

struct JsonFormat {
  bool escapeSlash = true;  ///< write "/" as "\/"
  bool indented = false;    ///< two spaces per level, each member on its own line
  /// Nine significant digits for numbers that six decimals would change. For data that is read back as
  /// floats.
  bool exact = false;
  /// Every value reads back as the same. Otherwise, numbers have six decimals, texts end at a NUL, and other
  /// control characters stand in them as they are.
  bool lossless = false;
};
/// Stored documents.
inline constexpr JsonFormat kIndentedJson{true, true, false};

/// Messages and log lines are compact, the default.
std::string WriteJson(const Value& value, JsonFormat format = {});

/// Reads one value and leaves the stream behind it. Throws when the text is not JSON, nests deeper than 128
/// levels or ends early.
Value ReadValue(std::istream& stream);

/// Reads one value into `value`, which keeps its content when that fails.
std::istream& ReadJson(std::istream& stream, Value& value);

/// The value in a file; null when the file is missing or damaged.
///
///   const Value config = ReadJsonFile(ResourceManager::OpenConfigFile());
Value ReadJsonFile(std::ifstream file);

/// Reads the text that a time point is written as, without its quotes: 2020-01-31T12:00:00Z. Throws on any
/// other.
Value ReadTimePoint(std::istream& stream);

}  // namespace vesk
