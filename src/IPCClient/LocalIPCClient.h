#pragma once

#include <string>

#include "IPCClient/TransportIPCClient.h"

namespace vesk::glue {

/// Reaches the service on this machine by the name of its local socket.
class LocalIPCClient final : public TransportIPCClient<ykt::net::LocalAsioConnection> {
 public:
  explicit LocalIPCClient(std::string name) : name_(std::move(name)) {}
  ~LocalIPCClient() override { Disconnect(); }

 private:
  bool StartAttempt() override { return connection_->connect(name_); }

  const std::string name_;
};

}  // namespace vesk::glue
