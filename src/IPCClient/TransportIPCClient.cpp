/*
 * Brings up one connection to the service and keeps trying until it stands. Connect prepares the
 * endpoint and asks the derived class for an attempt; a failed attempt arms a timer, whose handler
 * closes the connection and starts the next one. The endpoint, the flags and the timer have no
 * lock because they are used on the io thread alone, while the callback can be set from elsewhere
 * and has a mutex. Disconnect undoes the setup and stops the context.
 */
#include "IPCClient/TransportIPCClient.h"

#include <algorithm>
#include <utility>

#include "transport/Envelope.h"

namespace vesk::glue {
namespace {

constexpr TransportMessageType kMessageTypes[] = {TransportMessageType::Envelope, TransportMessageType::Part,
                                                  TransportMessageType::LastPart};

}  // namespace

template <class ConnectionType>
bool TransportIPCClient<ConnectionType>::Connect() {
  context_->start();
  context_->run([this] {
    if (!endpoint_) {
      endpoint_ = std::make_shared<IPCEndPointImpl>(this->shared_from_this(), connection_);
      for (const auto type : kMessageTypes)
        connection_->addMessageObserver(static_cast<std::uint16_t>(type), endpoint_.get());
      connection_->addConnectStatusListener(this);
    }
    everTried_ = true;
    if (!attempting_) attempting_ = StartAttempt();
  });
  return IsConnected();
}

template <class ConnectionType>
bool TransportIPCClient<ConnectionType>::Disconnect() {
  const bool everTried = context_->run([this] {
    // The listener goes before the connection is closed, so that closing isn't reported back to a
    // client that is being taken down. The derived destructors call Disconnect too, so all this
    // may run a second time, with `endpoint_` already null.
    connection_->removeConnectStatusListener(this);
    connection_->close();
    if (endpoint_) endpoint_->WakeReader();
    for (const auto type : kMessageTypes)
      connection_->removeMessageObserver(static_cast<std::uint16_t>(type), endpoint_.get());
    endpoint_.reset();
    // Cancelling the timer isn't enough: a handler that is already queued still runs without an
    // error, and then this flag stops it.
    attempting_ = false;
    retry_.cancel();
    return everTried_;
  });
  // The io thread may hold the last reference to this client.
  context_->isIoThread() ? context_->stopIoContext() : context_->stop();
  return everTried;
}

template <class ConnectionType>
void TransportIPCClient<ConnectionType>::SetConnectCallback(ConnectCallback callback) {
  std::lock_guard lock(callbackMutex_);
  callback_ = std::move(callback);
}

template <class ConnectionType>
void TransportIPCClient<ConnectionType>::onConnected(
    const std::shared_ptr<ykt::net::Connection>& /*connection*/) {
  attempting_ = false;
  pause_ = kShortestPause;
  std::unique_lock lock(callbackMutex_);
  // Called from a copy and without the lock, so that the callback may itself call
  // SetConnectCallback without a deadlock.
  const ConnectCallback callback = callback_;
  lock.unlock();
  if (callback) callback(endpoint_);
}

template <class ConnectionType>
void TransportIPCClient<ConnectionType>::onConnectFailed(
    const std::shared_ptr<ykt::net::Connection>& /*connection*/) {
  attempting_ = true;
  TryAgainAfter(pause_);
  // Failures in a row wait 5, 10, 20, 40 and then 40 ms each time; onConnected goes back to 5.
  pause_ = std::min(2 * pause_, kLongestPause);  // an application may run for days without the service
}

template <class ConnectionType>
void TransportIPCClient<ConnectionType>::TryAgainAfter(std::chrono::milliseconds pause) {
  // Setting a new expiry cancels the wait before it, so at most one retry is pending: a failure
  // replaces the longer patience that NetIPCClient set when it started the attempt.
  retry_.expires_after(pause);
  // The weak pointer keeps a pending retry from prolonging the client's life.
  retry_.async_wait([self = this->weak_from_this()](const asio::error_code& cancelled) {
    const auto client = self.lock();
    if (cancelled || !client || !client->attempting_) return;
    client->connection_->close();
    client->attempting_ = client->StartAttempt();
  });
}

template <class ConnectionType>
void TransportIPCClient<ConnectionType>::onDisconnected(
    const std::weak_ptr<ykt::net::Connection>& /*connection*/) {
  endpoint_->WakeReader();
}

template class TransportIPCClient<ykt::net::LocalAsioConnection>;
template class TransportIPCClient<ykt::net::TCPAsioConnection>;

}  // namespace vesk::glue
