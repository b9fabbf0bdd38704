#include <algorithm>
#include <exception>
#include <fstream>
#include <iostream>
#include <memory>
#include <sstream>
#include <stdexcept>
#include <string>

#include "HandTracker/hand_model/CapsuleHand.h"
#include "resource_bundle/VeskResource.h"
#include "test_model/TestModel.h"

namespace {

// A model fits the cameras that have its calibration and image size, so the one network stands there four
// times: for both resolutions of the wide-angle cameras and of the others. It names a feature that no camera
// asks for, which ranks it behind trained models.
constexpr char kManifest[] = R"({
  "version": 2,
  "hardware": ["all"],
  "tracking_modes": [%],
  "models": [
    {"id": "demonstration-384x384", "calibration_format": "kbrad4", "image_resolution": [384, 384], @},
    {"id": "demonstration-512x512", "calibration_format": "kbrad4", "image_resolution": [512, 512], @},
    {"id": "demonstration-384x384-vesk", "calibration_format": "vesk", "image_resolution": [384, 384], @},
    {"id": "demonstration-640x240", "calibration_format": "vesk", "image_resolution": [640, 240], @}
  ]
})";
constexpr char kNetwork[] = R"("features": ["demonstration"], "stages": [{
      "id": "hands", "engine": {"name": "tflite"}, "os": {"name": "linux"}, "arch": {"name": "ALL"},
      "model_path": "models/hands.tflite", "metadata_path": "models/hands.json"}])";

std::string manifest(const std::string& modes) {
  std::string text = kManifest;
  text.replace(text.find('%'), 1, modes);
  for (size_t at; (at = text.find('@')) != std::string::npos;) text.replace(at, 1, kNetwork);
  return text;
}

/// An open hand, 25 cm before the camera and 10 cm to the side. On a table the camera sees the palm, on a
/// headset the back of the hand: that one is turned over, to the other side.
vesk::TestModelJoints joints(bool isRight, bool isHeadset) {
  CapsuleHand hand;
  if (isRight) hand.basis.col(0) *= -1;
  if (isHeadset) hand.basis.topRows<2>() *= -1;
  hand.position = {isRight == isHeadset ? -100.0 : 100.0, 250, 0};
  hand.update();
  const auto metres = (hand.getJointPositions().points / 1000).eval();
  vesk::TestModelJoints joints;
  std::copy_n(metres.data(), joints.size(), joints.begin());
  return joints;
}

vesk::VeskResource resource(const std::string& type, const std::string& name, const std::string& content) {
  vesk::VeskResource result;
  result.type = type;
  result.name = name;
  result.version = vesk::SemVersion("1.0.0");
  result.source_stream = std::make_shared<std::istringstream>(content);
  return result;
}

void write(const std::string& path, const std::string& modes, bool isHeadset) {
  vesk::TestModelOptions options;
  options.leftJoints = joints(false, isHeadset);
  options.rightJoints = joints(true, isHeadset);
  const vesk::TestModel model = writeTestModel(options);

  vesk::VeskResourceFile list;
  list.resources = {resource("models", "hands.tflite", {model.network.begin(), model.network.end()}),
                    resource("models", "hands.json", model.metadata),
                    resource("metadata", "model-info.json", manifest(modes))};
  list.UpdateSizes();
  std::ofstream file(path, std::ios::binary);
  write_resource_file(file, list);
  file.close();
  if (!file) throw std::runtime_error("Can't write " + path);
}

}  // namespace

int main(int count, char** arguments) try {
  if (count != 3) {
    std::cerr << "usage: make_demonstration_model TABLE-FILE HEADSET-FILE\n";
    return 2;
  }
  write(arguments[1], R"("desktop", "screentop")", false);
  write(arguments[2], R"("hmd")", true);
  return 0;
} catch (const std::exception& error) {
  std::cerr << error.what() << '\n';
  return 1;
}
