/*
 * Stands in for the core below a client layer, in both directions. Events that a test passes to
 * report() wait in a queue until PopOutputEvent() takes them. Requests are turned into a line of
 * text at once, in the thread that pushes them, and pile up until takeRequests() fetches them. The
 * mutex covers the requests and their handling, while the reports go through the queue alone.
 */
#pragma once

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <functional>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "core_layer/events/ICoreLayer.h"

namespace vesk {

/// Reports what a test gives it, and writes down what it is asked for, one line for each request.
class FakeCoreLayer final : public ICoreLayer, private ICoreEventInHandler {
 public:
  template <typename Report, typename... Args>
  void report(Args&&... args) {
    reports_.push(std::make_shared<Report>(std::forward<Args>(args)...));
  }

  std::shared_ptr<const CoreEventOut> PopOutputEvent(std::chrono::milliseconds timeout) override {
    return reports_.pop(timeout);
  }
  // A wake-up is added only to an empty queue, as a waiting report already lets the next pop
  // return.
  void EndWait() override {
    if (reports_.size() == 0) report<CoreWake>();
  }
  void PushInputEvent(std::shared_ptr<const CoreEventIn> event) override {
    const std::lock_guard lock(mutex_);
    event->accept(*this);
  }

  // Leaves the list empty, so each call returns what was asked since the one before.
  std::vector<std::string> takeRequests() {
    const std::lock_guard lock(mutex_);
    return std::exchange(requests_, {});
  }

  // Runs while mutex_ is held and before the line is noted. It must not call takeRequests() or
  // push an event, which would lock the same mutex again.
  std::function<void()> on_subtraction;  ///< called when a device is told

 private:
  void process(const StartTracking& event) override { note("start {}", event.device_id); }
  void process(const StopTracking& event) override { note("stop {}", event.device_id); }
  void process(const TrackIfRecorded& event) override { note("only recorded {}", event.device_id); }
  void process(const AggregateHintsUpdate& event) override {
    // The valid hints are written only if they differ. For "a b" requested and "a" valid, device 1
    // gives "hints 1: a b, valid: a".
    const auto& [requested, valid] = event.hints;
    note("hints {}: {}{}", event.device_id, fmt::join(requested, " "),
         valid == requested ? "" : fmt::format(", valid: {}", fmt::join(valid, " ")));
  }
  void process(const ClassifierThresholdsCoreEvent& event) override {
    note("thresholds {}: {} {}", event.device_id, event.init_threshold, event.kill_threshold);
  }
  // Settings that the event leaves empty don't appear, so a test sees exactly what was changed.
  // The order is fixed here, as in "configure 1: images=true paused=false".
  void process(const ConfigureTracking& event) override {
    std::string line = fmt::format("configure {}:", event.device_id);
    const auto add = [&line](const char* name, const auto& setting) {
      if (setting) line += fmt::format(" {}={}", name, *setting);
    };
    if (event.tracking_mode) line += " " + TrackingModeToString(*event.tracking_mode);
    if (event.camera_orientation) line += " " + CameraOrientationToString(*event.camera_orientation);
    if (event.image_mask) line += fmt::format(" mask={}", event.image_mask->lower_fraction);
    add("images", event.images_on);
    add("exposure", event.auto_exposure_enabled);
    add("subtraction", event.frame_subtraction);
    if (event.frame_subtraction && on_subtraction) on_subtraction();
    add("fps", event.frame_rate);
    add("isp", event.isp_enabled);
    add("paused", event.model_evaluation_paused);
    add("markers", event.fiducial_tracking);
    requests_.push_back(line);
  }

  // Expects mutex_ to be held, as it is for all process() methods through PushInputEvent().
  template <typename... Args>
  void note(fmt::format_string<Args...> format, Args&&... args) {
    requests_.push_back(fmt::format(format, std::forward<Args>(args)...));
  }

  EventQueue<const CoreEventOut> reports_{"core_out"};
  std::mutex mutex_;
  std::vector<std::string> requests_;  // guarded by mutex_
};

}  // namespace vesk
