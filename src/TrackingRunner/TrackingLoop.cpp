/*
 * Runs the tracking thread as a series of turns until one of them yields an `End`. A turn checks
 * the auxiliary thread, applies messages, and then either tracks a frame or, while tracking is
 * off, looks for a model and waits. An exception ends the turn and goes to `recover`, which allows
 * another one after a pause or gives up. `run` then winds down the other threads before it reports
 * the end.
 */
#include "TrackingRunner/TrackingLoop.h"

#include <utility>

#include "log/Log.h"

namespace vesk::tracking_runner {

TrackingLoop::TrackingLoop(RunnerState& state, const Config& config)
    : state_(state),
      markers_(state),
      frames_(state, config, markers_),
      models_(state),
      messages_(state, models_, frames_, markers_),
      auxiliary_(state, config) {}

void TrackingLoop::start() {
  auxiliary_.start();
  thread_ = platform::Thread("tracking", [this] { run(); });
}

void TrackingLoop::run() {
  const End end = turnUntilEnd();
  VESK_LOG_INFO(console, "tracking loop end");
  if (end == End::Failed) VESK_LOG_WARN(console, "tracking loop ended without request");

  // The signal and the closed queue come first, since the joins below wait for threads that may be
  // pausing or busy. The end is reported after both have finished.
  state_.stop.give();
  state_.messages.close();
  models_.finishSwitch();
  VESK_LOG_INFO(console, "Joining the auxilliary thread");
  auxiliary_.join();
  markers_.disable();

  state_.tracking = false;
  {
    const std::lock_guard lock(state_.mutex);
    state_.status.can_track = false;
  }
  try {
    state_.reportStatus(TrackingRunner::StatusReason::Ended);
  } catch (const std::exception& error) {
    VESK_LOG_ERROR(console, "The end of tracking can't be reported: {}", error.what());
  }
  if (end == End::DeviceClosed) state_.listener.onDeviceClosed(state_.device_id);
}

TrackingLoop::End TrackingLoop::turnUntilEnd() {
  while (true) {
    try {
      if (const auto end = turn()) return *end;
    } catch (const std::exception& error) {
      if (const auto end = recover(error)) return *end;
    }
  }
}

std::optional<TrackingLoop::End> TrackingLoop::turn() {
  if (auxiliary_.hasFailed()) {
    VESK_LOG_WARN(console, "Error detected from auxilliary thread, tracking runner loop will now exit.");
    return state_.device->is_open() ? End::Failed : End::DeviceClosed;
  }
  messages_.applyAll();
  if (state_.stop.given()) return End::Wanted;
  if (!state_.tracking) {
    // A switch finds out by itself, and may take long.
    if (!state_.currentStatus().can_track.value_or(false) && !models_.isSwitching()) lookForModel();
    state_.messages.wait(std::chrono::seconds(1));
    return {};
  }
  // A tracked frame clears the count, so only failures in a row use up the retries.
  if (frames_.trackNext()) {
    retries_.reset();
    return {};
  }
  noteEndOfFrames();
  return endIfClosed();
}

void TrackingLoop::lookForModel() {
  const auto bundles = state_.resources->listBundles();
  // Nothing has been seen at first, so the first call searches even if the listing is empty. Later
  // a bundle that is added, removed or has a new time leads to another search.
  if (std::exchange(seen_bundles_, bundles) == bundles) return;  // to read them takes a while
  const bool found = models_.canSelect();
  state_.setCanTrack(found);
  if (found) state_.messages.push(std::make_shared<ControlMessage<Message::Wake>>());  // somebody may wait
}

void TrackingLoop::noteEndOfFrames() {
  if (!state_.device->has_ended() || std::exchange(frames_ended_, true)) return;
  state_.reportStatus(TrackingRunner::StatusReason::CanTrackChanged);
}

std::optional<TrackingLoop::End> TrackingLoop::endIfClosed() const {
  if (state_.device->is_open()) return {};
  VESK_LOG_WARN(console, "CaptureDevice has been closed");
  return End::DeviceClosed;
}

std::optional<TrackingLoop::End> TrackingLoop::recover(const std::exception& error) {
  if (const auto end = endIfClosed()) return end;
  // The pauses double from 2 ms after the first failure to 1024 ms after the tenth, about two
  // seconds in all; the eleventh failure in a row ends the loop. A closed device isn't retried.
  if (!retries_.exhausted()) {
    VESK_LOG_ERROR(console, "tracking loop exception: {} - retry count: {}", error.what(), retries_.count());
    retries_.pause(state_.stop);
    return {};
  }
  VESK_LOG_ERROR(console, "tracking loop ended by exception: {} - reached max retry: {}", error.what(),
                 Retries::kMost);
  const std::lock_guard lock(state_.mutex);
  state_.status.error = "tracker stopped by exception";
  return End::Failed;
}

}  // namespace vesk::tracking_runner
