#include "handlers/ResourceMessageHandler.h"

#include "resource_manager/ResourceManager.h"

namespace vesk {
namespace {

void getResourceDirectory(JsonMessage& answer) {
  const IResourceManager& resources = ResourceManager::Get();
  answer.setPayload(Value::Hash{{"resource_directory", resources.Directory(ResourceLocation::System)},
                                {"user_directory", resources.Directory(ResourceLocation::User)}});
}

}  // namespace

ResourceMessageHandler::ResourceMessageHandler()
    : RequestHandler("Resource handler", {{"GetResourceDirectory", getResourceDirectory}}) {}

}  // namespace vesk
