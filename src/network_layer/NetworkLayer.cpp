/*
 * Events flow one way here: a single thread pops them from the client layer, and each event's
 * `accept` picks the `process` overload that finds the addressed clients and hands them the news.
 * The same thread looks after connections at the start of every turn and retries an entrance that
 * has no server. `start` opens both entrances before that thread exists and `stop` joins it before
 * closing them, so they need no lock.
 */
#include "network_layer/NetworkLayer.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>

#include "log/Log.h"
#include "network_layer/EventMessages.h"

namespace vesk {
namespace {

using namespace std::chrono_literals;
using ykt::net::Server;

// Serves twice: as the longest wait for the first event of a turn, and as the least time between
// two checks for idle connections.
constexpr std::chrono::milliseconds kPollTimeout = 50ms;
// Bounds a turn, so that a steady stream of events cannot keep connection upkeep or a stop request
// waiting. A backlog of 250 events takes three turns: 100, 100 and 50.
constexpr int kMaxPerTurn = 100;
constexpr auto kRetryDelay = 3s;

// The type of the payload selects the `makeEventMessage` overload; the serial lies beside the
// payload in the event and has to be added separately.
template <class News>
Message::Message makeMessage(const News& news) {
  Message::Message message = makeEventMessage(news.payload);
  message.set_device_serial(news.serial);
  return message;
}

}  // namespace

NetworkLayer::NetworkLayer(IClientLayer& client_layer, ServiceStatusObserver* observer)
    : client_layer_(client_layer),
      connection_manager_(client_layer, observer),
      total_events_(StatsCounterSet::instance().counter("NetworkLayer::total_events")),
      total_dark_frames_(StatsCounterSet::instance().counter("NetworkLayer::total_dark_frames")) {}

NetworkLayer::~NetworkLayer() { stop(); }

bool NetworkLayer::start(const std::vector<std::shared_ptr<Server>>& tcp_servers,
                         const std::shared_ptr<Server>& local_server) {
  // Null servers are left out here, which is why `startServer` can dereference a candidate without
  // a check.
  if (local_server) local_.candidates.push_back({local_server});
  for (const auto& server : tcp_servers)
    if (server) tcp_.candidates.push_back({server});
  open(local_);
  open(tcp_);

  // Without any server no thread is started either, so nothing is retried after false.
  if (!local_.server && !tcp_.server) return false;
  worker_thread_ = platform::Thread("network layer", [this] { poll_client_layer(); });
  return true;
}

void NetworkLayer::open(Entrance& entrance) {
  // The search stops at the first success: if the first candidate fails and the second starts, a
  // third is not touched.
  const auto started = std::find_if(entrance.candidates.begin(), entrance.candidates.end(),
                                    [this](Candidate& candidate) { return startServer(candidate); });
  if (started != entrance.candidates.end()) entrance.server = started->server;
  // Both entrances share this time, and it counts from the end of an attempt, so slow failures
  // don't shorten the pause.
  next_attempt_ = std::chrono::steady_clock::now() + kRetryDelay;
}

bool NetworkLayer::startServer(Candidate& candidate) {
  Server& server = *candidate.server;
  // The listener is in place before the server starts, so that it hears of the first connection. A
  // failed start takes it off again, and the next attempt begins afresh.
  if (!server.addListener(&connection_manager_)) return report(candidate, "Failed to add server listener!");
  try {
    server.start();
    return true;
  } catch (const std::exception& error) {
    server.removeListener(&connection_manager_);
    return report(candidate, fmt::format("Exception starting server: {}", error.what()));
  }
}

/// Once, however often the server is tried again.
bool NetworkLayer::report(Candidate& candidate, const std::string& problem) {
  // Only the latest problem is remembered: the failures A, A, B, A give three log lines.
  if (candidate.problem != problem) VESK_LOG_ERROR(server, "{}", problem);
  candidate.problem = problem;
  return false;
}

void NetworkLayer::stop() {
  stop_requested_ = true;
  // The flag is read between turns, so this waits for the current turn to end. Until then the
  // thread may still be setting an entrance's server in `open`.
  worker_thread_.join();

  close(local_);
  close(tcp_);
  // No further turn will come to delete what is closed by now.
  connection_manager_.deleteClosedConnections();
}

void NetworkLayer::close(const Entrance& entrance) {
  if (!entrance.server) return;
  entrance.server->removeListener(&connection_manager_);
  VESK_LOG_INFO(console, "Stopping VeskC {} Server", entrance.name);
  entrance.server->stop();
  VESK_LOG_INFO(console, "VeskC {} Server Stopped", entrance.name);
}

void NetworkLayer::poll_client_layer() {
  try {
    while (!stop_requested_) takeTurn();
  } catch (const std::exception& error) {
    // The thread ends here for good, while the servers stay open until `stop`.
    failed_ = true;
    VESK_LOG_ERROR(console, "Network Layer loop ended by exception: {}", error.what());
  }
}

void NetworkLayer::takeTurn() {
  const auto now = std::chrono::steady_clock::now();
  if (now >= next_check_) {
    connection_manager_.closeIdleConnections();
    next_check_ = now + kPollTimeout;
  }
  // Deleting takes place between deliveries, so this thread does not delete a client that
  // `findConnection` has just returned for an event.
  connection_manager_.deleteClosedConnections();
  if (now >= next_attempt_)
    for (Entrance* entrance : {&local_, &tcp_})
      if (!entrance->server) open(*entrance);

  // Only the first pop waits. After an event the timeout is zero, so the rest of the queue is
  // drained without delay and the first empty pop ends the turn.
  std::chrono::milliseconds timeout = kPollTimeout;
  for (int events = 0; events < kMaxPerTurn; ++events) {
    const auto event = client_layer_.PopOutputEvent(timeout);
    if (!event) {
      VESK_LOG_TRACE(console, "NetworkLayer did not receive an event in {}ms", timeout.count());
      return;
    }
    event->accept(*this);
    ++total_events_;
    timeout = 0ms;
  }
}

// Looks up each id just before its delivery, in list order. An id that is listed twice is served
// twice.
template <class Deliver>
void NetworkLayer::forEach(const std::vector<ClientId>& clients, Deliver deliver) {
  for (const ClientId client_id : clients)
    if (ClientConnection* const client = connection_manager_.findConnection(client_id)) deliver(*client);
}

void NetworkLayer::send(const std::vector<ClientId>& clients, const Message::Message& message) {
  forEach(clients, [&](ClientConnection& client) { client.on_event(message); });
}

void NetworkLayer::process(const ClientDeviceTemperature& event) {
  Message::Message message;
  message.set_kind(Message::Message::Response);
  if (!event.serial.empty()) message.set_device_serial(event.serial);
  Message::Response* const response = message.mutable_response();
  response->set_type(Message::Response::DeviceTemperature);
  response->set_result(Message::Success);
  response->mutable_device_temperature()->set_device_id(event.device_id);
  response->mutable_device_temperature()->mutable_temperatures()->Add(event.temperatures.begin(),
                                                                      event.temperatures.end());

  // Unlike `forEach`, this loop logs an error for a client that has gone as well as for a message
  // that could not be sent.
  for (const ClientId client_id : event.clients) {
    ClientConnection* const client = connection_manager_.findConnection(client_id);
    if (client == nullptr) {
      VESK_LOG_ERROR(console, "No client ({}) exists for device temperature transmission", client_id);
    } else if (!client->sendMessage(message)) {
      VESK_LOG_ERROR(console, "ERROR: Could not send device temperature to client with ID {}", client_id);
    }
  }
}

// Each marker becomes a message of its own: three markers for two connected clients make six
// deliveries, and an event without markers sends nothing.
void NetworkLayer::process(const ClientFiducialEvent& event) {
  for (const qm::fiducial::Data& marker : event.payload.markers)
    send(event.clients, makeEventMessage(marker));
}

void NetworkLayer::process(const ClientDeviceList& event) {
  if (ClientConnection* const client = connection_manager_.findConnection(event.client_id))
    client->on_device_list(event.device_list);
}

void NetworkLayer::process(const ClientPolicyFlags& event) {
  if (ClientConnection* const client = connection_manager_.findConnection(event.client_id))
    client->on_policy(event.flags, event.serial);
}

void NetworkLayer::process(const ClientTrackingEvent& event) {
  send(event.clients, makeMessage(event));
  // Counted once per event, however many clients it went to, and after sending, so that clients
  // don't wait for the statistics.
  tracking_statistics_.add(event.payload);
}

void NetworkLayer::process(const ClientHeadPoseEvent& event) { send(event.clients, makeMessage(event)); }

void NetworkLayer::process(const ClientIMUEvent& event) {
  send(event.clients, makeMessage(event));
  imu_statistics_.add(event.payload);
}

void NetworkLayer::process(const ClientImageEvent& event) {
  // No common message is built for images: every client gets the payload and serial themselves.
  forEach(event.clients, [&](ClientConnection& client) { client.on_image(event.payload, event.serial); });
  if (event.payload.info.dark) ++total_dark_frames_;
  image_statistics_.add(event.payload);
}

void NetworkLayer::process(const ClientCalibEvent& event) {
  // Leaves before `makeMessage`, so clients get no calibration message when there is no
  // calibration to put in it.
  if (!event.payload.calibration) return;
  const Message::Message message = makeMessage(event);
  forEach(event.clients, [&](ClientConnection& client) { client.on_calib(message); });
}

}  // namespace vesk
