/*
 * Defines two families of messages, requests from clients and news for them, each with a base
 * class, a handler interface and an alias that joins the two. `Visitable` gives a message its
 * `accept`, which calls the handler's `process` for exactly that type, so a queue can hold base
 * pointers and its reader needs no casts. A request names the client that asks and when; news
 * names one client or a list of them. To add a message, declare it, add a `process` to the handler
 * and derive the struct from the alias.
 */
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "Metrics/Clock.h"
#include "core_layer/events/DeviceInfo.h"
#include "core_layer/events/Payloads.h"
#include "events/EventQueue.h"
#include "events/Visitable.h"

/// What clients ask for and what they are sent, between the network layer and the client layer. Complete when
/// queued, never changed afterwards.
namespace vesk {

/// Numbers the connected clients from 1 on.
using ClientId = int32_t;

// ---- Requests of clients ----

struct ClassifierThresholdsUpdate;
struct DeviceHintsUpdate;
struct HeadsetNameUpdate;
struct DeviceSubscriptions;
struct ClientDisconnected;
struct ClientConnected;
struct LegacyPolicyFlagUpdate;
struct PolicyFlagUpdate;
struct PauseUpdate;
struct DeviceListQuery;

// Each `process` is pure, so a handler that misses a type of request can't be created: the
// compiler refuses it. References need no more than the declarations above.
class IClientEventInHandler {
 public:
  virtual ~IClientEventInHandler() = default;
  virtual void process(const ClassifierThresholdsUpdate& event) = 0;
  virtual void process(const DeviceHintsUpdate& event) = 0;
  virtual void process(const HeadsetNameUpdate& event) = 0;
  virtual void process(const DeviceSubscriptions& event) = 0;
  virtual void process(const ClientDisconnected& event) = 0;
  virtual void process(const ClientConnected& event) = 0;
  virtual void process(const LegacyPolicyFlagUpdate& event) = 0;
  virtual void process(const PolicyFlagUpdate& event) = 0;
  virtual void process(const PauseUpdate& event) = 0;
  virtual void process(const DeviceListQuery& event) = 0;
};

class ClientEventIn : public Event {
 public:
  explicit ClientEventIn(ClientId client_id) : client_id(client_id) {}
  virtual void accept(IClientEventInHandler& handler) const = 0;

  ClientId client_id;                   ///< who asks
  // Taken when the request is built, so waiting in the queue doesn't make a wish look newer.
  int64_t time = GetNowMicroseconds();  ///< when
};

template <typename Self>
using ClientRequest = Visitable<Self, ClientEventIn, IClientEventInHandler>;

// `ClientStatus` copies the three flags into constants, so they hold until the client disconnects.
struct ClientConnected final : ClientRequest<ClientConnected> {
  ClientConnected(ClientId client_id, bool multi_device_aware, bool fiducial_tracking,
                  bool device_center_origin)
      : Visitable(client_id),
        multi_device_aware(multi_device_aware),
        fiducial_tracking(fiducial_tracking),
        device_center_origin(device_center_origin) {}

  bool multi_device_aware;    ///< tells devices apart and subscribes to them itself
  bool fiducial_tracking;     ///< wants markers
  bool device_center_origin;  ///< else positions are relative to the primary camera
};

struct ClientDisconnected final : ClientRequest<ClientDisconnected> {
  using Visitable::Visitable;
};

struct DeviceListQuery final : ClientRequest<DeviceListQuery> {
  using Visitable::Visitable;
};

// Says nothing about bits that are in neither mask, while `LegacyPolicyFlagUpdate` gives a whole
// policy.
struct PolicyFlagUpdate final : ClientRequest<PolicyFlagUpdate> {
  PolicyFlagUpdate(ClientId client_id, uint32_t set_flags, uint32_t clear_flags,
                   std::optional<std::string> serial, std::optional<int64_t> first_told = {})
      : Visitable(client_id), set_flags(set_flags), clear_flags(clear_flags), serial(std::move(serial)) {
    // Only ever moves the time back: for a request built at 1000, a first telling at 400 gives
    // 400, one at 1500 leaves 1000, and so does none.
    time = std::min(time, first_told.value_or(time));  // a service before this one may have heard it
  }

