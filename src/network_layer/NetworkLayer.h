#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "client_layer/events/IClientLayer.h"
#include "events/ServiceStatusObserver.h"
#include "transport/server/Server.h"

namespace vesk {

/// Speaks with the clients: takes their requests to the client layer and sends them its news.
///
/// The service has one, which is started once. One thread of its own sends; requests arrive on the servers'
/// io threads.
class NetworkLayer {
 public:
  /// `client_layer` must outlive the layer. `observer` may be null.
  NetworkLayer(IClientLayer& client_layer, ServiceStatusObserver* observer);
  /// Stops.
  ~NetworkLayer();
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
  std::atomic<bool> failed_ = false;
};

}  // namespace vesk
