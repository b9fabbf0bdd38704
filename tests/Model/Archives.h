/*
 * Helpers that build model archives for the tests, in memory or on disk. A manifest text is made
 * first, then packed as a resource together with other files, and the resulting bytes are returned
 * or written out. Nothing is validated, so a test can also produce faulty archives.
 */
#pragma once

#include <fstream>
#include <memory>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

#include "resource_bundle/VeskResource.h"

namespace vesk {

/// The manifest of an archive with one model. `members` are further ones of the model, with its stages.
inline std::string manifestOf(const std::string& id, const std::string& members,
                              const std::string& modes = "\"hmd\"") {
  // Both arguments are pasted in as raw JSON. The modes bring their own quotes, and the members
  // must not be empty, since a comma stands before them.
  return R"({"version": 2, "hardware": ["camera-x2"], "tracking_modes": [)" + modes +
         R"(], "models": [{"id": ")" + id + R"(", "calibration_format": "kbrad4", )" + members + "}]}";
}

inline VeskResource makeResource(const std::string& type, const std::string& name, const std::string& data) {
  VeskResource resource;
  resource.type = type;
  resource.name = name;
  resource.version = SemVersion("1.0.0");
  resource.source_stream = std::make_shared<std::istringstream>(data);
  return resource;
}

/// The bytes of an archive.
inline std::string makeBundle(const std::string& manifest, std::vector<VeskResource> files = {}) {
  VeskResourceFile list;
  list.resources = std::move(files);
  // An empty manifest is left out altogether, which gives an archive without one.
  if (!manifest.empty()) list.resources.push_back(makeResource("metadata", "model-info.json", manifest));
  // The sizes can be computed only when the list is complete, and must be there before it is
  // written.
  list.UpdateSizes();
  std::ostringstream bundle;
  write_resource_file(bundle, list);
  return bundle.str();
}

inline void writeBundle(const std::string& path, const std::string& manifest,
                        std::vector<VeskResource> files = {}) {
  // The temporary stream is closed at the end of the statement, so the file is complete when the
  // function returns.
  std::ofstream(path, std::ios::binary) << makeBundle(manifest, std::move(files));
}

}  // namespace vesk
