/*
 * Turns each recorded frame into two samples of an MP4 file: a CBOR map of metadata, then one JPEG
 * as high as the images of all cameras together. `finish` adds a map for the whole recording
 * before the index is written. `frame_count_` ties the steps together: `restore` sets it from what
 * an unfinished file holds, `write` raises it, and `finish` cuts away whatever lies behind it.
 * `restore` has to come before the first `write`.
 */
#include "recording/Mp4RecordingFormat.h"

#include <cbor.h>

#include <stdexcept>

#include "recording/GrayJpeg.h"

namespace qm {
namespace {

/// Builds the CBOR text of one map. Each number keeps the width of its type, whatever its value.
class MapWriter {
 public:
  // The count goes out first, so exactly this many `add` calls must follow, or a reader miscounts
  // what comes next.
  explicit MapWriter(size_t pair_count) { append(cbor_encode_map_start, pair_count); }

  void add(const char* key, bool value) {
    add_text(key);
    // Goes out as the number 0 or 1, not as a CBOR boolean.
    append(cbor_encode_uint8, uint8_t{value});
  }
  void add(const char* key, uint32_t value) {
    add_text(key);
    append(cbor_encode_uint32, value);
  }
  void add(const char* key, uint64_t value) {
    add_text(key);
    append(cbor_encode_uint64, value);
  }
  void add(const char* key, const std::string& value) {
    add_text(key);
    add_text(value);
  }
  void add(const char* key, const vesk::RecordedFrame::Transform& value) {
    add_text(key);
    add_transform(value);
  }
  void add(const char* key, const std::vector<vesk::RecordedFrame::Transform>& values) {
    add_text(key);
    // Open-ended, so the break below has to close it; each transform inside states its own length
    // up front.
    append(cbor_encode_indef_array_start);
    for (const auto& value : values) add_transform(value);
    append(cbor_encode_break);
  }

  const std::vector<uint8_t>& bytes() const { return bytes_; }

 private:
  template <typename Encode, typename... Value>
  void append(Encode encode, Value... value) {
    // The longest item is a type byte with a number of 64 bits: 1 + 8 = 9 bytes.
    uint8_t item[9];
    bytes_.insert(bytes_.end(), item, item + encode(value..., item, sizeof item));
  }
  void add_text(const std::string& text) {
    append(cbor_encode_string_start, text.size());
    bytes_.insert(bytes_.end(), text.begin(), text.end());
  }
  void add_transform(const vesk::RecordedFrame::Transform& transform) {
    append(cbor_encode_array_start, transform.size());
    for (float element : transform) append(cbor_encode_single, element);
  }

  std::vector<uint8_t> bytes_;
};

}  // namespace

Mp4RecordingFormat::Mp4RecordingFormat(RecordingFile file, const vesk::RecordingHeader& header)
    : header_(header),
      file_(std::move(file)),
      video_track_(file_.add_video_track(static_cast<uint16_t>(header.frame_width),
                                         static_cast<uint16_t>(header.frame_height))),
      frame_track_(file_.add_data_track("FRM")),
      header_track_(file_.add_data_track("HDR")) {}

uint64_t Mp4RecordingFormat::restore(const std::vector<uint32_t>& sample_sizes) {
  // Sizes come in pairs, map then picture, as `write` passes them to `end_frame`. An odd one at
  // the end is ignored: five sizes give two frames.
  for (size_t i = 0; i + 1 < sample_sizes.size(); i += 2) {
    file_.restore_sample(frame_track_, sample_sizes[i]);
    file_.restore_sample(video_track_, sample_sizes[i + 1]);
    ++frame_count_;
  }
  // After a power cut, the recording and its index may each end early, or in zeros.
  while (frame_count_ > 0 && !has_picture(frame_count_ - 1)) --frame_count_;
  return frame_count_;
}

bool Mp4RecordingFormat::has_picture(uint64_t frame) const {
  std::string jpeg = file_.read_sample(video_track_, frame);
  cv::Mat image(header_.frame_height * header_.num_cameras, header_.frame_width, CV_8UC1);
  return DecompressGrayJpeg({1, static_cast<int>(jpeg.size()), CV_8UC1, jpeg.data()}, image);
}

void Mp4RecordingFormat::write(const vesk::RecordedFrame& frame) {
  if (frame.data.size() != header_.frame_size())
    throw std::runtime_error("The camera has changed the size of its images");

  const std::vector<uint8_t> jpeg =
      CompressGrayJpeg(frame.data.data(), header_.frame_width, header_.frame_height * header_.num_cameras);
  // Must match the `add` calls below: 6 fixed ones and one for each optional that is set, so 7
  // with a head pose alone.
  MapWriter map(6 + frame.head_pose.has_value() + frame.extrinsics.has_value());
  if (frame.head_pose) map.add("head_pose", *frame.head_pose);
  if (frame.extrinsics) map.add("extrinsics", *frame.extrinsics);
  map.add("illuminated", frame.illuminated);
  map.add("exposure", frame.exposure);
  map.add("frame_number", frame.frame_number);
  map.add("timestamp", frame.timestamp);
  map.add("pulse_width", frame.pulse_width);
  map.add("gain", frame.gain);
  file_.add_sample(frame_track_, map.bytes());
  file_.add_sample(video_track_, jpeg);
  // Counted once both samples are in, so that `finish` cuts off a frame whose picture failed.
  ++frame_count_;
  file_.end_frame({static_cast<uint32_t>(map.bytes().size()), static_cast<uint32_t>(jpeg.size())});
}

vesk::RecordingResult Mp4RecordingFormat::finish() {
  file_.cut(frame_track_, frame_count_);  // a full disk may have split the last one
  try {
    complete();
  } catch (const std::exception&) {  // a full disk, as a rule: the last frames make room for the index
    // Of 1000 frames, 16 + 62 = 78 go and 922 stay. With 17 or fewer none would be left, and the
    // failure is passed on.
    const uint64_t dropped = 16 + frame_count_ / 16;
    if (frame_count_ <= dropped) throw;
    frame_count_ -= dropped;
    // Also takes away the map that `complete` may have added, since it lies behind the frames; the
    // next one states the lower count.
    file_.cut(frame_track_, frame_count_);
    complete();
  }
  return {frame_count_, file_.close()};
}

void Mp4RecordingFormat::complete() {
  MapWriter map(6);
  map.add("num_frames", frame_count_);
  map.add("num_cameras", header_.num_cameras);
  map.add("frame_width", header_.frame_width);
  map.add("frame_height", header_.frame_height);
  map.add("visible_light_filtering", header_.visible_light_filtering);
  map.add("calibration", header_.calibration);
  file_.add_sample(header_track_, map.bytes());
  file_.finish();
}

}  // namespace qm
