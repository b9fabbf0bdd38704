#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

/// How the firmware of the first camera model is packed: compressed, then scrambled.
namespace vesk::firmware {

/// Of the payloads. Their packer and their reader share it.
constexpr int32_t kPayloadSeed = 0x2D6B9A53;
constexpr size_t kPayloadKeyLength = 128;

/// The low byte of the seed, of its half, of its quarter and so on, and again from the seed after the last.
std::vector<uint8_t> make_keystream(int32_t seed, size_t length);

/// Scrambles, and unscrambles again, by a key that repeats.
std::vector<uint8_t> xor_with_key(const std::vector<uint8_t>& data, const std::vector<uint8_t>& key);

/// In zlib's format. False on failure.
bool compress(const std::vector<uint8_t>& data, std::vector<uint8_t>& packed);

/// Decompresses into `data`, whose size is the room there is, and cuts it to what came out. On failure `data`
/// keeps its size.
bool decompress(const std::vector<uint8_t>& packed, std::vector<uint8_t>& data);

}  // namespace vesk::firmware
