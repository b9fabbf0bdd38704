#pragma once

#include <string>

#include "Capture/uvc/Vesk2CaptureDevice.h"

namespace vesk::uvc {

/// The development rig "Dravik Rig 2": the second camera model's electronics with other lenses, worn on the
/// head.
///
/// Its calibration lies in the file "dravik-fdg-cal-<serial>.json" beside the program, where <serial> is the
/// serial number up to its first "-". Every `open` reads it anew.
class DravikRig2CaptureDevice : public Vesk2CaptureDevice {
 public:
  DravikRig2CaptureDevice(const std::shared_ptr<camwright::backend>& cameras,
                          const CaptureDeviceCharacteristics& characteristics, std::string id);

  /// The image processor is left alone.
  void set_isp_enabled(bool /*enabled*/) override {}
  TrackingMode default_tracking_mode() const override { return TrackingMode::Hmd; }

 private:
  void prepare() override;
};

}  // namespace vesk::uvc
