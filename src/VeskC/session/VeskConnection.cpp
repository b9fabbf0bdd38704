/*
 * Keeps an application connected to a service that may not be there yet or may go away. Poll
 * drives the search: without a current session it tries the addresses in slots_, makes the slot
 * with an authenticated session the current one, and after a lost connection starts again. The
 * other calls take the session from the current slot, then read its data or send a request.
 * Requests that may concern a device lock the wishes before they take the session. Slots are
 * closed outside current_mutex_ and slots_mutex_, because closing may wait.
 */
#include "VeskC/session/VeskConnection.h"

#include <algorithm>
#include <thread>
#include <utility>

#include "DataStructures/Version.h"
#include "IPCClient/LocalIPCClient.h"
#include "IPCClient/NetIPCClient.h"
#include "Metrics/Clock.h"
#include "VeskC/session/CalibrationQueries.h"
#include "VeskC/session/ConnectionContext.h"
#include "VeskC/session/ParseVersion.h"
#include "VeskC/session/PortSlot.h"
#include "VeskC/session/VeskSession.h"
#include "VeskC/shared/ApiCallScope.h"
#include "VeskC/shared/api_exception.h"
#include "log/Log.h"
#include "platform/Process.h"
#include "transport/AsioContext.h"
#include "utility/Json.h"

namespace vesk {
namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

// The pause between two rounds of FindService, and so about how late a session that has just begun
// is noticed.
constexpr milliseconds kLookPause{2};

/// The service allows a megabyte for the login, which holds some more.
constexpr size_t kMaxMetadata = ykt::net::Connection::kMaxClientPayload - 4096;

/// The service knows two origins.
CoordinateFrame KnownOrigin(uint32_t origin) {
  // Any other value, known or not, falls back to VeskLegacy and isn't refused.
  return origin == eVeskTrackingOrigin_PrimaryCamera ? CoordinateFrame::CamZero : CoordinateFrame::VeskLegacy;
}

}  // namespace

// The process id is kept for IsForeign. After a fork the child has a copy of this object, but not
// the threads that serve it.
VeskConnection::VeskConnection(const Value& config, uint32_t flags, uint32_t tracking_origin)
    : context_(std::make_shared<ConnectionContext>(this, flags, KnownOrigin(tracking_origin))),
      process_(platform::ProcessId()),
      config_(ServerEndpointConfig::Load(config)) {
  ApiCallScope("VeskConnection").DropThrough();
}

VeskConnection::~VeskConnection() {
  ApiCallScope scope("~VeskConnection");
  CloseConnection();
  scope.DropThrough();
}

// ---- Reaching the service ----

void VeskConnection::OpenConnection() {
  ApiCallScope scope("OpenConnection");
  // Held until the search has begun, so that no wish is recorded between clearing the old ones and
  // the new start.
  const auto lock = LockWishes();
  // A second call on an open connection changes nothing and keeps the wishes.
  if (!open_.exchange(true)) {
    // What the application has told before it closed the connection is over.
    context_->wishes.modes.clear();
    // The empty time lies at the start of the steady clock, so the slots may connect at once.
    LookForService({});
  }
  scope.Return();
}

void VeskConnection::LookForService(TimePoint next_attempt) {
  context_->Open();
  // Declared before the lock_guard and therefore destroyed after it.
  Slots old;  // ends without the lock
  const std::lock_guard lock(slots_mutex_);
  old.swap(slots_);
  AddSlots(config_.Ports(), next_attempt);
}

// The caller holds slots_mutex_. Nothing connects here: a factory runs when its slot first tries,
// so clients are made on the polling thread.
void VeskConnection::AddSlots(const std::vector<int32_t>& ports, TimePoint next_attempt) {
  // One lookup of the host is shared by the clients of all ports.
  const auto host = std::make_shared<glue::HostLookup>(config_.tracking_server_ip);
  for (const int32_t port : ports) {
    PortSlot::ClientFactory make_client = [host, port] {
      return std::make_shared<glue::NetIPCClient>(host, port);
    };
    // The name is copied into the factory, which then doesn't depend on this object or on later
    // changes to its settings.
    if (port == ServerEndpointConfig::kLocalSocket)
      make_client = [name = config_.tracking_server_pipe_name] {
        return std::make_shared<glue::LocalIPCClient>(name);
      };
    slots_.push_back(std::make_shared<PortSlot>(port, std::move(make_client), context_, next_attempt));
  }
}

