/*
 * Encrypts and decrypts streams with AES-256 through OpenSSL. Both directions share one cipher
 * context per stream, which carries the feedback from one call to the next, so the bytes must pass
 * through Transform once and in order.
 */
#include "streams/AESStream.h"

#include <openssl/evp.h>

#include <algorithm>
#include <stdexcept>

namespace vesk {

AES256Base::AES256Base(const AES256Key& key, Direction direction) : context_(EVP_CIPHER_CTX_new()) {
  constexpr std::uint8_t initialisation_vector[16] = {};
  // The direction's values are those OpenSSL expects: 0 decrypts, 1 encrypts.
  if (EVP_CipherInit_ex(context_, EVP_aes_256_cfb128(), nullptr, key.data(), initialisation_vector,
                        static_cast<int>(direction)) != 1) {
    // The destructor doesn't run when the constructor throws, so the context is freed here.
    EVP_CIPHER_CTX_free(context_);
    throw std::runtime_error("AES-256 is not available");
  }
}

AES256Base::~AES256Base() { EVP_CIPHER_CTX_free(context_); }

void AES256Base::Transform(const std::uint8_t* input, std::uint8_t* output, std::size_t count) {
  // Goes in steps of at most 1 GiB: 2.5 GiB take two full steps and one of half a GiB.
  while (count > 0) {
    int transformed = static_cast<int>(std::min<std::size_t>(count, 1 << 30));  // the cipher counts in an int
    if (EVP_CipherUpdate(context_, output, &transformed, input, transformed) != 1)
      throw std::runtime_error("AES-256 has failed");
    input += transformed;
    output += transformed;
    count -= static_cast<std::size_t>(transformed);
  }
}

AESDecryptionStream::AESDecryptionStream(std::unique_ptr<IInputStream> inner, const AES256Key& key)
    : AES256Base(key, Direction::Decrypt), inner_(std::move(inner)) {}

std::int64_t AESDecryptionStream::Read(void* buffer, std::size_t count) {
  const std::int64_t read = inner_->Read(buffer, count);
  auto* bytes = static_cast<std::uint8_t*>(buffer);
  // Decrypts in place in the caller's buffer. An end or an error, zero or less, is passed on
  // untouched.
  if (read > 0) Transform(bytes, bytes, static_cast<std::size_t>(read));
  return read;
}

std::int64_t AESDecryptionStream::Skip(std::uint64_t count) {
  // Every byte depends on those before it, so they have to be read.
  char buffer[1024];
  std::uint64_t passed = 0;
  while (passed < count) {
    // Skipping 2500 bytes reads 1024, 1024 and 452. The end of the data or an error stops it
    // early, and the result is what has passed until then.
    const std::int64_t read = Read(buffer, std::min<std::uint64_t>(sizeof buffer, count - passed));
    if (read <= 0) break;
    passed += static_cast<std::uint64_t>(read);
  }
  return static_cast<std::int64_t>(passed);
}

AESEncryptionStream::AESEncryptionStream(std::unique_ptr<IOutputStream> inner, const AES256Key& key)
    : OutputFilterStreamBase(std::move(inner)), AES256Base(key, Direction::Encrypt) {}

bool AESEncryptionStream::Filter(const std::uint8_t* input, std::size_t& input_count, std::uint8_t* output,
                                 std::size_t& output_count, bool /*finish*/) {
  // Takes as much as fits on both sides: 1000 bytes of input and room for 600 give 600 for both
  // counts. The cipher holds nothing back, so finishing needs no extra step.
  input_count = output_count = std::min(input_count, output_count);
  Transform(input, output, input_count);
  return true;
}

}  // namespace vesk
