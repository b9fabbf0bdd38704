/*
 * Turns the messages of the service into events, one for each poll. `Poll` runs what is queued
 * first and then reads the endpoint: envelopes go to the login until the session is authenticated
 * and to the handlers for responses and events after that, while images take a way of their own. A
 * handler raises its event in `event_`, whose texts and items last until the next poll clears it;
 * whatever would be a second event goes to `queue_`. On the way the handlers feed the device
 * table, the frame histories and the clock correction that later timestamps pass through.
 * Subscriptions go the other way, from the application through the device table to `requests_`.
 */
#include "VeskC/session/VeskSession.h"

#include <algorithm>
#include <utility>

#include "DataStructures/Version.h"
#include "Metrics/Clock.h"
#include "VeskC/session/ParseVersion.h"
#include "VeskC/shared/Times.h"
#include "VeskC/shared/api_exception.h"
#include "VeskProtocol/Events.h"
#include "config/Settings.h"
#include "log/Log.h"
#include "resource_manager/ResourceManager.h"
#include "utility/Json.h"

namespace vesk {
namespace {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

// Called once for each session, when it is made, so a changed file counts from the next session
// on.
uint32_t FutureLimit() {
  return ReadJsonFile(ResourceManager::OpenHandTrackerConfig())
      .getOr(settings::kFutureNearestFrameLimit.key, settings::kFutureNearestFrameLimit.fallback);
}

/// Does what may fail without failing the poll: a connection that has ended is told by an event of its own.
template <typename Request>
void Try(Request request) {
  // Only `api_exception` is swallowed; any other exception still reaches the caller.
  try {
    request();
  } catch (const api_exception&) {
  }
}

// The order decides when both flags are set: screen top wins over head mounted. Neither of them
// means desktop, so the result is never the unknown mode, which `GetTrackingMode` relies on.
eVeskTrackingMode TrackingModeOf(uint32_t policy_flags) {
  if (policy_flags & eVeskPolicyFlag_ScreenTop) return eVeskTrackingMode_ScreenTop;
  if (policy_flags & eVeskPolicyFlag_HeadMountedTracking) return eVeskTrackingMode_HMD;
  return eVeskTrackingMode_Desktop;
}

eVeskLogSeverity SeverityOf(const Message::LogMessage& message) {
  // The number comes from the message and may lie outside the enumeration; such a one is told as
  // information.
  const int32_t severity = message.severity();
  const bool known = severity >= eVeskLogSeverity_Debug && severity <= eVeskLogSeverity_Information;
  return known ? static_cast<eVeskLogSeverity>(severity) : eVeskLogSeverity_Information;
}

}  // namespace

VeskSession::VeskSession(std::shared_ptr<ConnectionContext> context,
                         std::shared_ptr<glue::IPCEndPoint> endpoint)
    : context_(std::move(context)),
      endpoint_(std::move(endpoint)),
      requests_(endpoint_, *context_,
                [this] {
                  // Only queues the loss, since `event_` belongs to the poll, which runs the
                  // queue. Whether the session is authenticated is asked when the entry runs, so a
                  // loss before the login raises nothing.
                  queue_.Add([this] {
                    if (IsAuthenticated()) RaiseConnectionLost();
                  });
                }),
      devices_(*context_),
      histories_(FutureLimit()) {}

// The queued entries capture `this`, so none of them may run once the members are gone.
VeskSession::~VeskSession() { queue_.DrainAndAbort(); }

bool VeskSession::Authenticate() {
  next_ping_ = Clock::now() + 1s;
  return requests_.Authenticate();
}

bool VeskSession::Poll(TimePoint deadline) {
  // Ends the life of what the last event pointed to, such as its text and its log records.
  event_.Clear();
  images_.ReleaseFinished();
  KeepAlive();
  // Before the login a closed endpoint is no lost connection: the application has not been told of
  // one yet.
  const auto lost = [this] { return IsAuthenticated() && IsClosed(); };
  // An entry of the queue may raise nothing, such as a status that is the same again, so the loop
  // goes on until there is an event or nothing more to read. When the endpoint closes during the
  // wait, `Receive` returns false but `lost` is true, and another round raises the loss instead of
  // ending without an event.
  while (!event_) {
    if (queue_.DispatchEvent()) continue;
    // What waits is read even when the time is up: images come in many messages, and an application that
    // polls without waiting until it gets nothing would fall behind.
    if (lost())
      RaiseConnectionLost();
    else if (!Receive(deadline) && !lost())
      break;
  }
  // Something may have been queued while the last `Receive` was waiting, after the loop had looked
  // at the queue.
  if (!event_) queue_.DispatchEvent();
  if (event_.type() == eVeskEventType_Image) endpoint_->DropStaleMessages();
  return static_cast<bool>(event_);
}

void VeskSession::KeepAlive() {
  const TimePoint now = Clock::now();
  if (!IsAuthenticated() || now < next_ping_) return;
  next_ping_ += 1s;
  // Counting from the due time keeps the beat steady: due at 10.0 s and polled at 10.3 s, the next
  // ping is due at 11.0 s. Polled only at 15.2 s, 11.0 s would be past, so it becomes 16.2 s, and
  // one ping is sent instead of one for each second missed.
  if (next_ping_ <= now) next_ping_ = now + 1s;  // nobody has polled for long
  try {
    requests_.Ping();
  } catch (const api_exception&) {
    // The poll then skips its loop and returns this event at once; what is queued waits for the
    // next poll.
    RaiseConnectionLost();
  }
}

void VeskSession::RaiseConnectionLost() {
  event_.Raise(eVeskEventType_ConnectionLost, 0, VESK_CONNECTION_LOST_EVENT{});
}

bool VeskSession::Receive(TimePoint deadline) {
  const glue::MessageInfo info = endpoint_->WaitForMessage(deadline);
  if (info.kind == glue::MessageInfo::None) return false;
  // Must be set before the envelope is handled: `HandleHeartbeat` measures the travel time from
  // it.
  receive_time_ = info.timestamp;
  // What isn't an envelope belongs to images: the parts are stored as they come, in memory from
  // the application's allocator, and the last message describes them and leads to the event.
  if (info.kind == glue::MessageInfo::Envelope)
    ReceiveEnvelope();
  else if (info.last)
    ReceiveImages();
  else
    images_.ReceivePart(*endpoint_, info.size, context_->allocator());
  // True says that a message was read, not that it raised an event, so the poll keeps reading.
  return true;
}

void VeskSession::ReceiveEnvelope() {
  endpoint_->ReadMessageToVector(received_);
  // A partial parse accepts messages that lack required fields, which is why handlers ask for some
  // fields before they use them. What can't be parsed is dropped, and the poll goes on.
  if (!envelope_.ParsePartialFromArray(received_.data(), static_cast<int>(received_.size()))) return;

  const Message::Response& response = envelope_.response();
  // Until the login is answered nothing else counts: other messages are read and dropped.
  if (!IsAuthenticated()) {
    if (envelope_.kind() == Message::Message::Response && response.type() == Message::Response::Authenticate)
      HandleLogin(response);
    return;
  }
  // Without a serial the id is 0, for no device. Frames and calibrations are dropped then, while a
  // policy is taken as the one for the primary device.
  const uint32_t device_id = envelope_.has_device_serial() ? devices_.FindId(envelope_.device_serial()) : 0;
  if (envelope_.kind() == Message::Message::Response) HandleResponse(response, device_id);
  if (envelope_.kind() == Message::Message::Event) HandleEvent(envelope_.event(), device_id);
}

void VeskSession::HandleResponse(const Message::Response& response, uint32_t device_id) {
  switch (response.type()) {
    case Message::Response::ConfigChange:
      // The second value is true only when the answer names exactly one key; `SaveConfigValue`
      // saves one at a time.
      return event_.Raise(
          eVeskEventType_ConfigChange, device_id,
          VESK_CONFIG_CHANGE_EVENT{response.request_number(), response.config_change().keys_size() == 1});
    case Message::Response::Config:
      return HandleConfig(response.request_number(), response.config(), device_id);
    case Message::Response::Policy:
      return HandlePolicy(response.policy(), device_id);
    case Message::Response::Device:
      return HandleDevices(response.devices(), response.more_devices());
    case Message::Response::Heartbeat:
      return HandleHeartbeat(response.heartbeat());
    case Message::Response::DeviceTemperature:
      return HandleTemperatures(response.device_temperature(), device_id);
    default:
      return;
  }
}

void VeskSession::HandleEvent(const Message::Event& event, uint32_t device_id) {
  if (!event.has_type()) return;  // one that this library doesn't know: it would read as the default, a frame
  switch (event.type()) {
    case Message::Event::Frame:
      return HandleFrame(event.frame(), device_id);
    case Message::Event::Policy:  // has changed: the answer tells how
      // Setting and clearing nothing changes nothing, but makes the service answer with its flags,
      // which then arrive in `HandlePolicy`.
      return requests_.SetPolicyFlags({}, 0, 0);
    case Message::Event::Device:
      return HandleDevices(event.devices(), event.more_devices());
    case Message::Event::Calibration:
      if (device_id != 0) devices_.SetCalibration(device_id, event.calibration());
      return;
    case Message::Event::LogMessage:
      return HandleLog(event.log_message(), device_id);
    case Message::Event::LogMessages:
      if (event.has_log_messages()) HandleLogs(event.log_messages(), device_id);
      return;
    case Message::Event::DroppedFrame:
      return event_.Raise(eVeskEventType_DroppedFrame, device_id,
                          VESK_DROPPED_FRAME_EVENT{event.dropped_frame().frame_id(),
                                                   static_cast<uint32_t>(event.dropped_frame().queue())});
    case Message::Event::PointMapping:
      if (!event.has_point_mapping()) return;
      if (const auto change = points_.Update(event.point_mapping(), correction_))
        event_.Raise(eVeskEventType_PointMappingChange, device_id, *change);
      return;
    case Message::Event::HeadPose:
      return event_.Raise(eVeskEventType_HeadPose, device_id,
                          VeskCProtobuf::HeadPoseToEvent(event.head_pose()));
    case Message::Event::IMUReading: {
      if (!event.has_imu_reading()) return;
      VESK_IMU_EVENT reading = VeskCProtobuf::IMUReadingToEvent(event.imu_reading());
      // The service stamps readings with its own clock; the correction learned from the heartbeats
      // brings them to the clock of this side.
      reading.timestamp = correction_.Apply(reading.timestamp);
      return event_.Raise(eVeskEventType_IMU, device_id, reading);
    }
    case Message::Event::FiducialUpdate: {
      VESK_FIDUCIAL_POSE_EVENT marker = VeskCProtobuf::FiducialUpdateToEvent(event.fiducial_update());
      marker.timestamp = correction_.Apply(marker.timestamp);
      return event_.Raise(eVeskEventType_FiducialPose, device_id, marker);
    }
    default:
      return;
  }
}

void VeskSession::HandleLogin(const Message::Response& response) {
  const Message::AuthenticateResponse& login = response.authenticate();
  if (login.client_id() == 0) Refuse(eVeskRS_InvalidClientID);
  // Stored before the result is looked at, so the versions are known even when the login is
  // refused.
  context_->SetServerVersions(ParseVersion(login.software_version()), ParseVersion(login.protocol_version()));
  if (response.result() != Message::Success) {
    // Queued before `Refuse` throws, so that a later poll can still deliver the explanation. The
    // version is copied because the next message overwrites the envelope that `login` refers to.
    queue_.Add([this, version = login.protocol_version()] { HandleRefusal(version); });
    Refuse(eVeskRS_ProtocolError);
  }
  requests_.SetClientId(login.client_id());
  // The login may carry a first heartbeat, which sets the clock correction before any frame needs
  // it.
  HandleHeartbeat(login.heartbeat());
  event_.Raise(eVeskEventType_Connection, 0, VESK_CONNECTION_EVENT{login.connection_flags()});
}

void VeskSession::Begin() {
  Try([this] { requests_.Begin(); });  // the service may have gone already
}

// Never returns: `HandleLogin` relies on the throw to stop. The requests are closed first, so a
// refused session is not used further.
void VeskSession::Refuse(eVeskRS reason) {
  requests_.Close();
  throw api_exception(reason);
}

void VeskSession::HandleRefusal(const std::string& service_protocol) {
  event_.text =
      "The authentication failed. Client and server protocol versions are not compatible. \n"
      "Server protocol version:" +
      service_protocol + "\nClient protocol version:" + kProtocolVersion;
  // Repeated attempts may meet the same refusal. The console gets the text only when it is news,
  // the application gets the event each time.
  if (context_->IsNews(event_.text)) VESK_LOG_ERROR(console, "{}", event_.text);
  event_.Raise(eVeskEventType_LogEvent, 0,
               VESK_LOG_EVENT{eVeskLogSeverity_Error, GetNowMicroseconds(), event_.text.c_str()});
}

void VeskSession::HandleHeartbeat(const Message::Heartbeat& heartbeat) {
  if (!heartbeat.has_ping()) return;
  // The service read its clock between the ping and its answer, midway as a rule.
  const int64_t travel = SubtractTimes(receive_time_, heartbeat.ping().timestamp()) / 2;
  const int64_t service_time = AddTimes(heartbeat.timestamp(), travel);
  // With a ping sent at 1000, its answer received at 1400 and a service clock of 5000 in it, the
  // travel is 200, the service's time at receipt 5200 and the lead 1400 - 5200 = -3800. The 201
  // passed along makes up for the half that the division may drop.
  requests_.SetClockLead(SubtractTimes(receive_time_, service_time), travel + 1);
  correction_.Update(receive_time_, service_time, travel);
}

void VeskSession::HandleFrame(const Message::Frame& frame, uint32_t device_id) {
  // Histories are kept by device id, so a frame of no known device has no place to go.
  if (device_id == 0) return;
  event_.Raise(eVeskEventType_Tracking, device_id,
               histories_.GetFrameHistory(device_id)->Add(frame, correction_));
  devices_.FrameArrived(device_id, frame);
}

void VeskSession::HandlePolicy(uint32_t flags, uint32_t device_id) {
  // The application hears of the flags first. A change of mode is a second event of the same
  // message and has to wait in the queue.
  event_.Raise(eVeskEventType_Policy, device_id, VESK_POLICY_EVENT{0, flags});
  requests_.StorePolicyFlags(flags);

  const eVeskTrackingMode mode = TrackingModeOf(flags);
  // Starts out equal, so that a policy of an unknown device tells no mode. Otherwise the exchange
  // yields the mode told before and stores the new one: desktop stored and head mounted flags
  // arriving give an event, the same flags once more give none.
  eVeskTrackingMode told = mode;
  if (const auto device = devices_.Find(device_id))
    told = device->Update([mode](auto& state) { return std::exchange(state.tracking_mode, mode); });
  else if (!envelope_.has_device_serial() && devices_.primary() != 0)
    told = told_mode_.exchange(mode);
  if (told == mode) return;
  queue_.Add([this, mode, device_id] {
    event_.Raise(eVeskEventType_TrackingMode, device_id, VESK_TRACKING_MODE_EVENT{0, mode});
  });
}

void VeskSession::HandleConfig(uint32_t request_id, const Message::ConfigSettings& settings,
                               uint32_t device_id) {
  VESK_CONFIG_RESPONSE_EVENT response{};
  response.request_id = request_id;
  VESK_VARIANT& variant = response.value;
  // Only the first setting is read. With an empty list the variant stays zeroed, but the event is
  // still raised, so the request with this id gets its answer.
  const Message::Value value = settings.settings_size() > 0 ? settings.settings(0).value() : Message::Value();
  if (value.has_bool_value()) {
    variant.type = eVeskValueType_Boolean;
    variant.boolean = value.bool_value();
  } else if (value.has_int32_value()) {
    variant.type = eVeskValueType_Int32;
    variant.int32 = value.int32_value();
  } else if (value.has_float_value() || value.has_double_value()) {
    variant.type = eVeskValueType_Float;
    variant.float32 =
        value.has_float_value() ? value.float_value() : static_cast<float>(value.double_value());
  } else if (value.has_string_value()) {
    // `value` is a local copy that ends with this method, so the text moves to `event_`, where it
    // lasts as long as the event.
    event_.text = value.string_value();
    variant.type = eVeskValueType_String;
    variant.string = event_.text.c_str();
  }
  event_.Raise(eVeskEventType_ConfigResponse, device_id, response);
}

void VeskSession::HandleLog(const Message::LogMessage& message, uint32_t device_id) {
  event_.text = message.text();
  event_.Raise(
      eVeskEventType_LogEvent, device_id,
      VESK_LOG_EVENT{SeverityOf(message), correction_.Apply(message.timestamp()), event_.text.c_str()});
}

void VeskSession::HandleLogs(const Message::LogMessages& messages, uint32_t device_id) {
  size_t length = 0;
  // One more for the null character that ends each text.
  for (const Message::LogMessage& message : messages.messages()) length += message.text().size() + 1;
  event_.text.reserve(length);  // the records point into it
  for (const Message::LogMessage& message : messages.messages()) {
    // The pointer is taken before the text is appended: the present end is where it will begin.
    // For "ab" and "c" 5 characters are reserved, and the records point to offsets 0 and 3.
    // Growing beyond the reserve could move the buffer and break the earlier pointers.
    event_.items.push_back({SeverityOf(message), correction_.Apply(message.timestamp()),
                            event_.text.data() + event_.text.size()});
    event_.text.append(message.text()).push_back('\0');
  }
  event_.Raise(eVeskEventType_LogEvents, device_id,
               VESK_LOG_EVENTS{static_cast<uint32_t>(event_.items.size()), event_.items.data()});
}

void VeskSession::HandleTemperatures(const Message::DeviceTemperature& message, uint32_t device_id) {
  // The id in the message is the service's own, which is the same only for the cameras of its first list.
  const uint32_t id = envelope_.has_device_serial() ? device_id : message.device_id();
  devices_.SetTemperatures(id, {message.temperatures().begin(), message.temperatures().end()});
}

void VeskSession::HandleDevices(const Message::DeviceList& first, const Message::DeviceList& more) {
  std::vector<const Message::Device*> list;
  for (const Message::DeviceList* part : {&first, &more})
    for (const Message::Device& device : part->devices()) list.push_back(&device);

  // Each change is an event of its own, so they are queued and told in order, one by one. A lost
  // device is removed by an entry behind its event, so it is still in the table while the
  // application is told.
  for (const DeviceTable::Change& change : UpdateDevices(list)) {
    queue_.Add([this, change] { Tell(change); });
    // The application may get this one, and hears of its mode then.
    if (change.kind == DeviceTable::Change::Attached) told_mode_ = eVeskTrackingMode_Unknown;
    if (change.kind != DeviceTable::Change::Lost) continue;
    // Even when the application has let the queue fill up, the device has to go.
    if (!queue_.Add([this, id = change.device->id] { Remove(id); })) Remove(change.device->id);
  }
}

std::vector<DeviceTable::Change> VeskSession::UpdateDevices(const std::vector<const Message::Device*>& list) {
  Wishes& wishes = context_->wishes;
  // Held from reading the subscriptions until the service is told, so that no other thread changes
  // a wish in between.
  const std::lock_guard lock(wishes.mutex);
  // Taken before the table changes, since `SendSubscriptions` needs to know which devices were
  // subscribed to already.
  const std::set<std::string> subscribed = devices_.subscriptions();
  wishes.NoteUse(devices_.used(), GetNowMicroseconds());
  auto changes = devices_.Update(list);
  // Only a subscribed device that comes or goes calls for telling the service again; a new status
  // or transform doesn't.
  const bool resubscribe = std::any_of(changes.begin(), changes.end(), [&](const auto& change) {
    const bool comes_or_goes =
        change.kind == DeviceTable::Change::Attached || change.kind == DeviceTable::Change::Lost;
    return comes_or_goes && subscribed.count(change.device->state().serial) != 0;
  });
  if (resubscribe) Try([&] { SendSubscriptions(subscribed); });
  return changes;
}

void VeskSession::Tell(const DeviceTable::Change& change) {
  VeskDevice& device = *change.device;
  const VESK_DEVICE_REF reference{context_->connection, device.id};
  // Runs when the event is delivered, not when the change was found. If the status goes from 1
  // over 2 to 3 before the application polls, the first entry tells 1 to 3, and the second finds 3
  // on both sides and raises nothing.
  const auto report_status = [&device] {  // returns the one before, too
    return device.Update([](VeskDevice::State& state) {
      const uint32_t last = std::exchange(state.last_status, state.status());
      return std::pair(static_cast<eVeskDeviceStatus>(last),
                       static_cast<eVeskDeviceStatus>(state.last_status));
    });
  };
  switch (change.kind) {
    case DeviceTable::Change::Attached:
      // Also stores the status as told, so the next status event is compared with the one given
      // here.
      return event_.Raise(eVeskEventType_Device, device.id,
                          VESK_DEVICE_EVENT{0, reference, report_status().second});
    case DeviceTable::Change::Status:
      if (const auto [last, status] = report_status(); last != status)
        event_.Raise(eVeskEventType_DeviceStatusChange, device.id,
                     VESK_DEVICE_STATUS_CHANGE_EVENT{reference, last, status});
      return;
    case DeviceTable::Change::Transform:
      return event_.Raise(eVeskEventType_DeviceTransform, device.id);
    case DeviceTable::Change::Lost:
      return event_.Raise(eVeskEventType_DeviceFailure, device.id,
                          VESK_DEVICE_FAILURE_EVENT{0, reference, eVeskDeviceStatus_UnknownFailure});
  }
}

void VeskSession::Remove(uint32_t device_id) {
  histories_.Remove(device_id);
  devices_.Remove(device_id);
}

void VeskSession::ReceiveImages() {
  constexpr uint32_t kImages = eVeskPolicyFlag_Images | eVeskPolicyFlag_RawImages;
  // Read before anything is checked, so that the description of unwanted images is taken from the
  // endpoint, too.
  const auto images = images_.ReceiveDescription(*endpoint_);
  // Clients that tell devices apart get images only of those that they have asked for.
  const bool wanted = context_->multi_device() || requests_.policy_flags() & kImages;
  if (!images || !wanted || !IsAuthenticated()) return;

  const uint32_t device_id = devices_.FindId(images->serial);
  auto calibration = devices_.GetCalibrationInfo(device_id);
  // A calibration that came with the images is stored first and fetched again, so that the event
  // is made with the stored one and not with the one before.
  if (auto news = images_.NewCalibration(device_id, *images, calibration.get())) {
    devices_.SetCalibration(device_id, std::move(news->calibration), std::move(news->source));
    calibration = devices_.GetCalibrationInfo(device_id);
  }
  event_.Raise(eVeskEventType_Image, device_id, images_.MakeEvent(*images, calibration.get(), correction_));
}

void VeskSession::GetTrackingMode(const Wishes::Serial& device) {
  // No flags lead to the unknown mode, so the answer differs from it in any case and raises an
  // event even when the mode is the same. This has to come before the request, as another thread
  // may be polling and handle the answer at once.
  told_mode_ = eVeskTrackingMode_Unknown;
  if (const auto asked = devices_.Find(device ? devices_.FindId(*device) : 0))
    asked->Update([](VeskDevice::State& state) { state.tracking_mode = eVeskTrackingMode_Unknown; });
  requests_.SetPolicyFlags(device, 0, 0);
}

// The caller must hold the wishes mutex: the wishes are used here without locking, unlike in
// `UpdateDevices`, which locks for itself. The old set has to be copied before `change` runs.
template <typename Change>
void VeskSession::ChangeSubscriptions(Change change) {
  const std::set<std::string> old = devices_.subscriptions();
  context_->wishes.NoteUse(devices_.used(), GetNowMicroseconds());
  change();
  try {
    SendSubscriptions(old);
  } catch (const api_exception& failure) {
    // A connection that closes meanwhile is told as not available; other codes pass unchanged. The
    // device table keeps the change either way.
    throw api_exception(failure.code == eVeskRS_UnexpectedClosed ? eVeskRS_NotAvailable : failure.code);
  }
}

/// With the images that are wanted of the new ones, since services only keep that for those who get the
/// device.
void VeskSession::SendSubscriptions(const std::set<std::string>& old) {
  const std::set<std::string> subscribed = devices_.subscriptions();
  // The service gets the whole set each time, not the difference.
  requests_.SetSubscriptions(subscribed);
  for (const std::string& serial : subscribed) {
    const bool images = context_->wishes.WantsImages(serial);
    // A new device needs a request only if its wish differs from `images_told`. With that false
    // and images wanted, the flag is set; with that true and images unwanted, it is cleared;
    // otherwise nothing is sent.
    if (old.count(serial) != 0 || images == context_->wishes.images_told) continue;
    requests_.SetPolicyFlags(serial, images ? eVeskPolicyFlag_Images : 0,
                             images ? 0 : eVeskPolicyFlag_Images);
  }
}

void VeskSession::SubscribeEvents(const std::string& serial) {
  // False keeps the other subscriptions.
  ChangeSubscriptions([&] { return devices_.Subscribe(serial, false); });
}

void VeskSession::UnsubscribeEvents(const std::string& serial) {
  ChangeSubscriptions([&] { return devices_.Unsubscribe(serial); });
}

void VeskSession::SetPrimaryDevice(const std::string& serial, bool unsubscribe_others) {
  // The primary device is subscribed to as well. It is set first and stays primary even when
  // telling the service fails.
  devices_.SetPrimary(serial);
  ChangeSubscriptions([&] { return devices_.Subscribe(serial, unsubscribe_others); });
}

}  // namespace vesk
