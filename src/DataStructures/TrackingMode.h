#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace vesk {

/// How a camera is mounted. Single bits, so that modes combine to a `TrackingModeSet`.
enum class TrackingMode : std::int32_t { Hmd = 1, Desktop = 2, Screentop = 4 };

/// Reads "Hmd", "Desktop" or "Screentop" in any case; nothing for any other text.
std::optional<TrackingMode> TrackingModeFromString(const std::string& text);

std::string TrackingModeToString(TrackingMode mode);

/// An absent mode is "Any".
std::string TrackingModeToString(std::optional<TrackingMode> mode);

/// The modes that a model or device supports.
struct TrackingModeSet {
  std::uint32_t bits = 0;

  /// Throws for a text that is no mode.
  static TrackingModeSet FromModes(const std::vector<std::string>& modes);

  bool Contains(TrackingMode mode) const { return (bits & static_cast<std::uint32_t>(mode)) != 0; }

  std::vector<std::string> ToStrings() const;
};

}  // namespace vesk
