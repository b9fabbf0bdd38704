#pragma once

#include <array>

#include "streams/FilterStream.h"

struct evp_cipher_ctx_st;

namespace vesk {

using AES256Key = std::array<std::uint8_t, 32>;

/// The state of AES-256 in cipher feedback mode with 128-bit segments and an all-zero initialisation vector.
/// Data may pass in pieces of any size and keeps its length. Nothing tells a wrong key from a right one.
class AES256Base {
 protected:
  enum class Direction { Decrypt = 0, Encrypt = 1 };
  AES256Base(const AES256Key& key, Direction direction);
  ~AES256Base();
  AES256Base(const AES256Base&) = delete;
  AES256Base& operator=(const AES256Base&) = delete;

  /// Input and output may be the same.
  void Transform(const std::uint8_t* input, std::uint8_t* output, std::size_t count);

 private:
  evp_cipher_ctx_st* context_;
};

class AESDecryptionStream : public IInputStream, private AES256Base {
 public:
  AESDecryptionStream(std::unique_ptr<IInputStream> inner, const AES256Key& key);

  bool IsEof() const override { return inner_->IsEof(); }
  std::int64_t Read(void* buffer, std::size_t count) override;
  std::int64_t Skip(std::uint64_t count) override;
  std::int64_t Length() override { return inner_->Length(); }
  std::streampos Tell() override { return inner_->Tell(); }

 private:
  std::unique_ptr<IInputStream> inner_;
};

class AESEncryptionStream : public OutputFilterStreamBase, private AES256Base {
 public:
  AESEncryptionStream(std::unique_ptr<IOutputStream> inner, const AES256Key& key);

 protected:
  bool Filter(const std::uint8_t* input, std::size_t& input_count, std::uint8_t* output,
              std::size_t& output_count, bool finish) override;
};

}  // namespace vesk
