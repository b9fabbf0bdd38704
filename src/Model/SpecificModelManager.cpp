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
  // Clients choose the path, and an archive may hold code that is then run. So it has to lie in the
  // directory; what lies there may be a link, for only those who install models can have put it there.
  const fs::path named = (fs::path(directory) / path).lexically_normal();
  const fs::path file = fs::weakly_canonical(named.parent_path()) / named.filename();
  VESK_LOG_INFO(console, "QDAT name: {}", fmt::streamed(file));

  const fs::path inside = file.lexically_relative(fs::weakly_canonical(directory));
  if (!inside.empty() && *inside.begin() != "..") {
    const auto loader = createModelResourceLoader(resources);
    loader->AddFile(file);
    archive_ = ModelArchive::create(loader, file.filename(), resources.IsCustomBundleDirectory());
  }
  if (!archive_.isLoaded()) throw std::runtime_error("Could not find model at: " + directory);
}

}  // namespace vesk
