#include "Model/ModelResource.h"

#include <stdexcept>

#include "resource_key/ResourceKey.h"

namespace vesk {
namespace {

std::unique_ptr<IInputStream> openResource(const VeskResource& resource) {
  try {
    return OpenResource(resource, ResourceKey::Model);
  } catch (const std::runtime_error&) {
    if (resource.encryption == VeskResource::EncryptionType::None) throw;
    throw std::runtime_error("failed to load resource data with provided key");
  }
}

}  // namespace

std::shared_ptr<VeskResourceLoader> createModelResourceLoader(const IResourceManager& resources) {
  const std::string directory = resources.Directory(ResourceLocation::DataBundle);
  if (directory.empty())
    throw std::runtime_error("failed to create loader: could not get resource directory");

  // The loader adds the bundles of the directories that it finds at first, so this one comes later.
  const auto finder = std::make_shared<ResourceFinder>();
  auto loader = std::make_shared<VeskResourceLoader>(finder);
  finder->directories.push_back(directory);
  return loader;
}

std::vector<uint8_t> readResourceBytes(const VeskResourceLoader& loader, const std::string& name) {
  const auto resource = loader.FindResource(name);
  return resource ? readResourceStream(*resource) : std::vector<uint8_t>();
}

std::vector<uint8_t> readResourceStream(const VeskResource& resource) {
  if (resource.compression != VeskResource::CompressionType::None)
    throw std::length_error("the length of compressed model data is unknown: " + resource.name);

  const auto stream = openResource(resource);
  std::vector<uint8_t> bytes(resource.size);
  for (size_t filled = 0; filled < bytes.size();) {
    const int64_t count = stream->Read(&bytes[filled], bytes.size() - filled);
    if (count < 1) throw std::runtime_error("model data ends early: " + resource.name);
    filled += count;
  }
  return bytes;
}

}  // namespace vesk
