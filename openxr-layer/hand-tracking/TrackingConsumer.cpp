/*
 * Gives a derived class the current tracking device, after telling it through OnDeviceChanged when
 * that device is new or its transform has changed, and feeds pairs of clock readings to the time
 * fit that the connection's users share.
 */
#include "hand-tracking/TrackingConsumer.h"

#include <chrono>

namespace Zorvalith::OpenXR {

TrackingConsumer::TrackingConsumer(const LayerInstance& instance)
    : instance_(instance), connection_(ZorvalithTrackingConnection::Get(instance)) {}

std::shared_ptr<ZorvalithTrackingDevice> TrackingConsumer::GetDevice() {
  const auto known = device_.lock();
  const auto device = known ? known : connection_->FirstDevice();
  if (!device) return nullptr;

  const uint32_t generation = device->transformGeneration();
  if (!known || generation != transformGeneration_) {
    // Comes before the two assignments: if it throws, the old values stay and the next call tries
    // again.
    OnDeviceChanged(*device);
    device_ = device;
    transformGeneration_ = generation;
  }
  return device;
}

std::optional<XrTime> TrackingConsumer::SampleClocks() {
  using namespace std::chrono;
  // Both clocks are read back to back, as a delay between them would skew the sample.
  const auto reading = steady_clock::now().time_since_epoch();
  const int64_t trackingTime = Client().GetNow();

  const auto whole = duration_cast<seconds>(reading);
  const timespec monotonic{whole.count(), duration_cast<nanoseconds>(reading - whole).count()};
  const auto convert = instance_.next.xrConvertTimespecTimeToTimeKHR;
  XrTime now = 0;
  if (!convert || XR_FAILED(convert(instance_.handle, &monotonic, &now))) return {};
  connection_->timeFit.AddSample(now, trackingTime);
  return now;
}

XrTime TrackingConsumer::EstimateNow() const { return connection_->timeFit.Convert(Client().GetNow()); }

}  // namespace Zorvalith::OpenXR
