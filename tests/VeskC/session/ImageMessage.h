#pragma once

#include <flatbuffers/idl.h>
#include <flatbuffers/util.h>

#include <stdexcept>
#include <string>
#include <vector>

#include "Service.h"
#include "VeskProtocol/ImageLayout.h"

namespace vesk::test {

/// The images of one frame, 4 by 4 pixels each, as the service sends them. Tests spoil what they like.
struct ImageMessage {
  static constexpr size_t kPixels = 16;
  static constexpr size_t kTable = 64 * 64 * 2 * sizeof(float);

  /// All pixels of a camera have one shade.
  explicit ImageMessage(int frame_id = 1)
      : parts{Pixels(2 * frame_id), Pixels(2 * frame_id + 1), std::string(kTable, 'l'),
              std::string(kTable, 'r')},
        description(
            "{ serial: \"A\", event: { type: 419, image_frame: { frame_id: " + std::to_string(frame_id) +
            R"(, images: [
          { properties: { width: 4, height: 4 }, timestamp: 1000, buffer_index: 1, scale_x: 0.125, offset_y: 0.5 },
          { properties: { width: 4, height: 4 }, timestamp: 1000, buffer_index: 2, format: 4 } ] } } })") {}

  void Send(Service& service) const {
    const std::vector<uint8_t> bytes = WriteImageLayout(layout);
    service.Send(2, {bytes.begin(), bytes.end()});
    for (const std::string& part : parts) service.Send(2, part);
    service.Send(4, Encode(description));
    service.Send(4, "");
  }

  /// One block for the pixels and the first table; the second one stays by itself.
  ImageLayout layout{{{1, 2 * kPixels + kTable}},
                     {{0, 0, kPixels}, {0, kPixels, kPixels}, {0, 2 * kPixels, kTable}}};
  std::vector<std::string> parts;
  std::string description;  // JSON

 private:
  static std::string Pixels(int shade) { return std::string(kPixels, static_cast<char>(shade)); }

  static std::string Encode(const std::string& json) {
    std::string schema;
    flatbuffers::LoadFile(VESK_IMAGE_SCHEMA, false, &schema);
    flatbuffers::Parser parser;
    if (!parser.Parse(schema.c_str()) || !parser.Parse(json.c_str())) throw std::runtime_error(parser.error_);
    return {reinterpret_cast<const char*>(parser.builder_.GetBufferPointer()), parser.builder_.GetSize()};
  }
};

}  // namespace vesk::test
