#include <algorithm>
#include <exception>
#include <fstream>
#include <iostream>
#include <memory>
#include <sstream>
#include <stdexcept>
#include <string>
#include <tuple>

#include "Calibration/ForwardDistortionGrid.h"
#include "HandTracker/hand_model/CapsuleHand.h"
#include "resource_bundle/VeskResource.h"
#include "test_model/TestModel.h"
#include "utility/Json.h"

namespace {

using vesk::Value;

/// The two networks: one for frames as they come, one that subtracts the dark ones around them.
constexpr const char* kNetworks[] = {"hands", "hands-subtracting"};

/// A model fits the cameras that have its calibration and image size, and the way they take their frames:
/// all, some in the dark, or without any light of their own. So the networks stand there for every kind. They
/// name a feature that no camera asks for, which ranks them behind trained models.
Value::Array models() {
  struct Images {
    const char* calibration;
    int width, height;
  };
  constexpr Images kImages[] = {{"kbrad4", 384, 384}, {"kbrad4", 512, 512}, {"vesk", 384, 384},
                                {"vesk", 512, 512},   {"vesk", 640, 240},   {"dravik", 320, 240},
                                {"dravik", 640, 480}};
  Value::Array models;
  for (const auto& [calibration, width, height] : kImages) {
    for (const std::string kind : {"plain", "subtracting", "ambient"}) {
      const bool subtracts = kind == "subtracting";
      const std::string network = std::string("models/") + kNetworks[subtracts];
      Value::Array features{"demonstration"};
      if (kind == "ambient") features.emplace_back(kind);
      models.push_back(
          Value::Hash{{"id", "demonstration-" + std::to_string(width) + "x" + std::to_string(height) + "-" +
                                 calibration + "-" + kind},
                      {"calibration_format", calibration},
                      {"image_resolution", Value::Array{width, height}},
                      {"frame_subtraction", subtracts},
                      {"features", features},
                      {"stages", Value::Array{Value::Hash{{"id", "hands"},
                                                          {"engine", Value::Hash{{"name", "tflite"}}},
                                                          {"os", Value::Hash{{"name", "linux"}}},
                                                          {"arch", Value::Hash{{"name", "ALL"}}},
                                                          {"model_path", network + ".tflite"},
                                                          {"metadata_path", network + ".json"}}}}});
    }
  }
  return models;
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

void write(const std::string& path, const Value::Array& modes, bool isHeadset) {
  // The test rig has the largest calibration: for each camera a grid and sixteen numbers.
  constexpr int kRigCalibration =
      2 * (16 + std::tuple_size_v<decltype(qm::GridIntrinsics::inverseDistortion)>);
  vesk::TestModelOptions options;
  options.leftJoints = joints(false, isHeadset);
  options.rightJoints = joints(true, isHeadset);
  options.calibrationSize = kRigCalibration;

  const Value manifest = Value::Hash{
      {"version", 2}, {"hardware", Value::Array{"all"}}, {"tracking_modes", modes}, {"models", models()}};
  vesk::VeskResourceFile list;
  list.resources = {resource("metadata", "model-info.json", WriteJson(manifest))};
  for (const std::string name : kNetworks) {
    const vesk::TestModel model = writeTestModel(options);
    list.resources.push_back(
        resource("models", name + ".tflite", {model.network.begin(), model.network.end()}));
    list.resources.push_back(resource("models", name + ".json", model.metadata));
    options.imageCount = 6;  // of the second network
  }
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
  write(arguments[1], {"desktop", "screentop"}, false);
  write(arguments[2], {"hmd"}, true);
  return 0;
} catch (const std::exception& error) {
  std::cerr << error.what() << '\n';
  return 1;
}
