#include "IPCClient/HostLookup.h"

#include <asio/io_context.hpp>
#include <asio/ip/tcp.hpp>
#include <chrono>
#include <mutex>
#include <system_error>
#include <utility>

#include "log/Log.h"
#include "platform/Module.h"
#include "platform/Thread.h"

namespace vesk::glue {
namespace {

using Clock = std::chrono::steady_clock;

constexpr std::chrono::seconds kPause{5};  // between two look-ups

}  // namespace

struct HostLookup::State {
  explicit State(std::string name) : host(std::move(name)) {}

  void Look() {
    asio::error_code error;
    asio::io_context io;
    std::vector<asio::ip::address> found;
    for (const auto& entry : asio::ip::tcp::resolver(io).resolve(host, "", error))
      found.push_back(entry.endpoint().address());
    // Without the reason: its text is gone when the process is ending.
    if (error && !std::exchange(reported, true)) VESK_LOG_ERROR(console, "Cannot find \"{}\"", host);

    const std::lock_guard lock(mutex);
    if (!found.empty()) addresses = std::move(found);
    looking = false;
  }

  const std::string host;
  bool reported = false;  // by the look-up, of which there is one at a time

  std::mutex mutex;  // guards the rest
  std::vector<asio::ip::address> addresses;
  bool looking = false;
  Clock::time_point next;
};

HostLookup::HostLookup(std::string host) : state_(std::make_shared<State>(std::move(host))) {
  asio::error_code is_name;
  const auto address = asio::ip::make_address(state_->host, is_name);
  if (is_name) return;
  state_->addresses = {address};
  state_->next = Clock::time_point::max();
}

std::vector<asio::ip::address> HostLookup::Addresses() {
  const std::lock_guard lock(state_->mutex);
  if (!state_->looking && Clock::now() >= state_->next) {
    state_->next = Clock::now() + kPause;
    try {
      platform::KeepModuleLoaded();
      platform::Thread("vesk host", [state = state_] { state->Look(); }).detach();
      state_->looking = true;
    } catch (const std::system_error&) {  // no thread now, perhaps next time
    }
  }
  return state_->addresses;
}

}  // namespace vesk::glue
