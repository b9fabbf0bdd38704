#include "Firmware/Packing.h"

#include <zlib.h>

namespace vesk::firmware {

std::vector<uint8_t> make_keystream(int32_t seed, size_t length) {
  std::vector<uint8_t> key(length);
  int32_t value = seed;
  for (auto& byte : key) {
    byte = static_cast<uint8_t>(value);
    value /= 2;
    if (value == 0) value = seed;
  }
  return key;
}

std::vector<uint8_t> xor_with_key(const std::vector<uint8_t>& data, const std::vector<uint8_t>& key) {
  std::vector<uint8_t> result(data);
  for (size_t i = 0; i < result.size(); ++i) result[i] ^= key[i % key.size()];
  return result;
}

bool compress(const std::vector<uint8_t>& data, std::vector<uint8_t>& packed) {
  uLongf length = compressBound(data.size());
  packed.resize(length);
  const int status = compress2(packed.data(), &length, data.data(), data.size(), 1);
  packed.resize(length);
  return status == Z_OK;
}

bool decompress(const std::vector<uint8_t>& packed, std::vector<uint8_t>& data) {
  uLongf length = data.size();
  if (uncompress(data.data(), &length, packed.data(), packed.size()) != Z_OK) return false;
  data.resize(length);
  return true;
}

}  // namespace vesk::firmware
