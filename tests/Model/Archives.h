#pragma once

#include <fstream>
#include <memory>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

#include "resource_bundle/VeskResource.h"

namespace vesk {

inline VeskResource makeResource(const std::string& type, const std::string& name, const std::string& data) {
  VeskResource resource;
  resource.type = type;
  resource.name = name;
  resource.version = SemVersion("1.0.0");
  resource.source_stream = std::make_shared<std::istringstream>(data);
  return resource;
}

inline VeskResource makeManifest(const std::string& text) {
  return makeResource("metadata", "model-info.json", text);
}

inline std::string makeBundle(std::vector<VeskResource> resources) {
  VeskResourceFile list;
  list.resources = std::move(resources);
  list.UpdateSizes();
  std::ostringstream bundle;
  write_resource_file(bundle, list);
  return bundle.str();
}

}  // namespace vesk
