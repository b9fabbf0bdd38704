/*
 * Forwards each camera operation to the stream that is open at that moment and turns the lack of
 * one into a failure value. Opening and closing exchange `stream_` under the mutex and stop the
 * old stream after unlocking; the other calls fetch a shared pointer of their own through
 * `stream()` and work on it without the lock. A stream that is released during a call therefore
 * stays allocated until that call returns, and a `read` that waits for a frame doesn't keep
 * `release` from the mutex.
 */
#include "Capture/camwright/VideoCapture.h"

#include <utility>

#include "Capture/camwright/Stream.h"

namespace camwright {
namespace {

HandlerResult toResult(bool success) { return success ? HandlerResult::Success : HandlerResult::Failed; }

}  // namespace

VideoCapture::VideoCapture(const std::shared_ptr<backend>& cameras) : cameras_(cameras) {}

VideoCapture::~VideoCapture() { release(); }

bool VideoCapture::open(int index) {
  if (!cameras_) return false;
  std::vector<device_info> devices;
  cameras_->enumerate(devices);
  // With two cameras attached, 0 and 1 pass, while 2 and -1 close what was open and fail, just as
  // an unknown path does in `open_path`.
  if (index < 0 || static_cast<size_t>(index) >= devices.size()) {
    release();
    return false;
  }
  return open_path(devices[index].path);
}

// The old stream goes first because a camera has one user at a time: opening the same path again
// would otherwise find it in use. If the backend then returns nothing, this object stays closed.
bool VideoCapture::open_path(const std::string& path) {
  release();
  if (!cameras_) return false;
  auto opened = cameras_->open(path);
  if (!opened) return false;
  std::unique_lock lock(mutex_);
  // Afterwards `opened` holds what was in `stream_`: nothing as a rule, or the stream that another
  // thread stored since the release above. The later caller keeps its camera, the earlier one's is
  // stopped.
  std::swap(stream_, opened);
  lock.unlock();
  if (opened) opened->stop();  // another thread was opening it too
  return true;
}

void VideoCapture::release() {
  std::unique_lock lock(mutex_);
  // Taking the pointer out under the lock means that of several threads releasing at once only one
  // stops the stream; the others get null.
  const auto closing = std::exchange(stream_, nullptr);
  lock.unlock();
  if (closing) closing->stop();
}

// A dead stream counts as none, though `stream_` holds it until the next open or release. The
// camera can still go away right after this check, so callers also rely on the result of the call
// they forward.
std::shared_ptr<Stream> VideoCapture::stream() const {
  std::lock_guard lock(mutex_);
  return stream_ && stream_->alive() ? stream_ : nullptr;
}

bool VideoCapture::isOpened() const { return stream() != nullptr; }

bool VideoCapture::read(cv::OutputArray image) {
  const auto camera = stream();
  return camera && camera->read(image);
}

double VideoCapture::get(int property) const {
  const auto camera = stream();
  return camera ? camera->get(property) : 0.0;
}

bool VideoCapture::set(int property, double value) {
  const auto camera = stream();
  return camera && camera->set(property, value);
}

bool VideoCapture::get(int property, void* data, int size) {
  const auto camera = stream();
  return camera && camera->get(property, data, size);
}

bool VideoCapture::set(int property, const void* data, int size) {
  const auto camera = stream();
  return camera && camera->set(property, data, size);
}

bool VideoCapture::get_string_prop(int property, std::string* text) {
  const auto camera = stream();
  return camera && camera->get_string_prop(property, text);
}

bool VideoCapture::get_prop_range(int property, double* minimum, double* maximum) {
  const auto camera = stream();
  return camera && camera->get_prop_range(property, minimum, maximum);
}

// The selector's enum type chooses the unit, as the number alone doesn't identify it:
// `VESK_XU::LedColour` goes out as unit `Vesk`, selector 4. The overloads below work alike.
HandlerResult VideoCapture::get_xu(VESK_XU selector, void* data, int size) {
  const auto camera = stream();
  return toResult(camera && camera->get_xu(ExtensionUnit::Vesk, static_cast<int>(selector), data, size));
}

HandlerResult VideoCapture::get_xu(OVT_XU selector, void* data, int size) {
  const auto camera = stream();
  return toResult(camera && camera->get_xu(ExtensionUnit::Ovt, static_cast<int>(selector), data, size));
}

HandlerResult VideoCapture::get_xu(QM_XU selector, void* data, int size) {
  const auto camera = stream();
  return toResult(camera && camera->get_xu(ExtensionUnit::Qm, static_cast<int>(selector), data, size));
}

HandlerResult VideoCapture::set_xu(VESK_XU selector, const void* data, int size) {
  const auto camera = stream();
  return toResult(camera && camera->set_xu(ExtensionUnit::Vesk, static_cast<int>(selector), data, size));
}

HandlerResult VideoCapture::set_xu(OVT_XU selector, const void* data, int size) {
  const auto camera = stream();
  return toResult(camera && camera->set_xu(ExtensionUnit::Ovt, static_cast<int>(selector), data, size));
}

HandlerResult VideoCapture::set_xu(QM_XU selector, const void* data, int size) {
  const auto camera = stream();
  return toResult(camera && camera->set_xu(ExtensionUnit::Qm, static_cast<int>(selector), data, size));
}

int VideoCapture::get_vendor_id() {
  const auto camera = stream();
  return camera ? camera->info().vendor_id : 0;
}

int VideoCapture::get_product_id() {
  const auto camera = stream();
  return camera ? camera->info().product_id : 0;
}

int VideoCapture::get_usb_speed() {
  const auto camera = stream();
  return camera ? camera->usb_speed() : 0;
}

bool VideoCapture::is_stereo_camera() {
  const auto camera = stream();
  return camera && camera->is_stereo_camera();
}

std::shared_ptr<OpaqueCalibration> VideoCapture::get_opaque_calibration() {
  const auto camera = stream();
  return camera ? camera->calibration() : nullptr;
}

}  // namespace camwright
