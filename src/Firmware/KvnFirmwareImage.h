#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

namespace vesk {

/// The boot image of the first camera model. It carries the identity of the one camera that it is sent to.
///
/// The image begins with "CY", a control byte and the image type. Sections follow, each a length in 32-bit
/// words, a load address and the words. The end record is a length of 0, the entry address and the sum of all
/// words.
struct KvnFirmwareImage {
  /// Takes a boot image, or a packed one. An image that doesn't unpack fails in `validate`.
  explicit KvnFirmwareImage(const std::vector<uint8_t>& payload);

  /// Writes the camera's identifier and what follows from it into the image. Throws when the image has no
  /// place for them.
  void setUniqueIdentifier(const std::string& identifier);

  /// Throws unless header and checksum are sound.
  void validate() const;

  struct Checksum {
    uint32_t sum;
    size_t end;  ///< where the end record begins
  };
  /// Throws when a section or the end record reaches beyond the image.
  Checksum computeChecksum() const;

  std::vector<uint8_t> data;
};

}  // namespace vesk
