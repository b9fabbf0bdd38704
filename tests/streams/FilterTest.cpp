/*
 * Runs the stream filters against the compression libraries themselves, against a fixed AES result
 * and against targets that run full. Source puts a string behind an input stream, ReadAll drains a
 * filter in steps of a chosen size and keeps data and final state, and MixedData supplies the
 * bulk. An output filter owns the stream it wraps, so the tests watch the string stream at the end
 * of the chain. A compressor has to be flushed or destroyed before that shows its whole output.
 */
#include <bzlib.h>
#include <gtest/gtest.h>
#include <zlib.h>
#include <zstd.h>

#include <functional>
#include <numeric>
#include <random>
#include <sstream>

#include "streams/AESStream.h"
#include "streams/BoundedStream.h"
#include "streams/CompressionStream.h"
#include "streams/DecompressionStream.h"
#include "streams/ForwardingOutputStream.h"
#include "streams/StreamAdapter.h"

using namespace vesk;

namespace {

std::unique_ptr<IInputStream> Source(const std::string& data) {
  return std::make_unique<InputStreamAdapter>(std::make_unique<std::istringstream>(data));
}

struct Outcome {
  std::string data;
  std::int64_t last_result;
  bool eof;
};

// IsEof is asked only after Read has stopped giving data. last_result then tells an end, 0, from
// an error, -1.
Outcome ReadAll(IInputStream& stream, std::size_t step) {
  Outcome outcome{};
  std::string buffer(step, '\0');
  while ((outcome.last_result = stream.Read(buffer.data(), step)) > 0)
    outcome.data.append(buffer, 0, static_cast<std::size_t>(outcome.last_result));
  outcome.eof = stream.IsEof();
  return outcome;
}

/// Runs of one letter between noise: compresses well in places, and crosses every buffer.
std::string MixedData() {
  // The default seed repeats the data on each run. The order of the two random calls in append is
  // up to the compiler, though, so the data suits no comparison with a fixed digest.
  std::minstd_rand random;
  std::string data;
  while (data.size() < 60'000) {
    data.append(random() % 3000, static_cast<char>(random()));
    for (int i = 0; i < 1000; ++i) data += static_cast<char>(random() >> 8);
  }
  return data;
}

template <typename Codec>
std::unique_ptr<IInputStream> Decompressed(const std::string& data) {
  return std::make_unique<DecompressionStream<Codec>>(Source(data));
}

// The flush after the first third checks that compression goes on behind it. The stream is
// destroyed before the target is read because that writes its end.
template <typename Codec>
std::string Compressed(const std::string& data, int level) {
  std::ostringstream target;
  auto stream =
      std::make_unique<CompressionStream<Codec>>(std::make_unique<OutputStreamAdapter>(target), level);
  EXPECT_TRUE(stream->Write(data.data(), data.size() / 3));
  stream->Flush();
  EXPECT_TRUE(stream->Write(data.data() + data.size() / 3, data.size() - data.size() / 3));
  stream.reset();
  return target.str();
}

struct Format {
  const char* name;
  std::function<std::string(const std::string&)> compress;  ///< the library's own, in one call
  std::unique_ptr<IInputStream> (*decompress)(const std::string&);
  bool continues;  ///< whether a second stream behind the first is decoded too
};

std::vector<Format> Formats() {
  const auto zlib = [](const std::string& data) {
    // Twice the input plus 1000 leaves room for noise that grows and for tiny inputs. size goes in
    // as the capacity and comes back as the length written.
    std::string out(2 * data.size() + 1000, '\0');
    uLongf size = out.size();
    compress(reinterpret_cast<Bytef*>(out.data()), &size, reinterpret_cast<const Bytef*>(data.data()),
             data.size());
    return out.substr(0, size);
  };
  // Taken by value, since the bzip2 function wants its source as a pointer to non-const.
  const auto bzip2 = [](std::string data) {
    std::string out(2 * data.size() + 1000, '\0');
    auto size = static_cast<unsigned>(out.size());
    BZ2_bzBuffToBuffCompress(out.data(), &size, data.data(), static_cast<unsigned>(data.size()), 1, 0, 0);
    return out.substr(0, size);
  };
  const auto zstd = [](const std::string& data) {
    std::string out(2 * data.size() + 1000, '\0');
    return out.substr(0, ZSTD_compress(out.data(), out.size(), data.data(), data.size(), 3));
  };
  return {{"zlib", zlib, Decompressed<Zlib>, false},
          {"bzip2", bzip2, Decompressed<BZip2>, true},
          {"zstd", zstd, Decompressed<Zstd>, true}};
}

}  // namespace

