#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <opencv2/core.hpp>
#include <string>
#include <vector>

/// How every USB camera is found, streamed and controlled. Nothing else in the system talks to a camera.
namespace camwright {

/// The answer of an extension-unit call.
enum class HandlerResult : int { Failed = 0, Success = 1 };

/// Selectors of the maker's extension unit; the comment names the block that each one takes.
enum class VESK_XU : int {
  StrobeInterval = 3,  // 1 byte: every nth frame is taken without illumination, 0 for none
  LedColour = 4,       // 4 bytes: colour word
  FrameInterval = 18,  // 4 bytes: signed, in units of 100 ns
  UpgradeTarget = 26,  // 4 bytes: version that the next firmware brings, as a binary-coded decimal
};

/// Selectors of the bridge chip's extension unit.
enum class OVT_XU : int {
  Command = 2,  // 64 bytes: register write or flash command, both ways
};

/// Selectors of the sensor board's extension unit.
enum class QM_XU : int {
  Temperatures = 5,  // 4 bytes, read: one pair for each sensor
  FineGain = 6,      // 1 byte
};

/// Property numbers of `get` and `set`. Blocks hold one 8-byte double unless the comment gives a size.
enum Property : int {
  CAP_PROP_FRAME_WIDTH = 3,
  CAP_PROP_FRAME_HEIGHT = 4,
  CAP_PROP_FPS = 5,
  CAP_PROP_GAIN = 14,
  CAP_PROP_EXPOSURE = 15,  // microseconds

  // First camera model.
  CAP_PROP_CONTRAST = 11,
  CAP_PROP_REGISTER_DATA = 12,
  CAP_PROP_REGISTER_ADDRESS = 20,
  CAP_PROP_FIRMWARE_WORD = 28,
  CAP_PROP_WB_TEMPERATURE = 45,

  // Cameras on the OV580 bridge.
  CAP_PROP_DEVICE_IDENTIFIER = 102,
  CAP_PROP_LED_PULSE_WIDTH = 103,  // block in device units, range in microseconds
  CAP_PROP_DEVICE_VARIANT = 104,
  CAP_PROP_VESK_XU_RESOLUTION_CONFIGS = 105,  // 80 bytes
  CAP_PROP_DEVICE_CAPABILITIES = 106,         // 20 bytes
  CAP_PROP_IR_PULSE_DELAY = 107,
  CAP_PROP_IMU_CALIBRATION = 113,  // 156 bytes: the next packet
  CAP_PROP_IMU_CAPABILITIES = 118,
  CAP_PROP_FIRMWARE_VERSION = 119,
  CAP_PROP_SERIAL_NUMBER = 122,  // text
  CAP_PROP_IMU = 124,            // written as a double to switch it on, read as 24 bytes: the next sample
  CAP_PROP_IR_STROBE_SHIFT = 221,
  CAP_PROP_OVT_FRAME_DURATION_CYCLES = 222,
};

/// One attached camera. Its position in the enumeration is the index that `VideoCapture::open` takes; the
/// path stays the same when the camera is plugged in again or restarts.
struct device_info {
  uint16_t vendor_id = 0;
  uint16_t product_id = 0;
  std::string path;
};

/// The calibration record as the camera stores it. Its third byte is the record's version.
class OpaqueCalibration {
 public:
  explicit OpaqueCalibration(std::vector<uint8_t> record) : record_(std::move(record)) {}
  const uint8_t* data() const { return record_.data(); }
  size_t size() const { return record_.size(); }

 private:
  std::vector<uint8_t> record_;
};

class Stream;

/// The cameras of one machine. Every call may come from any thread.
struct backend {
  virtual ~backend() = default;

  /// Replaces `devices` by the cameras attached now.
  virtual void enumerate(std::vector<device_info>& devices) = 0;

  /// Starts the camera at `path` for one user; empty when it is absent or already in use.
  virtual std::shared_ptr<Stream> open(const std::string& path) = 0;
};

/// The machine's cameras; empty when it has no camera support. For now these are the simulated ones that the
/// file named by `VESK_SIMULATED_CAMERAS` lists.
std::shared_ptr<backend> create_backend();

/// One camera, opened and closed any number of times.
///
/// One thread reads frames while others change settings; `release` may come from any thread and wakes the
/// reader. A call on a camera that is closed, refuses or was unplugged fails at once: false, 0, an empty
/// pointer or `HandlerResult::Failed`.
class VideoCapture {
 public:
  explicit VideoCapture(const std::shared_ptr<backend>& cameras);
  ~VideoCapture();
  VideoCapture(const VideoCapture&) = delete;
  VideoCapture& operator=(const VideoCapture&) = delete;

  /// Closes what was open, then opens the camera at this place of the enumeration, or at this path.
  bool open(int index);
  bool open_path(const std::string& path);
  bool isOpened() const;
  void release();

  /// Waits for the next frame, 200 ms at most. `image` receives a buffer of its own with the camera's images,
  /// one above the other, 8 bits a pixel.
  bool read(cv::OutputArray image);

  /// Frame width and height are set as the camera sends them, images side by side, and read as `read`
  /// delivers them.
  double get(int property) const;
  bool set(int property, double value);

  bool get(int property, void* data, int size);
  bool set(int property, const void* data, int size);
  bool get_string_prop(int property, std::string* text);
  bool get_prop_range(int property, double* minimum, double* maximum);

  HandlerResult get_xu(VESK_XU selector, void* data, int size);
  HandlerResult get_xu(OVT_XU selector, void* data, int size);
  HandlerResult get_xu(QM_XU selector, void* data, int size);
  HandlerResult set_xu(VESK_XU selector, const void* data, int size);
  HandlerResult set_xu(OVT_XU selector, const void* data, int size);
  HandlerResult set_xu(QM_XU selector, const void* data, int size);

  int get_vendor_id();
  int get_product_id();
  int get_usb_speed();      // 2 or 3
  bool is_stereo_camera();  // two images in a frame
  std::shared_ptr<OpaqueCalibration> get_opaque_calibration();

 private:
  std::shared_ptr<Stream> stream() const;

  const std::shared_ptr<backend> cameras_;
  mutable std::mutex mutex_;  // guards stream_, never held across a camera call
  std::shared_ptr<Stream> stream_;
};

}  // namespace camwright
