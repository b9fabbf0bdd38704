/*
 * Runs the parts of a USB camera that don't depend on its model, by passing them on to one
 * `camwright::VideoCapture`. `open` finds the camera by its path and asks for the frame size and
 * rate of the characteristics; the getters then read back from the stream. The device transform is
 * kept by `transform_` under the serial number, and each change of it is announced to the listener
 * before it's saved. Firmware passes through a chain of checks here before the model's own
 * overload writes it.
 */
#include "Capture/uvc/CaptureDevice.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <limits>
#include <stdexcept>
#include <tuple>
#include <utility>

#include "Calibration/Calibration.h"
#include "Firmware/LoadFirmware.h"
#include "log/Log.h"
#include "resource_manager/ResourceManager.h"

namespace vesk::uvc {

CaptureDevice::CaptureDevice(const std::shared_ptr<camwright::backend>& cameras,
                             const CaptureDeviceCharacteristics& characteristics, std::string id)
    : camera_(std::make_unique<camwright::VideoCapture>(cameras)),
      characteristics_(characteristics),
      id_(std::move(id)) {}

// `close` is final, so it does the same here, where the model's part of the object is already
// gone, as anywhere else. An exception must not leave a destructor, hence the catch; the release
// callback runs even when closing failed, so whoever waits for the release isn't left waiting.
CaptureDevice::~CaptureDevice() {
  try {
    close();
  } catch (const std::exception& error) {
    VESK_LOG_ERROR(console, "Exception in UVC ~CaptureDevice: close {}", error.what());
  }
  if (on_release_) on_release_();
}

bool CaptureDevice::open() {
  camera_->open_path(id_);
  if (!camera_->isOpened()) {
    VESK_LOG_ERROR(console, "Failed to open UVC device.");
    return false;
  }
  VESK_LOG_DEBUG(console, "Opened UVC device:\nVendor ID: {}\nProduct ID: {}", camera_->get_vendor_id(),
                 camera_->get_product_id());

  const auto& [fps, width, height] =
      std::tie(characteristics_.fps, characteristics_.frameWidth, characteristics_.frameHeight);
  camera_->set(camwright::CAP_PROP_FPS, fps);
  camera_->set(camwright::CAP_PROP_FRAME_WIDTH, width);
  camera_->set(camwright::CAP_PROP_FRAME_HEIGHT, height);
  VESK_LOG_DEBUG(console,
                 "Set UVC device properties:\ncv::CAP_PROP_FPS = {}\ncv::CAP_PROP_FRAME_WIDTH = {}\n"
                 "cv::CAP_PROP_FRAME_HEIGHT = {}",
                 fps, width, height);
  return true;
}

void CaptureDevice::close() {
  VESK_LOG_DEBUG(console, "closing UVC camera");
  camera_->release();
}

bool CaptureDevice::is_open() const { return camera_->isOpened(); }

// A closed camera gives NaN, which compares unequal to every rate, itself included, so test it
// with `std::isnan`.
double CaptureDevice::get_fps() const {
  return is_open() ? camera_->get(camwright::CAP_PROP_FPS) : std::numeric_limits<double>::quiet_NaN();
}

std::optional<uint8_t> CaptureDevice::get_usb_speed() const {
  return static_cast<uint8_t>(camera_->get_usb_speed());
}

ImageResolution CaptureDevice::get_resolution() const {
  return {static_cast<uint64_t>(camera_->get(camwright::CAP_PROP_FRAME_WIDTH)),
          static_cast<uint64_t>(camera_->get(camwright::CAP_PROP_FRAME_HEIGHT))};
}

// The images of a stereo camera lie one below the other, so only the height is divided: a frame of
// 640 by 960 holds two images of 640 by 480. A closed camera counts no images and gets an empty
// size instead of a division by zero.
ImageResolution CaptureDevice::get_image_size() const {
  const ImageResolution frame = get_resolution();
  const uint8_t images = get_camera_count();
  return images ? ImageResolution{frame.width, frame.height / images} : ImageResolution{};
}

uint8_t CaptureDevice::get_camera_count() const {
  if (!is_open()) return 0;
  return camera_->is_stereo_camera() ? 2 : 1;
}

int CaptureDevice::get_gain() const { return static_cast<int>(camera_->get(camwright::CAP_PROP_GAIN)); }

bool CaptureDevice::set_gain(int gain) { return camera_->set(camwright::CAP_PROP_GAIN, gain); }

std::string CaptureDevice::get_calibration_type() const {
  const auto calibration = get_calibration();
  return calibration ? calibration->get_type_name() : "";
}

/// A convex line of four pieces, which straightens the sensor's response.
float CaptureDevice::gamma_corrected_intensity(float intensity) const {
  // The slopes 0.25, 0.5, 1 and 2 rise from piece to piece, so the largest of the four lines is
  // the piece that applies and no limits need to be compared. They meet near 0.249, 0.375 and
  // 0.751. An intensity of 0.5 lies on the third: 0.5 - 0.2491 is about 0.251. The ends stay close
  // to 0 and 1.
  return std::max({(intensity + 0.0014705883F) * 0.25F, (intensity - 0.12377451F) * 0.5F,
                   intensity - 0.24914216F, (intensity - 0.50006127F) * 2});
}

SerializedCalibration CaptureDevice::read_calibration_record() const {
  const auto stored = camera_->get_opaque_calibration();
  SerializedCalibration record;
  // A shorter block would let `memcpy` read past its end. A longer one is accepted and its tail
  // ignored.
  if (!stored || stored->size() < sizeof record) throw std::runtime_error("Bad calibration");
  std::memcpy(&record, stored->data(), sizeof record);
  return record;
}

// Without a calibration an inverted camera counts as one whose calibration reorients, and gets the
// half turn.
ImageTurn CaptureDevice::image_turn() const {
  if (!inverted_) return ImageTurn::None;
  const auto calibration = get_calibration();
  return !calibration || calibration->reorient_when_inverted() ? ImageTurn::Half : ImageTurn::Exchange;
}

// A transform that was found before is answered even when the camera is closed. Otherwise the
// search needs the serial number and waits for an open camera; when it finds nothing, the caller
// gets the identity.
Eigen::Matrix4f CaptureDevice::get_device_transform() {
  std::optional<Eigen::Matrix4f> transform = transform_.found();
  // A closed camera may not know its serial number.
  if (!transform && is_open()) transform = transform_.find(get_serial_number(), get_device_type());
  return transform.value_or(Eigen::Matrix4f::Identity());
}

// Saving comes last, so if it throws, the listener has already been told of the new transform.
bool CaptureDevice::set_device_transform(const Eigen::Matrix4f& transform) {
  transform_.set(get_serial_number(), transform);
  transform_changed();
  transform_.save(get_serial_number());
  return true;
}

bool CaptureDevice::unset_device_transform() {
  transform_.unset(get_serial_number(), get_device_type());
  transform_changed();
  transform_.save(get_serial_number());
  return true;
}

void CaptureDevice::transform_changed() {
  if (notify_device_change()) {
    VESK_LOG_DEBUG(console, "Trigger Device Change Callback: Altered device transform");
  }
}

// Every check throws before the overload with the image is called, so a missing, unreadable or
// refused file never reaches the camera. The order matters: `validate_firmware` needs the image
// that `load_qdat` has filled in.
void CaptureDevice::update_firmware() {
  if (!is_open()) throw std::runtime_error("update_firmware() called without an open device");

  const std::string path =
      ResourceManager::Get().ResolvePath(firmware_file_name(), ResourceLocation::Firmware);
  if (!std::filesystem::is_regular_file(path)) throw std::runtime_error("File does not exist: " + path);

  std::vector<uint8_t> image;
  const std::string version = firmware_file_version();
  if (!firmware::load_qdat(path, image, version)) {
    throw std::runtime_error("Could not load QDAT from: " + path);
  }
  validate_firmware(image);
  update_firmware(image, SemVersion(version));
}

void CaptureDevice::set_on_release_callback(std::function<void()> callback) {
  on_release_ = std::move(callback);
}

void CaptureDevice::clear_on_release_callback() { on_release_ = nullptr; }

std::string get_device_id(const std::shared_ptr<CaptureDevice>& device) { return device->get_id(); }

// Each hexadecimal digit becomes one part, so a part can't exceed 15 and those from 10 on appear
// as letters: 0x1a2 gives 1.a.2. Leading zeros are lost.
std::string format_firmware_version(uint32_t version) {
  const std::string digits = fmt::format("{:x}", version);
  return fmt::format("{}", fmt::join(digits, "."));
}

}  // namespace vesk::uvc
