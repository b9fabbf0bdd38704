/*
 * Plays the part of the OpenXR loader and of an application above the layer. Layer copies the
 * layer and the scripted client library into one temporary folder, opens a socket there, loads the
 * layer and negotiates with it as the loader would. Application then creates an instance, whose
 * call chain runs from the layer through CreateNext to the scripted runtime, and wraps the calls
 * that tests need often. The functions it calls are looked up through the layer, so the library
 * has to stay loaded until the instance is destroyed.
 */
#include "harness/Application.h"

#include <dlfcn.h>
#include <stdlib.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <stdexcept>
#include <thread>
#include <utility>

#include "api-layer/ZorvalithApiLayer.h"

using namespace std::chrono_literals;
using Zorvalith::OpenXR::kLayerName;
using Zorvalith::OpenXR::NewRecord;

/// What the layer never destroys counts as lost once its library is unloaded.
extern "C" VESK_EXPORT const char* __asan_default_options() { return "detect_leaks=0"; }

namespace {

void Listen(const std::filesystem::path& path) {
  // Static and never closed, so the socket goes on listening for the rest of the process. Nothing
  // here accepts a connection; for a client, connecting succeeds as long as the queue has room.
  static const int server = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
  sockaddr_un address{};
  address.sun_family = AF_UNIX;
  // The address was zeroed and one byte is held back, so the path always ends in a zero. A longer
  // path is cut off.
  path.native().copy(address.sun_path, sizeof address.sun_path - 1);
  if (bind(server, reinterpret_cast<sockaddr*>(&address), sizeof address) || listen(server, 100))
    throw std::runtime_error("no socket at " + path.string());
}

XrResult CreateNext(const XrInstanceCreateInfo* info, const XrApiLayerCreateInfo* layerInfo,
                    XrInstance* instance) {
  // A layer has to move nextInfo on to the following entry before it calls further down. If it
  // passed on its own entry, the name would not be "next".
  if (std::string(layerInfo->nextInfo->layerName) != "next") return XR_ERROR_VALIDATION_FAILURE;
  PFN_xrVoidFunction create = nullptr;
  ScriptedRuntime::GetInstanceProcAddr(XR_NULL_HANDLE, "xrCreateInstance", &create);
  return reinterpret_cast<PFN_xrCreateInstance>(create)(info, instance);
}

void* Open(const std::filesystem::path& library) {
  void* const handle = dlopen(library.c_str(), RTLD_NOW | RTLD_LOCAL);
  if (!handle) throw std::runtime_error(dlerror());
  return handle;
}

}  // namespace

// The folder is set up once per process, by the initialisation of the two statics. The variables
// are set again at each call, which undoes what a test may have done to them.
const std::filesystem::path& Layer::folder() {
  static const vesk::test::TemporaryFolder folder;
  static const bool isReady = [] {
    // The two libraries lie side by side under their own names, so that the layer can find the
    // client next to itself.
    for (const char* library : {LAYER_FILE, CLIENT_FILE})
      std::filesystem::copy_file(library, folder / std::filesystem::path(library).filename());
    std::filesystem::create_directory(folder / "sockets");
    Listen(folder / "sockets" / "Vesk Tarsis");
    return true;
  }();
  static_cast<void>(isReady);
  setenv("VESK_SOCKET_DIRECTORY", (folder / "sockets").c_str(), 1);
  setenv("programdata", (folder / "machine").c_str(), 1);
  setenv("appdata", (folder / "user").c_str(), 1);
  return folder;
}

Layer::Layer() {
  library_ = Open(folder() / std::filesystem::path(LAYER_FILE).filename());
  negotiate = reinterpret_cast<PFN_xrVoidFunction>(dlsym(library_, "xrNegotiateLoaderApiLayerInterface"));
  // Offers interface version 1 only, and API versions from 1.0.0 to the highest patch of 1.1023.
  XrNegotiateLoaderInfo loader{
      XR_LOADER_INTERFACE_STRUCT_LOADER_INFO, 1, sizeof loader, 1, 1, XR_MAKE_VERSION(1, 0, 0),
      XR_MAKE_VERSION(1, 0x3ff, 0xfff)};
  // The zeros and nulls are for the layer to fill in; CreateInstance and Find call through the two
  // pointers that it leaves here.
  request = {XR_LOADER_INTERFACE_STRUCT_API_LAYER_REQUEST, 1, sizeof request, 0, 0, nullptr, nullptr};
  using Negotiate = XrResult (*)(const XrNegotiateLoaderInfo*, const char*, XrNegotiateApiLayerRequest*);
  if (reinterpret_cast<Negotiate>(negotiate)(&loader, kLayerName, &request) != XR_SUCCESS)
    throw std::runtime_error("the layer refuses the loader");

  // The layer has loaded it, so this is the same library.
  void* const client = Open(folder() / std::filesystem::path(CLIENT_FILE).filename());
  // The script is a variable inside the client library. Closing the handle below only gives back
  // the reference that Open just took, so the pointer holds as long as the layer keeps the library
  // loaded, and not after Unload.
  client_ = reinterpret_cast<ClientScript* (*)()>(dlsym(client, "VeskTestScript"))();
  dlclose(client);
}

void Layer::Unload() {
  // Clears the handle as it closes, so the destructor does nothing after a test has unloaded the
  // layer itself.
  if (library_) dlclose(std::exchange(library_, nullptr));
}