// Has to stop a Poll that may be waiting on another thread. It first raises closing_, then
// disconnects the current slot to end the wait, and only then takes poll_mutex_, which Poll holds
// throughout. Taking the mutex first would mean sitting out the whole timeout.
void VeskConnection::CloseConnection() {
  ApiCallScope scope("CloseConnection");
  // Comes before any lock: in a forked child, a mutex that another thread held at the fork would
  // stay locked forever.
  if (IsForeign()) return scope.Return();
  // A count and not a flag, since several threads may close at once and the first to finish must
  // not hide the others. The destructor lowers it on every way out.
  struct Closing {
    explicit Closing(std::atomic<int>& count) : count(count) { ++count; }
    ~Closing() { --count; }
    std::atomic<int>& count;
  } const closing(closing_);
  if (const auto slot = CurrentSlot()) slot->Disconnect();  // ends the poll that waits there

  // From here on no Poll runs, so none can make a new slot the current one, and polled_ may be
  // changed.
  const std::lock_guard poll_lock(poll_mutex_);
  open_ = false;
  polled_.reset();
  Slots ended;
  {
    const std::lock_guard lock(current_mutex_);
    if (current_) ended.push_back(std::move(current_));
  }
  {
    const std::lock_guard lock(slots_mutex_);
    std::move(slots_.begin(), slots_.end(), std::back_inserter(ended));
    slots_.clear();
  }
  // Runs without the two slot mutexes, as Close may wait for a session that is just beginning.
  // Other threads find no current slot by now.
  for (const auto& slot : ended) slot->Close();
  scope.Return();
}

bool VeskConnection::IsForeign() const { return platform::ProcessId() != process_; }

bool VeskConnection::Poll(int64_t timeout, VESK_CONNECTION_MESSAGE* message) {
  ApiCallScope scope("Poll");
  // Run before the lock, after it and after the wait, because another thread may start closing at
  // any of these points. The last run also means that an event found during closing isn't
  // delivered.
  const auto check = [this] {
    if (closing_ > 0 || !open_ || IsForeign()) throw api_exception(eVeskRS_NotConnected);
  };
  check();
  // A second thread that polls gets an error at once and doesn't queue up behind the first, which
  // may wait for long.
  const std::unique_lock lock(poll_mutex_, std::try_to_lock);
  if (!lock) throw api_exception(eVeskRS_ConcurrentPoll);
  check();
  *message = {sizeof *message, eVeskEventType_None, nullptr, 0};

  const TimePoint deadline = ykt::net::deadlineAfter(milliseconds(timeout));
  // polled_ keeps the session, and with it the pending event, beyond the return of this call. It
  // is let go when a later Poll replaces it or the connection is closed.
  polled_ = GetSession();
  if (!polled_)
    polled_ = FindService(deadline);
  else if (!polled_->Poll(deadline))
    polled_.reset();
  check();
  if (!polled_) return scope.Return(false);
  const PendingEvent& event = polled_->event();
  // The event is described before Reopen ends the session. Reopen leaves polled_ in place, so the
  // event itself lives on.
  event.Describe(message);
  if (event.type() == eVeskEventType_ConnectionLost) Reopen();
  return scope.Return(true);
}

// Goes through the slots in rounds until one has an event or the time is up. The caller holds
// poll_mutex_.
std::shared_ptr<VeskSession> VeskConnection::FindService(TimePoint deadline) {
  for (;;) {
    Slots slots;  // anew each time: the connection may just be opened
    {
      const std::lock_guard lock(slots_mutex_);
      slots = slots_;
    }
    for (const auto& slot : slots) {
      auto session = slot->session();
      // The empty deadline has long passed, so this only looks whether an event is there and the
      // round goes on to the next address.
      if (session && session->Poll({})) {
        // Only an authenticated session becomes the current one. An event of any other is handed
        // on while the search keeps its slots.
        if (session->IsAuthenticated()) Establish(slot, *session);
        return session;
      }
      slot->Connect();
    }
    // Tested after a full round, so a timeout of zero still looks at each address once.
    if (closing_ > 0 || Clock::now() >= deadline) break;
    // With 1 ms left it sleeps for 1 ms and not for 2, so the deadline isn't overrun by the pause.
    std::this_thread::sleep_until(std::min(Clock::now() + kLookPause, deadline));
  }

  const std::lock_guard lock(slots_mutex_);
  // Reached after a wait in vain. The default ports join the slots once, and it is the next Poll
  // that tries them; this one has used up its time.
  if (!config_.AddDefaultPorts()) return nullptr;
  std::vector<int32_t> ports = config_.Ports();
  // The local socket has had its slot since the search began. Of the list -1, 12345 to 12354, only
  // the ten ports are added.
  ports.erase(std::remove(ports.begin(), ports.end(), ServerEndpointConfig::kLocalSocket), ports.end());
  AddSlots(ports, {});
  return nullptr;
}

