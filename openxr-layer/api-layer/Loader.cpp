/*
 * Starts and ends the layer. The exported function negotiates with the loader and hands it the
 * entry points; CreateApiLayerInstance then creates the next layer's instance, builds the one
 * ZorvalithApiLayer on top of it and publishes that in current_, from which DestroyInstance takes
 * it back. Publication comes last, after the runtime has been read, so hooks never see a half-made
 * object. Until then local owners undo each step on an early return or an exception.
 */
#include <cstring>
#include <new>

#include "api-layer/Extensions.h"
#include "api-layer/ZorvalithApiLayer.h"
#include "common/Config.h"
#include "common/Logging.h"
#include "common/Names.h"
#include "common/PlatformContext.h"

namespace Zorvalith::OpenXR {
namespace {

constexpr uint32_t kInterfaceVersion = 1;
constexpr XrVersion kApiVersion = XR_MAKE_VERSION(1, 0, 34);

/// What lives from the first negotiation until the layer is unloaded or the process ends.
///
/// Made after the client library was loaded, and therefore gone before that library's own objects: by then
/// nobody polls it any more. The application may still call the layer; everything else stays on the heap.
struct ProcessContext {
  ~ProcessContext() {
    Logging::SetDebugUtils(XR_NULL_HANDLE, nullptr);  // the messengers may be gone already
    ZorvalithTrackingConnection::EndForever();
  }
  const PlatformContext platform;
};

// A local static is made on the first call, once even if several threads arrive together. If its
// constructor throws, the next call tries again. Statics are destroyed in reverse order of
// completion, which is why the exported function calls Client() first.
void CreateProcessContext() { static const ProcessContext context; }

// Accepts later versions and larger records, whose beginning is taken to be laid out as known
// here. The null test comes first because the others read the record.
template <typename Record>
bool HasHeader(const Record* record, XrLoaderInterfaceStructs type) {
  return record && record->structType == type && record->structVersion >= 1 &&
         record->structSize >= sizeof(Record);
}

// Stricter than HasHeader alone: both records must have exactly version 1 and the size known here.
// HasHeader precedes the further reads, so null pointers end in false.
bool IsValid(const XrNegotiateLoaderInfo* loader, const XrNegotiateApiLayerRequest* request) {
  return HasHeader(loader, XR_LOADER_INTERFACE_STRUCT_LOADER_INFO) && loader->structVersion == 1 &&
         loader->structSize == sizeof *loader &&
         HasHeader(request, XR_LOADER_INTERFACE_STRUCT_API_LAYER_REQUEST) && request->structVersion == 1 &&
         request->structSize == sizeof *request;
}

bool IsValid(const XrApiLayerCreateInfo* info) {
  if (!HasHeader(info, XR_LOADER_INTERFACE_STRUCT_API_LAYER_CREATE_INFO)) return false;
  const XrApiLayerNextInfo* const next = info->nextInfo;
  // The head of the chain has to be this layer's own entry, and both functions must be present,
  // since Create calls through them without further tests. The comparison is bounded by the array,
  // so a name without a terminator isn't read beyond its end.
  return HasHeader(next, XR_LOADER_INTERFACE_STRUCT_API_LAYER_NEXT_INFO) &&
         std::strncmp(next->layerName, kLayerName, sizeof next->layerName) == 0 &&
         next->nextGetInstanceProcAddr && next->nextCreateApiLayerInstance;
}

std::string VersionText(XrVersion version) {
  return fmt::format("{}.{}.{}", XR_VERSION_MAJOR(version), XR_VERSION_MINOR(version),
                     XR_VERSION_PATCH(version));
}

void LogApplication(const XrApplicationInfo& application) {
  LAYER_LOG_INFO("OpenXR Version: {}", VersionText(application.apiVersion));
  LAYER_LOG_INFO("OpenXR Application: {} (version: {})", application.applicationName,
                 application.applicationVersion);
  // Both parts are needed: an engine with a name but version 0 is logged as unspecified.
  if (application.engineName[0] != '\0' && application.engineVersion != 0)
    LAYER_LOG_INFO("OpenXR Engine:      {} (version: {})", application.engineName, application.engineVersion);
  else
    LAYER_LOG_INFO("OpenXR Engine:      Unspecified");
}

/// The next layer's instance, destroyed unless it is released.
class NextInstance {
 public:
  NextInstance(XrInstance handle, PFN_xrGetInstanceProcAddr getInstanceProcAddr)
      : handle_(handle), getInstanceProcAddr_(getInstanceProcAddr) {}
  ~NextInstance() {
    if (handle_ == XR_NULL_HANDLE) return;
    // ReadRuntime may have pointed the logging at this instance, so that has to be undone before
    // the handle becomes invalid.
    Logging::SetDebugUtils(XR_NULL_HANDLE, nullptr);
    // Looked up anew from the next layer, because the layer object with its function table is
    // already gone when this runs.
    PFN_xrDestroyInstance destroy = nullptr;
    if (XR_SUCCEEDED(getInstanceProcAddr_(handle_, "xrDestroyInstance",
                                          reinterpret_cast<PFN_xrVoidFunction*>(&destroy))))
      destroy(handle_);
  }
  // A copy would destroy the same instance a second time.
  NextInstance(const NextInstance&) = delete;
  NextInstance& operator=(const NextInstance&) = delete;