TEST(DecompressionStream, ReadsWhatTheLibrariesWrite) {
  const std::string data = MixedData();
  for (const auto& [name, compress, decompress, continues] : Formats()) {
    const std::string compressed = compress(data);
    // The last step is larger than the data, which stays below 64,000 bytes.
    for (const std::size_t step : {1, 7, 1024, 100'000}) {
      const Outcome outcome = ReadAll(*decompress(compressed), step);
      EXPECT_TRUE(outcome.data == data) << name << " in steps of " << step;
      EXPECT_EQ(outcome.last_result, 0) << name;
      EXPECT_TRUE(outcome.eof) << name;
    }
    // The zlib reader ends after its first stream and leaves the rest alone; the others decode on.
    const Outcome twice = ReadAll(*decompress(compressed + compress("again")), 1000);
    EXPECT_TRUE(twice.data == (continues ? data + "again" : data)) << name;
    EXPECT_EQ(twice.last_result, 0) << name;
    // No input at all is a plain end, whereas a single byte of a stream is an error.
    const Outcome empty = ReadAll(*decompress(""), 10);
    EXPECT_EQ(empty.last_result, 0) << name;
    EXPECT_TRUE(empty.eof) << name;
  }
}

TEST(DecompressionStream, ReportsDamage) {
  const std::string data = MixedData();
  for (const auto& [name, compress, decompress, continues] : Formats()) {
    const std::string compressed = compress(data);
    // Even the loss of the last byte must end in an error, however much was decoded by then. What
    // was delivered has to be a true prefix of the data.
    for (const std::size_t length : {std::size_t{1}, compressed.size() / 2, compressed.size() - 1}) {
      const Outcome cut = ReadAll(*decompress(compressed.substr(0, length)), 999);
      EXPECT_TRUE(cut.data == data.substr(0, cut.data.size())) << name;
      EXPECT_EQ(cut.last_result, -1) << name << " cut to " << length;
      EXPECT_FALSE(cut.eof) << name;
    }
    std::string corrupt = compressed;
    corrupt[0] ^= 0x55;
    const auto stream = decompress(corrupt);
    char buffer[10];
    EXPECT_EQ(stream->Read(buffer, sizeof buffer), -1) << name;
    // The error has to stay: a second read must not look like the end.
    EXPECT_EQ(stream->Read(buffer, sizeof buffer), -1) << name;
    const Outcome followed = ReadAll(*decompress(compressed + "garbage"), 999);
    EXPECT_EQ(followed.last_result, continues ? -1 : 0) << name;
  }
}

TEST(CompressionStream, WritesWhatTheDecompressorReads) {
  const std::string data = MixedData();
  // -1 and 9 are the outer limits, so -2 and 10 throw below.
  for (const int level : {-1, 0, 9}) {
    EXPECT_TRUE(ReadAll(*Decompressed<Zlib>(Compressed<Zlib>(data, level)), 1000).data == data) << level;
    EXPECT_TRUE(ReadAll(*Decompressed<BZip2>(Compressed<BZip2>(data, level)), 1000).data == data) << level;
  }
  EXPECT_THROW(Compressed<Zlib>(data, 10), std::invalid_argument);
  EXPECT_THROW(Compressed<BZip2>(data, -2), std::invalid_argument);
}

TEST(CompressionStream, FlushMakesEverythingReadable) {
  const std::string data = MixedData();
  std::ostringstream target;
  CompressionStream<Zlib> stream(std::make_unique<OutputStreamAdapter>(target), 9);
  stream.Write(data.data(), data.size());
  stream.Flush();
  // The stream is still open and its end not written, so only the data is compared, not the final
  // state.
  EXPECT_TRUE(ReadAll(*Decompressed<Zlib>(target.str()), 1000).data == data);
}

TEST(OutputFilterStream, RefusesWritesAfterAFailure) {
  std::ostringstream target;
  AESEncryptionStream stream(
      std::make_unique<BoundedOutputStream>(std::make_unique<OutputStreamAdapter>(target), 5), AES256Key{});
  // Five bytes fill the target, and encryption adds none. The sixth is refused with false, and the
  // write after that throws.
  EXPECT_TRUE(stream.Write("12345", 5));
  EXPECT_FALSE(stream.Write("6", 1));
  EXPECT_THROW(stream.Write("7", 1), std::runtime_error);
}

TEST(OutputFilterStream, SurvivesAFullDisk) {
  const std::string data = MixedData();
  std::ostringstream target;
  CompressionStream<Zlib> stream(
      std::make_unique<AESEncryptionStream>(
          std::make_unique<BoundedOutputStream>(std::make_unique<OutputStreamAdapter>(target), 5),
          AES256Key{}),
      9);
  // The input is large enough for output to reach the target during Write. Leaving the scope
  // belongs to the test: the destructors must cope with a full target.
  EXPECT_FALSE(stream.Write(data.data(), data.size()));
}

TEST(AESStream, AgreesWithOpenSslInPiecesOfAnySize) {
  AES256Key key;
  std::iota(key.begin(), key.end(), std::uint8_t{0});
  const std::string plain = "The quick brown fox jumps over the lazy dog, twice.";
  // openssl enc -aes-256-cfb -K 000102...1f -iv 0
  const std::string cipher =
      "\xa6\xf8\x65\x96\x5b\x3c\xf6\xb3\xc2\xd3\xf8\x18\xb2\x59\x19\xa0\xef"
      "\x0f\x84\x6e\xe4\x79\xdc\x3d\x72\xf7\xe5\xde\xd6\x38\x48\x9c\x49\xbd"
      "\x6f\x63\x7d\xf0\x44\x57\x18\xcb\xd3\x62\x27\x07\x34\x14\x5a\x4e\x52";
  // The steps lie around the 16 byte block. CFB keeps the length, 51 here, and needs no full
  // block, so the target is complete while the encrypting stream is still open.
  for (const std::size_t step : {1, 15, 16, 17, 100}) {
    AESDecryptionStream decrypted(Source(cipher), key);
    EXPECT_EQ(ReadAll(decrypted, step).data, plain) << step;

    std::ostringstream target;
    OutputStreamAdapter adapter(target);
    AESEncryptionStream encrypted(std::make_unique<ForwardingOutputStream>(adapter), key);
    for (std::size_t at = 0; at < plain.size(); at += step)
      EXPECT_TRUE(encrypted.Write(plain.data() + at, std::min(step, plain.size() - at)));
    EXPECT_TRUE(target.str() == cipher) << step;
  }
  AESDecryptionStream skipped(Source(cipher), key);
  // Twenty bytes end inside the second block, so Skip has to carry the cipher state along for the
  // rest to come out right.
  EXPECT_EQ(skipped.Skip(20), 20);
  EXPECT_EQ(ReadAll(skipped, 100).data, plain.substr(20));
  EXPECT_EQ(skipped.Skip(1), 0);
}

TEST(BoundedStream, EndsAtItsLimit) {
  BoundedInputStream input(Source("0123456789"), 6);
  EXPECT_EQ(input.Length(), 6);
  EXPECT_EQ(input.Skip(2), 2);
  EXPECT_EQ(ReadAll(input, 3).data, "2345");
  EXPECT_TRUE(input.IsEof());
  EXPECT_EQ(input.Skip(1), 0);

  std::ostringstream target;
  BoundedOutputStream output(std::make_unique<OutputStreamAdapter>(target), 5);
  EXPECT_TRUE(output.Write("abc", 3));
  // Only 2 of the 5 bytes are left, so "def" is refused as a whole. The stream stays usable, and
  // "de" still fits.
  EXPECT_FALSE(output.Write("def", 3));
  EXPECT_TRUE(output.Write("de", 2));
  EXPECT_EQ(target.str(), "abcde");
}

TEST(OutputStream, CopiesFromAnInputStream) {
  struct Case {
    std::int64_t requested;
    std::string source;
    TransferResult result;
    std::string copied;
  };
  // A negative request means until the end, which gives EndOfInput and not Complete. In the last
  // case two pieces of 4 fill the limit of 8, and "ij" is refused.
  for (const auto& [requested, source, result, copied] : {
           Case{0, "abcdef", TransferResult::Complete, ""},
           Case{5, "abcdef", TransferResult::Complete, "abcde"},
           Case{7, "abcdef", TransferResult::EndOfInput, "abcdef"},
           Case{-1, "abcdef", TransferResult::EndOfInput, "abcdef"},
           Case{-1, "abcdefghij", TransferResult::WriteError, "abcdefgh"},
       }) {
    std::ostringstream target;
    BoundedOutputStream output(std::make_unique<OutputStreamAdapter>(target), 8);
    char buffer[4];
    // WriteFrom changes its count, so it gets a copy of the const request.
    std::int64_t count = requested;
    EXPECT_EQ(output.WriteFrom(*Source(source), buffer, sizeof buffer, count), result) << source;
    EXPECT_EQ(target.str(), copied);
  }

  std::ostringstream target;
  char buffer[100];
  std::int64_t count = -1;
  // Index 0 is the zlib format, to match the decompressor below. Whatever was decoded before the
  // damage is in the target and counted.
  const std::string damaged = Formats()[0].compress("0123456789").substr(0, 14);
  EXPECT_EQ(OutputStreamAdapter(target).WriteFrom(*Decompressed<Zlib>(damaged), buffer, sizeof buffer, count),
            TransferResult::ReadError);
  EXPECT_EQ(count, static_cast<std::int64_t>(target.str().size()));
}
