/*
 * Translates tracking modes to and from their names, one at a time or as a set with a bit for each
 * mode. A single unknown name gives no value, and `FromModes` turns that into an exception.
 */
#include "DataStructures/TrackingMode.h"

#include <algorithm>
#include <locale>
#include <stdexcept>

namespace vesk {
namespace {

// `ToStrings` lists only modes that stand here, and in this order, whatever order the set was made
// from.
constexpr TrackingMode kModes[] = {TrackingMode::Hmd, TrackingMode::Desktop, TrackingMode::Screentop};

}  // namespace

std::optional<TrackingMode> TrackingModeFromString(const std::string& text) {
  std::string lower = text;
  // The classic locale keeps the result independent of the language that the system is set to.
  for (char& letter : lower) letter = std::tolower(letter, std::locale::classic());
  if (lower == "hmd") return TrackingMode::Hmd;
  if (lower == "desktop") return TrackingMode::Desktop;
  if (lower == "screentop") return TrackingMode::Screentop;
  return std::nullopt;
}

std::string TrackingModeToString(TrackingMode mode) {
  switch (mode) {
    case TrackingMode::Hmd:
      return "Hmd";
    case TrackingMode::Desktop:
      return "Desktop";
    case TrackingMode::Screentop:
      return "Screentop";
  }
  return "Unsupported: " + std::to_string(static_cast<std::int32_t>(mode));
}

std::string TrackingModeToString(std::optional<TrackingMode> mode) {
  // `*mode` is a plain mode, so this calls the overload above and not itself.
  return mode ? TrackingModeToString(*mode) : "Any";
}

TrackingModeSet TrackingModeSet::FromModes(const std::vector<std::string>& modes) {
  TrackingModeSet set;
  for (const std::string& text : modes) {
    const auto mode = TrackingModeFromString(text);
    if (!mode) throw std::runtime_error("Could not create a tracking mode set from mode: " + text);
    // "Hmd" and "Screentop" give 1 | 4 = 5. A repeated name changes nothing, and an empty list
    // gives an empty set.
    set.bits |= static_cast<std::uint32_t>(*mode);
  }
  return set;
}

std::vector<std::string> TrackingModeSet::ToStrings() const {
  std::vector<std::string> names;
  for (const TrackingMode mode : kModes)
    if (Contains(mode)) names.push_back(TrackingModeToString(mode));
  return names;
}

}  // namespace vesk
