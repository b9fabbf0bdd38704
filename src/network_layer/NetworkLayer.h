#pragma once

#include <atomic>
#include <chrono>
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
/// The service has one, which is started once. One thread of its own sends the news; requests arrive, and are
/// answered, on the servers' io threads.
class NetworkLayer : private IClientEventOutHandler {
 public:
  /// `client_layer` must outlive the layer. `observer` may be null.
  NetworkLayer(IClientLayer& client_layer, ServiceStatusObserver* observer);
  /// Stops.
  ~NetworkLayer() override;
  NetworkLayer(const NetworkLayer&) = delete;
  NetworkLayer& operator=(const NetworkLayer&) = delete;

  /// Starts the local server and the first TCP server that can be started; false when none can. Either may be
  /// missing. If only one of them could, the other is tried again every few seconds: what is in its way may
  /// go.
  bool start(const std::vector<std::shared_ptr<ykt::net::Server>>& tcp_servers,
             const std::shared_ptr<ykt::net::Server>& local_server);
  void stop();
  /// Whether the layer has given up after an error; clients then hear nothing more.
  bool hasFailed() const { return failed_; }

 private:
  struct Candidate {
    std::shared_ptr<ykt::net::Server> server;
    std::string problem{};  ///< that kept it from starting, as the log tells it
  };
  /// A way for clients to come in.
  struct Entrance {
    const char* name;
    std::vector<Candidate> candidates{};         ///< of which the first that can start will do
    std::shared_ptr<ykt::net::Server> server{};  ///< the one that has started
  };

  void open(Entrance& entrance);
  bool startServer(Candidate& candidate);
  static bool report(Candidate& candidate, const std::string& problem);
  void close(const Entrance& entrance);

  // The network thread.
  void poll_client_layer();
  void takeTurn();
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
  ClientConnectionManager connection_manager_;

  StatsCounterSet::Counter& total_events_;
  StatsCounterSet::Counter& total_dark_frames_;
  EventStatistics<10> tracking_statistics_{"tracking"};
  EventStatistics<10> image_statistics_{"image"};
  EventStatistics<1000> imu_statistics_{"imu"};

  Entrance local_{"Local"};
  Entrance tcp_{"TCP"};
  std::chrono::steady_clock::time_point next_attempt_;  ///< to open what could not be opened
  std::chrono::steady_clock::time_point next_check_;    ///< of clients that may have to go
  std::atomic<bool> stop_requested_ = false;
  std::atomic<bool> failed_ = false;
  platform::Thread worker_thread_;
};

}  // namespace vesk
