#pragma once

#include <memory>
#include <string>

#include "Capture/uvc/OV580CaptureDevice.h"

namespace vesk::uvc {

/// The camera model TQ880 and its variant 6Wz.
///
/// Its infrared pulses have to meet the sensor's exposure, so every change of the frame rate aligns them
/// anew. The setting "use_current_sorrel_settings", read when the object is made, leaves the camera's light
/// and exposure as they are until somebody asks for something else.
class SorrelCaptureDevice : public OV580CaptureDevice {
 public:
  SorrelCaptureDevice(const std::shared_ptr<camwright::backend>& cameras,
                      const CaptureDeviceCharacteristics& characteristics, std::string id);
  /// Reads one last frame.
  ~SorrelCaptureDevice() override;

  std::shared_ptr<ImageFrame> read() override;

  bool set_fps(double fps) override;
  bool supports_auto_exposure() const override { return !use_current_sorrel_settings_; }
  bool adjust_brightness(float delta) override;
  void reset_exposure() override;

  /// Throws when the camera is closed.
  bool OpenImu() override;

  SelectionAttributes get_selection_attributes() override;
  bool applySelectionAttributes(const SelectionAttributes& attributes) override;

  std::string firmware_file_version() const override { return "3.8.6"; }

 private:
  void prepare() override;
  std::string model_name() const override { return "Sorrel"; }
  void populate_model_string();
  void set_resolution_by_usb_speed();

  // Throw when the camera refuses.
  void set_ir_alignment();
  void optimised_ir_alignment_on();
  void optimised_ir_alignment_off();

  const bool use_current_sorrel_settings_;
  bool ir_alignment_optimised_ = false;
  bool subtracts_frames_ = false;  ///< because somebody has asked for it; else as the camera is set
};

}  // namespace vesk::uvc
