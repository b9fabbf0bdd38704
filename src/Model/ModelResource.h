#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "resource_bundle/VeskResourceLoader.h"
#include "resource_manager/ResourceManager.h"

/// The files inside model archives.
namespace vesk {

constexpr char kManifestFile[] = "metadata/model-info.json";

/// A loader for one archive, still without any. It looks for bundles where models are installed.
std::shared_ptr<VeskResourceLoader> createModelResourceLoader(const IResourceManager& resources);

/// A whole file, decrypted; empty when the archive has none of that name. Throws when it can't be read.
/// Threads may read through one loader as long as nobody adds to it.
std::vector<uint8_t> readResourceBytes(const VeskResourceLoader& loader, const std::string& name);
std::vector<uint8_t> readResourceStream(const VeskResource& resource);

}  // namespace vesk
