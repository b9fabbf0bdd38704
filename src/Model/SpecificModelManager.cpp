#include "Model/SpecificModelManager.h"

#include <fmt/ostream.h>

#include <filesystem>
#include <stdexcept>

#include "Model/ModelResource.h"
#include "log/Log.h"

namespace vesk {
namespace fs = std::filesystem;

SpecificModelManager::SpecificModelManager(const std::string& path, const IResourceManager& resources) {
  const std::string directory = resources.Directory(ResourceLocation::DataBundle);
  const fs::path file = fs::weakly_canonical(fs::path(directory) / path);
  VESK_LOG_INFO(console, "QDAT name: {}", fmt::streamed(file));

  // Clients choose the path, and an archive may hold code that is then run.
  const fs::path inside = file.lexically_relative(fs::weakly_canonical(directory));
  if (!inside.empty() && *inside.begin() != "..") {
    const auto loader = createModelResourceLoader(resources);
    loader->AddFile(file);
    archive_ = ModelArchive::create(loader, file.filename(), false);
  }
  if (!archive_.isLoaded()) throw std::runtime_error("Could not find model at: " + directory);
}

}  // namespace vesk
