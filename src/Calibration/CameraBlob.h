#pragma once

#include <fmt/format.h>

#include <cstdint>
#include <cstring>
#include <stdexcept>
#include <string_view>
#include <vector>

#include "Calibration/Bytes.h"

/// The binary form of a calibration that is a list of cameras: their number in 64 bits, then their records.
namespace vesk {

template <class Record>
std::vector<std::uint8_t> WriteCameraBlob(const std::vector<Record>& cameras) {
  const std::uint64_t count = cameras.size();
  std::vector<std::uint8_t> blob;
  blob.reserve(sizeof(count) + count * sizeof(Record));
  AppendBytes(blob, &count, 1);
  AppendBytes(blob, cameras.data(), cameras.size());
  return blob;
}

/// Throws unless the blob holds one camera or more and nothing else. `model` is named in the message.
template <class Record>
std::vector<Record> ReadCameraBlob(const std::vector<std::uint8_t>& blob, std::string_view model) {
  std::uint64_t count = 0;
  if (blob.size() < sizeof(count))
    throw std::runtime_error(fmt::format("Bad size in {} deserialisation", model));

  std::memcpy(&count, blob.data(), sizeof(count));
  if (count == 0)
    throw std::runtime_error(
        fmt::format("Bad size in {} deserialisation, zero sized calibration not allowed", model));

  const std::size_t size = blob.size() - sizeof(count);
  if (size % sizeof(Record) != 0 || size / sizeof(Record) != count)
    throw std::runtime_error(fmt::format("Bad size in {} deserialisation, expected {} bytes got {}", model,
                                         count * sizeof(Record), size));

  std::vector<Record> cameras(count);
  std::memcpy(static_cast<void*>(cameras.data()), blob.data() + sizeof(count), size);
  return cameras;
}

}  // namespace vesk