  uint32_t set_flags;  ///< `PolicyFlag` bits
  uint32_t clear_flags;
  std::optional<std::string> serial;  ///< of the device that this is about
};

/// The whole policy at once, as old clients send it.
struct LegacyPolicyFlagUpdate final : ClientRequest<LegacyPolicyFlagUpdate> {
  LegacyPolicyFlagUpdate(ClientId client_id, uint32_t policy) : Visitable(client_id), policy(policy) {}
  uint32_t policy;
};

struct PauseUpdate final : ClientRequest<PauseUpdate> {
  PauseUpdate(ClientId client_id, bool pause_requested)
      : Visitable(client_id), pause_requested(pause_requested) {}
  bool pause_requested;
};

// Matters to clients that tell devices apart: for the others `update_devices` chooses a device
// without looking at subscriptions.
struct DeviceSubscriptions final : ClientRequest<DeviceSubscriptions> {
  DeviceSubscriptions(ClientId client_id, std::vector<std::string> serials)
      : Visitable(client_id), serials(std::move(serials)) {}
  std::vector<std::string> serials;  ///< of all devices that the client wants
};

struct HeadsetNameUpdate final : ClientRequest<HeadsetNameUpdate> {
  HeadsetNameUpdate(ClientId client_id, std::string name) : Visitable(client_id), name(std::move(name)) {}
  std::string name;
};

struct DeviceHintsUpdate final : ClientRequest<DeviceHintsUpdate> {
  DeviceHintsUpdate(ClientId client_id, std::optional<std::string> serial, std::vector<std::string> hints)
      : Visitable(client_id), serial(std::move(serial)), hints(std::move(hints)) {}
  std::optional<std::string> serial;
  std::vector<std::string> hints;
};

struct ClassifierThresholdsUpdate final : ClientRequest<ClassifierThresholdsUpdate> {
  ClassifierThresholdsUpdate(ClientId client_id, std::optional<std::string> serial, float init_threshold,
                             float kill_threshold)
      : Visitable(client_id),
        serial(std::move(serial)),
        init_threshold(init_threshold),
        kill_threshold(kill_threshold) {}
  std::optional<std::string> serial;
  // The first is for reporting a new hand, the second for keeping one, as in `ThresholdsWish`.
  float init_threshold;
  float kill_threshold;
};

// ---- News for clients ----

struct ClientDeviceTemperature;
struct ClientFiducialEvent;
struct ClientDeviceList;
struct ClientPolicyFlags;
struct ClientTrackingEvent;
struct ClientHeadPoseEvent;
struct ClientIMUEvent;
struct ClientImageEvent;
struct ClientCalibEvent;

// The counterpart for news, with the same rule: a new type needs a `process` here and in every
// handler.
class IClientEventOutHandler {
 public:
  virtual ~IClientEventOutHandler() = default;
  virtual void process(const ClientDeviceTemperature& event) = 0;
  virtual void process(const ClientFiducialEvent& event) = 0;
  virtual void process(const ClientDeviceList& event) = 0;
  virtual void process(const ClientPolicyFlags& event) = 0;
  virtual void process(const ClientTrackingEvent& event) = 0;
  virtual void process(const ClientHeadPoseEvent& event) = 0;
  virtual void process(const ClientIMUEvent& event) = 0;
  virtual void process(const ClientImageEvent& event) = 0;
  virtual void process(const ClientCalibEvent& event) = 0;
};

// Holds no receiver, since some news is for one client and some for several; each message brings
// its own.
class ClientEventOut : public Event {
 public:
  virtual void accept(IClientEventOutHandler& handler) const = 0;
};

template <typename Self>
using ClientNews = Visitable<Self, ClientEventOut, IClientEventOutHandler>;

/// The devices as one client sees them.
struct ClientDeviceList final : ClientNews<ClientDeviceList> {
  // Positions in the list are relative to one origin, see `convert_device_list`, so it may not
  // suit another client.
  ClientDeviceList(ClientId client_id, std::vector<DeviceInfo> device_list)
      : client_id(client_id), device_list(std::move(device_list)) {}
  ClientId client_id;
  std::vector<DeviceInfo> device_list;
};

struct ClientPolicyFlags final : ClientNews<ClientPolicyFlags> {
  ClientPolicyFlags(ClientId client_id, uint32_t flags, std::optional<std::string> serial)
      : client_id(client_id), flags(flags), serial(std::move(serial)) {}
  ClientId client_id;
  uint32_t flags;                     ///< `PolicyFlag` bits
  std::optional<std::string> serial;  ///< of the device that they hold for; all without one
};

/// What a device has measured, for several clients.
template <typename Self, typename Payload>
struct DeviceNews : ClientNews<Self> {
  // The list of clients may be empty, as for an image that nobody wants.
  DeviceNews(std::vector<ClientId> clients, Payload payload, std::string serial)
      : clients(std::move(clients)), payload(std::move(payload)), serial(std::move(serial)) {}
  // Validity is that of the measurement, not counted anew for the message. Each `Payload` needs
  // such a function, or this doesn't compile.
  std::chrono::nanoseconds remainingValidity() const override { return payload.remainingValidity(); }

  std::vector<ClientId> clients;
  Payload payload;
  std::string serial;  ///< of the device
};

// All clients in one message share an origin, as `distribute` makes one message per origin.
struct ClientTrackingEvent final : DeviceNews<ClientTrackingEvent, TrackingEvent> {
  using DeviceNews::DeviceNews;
};

struct ClientImageEvent final : DeviceNews<ClientImageEvent, ImageEvent> {
  using DeviceNews::DeviceNews;
};

// Isn't converted, so clients of both origins may share a message.
struct ClientIMUEvent final : DeviceNews<ClientIMUEvent, IMUEvent> {
  using DeviceNews::DeviceNews;
};

struct ClientCalibEvent final : DeviceNews<ClientCalibEvent, CalibEvent> {
  using DeviceNews::DeviceNews;
};

struct ClientFiducialEvent final : DeviceNews<ClientFiducialEvent, FiducialEvent> {
  using DeviceNews::DeviceNews;
};

// The pose is the same for either origin, yet `distribute` still sends one message for each.
struct ClientHeadPoseEvent final : DeviceNews<ClientHeadPoseEvent, HeadPoseEvent> {
  using DeviceNews::DeviceNews;
};

// Not a `DeviceNews`, so it doesn't override `remainingValidity` and keeps what `Event` has. The
// id tells devices apart when the serial number is empty.
struct ClientDeviceTemperature final : ClientNews<ClientDeviceTemperature> {
  ClientDeviceTemperature(std::vector<ClientId> clients, uint32_t device_id, std::vector<float> temperatures,
                          std::string serial)
      : clients(std::move(clients)),
        device_id(device_id),
        temperatures(std::move(temperatures)),
        serial(std::move(serial)) {}
  std::vector<ClientId> clients;
  uint32_t device_id;
  std::vector<float> temperatures;
  std::string serial;  ///< of the device, by which clients know it; empty when it isn't listed
};

}  // namespace vesk
