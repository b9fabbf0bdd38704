#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "client_layer/events/IClientLayer.h"
#include "events/ServiceStatusObserver.h"
#include "network_layer/ClientConnectionManager.h"
#include "network_layer/EventStatistics.h"
#include "platform/Thread.h"
#include "transport/server/Server.h"

namespace vesk {

/// Speaks with the clients: takes their requests to the client layer and sends them its news.
///
/// The service has one, which is started once. One thread of its own sends; requests arrive on the servers'
/// io threads.
class NetworkLayer : private IClientEventOutHandler {
 public:
  /// `client_layer` must outlive the layer. `observer` may be null.
  NetworkLayer(IClientLayer& client_layer, ServiceStatusObserver* observer);
  /// Stops.
  ~NetworkLayer() override;
  NetworkLayer(const NetworkLayer&) = delete;
  NetworkLayer& operator=(const NetworkLayer&) = delete;

  /// Starts the local server and the first TCP server that can be started; false when none can. Either may be
  /// missing.
  bool start(const std::vector<std::shared_ptr<ykt::net::Server>>& tcp_servers,
             const std::shared_ptr<ykt::net::Server>& local_server);
  void stop();
  /// Whether the layer has given up after an error; clients then hear nothing more.
  bool hasFailed() const { return failed_; }

 private:
  bool startServer(const std::shared_ptr<ykt::net::Server>& server);
  void stopServer(const std::shared_ptr<ykt::net::Server>& server, const char* name);

  // The network thread.
  void poll_client_layer();
  void takeTurn();
  bool runNextRequest();
  /// Skips clients that have gone.
  template <class Deliver>
  void forEach(const std::vector<ClientId>& clients, Deliver deliver);
  void send(const std::vector<ClientId>& clients, const Message::Message& message);

  void process(const ClientDeviceTemperature& event) override;
  void process(const ClientFiducialEvent& event) override;
  void process(const ClientDeviceList& event) override;
  void process(const ClientPolicyFlags& event) override;
  void process(const ClientTrackingEvent& event) override;
  void process(const ClientHeadPoseEvent& event) override;
  void process(const ClientIMUEvent& event) override;
  void process(const ClientImageEvent& event) override;
  void process(const ClientCalibEvent& event) override;

  IClientLayer& client_layer_;
  ClientConnection::Queue network_queue_{"network_queue"};  ///< requests that are answered here
  ClientConnectionManager connection_manager_;

  StatsCounterSet::Counter& total_events_;
  StatsCounterSet::Counter& total_dark_frames_;
  EventStatistics<10> tracking_statistics_{"tracking"};
  EventStatistics<10> image_statistics_{"image"};
  EventStatistics<1000> imu_statistics_{"imu"};

  std::shared_ptr<ykt::net::Server> local_server_;
  std::shared_ptr<ykt::net::Server> tcp_server_;
  std::atomic<bool> stop_requested_ = false;
  std::atomic<bool> failed_ = false;
  platform::Thread worker_thread_;
};

}  // namespace vesk
