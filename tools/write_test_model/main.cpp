/*
 * Command-line tool that reads the joints of both hands from a JSON file, builds a test network
 * from them and writes the network and its metadata into a folder. The options are bound to
 * variables that parsing fills in, so nothing may use them earlier. Both files are written only
 * after the whole model exists, so bad joints leave no output behind.
 */
#include <CLI/CLI.hpp>
#include <algorithm>
#include <exception>
#include <fstream>
#include <iostream>
#include <stdexcept>
#include <string>

#include "test_model/TestModel.h"
#include "utility/Json.h"

namespace {

// A missing hand gives an empty array and so fails the same size check as one with too few
// numbers. The check must precede the copy, because the target has a fixed size and transform does
// not test for its end.
vesk::TestModelJoints readJoints(const vesk::Value& file, const std::string& hand) {
  const vesk::Value::Array numbers = file.getArray(hand, {});
  vesk::TestModelJoints joints;
  if (numbers.size() != joints.size())
    throw std::runtime_error("\"" + hand + "\" must hold " + std::to_string(joints.size()) + " numbers");
  std::transform(numbers.begin(), numbers.end(), joints.begin(),
                 [](const vesk::Value& v) { return v.as<float>(); });
  return joints;
}

void write(const std::string& path, const char* bytes, size_t size) {
  std::ofstream file(path, std::ios::binary);
  // The flush makes a failed write show up here, while it can still be reported.
  if (!file.write(bytes, static_cast<std::streamsize>(size)).flush())
    throw std::runtime_error("Cannot write " + path);
}

}  // namespace

int main(int argc, char** argv) {
  CLI::App app("Writes the small hand network for tests and demonstrations: model.tflite and metadata.json");
  std::string joints, folder = ".";
  vesk::TestModelOptions options;
  app.add_option("joints", joints,
                 "JSON file with the points of the hands in metres: {\"left\": [84], \"right\": [84]}")
      ->required()
      ->check(CLI::ExistingFile);
  app.add_option("folder", folder, "Where to write")->check(CLI::ExistingDirectory);
  app.add_option("--images", options.imageCount, "Images of one run: 2, or 6 with frame subtraction")
      ->check(CLI::IsMember({2, 6}));
  app.add_option("--calibration-size", options.calibrationSize,
                 "Floats that the camera's calibration has at most")
      ->check(CLI::Range(13, 100000));
  app.add_flag("--patches-and-gestures", options.patchesAndGestures,
               "Give the outputs that are optional, too");
  // The macro returns from main by itself, for wrong arguments as well as for a request for help.
  CLI11_PARSE(app, argc, argv);

  try {
    std::ifstream stream(joints);
    const vesk::Value file = vesk::ReadValue(stream);
    options.leftJoints = readJoints(file, "left");
    options.rightJoints = readJoints(file, "right");
    const vesk::TestModel model = vesk::writeTestModel(options);
    // The stream takes char, so the network's bytes are only viewed as such, not converted.
    write(folder + "/model.tflite", reinterpret_cast<const char*>(model.network.data()),
          model.network.size());
    write(folder + "/metadata.json", model.metadata.data(), model.metadata.size());
  } catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 1;
  }
}
