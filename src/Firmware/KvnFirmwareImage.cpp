#include "Firmware/KvnFirmwareImage.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <stdexcept>

#include "Firmware/Packing.h"

namespace vesk {
namespace {

/// Stands where the identifier belongs.
constexpr std::array<uint8_t, 14> kMarker{0xDE, 0xAD, 0xBE, 0xEF, 0xDE, 0xAD, 0xBE,
                                          0xEF, 0xDE, 0xAD, 0xBE, 0xEF, 0xDE, 0xAD};
constexpr size_t kFlags = 97;  // from the marker to the variant flags

constexpr size_t kPackedHeader = 8;
constexpr size_t kLargestImage = 1 << 20;  // twice the memory that the camera boots into

uint32_t wordAt(const std::vector<uint8_t>& data, size_t position) {
  uint32_t word;
  std::memcpy(&word, data.data() + position, sizeof word);
  return word;
}

void setWord(std::vector<uint8_t>& data, size_t position, uint32_t word) {
  std::memcpy(data.data() + position, &word, sizeof word);
}

[[noreturn]] void throwCorrupt() {
  throw std::runtime_error(
      "Firmware file appears to be corrupt, failed to identify a characteristic magic value");
}

std::vector<uint8_t> unpack(const std::vector<uint8_t>& payload) {
  if (payload.size() < kPackedHeader) throwCorrupt();
  const size_t size = wordAt(payload, 0);
  const size_t packed_size = wordAt(payload, 4);
  if (size > kLargestImage || packed_size > payload.size() - kPackedHeader) throwCorrupt();
  if (packed_size == 0) return {};

  const auto packed = payload.begin() + kPackedHeader;
  const auto key = firmware::make_keystream(firmware::kPayloadSeed, firmware::kPayloadKeyLength);
  std::vector<uint8_t> image(size);
  firmware::decompress(firmware::xor_with_key({packed, packed + packed_size}, key), image);
  return image;
}

uint32_t variantFlags(const std::string& identifier) {
  const auto has = [&](const char* text) { return identifier.find(text) != std::string::npos; };
  uint32_t flags = 0;
  if (!has("DEV-03")) flags |= has("DEV-04") ? 0x1 : 0x9;
  if (has("DEV-05")) {
    flags |= 0x6;
  } else if (has("DEV-06")) {
    flags |= 0x2;
  }
  return flags;
}

}  // namespace

KvnFirmwareImage::KvnFirmwareImage(const std::vector<uint8_t>& payload) {
  const bool plain = payload.size() >= 2 && payload[0] == 'C' && payload[1] == 'Y';
  data = plain ? payload : unpack(payload);
}

void KvnFirmwareImage::setUniqueIdentifier(const std::string& identifier) {
  if (identifier.empty()) {
    throw std::runtime_error("Cannot update firmware when the device does not include a unique identifier");
  }
  const auto marker = std::search(data.begin(), data.end(), kMarker.begin(), kMarker.end());
  const size_t flags = marker - data.begin() + kFlags;
  if (marker == data.end() || flags + 4 > data.size() || identifier.size() > kMarker.size()) throwCorrupt();

  std::fill_n(marker, kMarker.size(), 0);
  std::copy(identifier.begin(), identifier.end(), marker);
  setWord(data, flags, wordAt(data, flags) | variantFlags(identifier));

  const auto checksum = computeChecksum();
  setWord(data, checksum.end + 8, checksum.sum);
}

void KvnFirmwareImage::validate() const {
  if (data.size() < 4 || data[1] != 'Y' || (data[2] & 1) != 0 || data[3] != 0xB0) {
    throw std::runtime_error("Passed firmware payload appears to be invalid");
  }
  const auto checksum = computeChecksum();
  if (checksum.sum != wordAt(data, checksum.end + 8)) {
    throw std::runtime_error("Firmware checksum appears to be invalid");
  }
}

KvnFirmwareImage::Checksum KvnFirmwareImage::computeChecksum() const {
  uint32_t sum = 0;
  size_t position = 4;
  while (position + 12 <= data.size()) {
    const size_t length = wordAt(data, position);
    if (length == 0) return {sum, position};
    position += 8;
    if (length > (data.size() - position) / 4) break;
    for (size_t i = 0; i < length; ++i, position += 4) sum += wordAt(data, position);
  }
  throw std::runtime_error("Buffer overrun while attempting to compute checksum");
}

}  // namespace vesk