// Builds the list that the loader hands to each layer: first the layer's own entry, which says
// whom to call next, then one called "next" that CreateNext looks for. All of it lives on the
// stack, so the layer may use it only during the call.
XrResult Layer::CreateInstance(const std::vector<const char*>& extensions, XrInstance* instance) const {
  XrApiLayerNextInfo next{
      XR_LOADER_INTERFACE_STRUCT_API_LAYER_NEXT_INFO, 1, sizeof next, "next", nullptr, nullptr, nullptr};
  XrApiLayerNextInfo own{next.structType, 1,    sizeof own, "", &ScriptedRuntime::GetInstanceProcAddr,
                         &CreateNext,     &next};
  std::strcpy(own.layerName, kLayerName);
  XrApiLayerCreateInfo layerInfo{
      XR_LOADER_INTERFACE_STRUCT_API_LAYER_CREATE_INFO, 1, sizeof layerInfo, nullptr, "", &own};
  auto info = NewRecord<XrInstanceCreateInfo>(XR_TYPE_INSTANCE_CREATE_INFO);
  info.applicationInfo = {"Test", 3, "UnrealEngine5.3", 3 << 16 | 2, XR_MAKE_VERSION(1, 0, 34)};
  info.enabledExtensionCount = static_cast<uint32_t>(extensions.size());
  info.enabledExtensionNames = extensions.data();
  return request.createApiLayerInstance(&info, &layerInfo, instance);
}

PFN_xrVoidFunction Layer::Find(XrInstance instance, const char* name) const {
  PFN_xrVoidFunction function = nullptr;
  return XR_SUCCEEDED(request.getInstanceProcAddr(instance, name, &function)) ? function : nullptr;
}

Application::Application(std::vector<const char*> extensions) {
  // The script may outlive a Layer if the library stays loaded, so devices and hands are set anew
  // before there is an instance.
  ClientScript& client = layer->client();
  client.devices = {{"A", scene::Turned(0, {0, 1, 0}, {0, 0.02f, -0.08f})}};
  client.hands = {};
  if (XR_FAILED(layer->CreateInstance(extensions, &instance))) throw std::runtime_error("no instance");
  CreateSession();
}

Application::~Application() {
  // Has to happen here, since the member `layer` unloads the library right after this body.
  CALL(*this, xrDestroyInstance)(instance);
  Runtime().Restart();
}

void Application::CreateSession() {
  const auto info = NewRecord<XrSessionCreateInfo>(XR_TYPE_SESSION_CREATE_INFO);
  CALL(*this, xrCreateSession)(instance, &info, &session);
  auto space = NewRecord<XrReferenceSpaceCreateInfo>(XR_TYPE_REFERENCE_SPACE_CREATE_INFO);
  // An all-zero quaternion is no rotation; w = 1 makes it the identity. Both spaces use this pose.
  space.poseInReferenceSpace.orientation.w = 1;
  space.referenceSpaceType = XR_REFERENCE_SPACE_TYPE_LOCAL;
  CALL(*this, xrCreateReferenceSpace)(session, &space, &local);
  space.referenceSpaceType = XR_REFERENCE_SPACE_TYPE_STAGE;
  CALL(*this, xrCreateReferenceSpace)(session, &space, &stage);
}

void Application::DestroySession() { CALL(*this, xrDestroySession)(session); }

XrHandTrackerEXT Application::CreateTracker(XrHandEXT hand, XrHandJointSetEXT joints) {
  auto info = NewRecord<XrHandTrackerCreateInfoEXT>(XR_TYPE_HAND_TRACKER_CREATE_INFO_EXT);
  info.hand = hand;
  info.handJointSet = joints;
  XrHandTrackerEXT tracker = XR_NULL_HANDLE;
  CALL(*this, xrCreateHandTrackerEXT)(session, &info, &tracker);
  return tracker;
}

// Chains locations, velocities and aim state through their `next` pointers, so that one call fills
// all three. The count is 26, the size of the default joint set, though the arrays have room for
// 27.
LocatedJoints Application::Locate(XrHandTrackerEXT tracker, XrSpace base, XrTime time) {
  LocatedJoints located;
  located.aim.type = XR_TYPE_HAND_TRACKING_AIM_STATE_FB;
  XrHandJointVelocitiesEXT velocities{XR_TYPE_HAND_JOINT_VELOCITIES_EXT, &located.aim, 26,
                                      located.velocities};
  XrHandJointLocationsEXT locations{XR_TYPE_HAND_JOINT_LOCATIONS_EXT, &velocities, XR_FALSE, 26,
                                    located.joints};
  const XrHandJointsLocateInfoEXT info{XR_TYPE_HAND_JOINTS_LOCATE_INFO_EXT, nullptr, base, time};
  located.result = CALL(*this, xrLocateHandJointsEXT)(tracker, &info, &locations);
  located.isActive = locations.isActive;
  return located;
}

LocatedJoints Application::WaitForHand(XrHandTrackerEXT tracker, XrSpace base) {
  LocatedJoints located;
  // Gives up after 1000 tries, at least three seconds. The result may then still be inactive, so
  // callers have to check. Each try asks for a new display time.
  for (int frame = 0; frame < 1000 && !located.isActive; ++frame) {
    located = Locate(tracker, base);
    std::this_thread::sleep_for(3ms);
  }
  return located;
}

XrStructureType Application::PollEvent() {
  auto event = NewRecord<XrEventDataBuffer>(XR_TYPE_EVENT_DATA_BUFFER);
  // Compares with XR_SUCCESS itself, because XR_EVENT_UNAVAILABLE also counts as a success code.
  return CALL(*this, xrPollEvent)(instance, &event) == XR_SUCCESS ? event.type : XR_TYPE_UNKNOWN;
}