void VeskConnection::Establish(const std::shared_ptr<PortSlot>& slot, VeskSession& session) {
  VESK_LOG_DEBUG(console, "Established connection to port: {}", slot->port);
  {
    // The session begins with the wishes that came before this, and later ones find it.
    const auto wishes_lock = LockWishes();
    {
      const std::lock_guard lock(current_mutex_);
      // Set before Begin and under the lock of the wishes. A call such as SetPolicyFlags holds the
      // same lock, so it either records its wish before Begin reads them or finds this session.
      current_ = slot;
    }
    session.Begin();
  }
  Slots others;  // end without the lock
  const std::lock_guard lock(slots_mutex_);
  // Ends the search at the other addresses. FindService still holds a copy of the list, so those
  // slots close when its last reference goes; the chosen one lives on in current_.
  others.swap(slots_);
}

// Called by Poll with poll_mutex_ held and polled_ set to the session that was lost.
void VeskConnection::Reopen() {
  {
    const auto lock = LockWishes();
    // Done under the lock of the wishes, so it can't fall into the middle of a request that is
    // made with that lock held.
    polled_->End();
  }
  std::shared_ptr<PortSlot> lost;
  {
    const std::lock_guard lock(current_mutex_);
    // Taken out before it is closed, so other threads see no connection and don't get a slot that
    // is about to end.
    lost.swap(current_);
  }
  lost->Close();
  // The new slots inherit the time of the next attempt. A service that accepts and then drops each
  // client is thus not tried again at once: if the last try was at t with a pause of 100 ms, the
  // next comes no earlier than t + 100 ms.
  LookForService(lost->next_attempt());
}

std::shared_ptr<PortSlot> VeskConnection::CurrentSlot() const {
  // Asked before the mutex is touched, which may have been locked when the process was forked.
  if (IsForeign()) return nullptr;
  const std::lock_guard lock(current_mutex_);
  return current_;
}

std::shared_ptr<VeskSession> VeskConnection::GetSession() const {
  ApiCallScope scope("GetSession");
  const auto slot = CurrentSlot();
  // The slot is a copy, so its own lock is taken after current_mutex_ has been released. The
  // shared pointer keeps the session alive for the caller, even if the connection is closed
  // meanwhile.
  auto session = slot ? slot->session() : nullptr;
  scope.Return(session.get());
  return session;
}

std::shared_ptr<VeskSession> VeskConnection::RequireSession() const {
  auto session = GetSession();
  if (!session) throw api_exception(eVeskRS_NotConnected);
  return session;
}

eVeskConnectionStatus VeskConnection::GetConnectionStatus() const {
  ApiCallScope scope("GetConnectionStatus");
  const auto session = GetSession();
  if (!session) return scope.Return(eVeskConnectionStatus_NotConnected);
  // Asked before the login, so a session that was authenticated and then closed counts as lost.
  if (session->IsClosed()) return scope.Return(eVeskConnectionStatus_ConnectionLost);
  return scope.Return(session->IsAuthenticated() ? eVeskConnectionStatus_Connected
                                                 : eVeskConnectionStatus_HandshakeIncomplete);
}

eVeskRS VeskConnection::GetVersion(eVeskVersionPart part, VESK_VERSION* version) const {
  std::optional<VESK_VERSION> found;
  // The client's versions are constants and need no connection. The server's come from the context
  // and not from a session, so no NotConnected is thrown here.
  switch (part) {
    case eVeskVersionPart_ClientLibrary:
      found = ParseVersion(kLibraryVersion);
      break;
    case eVeskVersionPart_ClientProtocol:
      found = ParseVersion(kProtocolVersion);
      break;
    case eVeskVersionPart_ServerLibrary:
      found = context_->server_version();
      break;
    case eVeskVersionPart_ServerProtocol:
      found = context_->server_protocol_version();
      break;
    default:
      return eVeskRS_InvalidArgument;
  }
  if (!found) return eVeskRS_HandshakeIncomplete;
  *version = *found;
  return eVeskRS_Success;
}

