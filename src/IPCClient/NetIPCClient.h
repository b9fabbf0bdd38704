#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "IPCClient/HostLookup.h"
#include "IPCClient/TransportIPCClient.h"

namespace vesk::glue {

/// Reaches the service on a TCP port of a host, at each of the host's addresses in turn.
class NetIPCClient final : public TransportIPCClient<ykt::net::TCPAsioConnection> {
 public:
  NetIPCClient(std::shared_ptr<HostLookup> host, std::int32_t port)
      : host_(std::move(host)), port_(static_cast<std::uint16_t>(port)) {}
  ~NetIPCClient() override { Disconnect(); }

 private:
  bool StartAttempt() override {
    constexpr std::chrono::seconds kPatience{2};  // with an address that doesn't even refuse
    constexpr std::chrono::milliseconds kLookPause{5};
    const auto addresses = host_->Addresses();
    TryAgainAfter(addresses.empty() ? kLookPause : kPatience);
    return addresses.empty() || connection_->connect({addresses[attempts_++ % addresses.size()], port_});
  }

  const std::shared_ptr<HostLookup> host_;
  const std::uint16_t port_;
  std::size_t attempts_ = 0;
};

}  // namespace vesk::glue
