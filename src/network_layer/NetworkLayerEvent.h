#pragma once

#include <functional>
#include <utility>

#include "client_layer/events/ClientEvents.h"

namespace vesk {
class ClientConnection;
}

namespace qm {

/// Something to do for one client on the network thread. Nothing is done when the client has gone.
struct NetworkLayerEvent final : vesk::Event {
  using Action = std::function<void(vesk::ClientConnection& client)>;

  NetworkLayerEvent(vesk::ClientId client_id, Action action)
      : client_id(client_id), action(std::move(action)) {}

  const vesk::ClientId client_id;
  const Action action;
};

}  // namespace qm
