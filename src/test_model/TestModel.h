#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

namespace vesk {

/// A hand's 28 points in metres, x y z each.
using TestModelJoints = std::array<float, 84>;

struct TestModelOptions {
  TestModelJoints leftJoints{};
  TestModelJoints rightJoints{};
  int imageCount = 2;  ///< Images of one run: 2, or 6 with frame subtraction: dark, lit, dark. The camera
                       ///< is number % 2.
  int calibrationSize = 71;  ///< Floats that the camera's calibration has at most; 13 or more.
  bool patchesAndGestures = false;
  bool takesBytes = false;  ///< Images as 8-bit numbers instead of floats.
};

/// One model stage of the engine "tflite": the network and its metadata file.
struct TestModel {
  std::vector<uint8_t> network;
  std::string metadata;
};

/// A network that sees light for hands: camera 0's for a left one, camera 1's for a right one.
///
/// A hand is present while its camera's mean brightness, from 0 to 1, is above the init threshold. Its joints
/// are those given, moved by up to 15 cm towards where in the picture the light is. The network takes images
/// of any size and counts its runs in the input "frame_state"; "hand_data" repeats that number in element 9
/// and calibration value 12 in element 4.
TestModel writeTestModel(const TestModelOptions& options);

}  // namespace vesk
