#pragma once

#include <flatbuffers/detached_buffer.h>

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core_layer/events/Payloads.h"
#include "transport/Buffers.h"

namespace vesk {

/// The images of one frame as one client gets them: a run of parts, the last of which describes the others.
///
/// Pixels and distortion tables are read where they lie, so the event must outlive the message.
struct FlatBuffersMessage {
  /// The parts in the order in which they are sent.
  std::array<ykt::net::ByteView, 6> buffers() const;

  std::vector<uint8_t> layout;
  std::array<ykt::net::ByteView, 2> pixels;  ///< by camera
  std::array<ykt::net::ByteView, 2> distortions;
  flatbuffers::DetachedBuffer description;
};

/// `calibration` is for clients that don't know calibration messages.
FlatBuffersMessage buildImageFlatbuffer(const ImageEvent& event, const std::string& serial,
                                        const std::optional<CalibrationBlob>& calibration);

}  // namespace vesk
