#pragma once

#include <asio/ip/address.hpp>
#include <memory>
#include <string>
#include <vector>

namespace vesk::glue {

/// The addresses of a host, looked up once for all who connect to it.
///
/// Looks on a thread of its own for which nobody waits, because a silent name server takes many seconds. Any
/// thread may ask.
class HostLookup {
 public:
  /// A name or an address.
  explicit HostLookup(std::string host);

  /// In the order in which they should be tried; empty as long as none are known. Whoever asks keeps the
  /// look-up going: it is repeated every few seconds.
  std::vector<asio::ip::address> Addresses();

 private:
  struct State;

  const std::shared_ptr<State> state_;  // shared with the thread
};

}  // namespace vesk::glue
