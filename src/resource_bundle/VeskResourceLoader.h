#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "resource_bundle/ResourceFinder.h"
#include "resource_bundle/VeskResource.h"

namespace vesk {

/// The index of the resources of any number of bundles.
///
/// A resource's key is "type/name/version". Keys run by type and name, and within these from the newest
/// version to the oldest; build numbers make no difference. Where two bundles hold the same key, the one
/// added first wins.
///
/// Texts that name resources may end in one "*", which stands for any rest; a "*" anywhere else is an error.
///
/// A loader is used by one thread at a time. The resources that it hands out outlive it.
class VeskResourceLoader {
 public:
  using Listener = std::function<bool(std::shared_ptr<VeskResource>)>;

  /// Adds the bundles of all directories of the finder, which all have to exist.
  explicit VeskResourceLoader(std::shared_ptr<ResourceFinder> finder);

  /// Adds every ".qdat" file of a directory, in the order of their names.
  void AddDirectory(const std::string& directory);

  /// Adds a bundle from the finder's directories, or from the path itself.
  void AddFile(const std::string& file);

  /// Adds a bundle that the caller keeps in memory as long as its resources are used.
  void AddMemory(const void* data, std::uint64_t size);

  /// Offers all matching resources, also later ones, until the listener accepts one by returning true.
  void AddResourceListener(const std::string& pattern, Listener listener);

  void RemoveMatching(const std::string& pattern);

  /// The first resource that matches. Without a version it is the newest one. Null when there is none.
  std::shared_ptr<VeskResource> FindResource(const std::string& text) const;

  /// Every resource that matches, the newest version first.
  std::vector<std::shared_ptr<VeskResource>> FindResources(const std::string& text) const;

 private:
  struct KeyLess {
    bool operator()(const std::string& a, const std::string& b) const;
  };

  void AddResources(VeskResourceFile& list);

  std::shared_ptr<ResourceFinder> finder_;
  std::map<std::string, std::shared_ptr<VeskResource>, KeyLess> index_;
  std::multimap<std::string, Listener> listeners_;  ///< by pattern
};

}  // namespace vesk
