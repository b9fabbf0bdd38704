/*
 * Runs one `broadcast_server` on a thread of its own and makes the host findable through a
 * process-wide pointer. Registrations and settings pass straight to the server, while the getters
 * share its ownership as narrow interfaces. Handlers can be registered before `Start`, since the
 * server exists from construction on.
 */
#include "Streaming/BroadcastServerHost.h"

#include <atomic>

#include "Streaming/BroadcastServer.h"
#include "log/Log.h"

namespace vesk {
namespace {

std::atomic<BroadcastServerHost*> current{nullptr};

}  // namespace

BroadcastServerHost::BroadcastServerHost() : server_(std::make_shared<broadcast_server>()) {
  current = this;  // last: other threads look
}

BroadcastServerHost::~BroadcastServerHost() {
  // Cleared first, so nobody finds the host while it winds down. A pointer fetched earlier isn't
  // protected by this.
  current = nullptr;
  Stop();
}

BroadcastServerHost* BroadcastServerHost::Instance() { return current; }

void BroadcastServerHost::Start(const std::string& address, const std::string& port) {
  // A joinable thread is the mark of a started server.
  if (thread_.joinable()) return;
  VESK_LOG_INFO(console, "Running telemetry server on {}:{}", address, port);
  thread_ = platform::Thread("control server", [this, address, port] { server_->run(address, port); });
}

void BroadcastServerHost::Stop() {
  // Lets the destructor follow an explicit `Stop`, or a host never started.
  if (!thread_.joinable()) return;
  server_->stop();
  // Joined before the request threads are stopped, so no new request can come from the server's
  // thread.
  thread_.join();
  server_->stopRequests(std::chrono::milliseconds(500));
}

// Can still be true after `Stop`, when a handler takes longer than its 500 ms.
bool BroadcastServerHost::IsAnswering() const { return server_->isAnswering(); }

void BroadcastServerHost::AddMessageHandler(std::shared_ptr<IMessageHandler> handler) {
  server_->AddMessageHandler(std::move(handler));
}
void BroadcastServerHost::RemoveMessageHandler(const std::shared_ptr<IMessageHandler>& handler) {
  server_->RemoveMessageHandler(handler);
}
void BroadcastServerHost::AddRawMessageHandler(std::shared_ptr<IRawMessageHandler> handler) {
  server_->AddRawMessageHandler(std::move(handler));
}
void BroadcastServerHost::RemoveRawMessageHandler(const std::shared_ptr<IRawMessageHandler>& handler) {
  server_->RemoveRawMessageHandler(handler);
}

std::shared_ptr<IImageStreaming> BroadcastServerHost::GetImageStreaming() const { return server_; }
std::shared_ptr<IPatchStreaming> BroadcastServerHost::GetPatchStreaming() const { return server_; }
std::shared_ptr<IHandPoseStreaming> BroadcastServerHost::GetHandPoseStreaming() const { return server_; }
std::shared_ptr<INotificationSender> BroadcastServerHost::GetNotificationSender() const { return server_; }
std::shared_ptr<IFrameMetricsSender> BroadcastServerHost::GetFrameMetricsSender() const { return server_; }

float BroadcastServerHost::GetImageScaleFactor() const { return server_->GetImageScaleFactor(); }
void BroadcastServerHost::SetImageScalingEnabled(bool enabled) { server_->SetImageScalingEnabled(enabled); }

}  // namespace vesk
