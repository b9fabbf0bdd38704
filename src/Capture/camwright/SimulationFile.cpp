/*
 * Keeps a set of simulated cameras in step with a JSON file and chooses the backend that the
 * program gets. Each enumeration reads the file again; if its text has changed, it is parsed as a
 * whole and then compared with the cameras known so far, which are unplugged, plugged in again or
 * replaced. A file that can't be read or parsed leaves the cameras as they are. An installed
 * backend takes precedence over the file, which an environment variable names.
 */
#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fstream>
#include <iterator>
#include <map>
#include <optional>
#include <set>
#include <sstream>
#include <stdexcept>
#include <utility>

#include "Capture/camwright/Simulation.h"
#include "log/Log.h"
#include "platform/Environment.h"
#include "utility/Json.h"

namespace camwright {
namespace simulation {
namespace {

std::mutex installed_mutex;
std::shared_ptr<backend> installed;  // guarded by installed_mutex

Model parseModel(const std::string& name) {
  static const std::map<std::string, Model> models{
      {"KVN", Model::Kvn},       {"TQ880", Model::Tq880},
      {"6Wz", Model::SixWz},     {"Vesk Sensor 2", Model::Vesk2},
      {"mVista", Model::MVista}, {"Dravik Rig 2", Model::DravikRig2}};
  const auto model = models.find(name);
  if (model == models.end()) throw std::runtime_error("there is no camera model \"" + name + "\"");
  return model->second;
}

// Starts from the defaults of the model, which the entry's own values then replace. The path
// follows from the serial number and can't be set in the file.
Settings parseCamera(const vesk::Value& entry) {
  auto settings =
      Settings::of(parseModel(entry.getOr<std::string>("model", "")), entry.getOr<std::string>("serial", ""));
  entry.get("firmware", settings.firmware);
  entry.get("usb_speed", settings.usb_speed);
  entry.get("calibration_version", settings.calibration_version);
  if (settings.usb_speed != 2 && settings.usb_speed != 3)
    throw std::runtime_error("the USB speed must be 2 or 3");
  const bool first_model = settings.model == Model::Kvn;
  const int version = settings.calibration_version;
  // Version 3 passes for every model but the KVN, and version 1 for none.
  if (version != 0 && version != 2 && (version != 3 || first_model))
    throw std::runtime_error(first_model ? "the calibration version must be 0 or 2"
                                         : "the calibration version must be 0, 2 or 3");
  if (first_model && settings.serial.size() > 14)
    throw std::runtime_error("the serial number of a KVN has at most 14 characters");
  return settings;
}

// Throws at the first bad entry, before any camera is touched. Serial numbers must differ because
// paths are made from them, and two plugged cameras can't share a path.
std::vector<Settings> parseFile(const std::string& text) {
  std::istringstream stream(text);
  std::vector<Settings> cameras;
  std::set<std::string> serials;
  for (const auto& entry : vesk::ReadValue(stream).getArray("cameras", {})) {
    cameras.push_back(parseCamera(entry));
    if (!serials.insert(cameras.back().serial).second) {
      throw std::runtime_error("two cameras have the serial number \"" + cameras.back().serial + "\"");
    }
  }
  return cameras;
}

/// The cameras that a file lists. Each enumeration looks whether the file has changed, so that cameras come
/// and go while the service runs.
class FileBackend : public Backend {
 public:
  explicit FileBackend(std::string file) : file_(std::move(file)) {
    update();
    // Neither text nor a failed attempt at reading means that the file doesn't exist yet.
    if (!text_ && !closed_)
      VESK_LOG_INFO(console, "There are no simulated cameras before somebody writes {}", file_);
  }

  // The update comes first, so that a new camera shows up in the same enumeration that discovers
  // it.
  void enumerate(std::vector<device_info>& devices) override {
    update();
    Backend::enumerate(devices);
  }

 private:
  struct Known {
    Settings settings;
    std::shared_ptr<Camera> camera;
  };

  void update() {
    std::lock_guard lock(file_mutex_);
    // Emptied each time, as the journals would otherwise grow for as long as the service runs.
    for (const auto& [path, known] : cameras_) known.camera->take_journal();  // nobody reads it

    std::ifstream stream(file_);
    if (!stream) {
      // Saved at once, since later calls may overwrite errno.
      const int reason = errno;
      // A missing file unplugs nothing. `closed_` limits the warning to one until the file can be
      // opened again.
      if (reason == ENOENT || std::exchange(closed_, true)) return;  // an editor may just be replacing it
      VESK_LOG_WARN(console, "{} can't be read: {}", file_, std::strerror(reason));
      return;
    }
    closed_ = false;
    try {
      std::string text{std::istreambuf_iterator<char>(stream), {}};
      if (text == text_) return;
      // Stored before parsing, so a faulty file is reported once and not again at every
      // enumeration until its text changes.
      text_ = std::move(text);
      plugAll(parseFile(*text_));
    } catch (const std::exception& error) {
      VESK_LOG_WARN(console, "The simulated cameras stay as they are, {} can't be used: {}", file_,
                    error.what());
    }
  }

  // Unplugging has to come first, because `Backend::plug` throws while a camera is still plugged
  // in at the path. If only the firmware of a camera changes, the first loop unplugs it and the
  // second puts a new one at the same path, which appears 2.5 s after the old one left.
  void plugAll(const std::vector<Settings>& wanted) {
    for (auto& [path, known] : cameras_) {
      if (std::find(wanted.begin(), wanted.end(), known.settings) == wanted.end()) known.camera->unplug();
    }
    for (const auto& settings : wanted) {
      auto& known = cameras_[settings.path];
      // An unchanged camera is the same object as before, whether it stayed or returns after a
      // time off the list. For one that stayed, `plug` changes nothing.
      if (known.camera && known.settings == settings) {
        known.camera->plug();
      } else {
        known = {settings, Backend::plug(settings)};
      }
    }
  }

  const std::string file_;
  std::mutex file_mutex_;                 // guards all below
  std::optional<std::string> text_;       // when last looked at
  bool closed_ = false;                   // the file is there, but this process may not read it
  std::map<std::string, Known> cameras_;  // every camera the file ever listed, by path
};

}  // namespace

// Backends handed out earlier are unaffected. A null pointer leaves the choice to the environment
// variable again.
void install(std::shared_ptr<backend> cameras) {
  std::lock_guard lock(installed_mutex);
  installed = std::move(cameras);
}

}  // namespace simulation

std::shared_ptr<backend> create_backend() {
  std::unique_lock lock(simulation::installed_mutex);
  if (simulation::installed) return simulation::installed;
  // The new backend reads its file while it is constructed, which needn't hold up other callers.
  // Each call that gets here makes a backend with cameras of its own.
  lock.unlock();
  const auto file = vesk::platform::EnvironmentVariable("VESK_SIMULATED_CAMERAS");
  return file ? std::make_shared<simulation::FileBackend>(*file) : nullptr;
}

}  // namespace camwright