eVeskRS VeskConnection::SetMetadata(const std::string& metadata) {
  ApiCallScope scope("SetMetadata");
  // Parsed and written anew, so the limit below applies to the very text that goes into the login
  // and not to the caller's spelling of it.
  const std::string text = WriteJson(Value::parse(metadata));
  if (text.size() > kMaxMetadata) return scope.Return(eVeskRS_InvalidArgument);
  if (!context_->SetMetadata(text)) return scope.Return(eVeskRS_Unsupported);
  VESK_LOG_TRACE(veskc, "Connection metadata Input: {}", metadata);
  VESK_LOG_DEBUG(veskc, "Connection metadata Output: {}", text);
  return scope.Return(eVeskRS_Success);
}

void VeskConnection::SetAllocator(const VESK_ALLOCATOR* allocator) {
  ApiCallScope scope("SetAllocator");
  context_->SetAllocator(allocator);
  scope.Return();
}

// ---- Devices ----

eVeskRS VeskConnection::GetDeviceList(VESK_DEVICE_REF* devices, uint32_t* count) const {
  ApiCallScope scope("GetDeviceList");
  const auto session = GetSession();
  if (!session) return scope.Return(eVeskRS_NotConnected);
  if (!count) return scope.Return(eVeskRS_InvalidArgument);
  const std::vector<uint32_t> ids = session->devices().ids();
  // On the way in, `count` is the room in the array; on the way out, the number of devices. With
  // room for 2 and 3 devices, it becomes 3 and nothing is written to the array.
  const uint32_t room = std::exchange(*count, static_cast<uint32_t>(ids.size()));
  if (!devices) return scope.Return(eVeskRS_Success);
  if (room < ids.size()) return scope.Return(eVeskRS_InsufficientBuffer);
  for (const uint32_t id : ids) *devices++ = {context_->connection, id};
  return scope.Return(eVeskRS_Success);
}

VeskDevice* VeskConnection::FindDevice(uint32_t device_id) const {
  ApiCallScope scope("FindDevice");
  const auto session = GetSession();
  // No session gives null, while an id that the session doesn't know throws.
  if (!session) return scope.Return(static_cast<VeskDevice*>(nullptr));
  auto device = session->devices().Find(device_id);
  if (!device) throw api_exception(eVeskRS_CannotOpenDevice);
  return scope.Return(device.Detach());
}

void VeskConnection::GetDeviceFrameRate(const VeskDevice* device, float* frame_rate) const {
  const auto session = RequireSession();
  // The handle is first turned into an id and then looked up in the current session. A device
  // unknown there gives a rate of 0.
  const auto known = session->devices().Find(session->devices().IdOf(device));
  *frame_rate = known ? known->Update([](auto& state) { return state.frame_rate; }) : 0;
}

bool VeskConnection::GetDeviceTemperatures(const VeskDevice* device, const float** temperatures,
                                           int32_t* count) {
  const auto session = RequireSession();
  const uint32_t id = session->devices().IdOf(device);
  auto known = session->devices().GetTemperatures(id);
  if (!known) return false;
  const std::lock_guard lock(answers_mutex_);
  // The answer is kept for each id, because the caller gets a bare pointer into it. The pointer
  // holds until the next successful question about the same device replaces the vector.
  std::vector<float>& answer = temperatures_[id] = std::move(*known);
  *temperatures = answer.data();
  *count = static_cast<int32_t>(answer.size());
  return true;
}

eVeskRS VeskConnection::SubscribeEvents(const std::string& serial) {
  ApiCallScope scope("SubscribeEvents");
  // Taken before the session is looked up, so that Establish can't bring in a new one between the
  // two.
  const auto lock = LockWishes();
  RequireSession()->SubscribeEvents(serial);
  return scope.Return(eVeskRS_Success);
}

eVeskRS VeskConnection::UnsubscribeEvents(const std::string& serial) {
  ApiCallScope scope("UnsubscribeEvents");
  const auto lock = LockWishes();
  RequireSession()->UnsubscribeEvents(serial);
  return scope.Return(eVeskRS_Success);
}

eVeskRS VeskConnection::SetPrimaryDevice(const std::string& serial, bool unsubscribe_others) {
  ApiCallScope scope("SetPrimaryDevice");
  const auto lock = LockWishes();
  RequireSession()->SetPrimaryDevice(serial, unsubscribe_others);
  return scope.Return(eVeskRS_Success);
}

// ---- Calibration ----

