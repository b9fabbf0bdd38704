#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>

#include "streams/AESStream.h"

namespace vesk {

struct Sha1Digest {
  std::array<std::uint8_t, 20> bytes{};

  /// 40 lower-case digits.
  std::string ToHex() const;
};

Sha1Digest sha1(const void* data, std::size_t length);

/// The key of a resource that is protected by a pass phrase: the phrase's digest, filled up with zeros.
AES256Key sha1_key(const std::string& phrase);

}  // namespace vesk
