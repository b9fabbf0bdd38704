/*
 * Plays a client that talks to the service over a local socket. Requests are wrapped in an
 * envelope and sent at once; what comes back reaches onMessage, which queues it under a mutex
 * until next or nextMessage takes it out in order of arrival. Holding that mutex through
 * stopReading is how a test makes a client slow.
 */
#pragma once

#include <condition_variable>
#include <deque>
#include <mutex>
#include <string>

#include "VeskCProtobuf/vesk_message.pb.h"
#include "client_layer/events/ClientEvents.h"
#include "transport/Envelope.h"
#include "transport/LocalAsioConnection.h"

namespace vesk {

/// A client of the service on a local socket, which keeps what it is sent.
class Client : private ykt::net::MessageObserver {
 public:
  struct Frame {
    std::uint16_t type = 0;  // 0: nothing has come
    std::string payload;
  };

  Client() {
    context_->start();
    // Registered before connecting, so that no early frame is missed.
    for (const std::uint16_t type : {1, 2, 4}) connection_->addMessageObserver(type, this);
    connection_->connect("service");
  }
  ~Client() {
    // The connection must forget this observer before its members go.
    for (const std::uint16_t type : {1, 2, 4}) connection_->removeMessageObserver(type, this);
    connection_->close();
  }

  /// Asks, about a device if one is named.
  void send(const Message::Request& request, const std::string& serial = {}) const {
    Message::Message message;
    message.set_kind(Message::Message::Request);
    if (!serial.empty()) message.set_device_serial(serial);
    *message.mutable_request() = request;
    sendBytes(message.SerializeAsString());
  }
  // Takes raw bytes, so tests can send envelopes that the message classes wouldn't build.
  void sendBytes(const std::string& envelope) const { connection_->send(1, envelope); }
  /// Returns the client's number.
  ClientId authenticate(const std::string& version) {
    Message::Request request;
    request.set_type(Message::Request::Authenticate);
    request.mutable_authenticate()->set_protocol_version(version);
    send(request);
    return static_cast<ClientId>(nextMessage().response().authenticate().client_id());
  }

  /// The client doesn't read while this is held.
  std::unique_lock<std::mutex> stopReading() { return std::unique_lock(mutex_); }

  // Returns a frame of type 0 if the time runs out.
  Frame next(std::chrono::milliseconds timeout = std::chrono::seconds(20)) {
    std::unique_lock lock(mutex_);
    if (!arrived_.wait_for(lock, timeout, [this] { return !frames_.empty(); })) return {};
    Frame frame = std::move(frames_.front());
    frames_.pop_front();
    return frame;
  }
  // After a timeout the message has no content, so the caller's checks fail instead of hanging.
  Message::Message nextMessage() {
    Message::Message message;
    message.ParseFromString(next().payload);
    return message;
  }

  bool isConnected() const { return connection_->isConnected(); }

 private:
  void onMessage(const std::shared_ptr<ykt::net::Connection>&, std::uint16_t type,
                 ykt::net::ByteView payload) override {
    // Waits here while a test holds the lock from stopReading.
    std::lock_guard lock(mutex_);
    frames_.push_back({type, {payload.begin(), payload.end()}});
    arrived_.notify_one();
  }

  // Declared before the connection, which is built from it and destroyed first.
  const std::shared_ptr<ykt::net::AsioContext> context_ = std::make_shared<ykt::net::AsioContext>();
  const std::shared_ptr<ykt::net::LocalAsioConnection> connection_ =
      std::make_shared<ykt::net::LocalAsioConnection>(context_);

  std::mutex mutex_;  // guards `frames_`
  std::condition_variable arrived_;
  std::deque<Frame> frames_;
};

}  // namespace vesk
