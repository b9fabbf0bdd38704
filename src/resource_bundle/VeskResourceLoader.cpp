#include "resource_bundle/VeskResourceLoader.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <stdexcept>

#include "streams/BufferedStream.h"

namespace vesk {
namespace fs = std::filesystem;
namespace {

bool IsMatchPattern(const std::string& text) {
  const std::size_t star = text.find('*');
  if (star == std::string::npos) return false;
  if (star + 1 == text.size()) return true;
  throw std::runtime_error("Resource match patterns may only have wildcards at the end");
}

bool MatchesPattern(const std::string& key, const std::string& pattern) {
  const std::size_t star = pattern.find('*');
  return star == std::string::npos ? key == pattern : key.compare(0, star, pattern, 0, star) == 0;
}

}  // namespace

bool VeskResourceLoader::KeyLess::operator()(const std::string& a, const std::string& b) const {
  // A key without "/" is its own prefix and its own version.
  const std::size_t a_slash = a.rfind('/'), b_slash = b.rfind('/');
  const int prefixes = a.compare(0, a_slash, b, 0, b_slash);
  if (prefixes != 0) return prefixes < 0;
  return SemVersion(a.substr(a_slash + 1)) > SemVersion(b.substr(b_slash + 1));
}

VeskResourceLoader::VeskResourceLoader(std::shared_ptr<ResourceFinder> finder) : finder_(std::move(finder)) {
  for (const std::string& directory : finder_->directories) AddDirectory(directory);
}

void VeskResourceLoader::AddDirectory(const std::string& directory) {
  const std::string found = finder_->FindFile(directory);
  std::vector<std::string> files;
  for (const auto& entry : fs::directory_iterator(found.empty() ? directory : found))
    if (entry.path().extension() == ".qdat") files.push_back(entry.path());
  std::sort(files.begin(), files.end());
  for (const std::string& file : files) AddFile(file);
}

void VeskResourceLoader::AddFile(const std::string& file) {
  const std::string resolved = finder_->FindFile(file);
  if (resolved.empty() && !fs::exists(file))
    throw std::runtime_error("Could not find resource file: " + file + " at resolvedPath: " + resolved);

  const std::string path = resolved.empty() ? file : resolved;
  std::ifstream stream(path, std::ios::binary);
  if (!stream.is_open()) throw std::runtime_error("Failed to open the file " + path);
  std::shared_ptr<VeskResourceFile> list;
  try {
    list = read_resource_file(stream);
  } catch (const std::exception& error) {
    throw std::runtime_error(path + " can't be read: " + error.what());
  }
  set_resource_container(*list, path);
  AddResources(*list);
}

void VeskResourceLoader::AddMemory(const void* data, std::uint64_t size) {
  BufferedInputStream stream(data, size, size);
  const auto list = read_resource_file(stream);
  set_resource_memory(*list, data, size);
  AddResources(*list);
}

void VeskResourceLoader::AddResources(VeskResourceFile& list) {
  for (VeskResource& added : list.resources) {
    const std::string key = added.Key();
    const auto resource = index_.emplace(key, std::make_shared<VeskResource>(std::move(added))).first->second;
    for (auto listener = listeners_.begin(); listener != listeners_.end();) {
      const bool accepted = MatchesPattern(key, listener->first) && listener->second(resource);
      listener = accepted ? listeners_.erase(listener) : std::next(listener);
    }
  }
}

void VeskResourceLoader::AddResourceListener(const std::string& pattern, Listener listener) {
  IsMatchPattern(pattern);  // refuses a misplaced "*"
  for (const auto& [key, resource] : index_)
    if (MatchesPattern(key, pattern) && listener(resource)) return;
  listeners_.emplace(pattern, std::move(listener));
}

void VeskResourceLoader::RemoveMatching(const std::string& pattern) {
  IsMatchPattern(pattern);  // refuses a misplaced "*"
  for (auto entry = index_.begin(); entry != index_.end();)
    entry = MatchesPattern(entry->first, pattern) ? index_.erase(entry) : std::next(entry);
}

std::shared_ptr<VeskResource> VeskResourceLoader::FindResource(const std::string& text) const {
  auto found = FindResources(text);
  if (found.empty() && !IsMatchPattern(text)) found = FindResources(text + "/*");
  return found.empty() ? nullptr : found.front();
}

std::vector<std::shared_ptr<VeskResource>> VeskResourceLoader::FindResources(const std::string& text) const {
  std::vector<std::shared_ptr<VeskResource>> found;
  if (IsMatchPattern(text)) {
    for (const auto& [key, resource] : index_)
      if (MatchesPattern(key, text)) found.push_back(resource);
  } else if (const auto entry = index_.find(text); entry != index_.end()) {
    found.push_back(entry->second);
  }
  return found;
}

}  // namespace vesk
