#include "resource_bundle/VeskResource.h"

#include <fstream>
#include <limits>
#include <stdexcept>

#include "serialization/serializers.h"
#include "streams/BoundedStream.h"
#include "streams/BufferedStream.h"
#include "streams/DecompressionStream.h"
#include "streams/ForwardingOutputStream.h"
#include "streams/StreamAdapter.h"

namespace vesk {

template <>
const descriptor& get_descriptor<SemVersion>() {
  static const descriptor instance{field(&SemVersion::major), field(&SemVersion::minor),
                                   field(&SemVersion::patch), field(&SemVersion::build),
                                   field(&SemVersion::prerelease)};
  return instance;
}

template <>
const descriptor& get_descriptor<VeskResource>() {
  static const descriptor instance{
      field(&VeskResource::name),           field(&VeskResource::type),
      field(&VeskResource::version),        field(&VeskResource::metadata),
      field(&VeskResource::size),           field(&VeskResource::offset),
      field(&VeskResource::compression, 1), field(&VeskResource::encryption, 2),
  };
  return instance;
}

template <>
const descriptor& get_descriptor<VeskResourceFile>() {
  static const descriptor instance{field(&VeskResourceFile::signature), field(&VeskResourceFile::resources)};
  return instance;
}

namespace {

const descriptor_entry kEntries[]{{typeid(VeskResource), &get_descriptor<VeskResource>},
                                  {typeid(SemVersion), &get_descriptor<SemVersion>}};

std::unique_ptr<std::ifstream> OpenFile(const std::string& path) {
  auto file = std::make_unique<std::ifstream>(path, std::ios::binary);
  if (!file->is_open()) throw std::runtime_error("Failed to open the file " + path);
  return file;
}

std::unique_ptr<IInputStream> OpenSource(const VeskResource& resource) {
  if (!resource.source_stream) return std::make_unique<InputStreamAdapter>(OpenFile(resource.container_path));
  resource.source_stream->clear();
  return std::make_unique<InputStreamAdapter>(*resource.source_stream);
}

/// Adds up numbers from a file, which may say anything.
std::uint64_t CheckedSum(std::uint64_t a, std::uint64_t b) {
  constexpr std::uint64_t kLastPosition = std::numeric_limits<std::int64_t>::max();
  if (a > kLastPosition || b > kLastPosition - a)
    throw std::runtime_error("A resource lies beyond the end of any file");
  return a + b;
}

std::unique_ptr<IInputStream> Decompress(VeskResource::CompressionType compression,
                                         std::unique_ptr<IInputStream> stream) {
  switch (compression) {
    case VeskResource::CompressionType::None:
      return stream;
    case VeskResource::CompressionType::Zlib:
      return std::make_unique<DecompressionStream<Zlib>>(std::move(stream));
  }
  throw std::runtime_error("Unrecognized compression type");
}

/// Copies a resource's data into the bundle, through the encryption where there is one.
void WriteData(const VeskResource& resource, IOutputStream& bundle) {
  const auto source = OpenSource(resource);
  source->Seek(0);
  std::unique_ptr<IOutputStream> target = std::make_unique<ForwardingOutputStream>(bundle);
  if (resource.encryption == VeskResource::EncryptionType::Aes256Cfc)
    target = std::make_unique<AESEncryptionStream>(std::move(target), resource.encryption_key);

  char buffer[1024];
  std::int64_t count = -1;
  if (target->WriteFrom(*source, buffer, sizeof buffer, count) != TransferResult::EndOfInput ||
      static_cast<std::uint64_t>(count) != resource.size)
    throw std::runtime_error("Failed to write the resource " + resource.Key());
}

}  // namespace

/// The root of a bundle is the length of the list, the list, and behind it the data of all resources in list
/// order.
template <>
struct serial_traits<VeskResourceFile> {
  static constexpr bool structured = true;
  static constexpr bool dynamic = false;
  static serial_kind kind() { return serial_kind::identified_structure; }

  static std::uint64_t size(const VeskResourceFile& list) {
    const std::uint64_t list_size = get_descriptor<VeskResourceFile>().size(&list);
    std::uint64_t total = OArchiveVeskSerial::SizeOfVarint(list_size) + list_size;
    for (const VeskResource& resource : list.resources) total += resource.size;
    return total;
  }

