#pragma once

#include <memory>
#include <opencv2/core.hpp>
#include <string>

#include "Capture/camwright/VideoCapture.h"

namespace camwright {

/// Which extension unit a selector belongs to.
enum class ExtensionUnit { Vesk, Ovt, Qm };

/// A camera in use, as a backend implements it for `VideoCapture`, which gives the operations their meaning.
///
/// Lives from `backend::open` to the last call that still runs after `stop`. Every call may come from any
/// thread.
class Stream {
 public:
  virtual ~Stream() = default;

  /// False once the camera was unplugged or `stop` was called; every other call fails from then on.
  virtual bool alive() const = 0;
  /// Ends the stream, wakes a waiting `read` and frees the camera for the next user.
  virtual void stop() = 0;
  virtual bool read(cv::OutputArray image) = 0;

  virtual double get(int property) = 0;
  virtual bool set(int property, double value) = 0;
  virtual bool get(int property, void* data, int size) = 0;
  virtual bool set(int property, const void* data, int size) = 0;
  virtual bool get_string_prop(int property, std::string* text) = 0;
  virtual bool get_prop_range(int property, double* minimum, double* maximum) = 0;
  virtual bool get_xu(ExtensionUnit unit, int selector, void* data, int size) = 0;
  virtual bool set_xu(ExtensionUnit unit, int selector, const void* data, int size) = 0;

  virtual device_info info() const = 0;
  virtual int usb_speed() const = 0;
  virtual bool is_stereo_camera() const = 0;
  virtual std::shared_ptr<OpaqueCalibration> calibration() const = 0;
};

}  // namespace camwright
