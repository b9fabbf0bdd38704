#pragma once

#include <cstdint>
#include <istream>
#include <map>
#include <memory>
#include <ostream>
#include <string>
#include <vector>

#include "DataStructures/SemVersion.h"
#include "streams/AESStream.h"
#include "streams/InputStream.h"

namespace vesk {

/// One resource of a bundle: a firmware image, a model, or a text that describes one.
///
/// Its data stays in the bundle until it is opened, and every stream opened on it is independent of the
/// others and of the resource.
struct VeskResource {
  enum class CompressionType : std::int32_t { None = 0, Zlib = 1 };
  enum class EncryptionType : std::int32_t { None = 0, Aes256Cfc = 1 };

  std::string name;
  std::string type;  ///< for example "firmware"
  SemVersion version;
  std::map<std::string, std::string> metadata;

  /// Where the data lies: in a file or in a block of memory that the caller keeps alive.
  std::string container_path;
  const void* memory_data = nullptr;
  std::uint64_t memory_size = 0;
  std::uint64_t offset = 0;  ///< of the first byte inside the container
  std::uint64_t size = 0;    ///< as stored: after compression and encryption

  CompressionType compression = CompressionType::None;
  EncryptionType encryption = EncryptionType::None;

  /// For writing: the data, already compressed; without a stream it is the file `container_path`.
  std::shared_ptr<std::istream> source_stream;
  AES256Key encryption_key{};  ///< for writing; never stored

  /// "type/name/version".
  std::string Key() const;

  /// The data, decrypted and decompressed.
  std::unique_ptr<IInputStream> OpenStream(const AES256Key& key) const;
  /// The same for a resource that is not encrypted.
  std::unique_ptr<IInputStream> OpenStream() const;
  /// The data as it is stored.
  std::unique_ptr<IInputStream> OpenRawStream() const;

  /// Reads "aes256-cfc", or the empty text for no encryption.
  static EncryptionType ParseEncryptionType(const std::string& text);
};

/// The list of a bundle's resources, in file order.
struct VeskResourceFile {
  std::string signature = "\x89QRD\r\n\x1A";
  std::vector<VeskResource> resources;

  /// Prepares the list for writing: every resource gets the size of its source.
  void UpdateSizes();
};

/// Reads the list of a bundle that begins where the stream stands, and passes over the data. Throws when the
/// bundle is damaged or incomplete.
std::shared_ptr<VeskResourceFile> read_resource_file(std::istream& stream);
std::shared_ptr<VeskResourceFile> read_resource_file(IInputStream& stream);

/// Writes a bundle with the sizes that the list states. Encrypts what is to be encrypted; compressed
/// resources must come compressed.
void write_resource_file(std::ostream& stream, const VeskResourceFile& list);

/// Tells the resources of a list which file they lie in.
void set_resource_container(VeskResourceFile& list, const std::string& path);

/// Tells the resources of a list which block of memory they lie in.
void set_resource_memory(VeskResourceFile& list, const void* data, std::uint64_t size);

}  // namespace vesk
