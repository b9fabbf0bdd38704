/*
 * Splits the extensions that an application enables into the layer's own and those for the
 * runtime. A table names the layer's and what each depends on. A missing dependency ends the
 * negotiation before the list is touched; otherwise the layer's names are cut out.
 */
#include "api-layer/Extensions.h"

#include <algorithm>
#include <string_view>

#include "common/Logging.h"

namespace Zorvalith::OpenXR {
namespace {

struct Extension {
  std::string_view name;
  const char* needs;  ///< another one, or null
};

constexpr const char* kHandTracking = "XR_EXT_hand_tracking";
constexpr Extension kExtensions[] = {
    {"XR_EXT_hand_interaction", nullptr},
    {"XR_EXT_hand_joints_motion_range", kHandTracking},
    {kHandTracking, nullptr},
    {"XR_EXT_hand_tracking_data_source", kHandTracking},
    {"XR_FB_hand_tracking_aim", kHandTracking},
    {"XR_MSFT_hand_interaction", nullptr},
    {XR_ZORVALITH_HAND_TRACKING_FOREARM_EXTENSION_NAME, kHandTracking},
    {XR_ZORVALITH_HAND_TRACKING_HINTS_EXTENSION_NAME, nullptr},
};

}  // namespace

ExtensionNegotiation NegotiateExtensions(std::vector<const char*>& extensions) {
  LAYER_LOG_INFO("Requested Extensions: {}", extensions.size());
  for (const char* name : extensions) LAYER_LOG_INFO("    {}", name);

  // Compares text and not addresses, because each pointer is compared with a string_view.
  const auto isRequested = [&](std::string_view name) {
    return std::find(extensions.begin(), extensions.end(), name) != extensions.end();
  };
  for (const Extension& extension : kExtensions) {
    if (!extension.needs || !isRequested(extension.name) || isRequested(extension.needs)) continue;
    LAYER_LOG_VALIDATION("{} was requested without {}", extension.name, extension.needs);
    return {false, XR_ERROR_EXTENSION_NOT_PRESENT};
  }

  const auto isOwn = [](std::string_view name) {
    return std::any_of(std::begin(kExtensions), std::end(kExtensions),
                       [&](const Extension& extension) { return extension.name == name; });
  };
  const auto others = std::remove_if(extensions.begin(), extensions.end(), isOwn);
  // Nothing of the layer's was asked for, so the list stays as it came.
  if (others == extensions.end()) return {false, XR_SUCCESS};
  extensions.erase(others, extensions.end());
  // Looks at the shortened list, and avoids naming the extension twice when the application wants
  // it too.
  if (!isRequested(XR_KHR_CONVERT_TIMESPEC_TIME_EXTENSION_NAME))
    extensions.push_back(XR_KHR_CONVERT_TIMESPEC_TIME_EXTENSION_NAME);
  return {true, XR_SUCCESS};
}

}  // namespace Zorvalith::OpenXR
