#include "VeskC/session/PortSlot.h"

#include <exception>
#include <mutex>
#include <utility>

#include "VeskC/session/VeskSession.h"
#include "VeskC/shared/ApiCallScope.h"
#include "log/Log.h"

namespace vesk {
namespace {

constexpr std::chrono::milliseconds kAttemptPause{100};

}  // namespace

/// What has come of the search.
struct PortSlot::Answer {
  std::mutex mutex;  // guards the rest; never held while a client connects or disconnects
  std::shared_ptr<VeskSession> session;
  bool failed = false;

  void Begin(const std::shared_ptr<ConnectionContext>& context,
             const std::shared_ptr<glue::IPCEndPoint>& endpoint) {
    std::shared_ptr<VeskSession> begun;
    try {
      begun = std::make_shared<VeskSession>(context, endpoint);
      begun->Authenticate();
    } catch (const std::exception& error) {
      VESK_LOG_ERROR(console, "Could not begin a session: {}", error.what());
      begun.reset();
    }
    const std::lock_guard lock(mutex);
    failed = !begun;
    session = std::move(begun);
  }
};

PortSlot::PortSlot(int32_t port, std::shared_ptr<glue::IPCClient> client,
                   std::shared_ptr<ConnectionContext> context, TimePoint next_attempt)
    : port(port),
      client_(std::move(client)),
      answer_(std::make_shared<Answer>()),
      next_attempt_(next_attempt) {
  client_->SetConnectCallback([answer = answer_, context = std::move(context)](const auto& endpoint) {
    answer->Begin(context, endpoint);
  });
}

PortSlot::~PortSlot() { Close(); }

void PortSlot::Connect() {
  const TimePoint now = std::chrono::steady_clock::now();
  if (connecting_ || now < next_attempt_) return;
  next_attempt_ = now + kAttemptPause;
  ApiCallScope scope("HandleTryConnect");
  VESK_LOG_DEBUG(console, "Trying to connect to port {}", port);
  try {
    client_->Connect();
    connecting_ = true;
  } catch (const std::exception& error) {
    if (!std::exchange(reported_, true))
      VESK_LOG_ERROR(console, "Cannot connect to port {}: {}", port, error.what());
  }
  scope.Return(connecting_);
}

std::shared_ptr<VeskSession> PortSlot::session() const {
  const std::lock_guard lock(answer_->mutex);
  return answer_->session;
}

bool PortSlot::HasFailed() const {
  const std::lock_guard lock(answer_->mutex);
  return answer_->failed ||
         (answer_->session && answer_->session->IsClosed() && !answer_->session->IsAuthenticated());
}

void PortSlot::Close() {
  client_->Disconnect();  // waits for a session that is just beginning
  if (const auto ended = session()) ended->ReleaseImages();
}

}  // namespace vesk