  static void write(OArchiveVeskSerial& archive, const VeskResourceFile& list) {
    archive.WriteVarint(get_descriptor<VeskResourceFile>().size(&list));
    get_descriptor<VeskResourceFile>().serialize(archive, &list);
    for (const VeskResource& resource : list.resources) WriteData(resource, archive.stream());
  }

  static void read(IArchiveVeskSerial& archive, VeskResourceFile& list, std::uint64_t) {
    const std::uint64_t list_size = archive.ReadVarint();
    get_descriptor<VeskResourceFile>().deserialize(archive, &list, list_size);

    const std::uint64_t base = archive.Position();
    std::uint64_t sum = 0;
    for (VeskResource& resource : list.resources) {
      resource.offset = CheckedSum(resource.offset, CheckedSum(base, sum));
      sum = CheckedSum(sum, resource.size);
    }
    archive.Skip(sum);
  }
};

std::string VeskResource::Key() const { return type + "/" + name + "/" + version.ToString(); }

std::unique_ptr<IInputStream> VeskResource::OpenStream(const AES256Key& key) const {
  auto stream = OpenRawStream();
  if (encryption == EncryptionType::Aes256Cfc)
    stream = std::make_unique<AESDecryptionStream>(std::move(stream), key);
  return Decompress(compression, std::move(stream));
}

std::unique_ptr<IInputStream> VeskResource::OpenStream() const {
  if (encryption != EncryptionType::None)
    throw std::runtime_error("Cannot construct an input stream on an encrypted resource without the key");
  return Decompress(compression, OpenRawStream());
}

std::unique_ptr<IInputStream> VeskResource::OpenRawStream() const {
  std::unique_ptr<IInputStream> container;
  if (memory_data) {
    container = std::make_unique<BufferedInputStream>(memory_data, memory_size, memory_size);
  } else {
    if (container_path.empty())
      throw std::runtime_error(
          "Cannot open a stream on this resource; the filename is not set and there is no pointer to the "
          "resource's memory");
    container = std::make_unique<InputStreamAdapter>(OpenFile(container_path));
  }
  container->Seek(static_cast<std::streamoff>(offset));
  return std::make_unique<BoundedInputStream>(std::move(container), size);
}

VeskResource::EncryptionType VeskResource::ParseEncryptionType(const std::string& text) {
  if (text.empty()) return EncryptionType::None;
  if (text == "aes256-cfc") return EncryptionType::Aes256Cfc;
  throw std::runtime_error("Unrecognized encryption type");
}

void VeskResourceFile::UpdateSizes() {
  signature = VeskResourceFile().signature;
  for (VeskResource& resource : resources) {
    const std::int64_t length = OpenSource(resource)->Length();
    if (length < 0)
      throw std::runtime_error("The length of the resource " + resource.Key() + " is not known");
    resource.size = static_cast<std::uint64_t>(length);
  }
}

std::shared_ptr<VeskResourceFile> read_resource_file(std::istream& stream) {
  InputStreamAdapter adapter(stream);
  return read_resource_file(adapter);
}

std::shared_ptr<VeskResourceFile> read_resource_file(IInputStream& stream) {
  auto list = std::make_shared<VeskResourceFile>();
  IArchiveVeskSerial(stream).ReadObject(get_field_serializer<VeskResourceFile>(), list.get());
  return list;
}

void write_resource_file(std::ostream& stream, const VeskResourceFile& list) {
  OutputStreamAdapter adapter(stream);
  OArchiveVeskSerial(adapter).WriteObject(get_field_serializer<VeskResourceFile>(), &list);
}

void set_resource_container(VeskResourceFile& list, const std::string& path) {
  for (VeskResource& resource : list.resources) resource.container_path = path;
}

void set_resource_memory(VeskResourceFile& list, const void* data, std::uint64_t size) {
  for (VeskResource& resource : list.resources) {
    resource.memory_data = data;
    resource.memory_size = size;
  }
}

}  // namespace vesk