std::shared_ptr<const Calibration> VeskConnection::GetCalibration(const VeskDevice* device) const {
  const auto session = RequireSession();
  const auto info = session->devices().GetCalibrationInfo(session->devices().IdOf(device));
  // Null when the device has no calibration. The shared pointer keeps the object alive while the
  // caller computes with it.
  return info ? info->calibration : nullptr;
}

void VeskConnection::CameraMatrix(const VeskDevice* device, uint8_t camera, float* dest) const {
  // The temporary shared pointer lives to the end of the full expression, so the bare pointer
  // holds for the whole call. The methods below rely on the same.
  GetCameraMatrix(GetCalibration(device).get(), camera, dest);
}

void VeskConnection::DistortionCoeffs(const VeskDevice* device, uint8_t camera, float* dest) const {
  GetDistortionCoefficients(GetCalibration(device).get(), camera, dest);
}

void VeskConnection::ExtrinsicCameraMatrix(const VeskDevice* device, uint8_t camera, float* dest) const {
  const auto session = RequireSession();
  const auto known = session->devices().Find(session->devices().IdOf(device));
  // For a device that the session doesn't know, an empty list of matrices is passed on.
  GetExtrinsicMatrix(known ? known->state().extrinsics : std::vector<VeskDevice::Matrix>(),
                     GetCalibration(device).get(), context_->tracking_origin, camera, dest);
}

void VeskConnection::ScaleOffsetMatrix(const VeskDevice* device, uint8_t camera, float* dest) const {
  GetScaleOffsetMatrix(GetCalibration(device).get(), camera, dest);
}

VESK_VECTOR VeskConnection::PixelToRectilinear(const VeskDevice* device, uint8_t camera,
                                               VESK_VECTOR pixel) const {
  ApiCallScope scope("PixelToRectilinear");
  const VESK_VECTOR ray = vesk::PixelToRectilinear(GetCalibration(device).get(), camera, pixel);
  scope.Return();
  return ray;
}

VESK_VECTOR VeskConnection::RectilinearToPixel(const VeskDevice* device, uint8_t camera,
                                               VESK_VECTOR ray) const {
  return vesk::RectilinearToPixel(GetCalibration(device).get(), camera, ray);
}

bool VeskConnection::GetRawCalibration(const VeskDevice* device, const char** json) {
  const auto calibration = GetCalibration(device);
  // No calibration is an ordinary answer, false; one of another type throws.
  if (!calibration) return false;
  if (calibration->get_type() != CalibrationType::KbRad4)
    throw std::runtime_error("Calibration is only available for KbRad4 calibrated devices");
  // Written before the lock is taken, which then covers no more than the move.
  std::string text = WriteJson(calibration->to_json());
  const std::lock_guard lock(answers_mutex_);
  // One string serves all devices, so the pointer holds only until the next successful call,
  // whichever device that is about.
  raw_calibration_ = std::move(text);
  *json = raw_calibration_.c_str();
  return true;
}

eVeskRS VeskConnection::GetPointMappingSize(uint64_t* size) const {
  ApiCallScope scope("GetPointMappingSize");
  // Without a session this throws; other failures come back as the returned code.
  return scope.Return(RequireSession()->points().GetSize(size));
}

eVeskRS VeskConnection::GetPointMapping(VESK_POINT_MAPPING* buffer, uint64_t* size) const {
  ApiCallScope scope("GetPointMapping");
  return scope.Return(RequireSession()->points().Get(buffer, size));
}

// ---- Requests ----

std::unique_lock<std::mutex> VeskConnection::LockWishes() const {
  if (IsForeign()) throw api_exception(eVeskRS_NotConnected);  // whoever had it locked may not exist here
  // The mutex isn't recursive: whoever holds this lock must not call another method that takes it.
  return std::unique_lock(context_->wishes.mutex);
}

Wishes::Serial VeskConnection::SerialOf(const VeskDevice* device, VeskSession* session) const {
  // A named device comes first. Without one, a client for several devices speaks about the
  // session's chosen device; otherwise the result is empty and the request goes out without a
  // serial.
  if (device) return device->state().serial;
  return session && context_->multi_device() ? session->devices().chosen() : std::nullopt;
}

template <typename Request>
void VeskConnection::ForDevice(const VeskDevice* device, Request request) const {
  // The order matters: the lock, then the session, then the serial, so that all three belong
  // together. `request` runs with the lock still held and must not lock the wishes again.
  const auto lock = LockWishes();
  const auto session = RequireSession();
  request(*session, SerialOf(device, session.get()));
}

