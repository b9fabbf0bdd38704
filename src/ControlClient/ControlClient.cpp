/*
 * Sends typed requests to the service over a websocket and waits for the answers. The socket's
 * network thread puts parsed messages into a queue through `OnMessage`; `Request`, on the caller's
 * thread, takes out the first one of its type and leaves the others for later calls. One mutex
 * guards the queue, and the socket is configured before it is started.
 */
#include "ControlClient/ControlClient.h"

#include <algorithm>
#include <stdexcept>
#include <thread>

namespace vesk {

using namespace std::chrono_literals;

ControlClient::ControlClient() : socket_(CreateSocketClient()) {
  socket_->SetConnectRetryInterval(2ms);
  socket_->SetConnectedPollInterval(5ms);
  socket_->SetAutoReconnect(false);
  socket_->SetMessageHandler([this](const std::string& text) { return OnMessage(text); });
  socket_->Start();
  const auto end = std::chrono::steady_clock::now() + 4s;
  while (!socket_->IsConnected()) {
    if (std::chrono::steady_clock::now() >= end)
      throw std::runtime_error("Socket could not connect to Zorvalith Tracking Service after 5 attempts.");
    std::this_thread::sleep_for(2ms);
  }
}

std::optional<JsonMessage> ControlClient::Request(const JsonMessage& request,
                                                  std::chrono::milliseconds timeout) {
  if (!socket_->Send(request.toString())) timeout = 0s;  // nobody will answer

  constexpr std::chrono::milliseconds kLongest = 24h * 365;  // the clock can't count much further
  const auto end = std::chrono::steady_clock::now() + std::min(timeout, kLongest);
  std::unique_lock lock(mutex_);
  while (true) {
    // The replies are searched even on the last pass, so a timeout of zero still finds one that is
    // already waiting.
    const bool isLast = !socket_->IsConnected() || std::chrono::steady_clock::now() >= end;
    const auto reply = std::find_if(replies_.begin(), replies_.end(), [&](const JsonMessage& message) {
      return message.getType() == request.getType();
    });
    if (reply != replies_.end()) {
      JsonMessage found = std::move(*reply);
      replies_.erase(reply);
      return found;
    }
    if (isLast) return std::nullopt;
    // Wakes at least every 100 ms, because only a new message notifies and a lost connection would
    // go unnoticed.
    arrived_.wait_until(lock, std::min(end, std::chrono::steady_clock::now() + 100ms));
  }
}

bool ControlClient::OnMessage(const std::string& text) {
  try {
    JsonMessage message = JsonMessage::parse(text);
    const std::lock_guard lock(mutex_);
    replies_.push_back(std::move(message));
    arrived_.notify_all();
    return true;
  } catch (const std::exception&) {  // not a message
    return false;
  }
}

}  // namespace vesk