  void Release() { handle_ = XR_NULL_HANDLE; }

 private:
  XrInstance handle_;
  const PFN_xrGetInstanceProcAddr getInstanceProcAddr_;
};

}  // namespace

std::atomic<ZorvalithApiLayer*> ZorvalithApiLayer::current_ = nullptr;

XrResult ZorvalithApiLayer::NegotiateLoaderApiLayerInterface(const XrNegotiateLoaderInfo* loaderInfo,
                                                             const char* layerName,
                                                             XrNegotiateApiLayerRequest* apiLayerRequest) {
  try {
    CreateProcessContext();
  } catch (const std::exception& error) {
    LAYER_LOG_ERROR("Failed to create platform context: {}", error.what());
    return XR_ERROR_INITIALIZATION_FAILED;
  }
  // The loader's ranges must include the one version that the layer offers. A loader that supports
  // API versions 1.0.0 to 1.0.30 is refused, as 1.0.34 lies above its maximum. A null layer name
  // is accepted; another name isn't.
  if (!IsValid(loaderInfo, apiLayerRequest) || loaderInfo->minInterfaceVersion > kInterfaceVersion ||
      loaderInfo->maxInterfaceVersion < kInterfaceVersion || loaderInfo->minApiVersion > kApiVersion ||
      loaderInfo->maxApiVersion < kApiVersion || (layerName && std::strcmp(layerName, kLayerName) != 0))
    return XR_ERROR_INITIALIZATION_FAILED;

  // The request is written only after all tests, so a refused loader finds it unchanged.
  apiLayerRequest->layerInterfaceVersion = kInterfaceVersion;
  apiLayerRequest->layerApiVersion = kApiVersion;
  apiLayerRequest->getInstanceProcAddr = &GetInstanceProcAddr;
  apiLayerRequest->createApiLayerInstance = &CreateApiLayerInstance;
  return XR_SUCCESS;
}

XrResult ZorvalithApiLayer::CreateApiLayerInstance(const XrInstanceCreateInfo* info,
                                                   const XrApiLayerCreateInfo* apiLayerInfo,
                                                   XrInstance* instance) {
  // The loader calls this through a C interface, which exceptions mustn't cross. bad_alloc is
  // caught first because it derives from std::exception and has a result code of its own.
  try {
    LAYER_LOG_DEBUG("Creating {} API layer", kLayerName);
    if (!IsValid(apiLayerInfo)) {
      LAYER_LOG_VALIDATION("{} API layer validation failure", kLayerName);
      return XR_ERROR_VALIDATION_FAILURE;
    }
    return Create(*info, *apiLayerInfo, *instance);
  } catch (const std::bad_alloc&) {
    LAYER_LOG_ERROR("Memory allocation failed");
    return XR_ERROR_OUT_OF_MEMORY;
  } catch (const std::exception& error) {
    LAYER_LOG_ERROR("{}", error.what());
  } catch (...) {
    LAYER_LOG_ERROR("{} API layer failed during initialisation", kLayerName);
  }
  return XR_ERROR_INITIALIZATION_FAILED;
}

XrResult ZorvalithApiLayer::Create(const XrInstanceCreateInfo& info, const XrApiLayerCreateInfo& apiLayerInfo,
                                   XrInstance& instance) {
  const char* const* const names = info.enabledExtensionNames;
  std::vector<const char*> extensions(names, names + info.enabledExtensionCount);
  // Copied as strings before the negotiation gets hold of the list, so the layer object keeps what
  // the application asked for, independent of the application's memory.
  std::vector<std::string> requested(extensions.begin(), extensions.end());
  const ExtensionNegotiation negotiation = NegotiateExtensions(extensions);
  if (XR_FAILED(negotiation.result)) return negotiation.result;

  Config::Reload();
  // A second instance isn't created: the caller gets the existing handle, and the next layer isn't
  // called. The configuration has been reloaded by then, so this call refreshes it too.
  if (const ZorvalithApiLayer* const existing = current_) {
    LAYER_LOG_WARN("{} API layer only supports a single XrInstance", kLayerName);
    instance = existing->instance_.handle;
    return XR_SUCCESS;
  }

  const XrApiLayerNextInfo& next = *apiLayerInfo.nextInfo;
  XrApiLayerCreateInfo nextLayerInfo = apiLayerInfo;
  // Each layer expects its own entry at the head of the chain. If the entries are this layer and
  // then B, B is handed the chain that starts at B.
  nextLayerInfo.nextInfo = next.next;
  XrInstanceCreateInfo nextInfo = info;
  nextInfo.enabledExtensionCount = static_cast<uint32_t>(extensions.size());
  nextInfo.enabledExtensionNames = extensions.data();
  // A local copy, so that the application's handle is written only once everything has succeeded.
  XrInstance handle = instance;
  const XrResult result = next.nextCreateApiLayerInstance(&nextInfo, &nextLayerInfo, &handle);
  if (XR_FAILED(result)) {
    LAYER_LOG_ERROR("{} API layer instance creation failed: {}", kLayerName, result);
    return result;
  }

  // Declared before `layer` and therefore destroyed after it: on failure the layer object goes
  // first, then the instance that it uses.
  NextInstance created(handle, next.nextGetInstanceProcAddr);
  // std::make_unique can't reach the private constructor, hence the plain new.
  std::unique_ptr<ZorvalithApiLayer> layer(
      new ZorvalithApiLayer(handle, info.applicationInfo, next.nextGetInstanceProcAddr, std::move(requested),
                            negotiation.isEnabled));
  if (const XrResult failure = layer->ReadRuntime(); XR_FAILED(failure)) return failure;
  LogApplication(info.applicationInfo);
  LAYER_LOG_DEBUG("Zorvalith Hand-Tracking Available: {}", PlatformContext::IsTrackingServiceAvailable());
  // A layer that isn't enabled is still made and published; the flag is kept in the object.
  if (negotiation.isEnabled)
    LAYER_LOG_DEBUG("{} instance successfully created", kLayerName);
  else
    LAYER_LOG_DEBUG("Disabling {} as no extensions were requested", kLayerName);

  // Nothing from here on can throw, so both owners let go together: the application now answers
  // for the handle and current_ for the object.
  created.Release();
  current_ = layer.release();
  instance = handle;
  // Passes on the next layer's own success code, which needn't be XR_SUCCESS.
  return result;
}

XrResult ZorvalithApiLayer::ReadRuntime() {
  auto properties = NewRecord<XrInstanceProperties>(XR_TYPE_INSTANCE_PROPERTIES);
  if (const XrResult result = instance_.next.xrGetInstanceProperties(instance_.handle, &properties);
      XR_FAILED(result)) {
    LAYER_LOG_ERROR("Failed to query instance properties: {}", result);
    // The runtime's own code goes to the log only; the loader is told that initialisation failed.
    return XR_ERROR_INITIALIZATION_FAILED;
  }
  instance_.runtime = ClassifyRuntime(properties.runtimeName);
  LAYER_LOG_INFO("OpenXR Runtime:     {} (version: {})", properties.runtimeName,
                 VersionText(properties.runtimeVersion));
  if (instance_.next.HasDebugUtils())
    Logging::SetDebugUtils(instance_.handle, instance_.next.xrSubmitDebugUtilsMessageEXT);
  return XR_SUCCESS;
}

XrResult ZorvalithApiLayer::DestroyInstance(XrInstance instance) {
  try {
    // The exchange takes the object out in one step. Of two calls at once, just one gets it, and
    // the other finds null and reports an invalid handle.
    std::unique_ptr<ZorvalithApiLayer> layer(current_.exchange(nullptr));
    if (!layer) return XR_ERROR_HANDLE_INVALID;
    // Copied out first, because the function table goes with the layer object.
    const PFN_xrDestroyInstance destroy = layer->instance_.next.xrDestroyInstance;
    layer.reset();  // ends the message thread, which may still log
    // Has to come after the thread has ended, whose last messages may still use the instance, and
    // before the instance is destroyed.
    Logging::SetDebugUtils(XR_NULL_HANDLE, nullptr);
    return destroy(instance);
  } catch (...) {
    return ConvertExceptionToResult();
  }
}

}  // namespace Zorvalith::OpenXR

/// The one function that the layer exports: the loader gets everything else through it.
extern "C" __attribute__((visibility("default"))) XrResult XRAPI_CALL
xrNegotiateLoaderApiLayerInterface(const XrNegotiateLoaderInfo* loaderInfo, const char* layerName,
                                   XrNegotiateApiLayerRequest* apiLayerRequest) {
  using namespace Zorvalith::OpenXR;
  try {
    // Must precede the creation of the process context, whose place in the order of destruction
    // depends on it.
    Client();
  } catch (const std::exception&) {
    return XR_ERROR_INITIALIZATION_FAILED;
  }
  return ZorvalithApiLayer::NegotiateLoaderApiLayerInterface(loaderInfo, layerName, apiLayerRequest);
}
