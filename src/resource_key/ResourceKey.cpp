#include "resource_key/ResourceKey.h"

#include <optional>

#include "platform/Environment.h"
#include "resource_bundle/Sha1.h"

namespace vesk {
namespace {

std::optional<AES256Key> readKey(const char* setting) {
  const auto phrase = platform::EnvironmentVariable(setting);
  if (!phrase || phrase->empty()) return {};
  return sha1_key(*phrase);
}

}  // namespace

std::unique_ptr<IInputStream> OpenResource(const VeskResource& resource, ResourceKey key) {
  static const auto model = readKey("VESK_MODEL_RESOURCE_KEY");
  static const auto firmware = readKey("VESK_FIRMWARE_RESOURCE_KEY");
  const auto& known = key == ResourceKey::Model ? model : firmware;
  return known ? resource.OpenStream(*known) : resource.OpenStream();
}

}  // namespace vesk
