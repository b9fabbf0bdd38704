/*
 * Stands in for the client layer under a network layer being tested. Requests come in through
 * PushInputEvent, which turns them into one line of text each in the diary, where tests compare
 * them. News goes the other way: a test pushes it into the queue, and the network layer fetches it
 * with PopOutputEvent. The remaining queries return fixed values.
 */
#pragma once

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "../transport/Service.h"
#include "client_layer/events/IClientLayer.h"

namespace vesk {

constexpr int64_t kLongAgo = 5;  ///< when the machine has just started

/// The client layer as a test plays it: notes as text what clients ask for, and passes on the news it is
/// given.
class FakeClientLayer : public IClientLayer, private IClientEventInHandler {
 public:
  ykt::net::Diary diary;
  // Filled by the test and emptied by PopOutputEvent.
  EventQueue<const ClientEventOut> news{"client_out"};
  std::function<void(const ClientEventIn&)> onRequest;  // on whatever thread brings one

  std::shared_ptr<const ClientEventOut> PopOutputEvent(std::chrono::milliseconds timeout) override {
    return news.pop(timeout);
  }
  void PushInputEvent(std::shared_ptr<const ClientEventIn> event) override {
    // Picks the process overload for the event's type, which writes the note. The callback comes
    // after it, so it finds the note already made.
    event->accept(*this);
    if (onRequest) onRequest(*event);
  }

  // Not for the network layer.
  std::vector<DeviceSummary> get_devices() const override { return {}; }
  std::optional<DeviceDetails> get_device_info(uint32_t) const override { return {}; }
  std::optional<CameraOrientation> get_device_status(uint32_t) const override { return {}; }
  bool images_allowed() const override { return true; }
  void set_images_allowed(bool) override {}
  bool set_camera_orientation(uint32_t, CameraOrientation) override { return false; }
  bool set_frame_rate(uint32_t, double) override { return false; }
  bool is_paused() const override { return false; }
  void set_paused(bool) override {}
  void set_model_evaluation_paused(bool) override {}
  MaskConfig get_image_mask(uint32_t) const override { return {}; }
  void set_image_mask(uint32_t, const MaskConfig&) override {}
  bool autoexposure_enabled(TrackingMode) const override { return true; }
  void set_autoexposure_enabled(TrackingMode, bool) override {}
  void set_frame_subtraction(bool) override {}
  std::optional<bool> frame_subtraction() const override { return {}; }
  void set_isp_enabled(bool) override {}
  bool isp_enabled() const override { return false; }
  bool set_hand_scale_factor(float) override { return false; }
  float hand_scale_factor() const override { return 1; }

 private:
  // Puts the client's number in front, as in "1 pause true". The format arrives as an argument, so
  // fmt can't check it while compiling and needs it marked as a runtime one.
  template <class... Arguments>
  void note(const ClientEventIn& event, const char* format, const Arguments&... arguments) {
    diary.note(std::to_string(event.client_id) + " " + fmt::format(fmt::runtime(format), arguments...));
  }

  // Mentions just what departs from the plain case: a client with one device, no markers and the
  // device's center as origin is noted as "1 connected".
  void process(const ClientConnected& e) override {
    note(e, "connected{}{}{}", e.multi_device_aware ? " multi" : "", e.fiducial_tracking ? " markers" : "",
         e.device_center_origin ? "" : " camera");
  }
  void process(const ClientDisconnected& e) override { note(e, "disconnected"); }
  void process(const DeviceListQuery& e) override { note(e, "devices"); }
  void process(const HeadsetNameUpdate& e) override { note(e, "headset {}", e.name); }
  void process(const PauseUpdate& e) override { note(e, "pause {}", e.pause_requested); }
  void process(const LegacyPolicyFlagUpdate& e) override { note(e, "legacy policy {}", e.policy); }
  // Setting 4 and clearing 2 for device A gives "1 policy +4 -2 A"; without a serial the note says
  // "all". A time of at most kLongAgo adds "long ago".
  void process(const PolicyFlagUpdate& e) override {
    note(e, "policy +{} -{} {}{}", e.set_flags, e.clear_flags, e.serial.value_or("all"),
         e.time <= kLongAgo ? " long ago" : "");
  }
  // Keeps the order of the serials. An empty list leaves "subscribe " with the blank at its end.
  void process(const DeviceSubscriptions& e) override { note(e, "subscribe {}", fmt::join(e.serials, ",")); }
  void process(const DeviceHintsUpdate& e) override {
    note(e, "hints {} {}", e.serial.value_or("all"), fmt::join(e.hints, ","));
  }
  void process(const ClassifierThresholdsUpdate& e) override {
    note(e, "thresholds {} {} {}", e.serial.value_or("all"), e.init_threshold, e.kill_threshold);
  }
};

}  // namespace vesk
