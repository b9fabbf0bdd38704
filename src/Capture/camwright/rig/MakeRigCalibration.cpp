#include <filesystem>
#include <fstream>
#include <iostream>

#include "Capture/camwright/Simulation.h"

/// Writes the calibration of the simulated test rig to the file that is named.
int main(int count, char** arguments) {
  if (count != 2) {
    std::cerr << "usage: make_rig_calibration FILE\n";
    return 2;
  }
  const std::filesystem::path path = arguments[1];
  create_directories(path.parent_path());
  std::ofstream file(path);
  file << camwright::simulation::RigCalibration();
  file.close();
  if (!file) std::cerr << "Can't write " << path << '\n';
  return file ? 0 : 1;
}
