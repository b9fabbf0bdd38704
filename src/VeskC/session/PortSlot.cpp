/*
 * Tries one address again and again, with growing pauses, and holds the session that comes of it.
 * The client's callback makes the session and puts it into the Answer, from which other threads
 * read it under the Answer's mutex. A new attempt first ends the old connection, then clears the
 * answer and only then connects, so that what a previous attempt left behind isn't taken for the
 * new one.
 */
#include "VeskC/session/PortSlot.h"

#include <algorithm>
#include <exception>
#include <mutex>
#include <utility>

#include "VeskC/session/VeskSession.h"
#include "VeskC/shared/ApiCallScope.h"
#include "log/Log.h"

namespace vesk {
namespace {

constexpr std::chrono::milliseconds kShortestPause{100}, kLongestPause{1000};
constexpr std::chrono::seconds kLoginPatience{5};  // a stranger may accept and never answer

}  // namespace

/// What has come of the search.
struct PortSlot::Answer {
  const std::shared_ptr<ConnectionContext> context;

  std::mutex mutex;  // guards the rest; never held while a client connects or disconnects
  std::shared_ptr<VeskSession> session;
  TimePoint login_end;  // when the session must have been accepted
  bool failed = false;

  explicit Answer(std::shared_ptr<ConnectionContext> context) : context(std::move(context)) {}

  // A session that can't be made or can't log in by exception ends as `failed` with no session,
  // which lets a later Connect try again.
  void Begin(const std::shared_ptr<glue::IPCEndPoint>& endpoint) {
    std::shared_ptr<VeskSession> begun;
    try {
      begun = std::make_shared<VeskSession>(context, endpoint);
      begun->Authenticate();
    } catch (const std::exception& error) {
      VESK_LOG_ERROR(console, "Could not begin a session: {}", error.what());
      begun.reset();
    }
    const bool ended = !begun;
    Set(std::move(begun), ended);
  }
  void Set(std::shared_ptr<VeskSession> begun, bool ended) {
    const std::lock_guard lock(mutex);
    // `begun` now holds the old session and, being a parameter, outlives the lock_guard.
    session.swap(begun);  // the old one goes without the lock
    login_end = std::chrono::steady_clock::now() + kLoginPatience;
    failed = ended;
  }
};

PortSlot::PortSlot(int32_t port, ClientFactory make_client, std::shared_ptr<ConnectionContext> context,
                   TimePoint next_attempt)
    : port(port),
      make_client_(std::move(make_client)),
      answer_(std::make_shared<Answer>(std::move(context))),
      next_attempt_(next_attempt),
      pause_(kShortestPause) {}

PortSlot::~PortSlot() { Close(); }

void PortSlot::Connect() {
  const TimePoint now = std::chrono::steady_clock::now();
  // A search that is under way is left alone, so this may be called in a tight loop.
  if ((connecting_ && !HasFailed()) || now < next_attempt_) return;
  next_attempt_ = now + pause_;
  // The pauses run 100, 200, 400, 800 and then 1000 ms. Nothing resets them while the slot lives.
  pause_ = std::min(2 * pause_, kLongestPause);
  ApiCallScope scope("HandleTryConnect");
  VESK_LOG_DEBUG(console, "Trying to connect to port {}", port);
  try {
    Close();
    answer_->Set(nullptr, false);
    // Stays false if something below throws, so the next call after the pause tries again.
    connecting_ = false;
    if (!client_) {
      client_ = make_client_();
      // The callback holds the Answer and not the slot, so it may still run safely for its data
      // when the slot is going away.
      client_->SetConnectCallback([answer = answer_](const auto& endpoint) { answer->Begin(endpoint); });
    }
    client_->Connect();
    connecting_ = true;
  } catch (const std::exception& error) {
    // Logged once for each slot, or a lasting failure would fill the log at every attempt.
    if (!std::exchange(reported_, true))
      VESK_LOG_ERROR(console, "Cannot connect to port {}: {}", port, error.what());
  }
  scope.Return(connecting_);
}

std::shared_ptr<VeskSession> PortSlot::session() const {
  const std::lock_guard lock(answer_->mutex);
  return answer_->session;
}

/// Somebody was found, but hasn't accepted the login and won't.
bool PortSlot::HasFailed() const {
  const std::lock_guard lock(answer_->mutex);
  // Without a session, `failed` tells whether Begin gave up. An authenticated session doesn't
  // count as failed here, even once it is closed.
  if (!answer_->session || answer_->session->IsAuthenticated()) return answer_->failed;
  return answer_->session->IsClosed() || std::chrono::steady_clock::now() >= answer_->login_end;
}

void PortSlot::Disconnect() {
  if (client_) client_->Disconnect();  // waits for a session that is just beginning
}

void PortSlot::Close() {
  Disconnect();
  if (const auto ended = session()) ended->ReleaseImages();
}

}  // namespace vesk
