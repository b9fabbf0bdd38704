/// Everything of OpenXR that the layer uses. The installed headers may be older than the API version it
/// speaks; what they can lack is declared here.
#pragma once

#define XR_USE_TIMESPEC
#include <openxr/openxr.h>
#include <openxr/openxr_platform.h>
#include <time.h>

#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "openxr_zorvalith.h"

#if __has_include(<openxr/openxr_loader_negotiation.h>)
#include <openxr/openxr_loader_negotiation.h>
#else

/// How the loader and its plug-ins find each other's functions.
enum XrLoaderInterfaceStructs : int32_t {
  XR_LOADER_INTERFACE_STRUCT_LOADER_INFO = 1,
  XR_LOADER_INTERFACE_STRUCT_API_LAYER_REQUEST = 2,
  XR_LOADER_INTERFACE_STRUCT_RUNTIME_REQUEST = 3,
  XR_LOADER_INTERFACE_STRUCT_API_LAYER_CREATE_INFO = 4,
  XR_LOADER_INTERFACE_STRUCT_API_LAYER_NEXT_INFO = 5,
};

constexpr uint32_t XR_LOADER_INFO_STRUCT_VERSION = 1;
constexpr uint32_t XR_API_LAYER_INFO_STRUCT_VERSION = 1;
constexpr uint32_t XR_RUNTIME_INFO_STRUCT_VERSION = 1;
constexpr uint32_t XR_API_LAYER_CREATE_INFO_STRUCT_VERSION = 1;
constexpr uint32_t XR_API_LAYER_NEXT_INFO_STRUCT_VERSION = 1;
constexpr size_t XR_API_LAYER_MAX_SETTINGS_PATH_SIZE = 512;

// Declared ahead because the types form a circle: the function pointer takes this record, which
// points to `XrApiLayerNextInfo`, which in turn holds such a function pointer.
struct XrApiLayerCreateInfo;
using PFN_xrCreateApiLayerInstance = XrResult(XRAPI_PTR*)(const XrInstanceCreateInfo*,
                                                          const XrApiLayerCreateInfo*, XrInstance*);

// These records cross the border to the loader, which is built separately. The order and width of
// their members are a binary contract and mustn't change.
struct XrNegotiateLoaderInfo {
  XrLoaderInterfaceStructs structType;
  uint32_t structVersion;
  size_t structSize;
  uint32_t minInterfaceVersion;
  uint32_t maxInterfaceVersion;
  XrVersion minApiVersion;
  XrVersion maxApiVersion;
};

// The layer fills this in as its answer: the versions it has chosen and the two functions through
// which the loader enters it.
struct XrNegotiateApiLayerRequest {
  XrLoaderInterfaceStructs structType;
  uint32_t structVersion;
  size_t structSize;
  uint32_t layerInterfaceVersion;
  XrVersion layerApiVersion;
  PFN_xrGetInstanceProcAddr getInstanceProcAddr;
  PFN_xrCreateApiLayerInstance createApiLayerInstance;
};

struct XrNegotiateRuntimeRequest {
  XrLoaderInterfaceStructs structType;
  uint32_t structVersion;
  size_t structSize;
  uint32_t runtimeInterfaceVersion;
  XrVersion runtimeApiVersion;
  PFN_xrGetInstanceProcAddr getInstanceProcAddr;
};

// One link per layer. A layer calls the functions of the link it is given and hands the `next`
// link on, so that the following layer finds its own.
struct XrApiLayerNextInfo {
  XrLoaderInterfaceStructs structType;
  uint32_t structVersion;
  size_t structSize;
  char layerName[XR_MAX_API_LAYER_NAME_SIZE];
  PFN_xrGetInstanceProcAddr nextGetInstanceProcAddr;
  PFN_xrCreateApiLayerInstance nextCreateApiLayerInstance;
  XrApiLayerNextInfo* next;
};

struct XrApiLayerCreateInfo {
  XrLoaderInterfaceStructs structType;
  uint32_t structVersion;
  size_t structSize;
  void* loaderInstance;
  char settings_file_location[XR_API_LAYER_MAX_SETTINGS_PATH_SIZE];
  XrApiLayerNextInfo* nextInfo;
};

#endif

// Sums for 64-bit pointers, which hold for the installed header and for the declarations above
// alike. Loader info: 4+4+8+4+4+8+8 = 40. Layer request: 4+4+8+4, 4 of padding, then 8+8+8 = 48. A
// 32-bit build stops here.
static_assert(sizeof(XrNegotiateLoaderInfo) == 40 && sizeof(XrNegotiateApiLayerRequest) == 48);
// Next info: 16 for the head, 256 for the name and three pointers make 296. Create info:
// 16+8+512+8 = 544.
static_assert(sizeof(XrApiLayerNextInfo) == 296 && sizeof(XrApiLayerCreateInfo) == 544);
// The event buffer has 4 bytes of type, 4 of padding, 8 for `next` and 4000 of data.
static_assert(sizeof(XrEventDataBuffer) == 4016 && sizeof(XrHandTrackingHintsInfoZORVALITH) == 32);

#ifndef XR_EXT_hand_tracking_data_source

enum XrHandTrackingDataSourceEXT : int32_t {
  XR_HAND_TRACKING_DATA_SOURCE_UNOBSTRUCTED_EXT = 1,
  XR_HAND_TRACKING_DATA_SOURCE_CONTROLLER_EXT = 2,
};

// An enumeration can't be extended once openxr.h has defined it, so the missing values are made by
// casts.
constexpr auto XR_TYPE_HAND_TRACKING_DATA_SOURCE_INFO_EXT = static_cast<XrStructureType>(1000428000);
constexpr auto XR_TYPE_HAND_TRACKING_DATA_SOURCE_STATE_EXT = static_cast<XrStructureType>(1000428001);

// Input for the runtime, hence the const `next`; the array belongs to the caller and has
// `requestedDataSourceCount` elements.
struct XrHandTrackingDataSourceInfoEXT {
  XrStructureType type;
  const void* next;
  uint32_t requestedDataSourceCount;
  XrHandTrackingDataSourceEXT* requestedDataSources;
};

// Output: the runtime writes into it, so its `next` isn't const.
struct XrHandTrackingDataSourceStateEXT {
  XrStructureType type;
  void* next;
  XrBool32 isActive;
  XrHandTrackingDataSourceEXT dataSource;
};

#endif

namespace Zorvalith::OpenXR {

/// An empty record that says what it is.
template <typename Record>
Record NewRecord(XrStructureType type) {
  // The braces zero all members, `next` included; a stray pointer there would send whoever walks
  // the chain into foreign memory.
  Record record{};
  record.type = type;
  return record;
}

/// The first record of a type in a chain of records, or null.
template <typename Record, typename Chain>
Record* FindInChain(Chain* chain, XrStructureType type) {
  using Header = std::conditional_t<std::is_const_v<Chain>, const XrBaseInStructure, XrBaseOutStructure>;
  // Relies on every record starting with `type` and `next`, as OpenXR prescribes. A null chain
  // skips the loop. For a const chain `Record` must be const too, since the cast below can't
  // remove it.
  for (auto* record = static_cast<Header*>(chain); record; record = record->next)
    if (record->type == type) return reinterpret_cast<Record*>(record);
  return nullptr;
}

}  // namespace Zorvalith::OpenXR