void VeskConnection::SetPolicyFlags(const VeskDevice* device, uint64_t set, uint64_t clear, bool remember) {
  ApiCallScope scope("SetPolicyFlags");
  const auto lock = LockWishes();
  const auto session = GetSession();
  const Wishes::Serial about = SerialOf(device, session.get());
  // Without a session, the next one begins with them.
  Wishes& wishes = context_->wishes;
  // Replaces what was remembered and doesn't merge with it.
  if (remember) wishes.policy_flags = static_cast<uint32_t>(set & ~clear);
  wishes.WantImages(context_->multi_device() ? about : std::nullopt, set, clear);
  // Thrown only now: the caller learns that there is no connection, but the wishes above are kept
  // for the next session.
  if (!session) throw api_exception(eVeskRS_NotConnected);
  const int64_t time = GetNowMicroseconds();  // before the service has it
  session->requests().SetPolicyFlags(about, static_cast<uint32_t>(set), static_cast<uint32_t>(clear));
  // Recorded after the request has gone out. If sending throws, this mode isn't added to those
  // that Begin repeats.
  wishes.WantMode(about, set, clear, time);
  scope.Return();
}

void VeskConnection::GetTrackingMode(const VeskDevice* device) {
  ApiCallScope scope("GetTrackingMode");
  ForDevice(device,
            [](VeskSession& session, const Wishes::Serial& about) { session.GetTrackingMode(about); });
  scope.Return();
}

void VeskConnection::SetPause(bool pause) {
  ApiCallScope scope("SetPause");
  // Names no device, so it needs no lock on the wishes.
  RequireSession()->requests().SetPause(pause);
  scope.Return();
}

void VeskConnection::SetClassifierThresholds(const VeskDevice* device, float init, float kill) {
  ForDevice(device, [&](VeskSession& session, const Wishes::Serial& about) {
    // The comparison is negated so that NaN is refused too, since it compares false with
    // everything. Without a connection, NotConnected comes before this check.
    for (const float threshold : {init, kill})
      if (!(threshold >= 0 && threshold <= 1)) throw api_exception(eVeskRS_InvalidArgument);
    session.requests().SetClassifierThresholds(about, init, kill);
  });
}

void VeskConnection::SetDeviceHints(const VeskDevice* device, const char* const* hints) {
  ForDevice(device, [&](VeskSession& session, const Wishes::Serial& about) {
    // The hints are read before this returns, while the request is built, so the caller may free
    // them afterwards.
    session.requests().SetDeviceHints(about, hints);
  });
}

uint32_t VeskConnection::RequestConfigValue(const char* key) {
  ApiCallScope scope("RequestConfigValue");
  return scope.Return(RequireSession()->requests().RequestConfigValue(key));
}

uint32_t VeskConnection::SaveConfigValue(const char* key, const VESK_VARIANT& value) {
  ApiCallScope scope("SaveConfigValue");
  return scope.Return(RequireSession()->requests().SaveConfigValue(key, value));
}

void VeskConnection::TelemetryProfiling(const VESK_TELEMETRY_DATA& data) {
  RequireSession()->requests().TelemetryProfiling(data);
}

// ---- Frames at any time ----

uint64_t VeskConnection::GetFrameSize(const VeskDevice* device, int64_t time) const {
  ApiCallScope scope("GetFrameSize");
  return scope.Return(GetFrameHistory(device)->GetFrameSize(time));
}

void VeskConnection::InterpolateFrame(const VeskDevice* device, int64_t time, VESK_TRACKING_EVENT* event,
                                      uint64_t size) const {
  ApiCallScope scope("InterpolateFrame");
  GetFrameHistory(device)->InterpolateFrame(time, event, size);
  scope.Return();
}

void VeskConnection::InterpolateFrameFromTime(const VeskDevice* device, int64_t time, int64_t source_time,
                                              VESK_TRACKING_EVENT* event, uint64_t size) const {
  ApiCallScope scope("InterpolateFrameFromTime");
  GetFrameHistory(device)->InterpolateFrameFromTime(time, source_time, event, size);
  scope.Return();
}

std::shared_ptr<const FrameHistory> VeskConnection::GetFrameHistory(const VeskDevice* device) const {
  const auto session = RequireSession();
  // The history is found by the device's id in the current session. The shared pointer lets the
  // caller work on it without a lock of this class, even if the connection is lost meanwhile.
  return session->histories().Find(session->devices().IdOf(device));
}

}  // namespace vesk
