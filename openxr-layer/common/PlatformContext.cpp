/*
 * Starts the layer's logging from its settings, tells whether a tracking service is listening, and
 * gives the pose assumed for the camera when none is known. Construction loads the settings first,
 * since the log level comes from them. The two queries only read the state of the system or the
 * current settings, and log what they found.
 */
#include "common/PlatformContext.h"

#include <filesystem>

#include "common/Config.h"
#include "geometry/Numbers.h"
#include "platform/Directories.h"
#include "platform/LocalSocket.h"

namespace Zorvalith::OpenXR {
namespace {

using zorvalith::log::Level;

Level GetLogLevel() {
  static constexpr std::pair<const char*, Level> kLevels[] = {
      {"all", Level::trace},    {"debug", Level::debug}, {"info", Level::info},
      {"warn", Level::warning}, {"error", Level::error}, {"", Level::debug},
  };
  // Copies the text, because the settings returned by `Current` are held only until the end of
  // this statement.
  const std::string text = Config::Current()->log_level;
  for (const auto& [name, level] : kLevels)
    if (InLowerCase(text) == name) return level;
  // Runs while the arguments for `logging_` are evaluated, so this line still goes to the loggers
  // that were there before.
  LAYER_LOG_WARN("Unknown logging level \"{}\", defaulting to WARN", text);
  return Level::warning;
}

/// Applications can't write where the settings are, so the log lies with the user's data.
std::filesystem::path LogFile() {
  const std::string folder = vesk::platform::AppDataDirectory();
  return folder.empty() ? "" : std::filesystem::path(folder) / "Zorvalith/OpenXR/ZorvalithOpenXR.log";
}

}  // namespace

// The comma makes `Reload` finish before `GetLogLevel` reads the settings. `LogFile` may be
// evaluated before or after them, as it doesn't use the settings.
PlatformContext::PlatformContext() : logging_((Config::Reload(), GetLogLevel()), LogFile()) {
  LAYER_LOG_INFO("Platform is Linux");
}

bool PlatformContext::IsTrackingServiceAvailable() {
  std::error_code error;
  if (std::filesystem::exists("/.flatpak-info", error)) {
    LAYER_LOG_WARN("Running application is a sandbox application, assuming tracking is available");
    return true;
  }

  for (const auto& folder : vesk::platform::LocalSocketDirectories()) {
    // With an error code, a folder that is missing or unreadable ends its loop instead of
    // throwing, and the search goes on with the next folder.
    for (std::filesystem::directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error)) {
      const std::string name = entry->path().filename();
      if (name == "Vesk Service") continue;  // only older clients call there, and the service warns of them
      if (!vesk::platform::IsListening(entry->path())) continue;
      LAYER_LOG_INFO("Found tracking Zorvalith hand-tracking service {}", name);
      return true;
    }
  }
  LAYER_LOG_INFO("No Zorvalith tracking service was found in a running state on this system");
  return false;
}

Pose PlatformContext::GetDefaultTrackerPose() {
  const auto config = Config::Current();
  const Eigen::Vector3f position = FromXr(config->pos);
  // With no tilt this is (-90, 0, 180); a tilt of 10 gives -80 about X.
  const Eigen::Vector3f degrees(config->tilt_angle - 90, 0, 180);
  LAYER_LOG_INFO("Default Tracker Position: X:{:.4F}, Y:{:.4F}, Z:{:.4F} metres", position.x(), position.y(),
                 position.z());
  LAYER_LOG_INFO("Default Tracker Tilt:     X:{:.4F}, Y:{:.4F}, Z:{:.4F} degrees", degrees.x(), degrees.y(),
                 degrees.z());

  const auto turn = [&](int axis) {
    return Eigen::AngleAxisf(vesk::geometry::degToRad(degrees[axis]), Eigen::Vector3f::Unit(axis));
  };
  // The rightmost turn acts first: X, then Y, then Z. Without tilt, (0, 1, 0) becomes (0, 0, -1)
  // by the turn about X, and the half turn about Z leaves it there.
  return {turn(2) * turn(1) * turn(0), position};
}

}  // namespace Zorvalith::OpenXR
