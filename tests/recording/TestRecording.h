/*
 * Makes small recordings whose frames follow from the header and the frame number alone, so a test
 * can write one and later rebuild each frame to compare.
 */
#pragma once

#include <gtest/gtest.h>
#include <stdlib.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

#include "Calibration/KbRad4.h"
#include "recording/RecordingFormat.h"
#include "resource_manager/ResourceManager.h"
#include "support/UserFolder.h"
#include "utility/Json.h"

/// Small recordings of a camera with two images.
namespace vesk::test {

class RecordingTest : public testing::Test {
 protected:
  const UserFolder folder;
};

inline RecordingHeader MakeHeader() {
  // Two equal cameras of 48 × 32 pixels, so a frame has 2 × 32 × 48 = 3072 bytes. RecorderTest
  // searches the JSON for the focal length as "20.0".
  const qm::KbRad4Camera camera{
      {20, 20, 24, 16, 0, {0.02F, -0.01F, 0.001F, 0}}, {1, 0, 0, 0, 1, 0, 0, 0, 1}, {}, 48, 32};
  return {2, 32, 48, WriteJson(qm::KbRad4({camera, camera}).to_json()), true};
}

/// Smooth pictures, which JPEG hardly changes, each brighter than the one before it. Every third is dark.
inline RecordedFrame MakeFrame(const RecordingHeader& header, uint64_t number) {
  RecordedFrame frame;
  // Frame 1 runs from 8 to 55 along each row. From frame 27 on, 8 × 27 + 47 = 263 would wrap in a
  // byte and the picture would no longer be smooth.
  for (size_t i = 0; i < header.frame_size(); ++i)
    frame.data.push_back(static_cast<uint8_t>(8 * number + i % header.frame_width));
  frame.illuminated = number % 3 != 0;
  frame.exposure = 500'000;
  frame.frame_number = number;
  // Beyond 32 bits, so a timestamp cut to that width would show.
  frame.timestamp = (uint64_t{1} << 40) + 10'000 * number;
  frame.pulse_width = 300;
  frame.gain = 15;
  return frame;
}

// A file that is missing reads as an empty string.
inline std::string read_file(const std::filesystem::path& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

template <typename Format>
void WriteRecording(const std::string& path, uint64_t frame_count,
                    const RecordingHeader& header = MakeHeader()) {
  Format file(path, header);
  for (uint64_t number = 1; number <= frame_count; ++number) file.write(MakeFrame(header, number));
  file.finish();
}

}  // namespace vesk::test
