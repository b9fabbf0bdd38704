#pragma once

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <stdlib.h>

#include <filesystem>
#include <fstream>
#include <memory>
#include <string>
#include <vector>

#include "Capture/camwright/Simulation.h"
#include "Capture/uvc/DravikRig2CaptureDevice.h"
#include "Capture/uvc/SorrelCaptureDevice.h"
#include "Capture/uvc/Vesk2CaptureDevice.h"
#include "resource_manager/ResourceManager.h"
#include "support/UserFolder.h"

namespace vesk::uvc {

using camwright::simulation::Access;
using camwright::simulation::Model;
using camwright::simulation::Settings;

/// A machine with simulated cameras and a configuration folder of its own.
class WithCameras : public testing::Test {
 protected:
  WithCameras() {
    cv::setNumThreads(0);  // the thread sanitizer misjudges OpenCV's own
  }

  void configure(const std::string& json) { std::ofstream(folder_ / "hand_tracker_config.json") << json; }

  /// Plugs a camera in and makes the object of its model.
  std::shared_ptr<OV580CaptureDevice> plug(const Settings& settings) {
    simulated = cameras->plug(settings);
    const auto make = [&](auto type, int camera_type) -> std::shared_ptr<OV580CaptureDevice> {
      return std::make_shared<typename decltype(type)::type>(
          cameras, CaptureDeviceCharacteristics::CreateDefault(camera_type), settings.path);
    };
    switch (settings.model) {
      case Model::Tq880:
      case Model::SixWz:
        return make(Type<SorrelCaptureDevice>(), 1);
      case Model::DravikRig2:
        return make(Type<DravikRig2CaptureDevice>(), 3);
      default:
        return make(Type<Vesk2CaptureDevice>(), 2);
    }
  }
  std::shared_ptr<OV580CaptureDevice> plug(Model model) { return plug(Settings::of(model)); }

  /// What the camera has accepted since the last call: "15=132" for a property, "vesk 3: 02" for a selector
  /// and its bytes without the zeros at the end.
  std::vector<std::string> written() const {
    std::vector<std::string> lines;
    for (Access& access : simulated->take_journal()) {
      if (access.target < Access::VeskUnit) {
        lines.push_back(fmt::format("{}={}", access.number, access.value()));
        continue;
      }
      auto& data = access.data;
      while (data.size() > 1 && data.back() == 0) data.pop_back();
      const char* unit = access.target == Access::VeskUnit  ? "vesk"
                         : access.target == Access::OvtUnit ? "ovt"
                                                            : "qm";
      lines.push_back(fmt::format("{} {}: {:02x}", unit, access.number, fmt::join(data, " ")));
    }
    return lines;
  }

  std::shared_ptr<camwright::simulation::Backend> cameras =
      std::make_shared<camwright::simulation::Backend>();
  std::shared_ptr<camwright::simulation::Camera> simulated;  // the last one plugged in

 private:
  template <typename T>
  struct Type {
    using type = T;
  };

  const test::UserFolder folder_;
};

}  // namespace vesk::uvc
