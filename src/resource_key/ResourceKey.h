#pragma once

#include <memory>

#include "resource_bundle/VeskResource.h"

namespace vesk {

/// The settings that hold the pass phrases of encrypted resources.
enum class ResourceKey {
  Model,     ///< environment variable `VESK_MODEL_RESOURCE_KEY`
  Firmware,  ///< environment variable `VESK_FIRMWARE_RESOURCE_KEY`
};

/// Opens the data of a resource with the key of its kind, which only an encrypted resource needs. Throws when
/// the resource is encrypted and the setting is missing, or when the data can't be opened.
///
/// Any thread may call it. The settings are read once; their values are never logged.
std::unique_ptr<IInputStream> OpenResource(const VeskResource& resource, ResourceKey key);

}  // namespace vesk
