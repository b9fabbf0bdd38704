#include "resource_bundle/Sha1.h"

#include <openssl/sha.h>

#include <algorithm>

namespace vesk {

std::string Sha1Digest::ToHex() const {
  constexpr char kDigits[] = "0123456789abcdef";
  std::string text;
  for (const std::uint8_t byte : bytes) {
    text += kDigits[byte >> 4];
    text += kDigits[byte & 0xF];
  }
  return text;
}

Sha1Digest sha1(const void* data, std::size_t length) {
  Sha1Digest digest;
  SHA1(static_cast<const unsigned char*>(data), length, digest.bytes.data());
  return digest;
}

AES256Key sha1_key(const std::string& phrase) {
  AES256Key key{};
  const Sha1Digest digest = sha1(phrase.data(), phrase.size());
  std::copy(digest.bytes.begin(), digest.bytes.end(), key.begin());
  return key;
}

}  // namespace vesk
