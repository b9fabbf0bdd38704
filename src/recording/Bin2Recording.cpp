/*
 * Loads an MP4 recording: one "HDR" sample describes it, then each frame takes one "FRM" sample of
 * metadata and one "vide" sample with its picture. The compressed pictures are copied into one
 * block of memory that the recording shares. Each is decompressed once while loading, only to find
 * damage early, and the result is overwritten by the next.
 */
#include "recording/Bin2Recording.h"

#include <algorithm>
#include <stdexcept>

#include "recording/CborMap.h"
#include "recording/GrayJpeg.h"
#include "recording/Mp4Reader.h"
#include "recording/PlaybackMemory.h"

namespace qm {
namespace {

Bin2Recording::Frame read_metadata(const std::vector<uint8_t>& sample) {
  const CborMap map(sample);
  Bin2Recording::Frame frame;
  frame.exposure = map.number<uint64_t>("exposure");
  frame.pulse_width = map.number<uint64_t>("pulse_width");
  frame.timestamp = map.number<uint64_t>("timestamp");
  frame.frame_number = map.number<uint64_t>("frame_number");
  frame.illuminated = map.number<uint8_t>("illuminated") != 0;
  frame.gain = map.number<uint32_t>("gain");
  // Not every frame has poses, so these two are looked for first; without them the frame keeps its
  // defaults.
  if (map.contains("head_pose")) frame.head_pose = map.transform("head_pose");
  if (map.contains("extrinsics")) frame.extrinsics = map.transforms("extrinsics");
  return frame;
}

}  // namespace

Bin2Recording::Bin2Recording(const std::string& path) {
  Mp4Reader file(path);
  std::vector<uint8_t> sample;
  if (!file.read_next("HDR", sample)) throw std::runtime_error("Failed to read metadata header sample");

  const CborMap map(sample);
  const auto frame_count = map.number<uint64_t>("num_frames");
  header.num_cameras = map.number<uint8_t>("num_cameras");
  header.frame_width = map.number<uint32_t>("frame_width");
  header.frame_height = map.number<uint32_t>("frame_height");
  header.visible_light_filtering = map.number<uint8_t>("visible_light_filtering") != 0;
  header.calibration = map.text("calibration");

  // The pictures of all cameras lie below each other: 4 cameras with 480 rows each make 1920.
  // Widened before multiplying, as 255 cameras with a 32-bit height can need 40 bits.
  const uint64_t rows = uint64_t{header.num_cameras} * header.frame_height;
  CheckImageSize(rows, header.frame_width);
  // Room for all compressed pictures and a single decompressed one: at 1920 rows of 640 pixels,
  // 1,228,800 bytes on top of the "vide" samples.
  PlaybackMemory memory(frame_count, file.total_size("vide") + rows * header.frame_width);
  cv::Mat image = memory.next(rows, header.frame_width);  // one by one, to see that they are sound
  // `memory` ends with the constructor, while the frames' pictures still point into its block;
  // this share keeps it alive.
  pictures = memory.pixels();

  // Counts from 1 for the messages. Both tracks advance together, so a missing sample in either
  // one ends the loading at that frame.
  for (uint64_t i = 1; i <= frame_count; ++i) {
    const auto fail = [&](const char* part) {
      throw std::runtime_error(std::string("Failed to read ") + part + " for frame: " + std::to_string(i) +
                               " of " + path);
    };
    if (!file.read_next("FRM", sample)) fail("metadata");
    Frame frame = read_metadata(sample);

    if (!file.read_next("vide", sample)) fail("image");
    // `sample` is reused for the next read, so the picture needs a place of its own.
    frame.jpeg = memory.next(1, sample.size());
    std::copy(sample.begin(), sample.end(), frame.jpeg.data);
    if (!DecompressGrayJpeg(frame.jpeg, image)) fail("image");
    frames.push_back(std::move(frame));
  }
}

}  // namespace qm
