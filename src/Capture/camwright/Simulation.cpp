/*
 * Simulates stereo cameras behind the same stream interface that the rest of the program reads
 * from. A backend finds a camera by its path and opens it as a numbered session, and later calls
 * carry that number, so that a session which has ended can't reach the device. Property calls wait
 * until the device is ready, and frames are drawn from a scene at the device's current exposure.
 * The interceptor sees both. Locks are taken in the order backend, then camera, and the
 * interceptor runs with neither of them held.
 */
#include "Capture/camwright/Simulation.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <opencv2/imgproc.hpp>
#include <stdexcept>
#include <tuple>
#include <utility>

#include "Capture/camwright/SimulatedDevice.h"
#include "Capture/camwright/Stream.h"
#include "Capture/device_characteristics/UsbIds.h"

namespace camwright::simulation {
namespace {

// The longest that `read_frame` waits for a frame before it reports failure.
constexpr auto kReadTimeout = std::chrono::milliseconds(200);
constexpr auto kAbsence = std::chrono::milliseconds(2500);  // long enough for whoever looks once a second

// The path stays empty here and both callers fill it in. Tq880 and SixWz share the default pair,
// so these ids alone don't tell them apart.
device_info usbIds(Model model) {
  using namespace vesk::usb;
  const auto ids = [](int32_t vendor, int32_t product) {
    return device_info{static_cast<uint16_t>(vendor), static_cast<uint16_t>(product), {}};
  };
  switch (model) {
    case Model::Kvn:
      return ids(kKvnVendor, kKvnProduct);
    case Model::Vesk2:
      return ids(kOv580Vendor, kVesk2Product);
    case Model::MVista:
      return ids(kMVistaVendor, kMVistaProduct);
    case Model::DravikRig2:
      return ids(kOv580Vendor, kDravikRig2Product);
    default:
      return ids(kOv580Vendor, kTq880Product);
  }
}

/// The first calibrations of these models are for sensors that are built in lying on their sides.
bool hasTurnedSensors(const Settings& settings) {
  return settings.calibration_version == 0 &&
         (settings.model == Model::Vesk2 || settings.model == Model::MVista);
}

// Stacks both views in one 8-bit picture, camera 0 above camera 1. An exposure size of 640 x 480
// gives a picture 640 wide and 960 high, with camera 1 starting at row 480.
cv::Mat takePicture(const Exposure& exposure, const Scene& scene, double seconds, bool turned) {
  const cv::Size size = exposure.size;
  cv::Mat picture(2 * size.height, size.width, CV_8UC1);
  for (const int camera : {0, 1}) {
    cv::Mat half = picture.rowRange(camera * size.height, (camera + 1) * size.height);
    // Without light the half is black and the scene isn't called for this camera.
    if (exposure.light[camera] == 0) {
      half.setTo(0);
      continue;
    }
    // A turned sensor sees the scene with width and height swapped: for 640 x 480 the scene draws
    // 480 x 640, and the rotation below brings it back to 640 x 480. The two cameras turn in
    // opposite directions.
    cv::Mat view = scene(camera, turned ? cv::Size(size.height, size.width) : size, seconds);
    if (turned)
      cv::rotate(view, view, camera == 0 ? cv::ROTATE_90_CLOCKWISE : cv::ROTATE_90_COUNTERCLOCKWISE);
    // `convertTo` fills `picture` in place because `half` already has the right size and type. A
    // view of another size would make it allocate a new matrix and leave this half of the picture
    // unfilled.
    CV_Assert(view.size() == size && view.channels() == 1);
    view.convertTo(half, CV_8U, exposure.light[camera]);
  }
  // The metadata replaces the first pixels in the last row of the upper view, row 479 for a height
  // of 480. Whatever exceeds the width of the picture is cut off.
  const auto& metadata = exposure.metadata;
  std::copy_n(metadata.begin(), std::min<size_t>(metadata.size(), size.width), picture.ptr(size.height - 1));
  return picture;
}

}  // namespace

Settings Settings::of(Model model, const std::string& serial) {
  Settings settings;
  settings.model = model;
  switch (model) {
    case Model::Kvn:
      settings.serial = "KVN0000000001";
      settings.firmware = "1.7.0";
      settings.calibration_version = 2;
      break;
    case Model::Tq880:
      settings.serial = "TQ880-0001";
      settings.firmware = "3.8.6";
      break;
    case Model::SixWz:
      settings.serial = "6WZ-0001";
      settings.firmware = "3.8.6";
      break;
    case Model::Vesk2:
      settings.serial = "VESK2-2026-12-31-A0001";
      settings.firmware = "3.8.7";
      break;
    case Model::MVista:
      settings.serial = "MVISTA-2026-12-31-A0001";
      settings.firmware = "3.8.7";
      break;
    case Model::DravikRig2:
      settings.serial = "R2A-17-B";
      settings.firmware = "3.8.7";
      break;
  }
  // The path is derived from the serial number, so the serial must be final before the next line.
  // Changing it afterwards leaves the old path in place.
  if (!serial.empty()) settings.serial = serial;
  settings.path = "simulated/" + settings.serial;
  return settings;
}

// The simulated camera file decides by this whether a camera stays or is replaced. A new field in
// Settings must join the tuple, or a change to it goes unnoticed.
bool operator==(const Settings& a, const Settings& b) {
  const auto fields = [](const Settings& s) {
    return std::tie(s.model, s.serial, s.path, s.firmware, s.usb_speed, s.calibration_version,
                    s.image_offsets);
  };
  return fields(a) == fields(b);
}

double Access::value() const {
  return data.size() == sizeof(double) ? load<double>(data) : std::numeric_limits<double>::quiet_NaN();
}

cv::Mat MovingSpot(int camera, cv::Size size, double seconds) {
  constexpr double kTurn = 2 * CV_PI / 4;  // radians a second
  constexpr double kDisparity = 0.02;      // to either side
  // The disc covers pi / 16 of the picture, about 0.196, and 0.196 * 204 is about 40.
  constexpr int kBrightness = 204;         // a quarter of the picture's width and height in radius: mean 40
  // At 0 seconds camera 0 gets x = 0.5 + 0.15 + 0.02 = 0.67 and camera 1 gets 0.63. With the
  // radius of 0.25 the disc reaches 0.92 at most, so the border never cuts it.
  const double x = 0.5 + 0.15 * std::cos(kTurn * seconds) + (camera == 0 ? kDisparity : -kDisparity);
  const double y = 0.5 + 0.15 * std::sin(kTurn * seconds);

  cv::Mat view = cv::Mat::zeros(size, CV_8UC1);
  const cv::Point2d centre(x * size.width, y * size.height);
  cv::ellipse(view, centre, {size.width / 4, size.height / 4}, 0, 0, 360, kBrightness, cv::FILLED);
  return view;
}

/// One use of a camera, from opening to closing.
class Camera::Session : public Stream {
 public:
  // The shared pointer keeps the camera alive for as long as somebody holds the stream, even if
  // the backend has dropped it.
  Session(std::shared_ptr<Camera> camera, uint64_t id) : camera_(std::move(camera)), id_(id) {}
  ~Session() override { stop(); }

  bool alive() const override {
    std::lock_guard lock(camera_->mutex_);
    return camera_->session_ == id_ && camera_->in_use_;
  }

  // The number is compared first, so that stopping or destroying an old stream doesn't end a newer
  // session on the same camera. Stopping twice does no harm.
  void stop() override {
    std::lock_guard lock(camera_->mutex_);
    if (camera_->session_ == id_) camera_->end_session();
  }

  bool read(cv::OutputArray image) override { return camera_->read_frame(id_, image); }

  // A refused call gives 0, while an answer that isn't 8 bytes long gives NaN.
  double get(int property) override {
    Access access = reading(Access::Number, property, sizeof(double));
    return camera_->call(id_, access) ? access.value() : 0;
  }

  bool set(int property, double value) override {
    return write(Access::Number, property, &value, sizeof value);
  }

  bool get(int property, void* data, int size) override { return read(Access::Block, property, data, size); }

  bool set(int property, const void* data, int size) override {
    return write(Access::Block, property, data, size);
  }

  bool get_string_prop(int property, std::string* text) override {
    Access access = reading(Access::Text, property, 0);
    if (!camera_->call(id_, access)) return false;
    text->assign(access.data.begin(), access.data.end());
    return true;
  }

  bool get_prop_range(int property, double* minimum, double* maximum) override {
    Access access = reading(Access::Range, property, 2 * sizeof(double));
    if (!camera_->call(id_, access)) return false;
    *minimum = load<double>(access.data);
    *maximum = load<double>(access.data, sizeof(double));
    return true;
  }

  bool get_xu(ExtensionUnit unit, int selector, void* data, int size) override {
    return read(target(unit), selector, data, size);
  }

  bool set_xu(ExtensionUnit unit, int selector, const void* data, int size) override {
    return write(target(unit), selector, data, size);
  }

  device_info info() const override {
    device_info info = usbIds(camera_->settings_.model);
    info.path = camera_->settings_.path;
    return info;
  }

  int usb_speed() const override { return camera_->settings_.usb_speed; }
  bool is_stereo_camera() const override { return true; }

  std::shared_ptr<OpaqueCalibration> calibration() const override {
    Access access = reading(Access::Calibration, 0, 0);
    if (!camera_->call(id_, access)) return nullptr;
    return std::make_shared<OpaqueCalibration>(std::move(access.data));
  }

 private:
  static Access::Target target(ExtensionUnit unit) {
    switch (unit) {
      case ExtensionUnit::Vesk:
        return Access::VeskUnit;
      case ExtensionUnit::Ovt:
        return Access::OvtUnit;
      default:
        return Access::QmUnit;
    }
  }

  // The buffer is zeroed and as long as the caller asked for. A negative size counts as 0, since
  // it would otherwise turn into a huge unsigned length.
  static Access reading(Access::Target target, int number, int size) {
    return {target, number, false, std::vector<uint8_t>(std::max(size, 0))};
  }

  // The caller's memory is written after the call has succeeded, so a failure leaves it as it was.
  bool read(Access::Target target, int number, void* data, int size) {
    Access access = reading(target, number, size);
    if (!camera_->call(id_, access)) return false;
    std::copy_n(access.data.begin(), size, static_cast<uint8_t*>(data));
    return true;
  }

  // The bytes are copied, so an interceptor can change what the device gets without touching the
  // caller's buffer.
  bool write(Access::Target target, int number, const void* data, int size) {
    const auto* bytes = static_cast<const uint8_t*>(data);
    Access access{target, number, true, {bytes, bytes + std::max(size, 0)}};
    return camera_->call(id_, access);
  }

  const std::shared_ptr<Camera> camera_;
  const uint64_t id_;
};

Camera::Camera(const Settings& settings, Clock::time_point present_from)
    : settings_(settings),
      device_(settings.model == Model::Kvn ? MakeKvn(settings) : MakeOv580(settings)),
      scene_(std::make_shared<Scene>(MovingSpot)),
      present_from_(present_from) {}

// Defined here because the header only declares Device, and the unique_ptr needs the complete type
// to destroy it.
Camera::~Camera() = default;

// A second call does nothing, so it neither restarts the device again nor prolongs the absence.
void Camera::unplug() {
  std::lock_guard lock(mutex_);
  if (plugged_) leave();
  plugged_ = false;
}

// `present_from_` stays as `leave` set it: a camera plugged in 1 s after it left is unseen for
// another 1.5 s.
void Camera::plug() {
  std::lock_guard lock(mutex_);
  plugged_ = true;
}

// Waits for a running interceptor to finish, so the old one is no longer in use once this returns.
// Called from within an interceptor it would wait for itself.
void Camera::intercept(Interceptor interceptor) {
  std::lock_guard lock(interceptor_mutex_);
  interceptor_ = std::move(interceptor);
}

void Camera::set_scene(Scene scene) {
  std::lock_guard lock(mutex_);
  scene_ = std::make_shared<Scene>(std::move(scene));
}

std::vector<Access> Camera::take_journal() {
  std::lock_guard lock(mutex_);
  return std::exchange(journal_, {});
}

std::string Camera::firmware() const {
  std::lock_guard lock(mutex_);
  return device_->firmware();
}

std::vector<uint8_t> Camera::flash() const {
  std::lock_guard lock(mutex_);
  return device_->flash();
}

bool Camera::present() const { return plugged_ && Clock::now() >= present_from_; }

// Shared by pulling the cable and by writes that restart the device. Either way the stream ends
// and the camera has to be opened again.
void Camera::leave() {
  end_session();
  present_from_ = Clock::now() + kAbsence;
  device_->restart();
}

// Wakes every thread in `wait`, so that blocked reads and calls return at once instead of at their
// deadline.
void Camera::end_session() {
  in_use_ = false;
  session_ended_.notify_all();
}

// True when the time has come and the session still runs. The mutex is released while waiting, so
// guarded state that was read before may have changed afterwards.
bool Camera::wait(std::unique_lock<std::mutex>& lock, uint64_t session, Clock::time_point until) {
  const auto ended = [&] { return session != session_ || !in_use_; };
  if (until <= Clock::now()) return !ended();  // a timed wait would cost 50 us
  return !session_ended_.wait_until(lock, until, ended);
}

// Must be called without `mutex_`. An interceptor may then use the camera itself, for instance
// unplug it in the middle of a write, which `call` notices in its `wait`.
bool Camera::allows(Access& access) {
  std::lock_guard lock(interceptor_mutex_);
  return !interceptor_ || interceptor_(access);
}

// The interceptor is asked first, so it also sees attempts to open a camera that is absent or in
// use. One session at a time holds the camera, and its first frame is due one period after
// opening.
std::shared_ptr<Stream> Camera::open() {
  Access access;
  if (!allows(access)) return nullptr;
  std::lock_guard lock(mutex_);
  if (!present() || in_use_) return nullptr;
  in_use_ = true;
  frame_time_ = Clock::now();
  return std::make_shared<Session>(shared_from_this(), ++session_);
}

// A write passes the interceptor before the device, a read after it, once the mutex is free again.
// The device is reached only if the session outlasts the time until it is ready.
bool Camera::call(uint64_t session, Access& access) {
  if (access.write && !allows(access)) return false;
  std::unique_lock lock(mutex_);
  if (!wait(lock, session, device_->ready(access, Clock::now()))) return false;
  if (!access.write) {
    if (!device_->read(access)) return false;
    lock.unlock();
    return allows(access);
  }
  const auto reply = device_->write(access);
  if (reply == Device::Reply::Refused) return false;
  // The journal holds the data as the interceptor left it, without refused writes. A write that
  // restarts the device is recorded and succeeds, although it ends the session.
  journal_.push_back(access);
  if (reply == Device::Reply::Restarts) leave();
  return true;
}

bool Camera::read_frame(uint64_t session, cv::OutputArray image) {
  Access access;
  access.target = Access::Frame;
  const bool allowed = allows(access);

  std::unique_lock lock(mutex_);
  const auto now = Clock::now();
  const auto period = device_->frame_period();
  // The newest frame waits for the reader, older ones are lost.
  const auto frames = std::max<Clock::rep>(1, (now - frame_time_) / period);
  // With a period of 20 ms and the last frame 70 ms ago, `frames` is 3 and the frame was due 10 ms
  // ago: it is delivered at once and two are lost. After 5 ms `frames` is 1 and the frame is due
  // in 15 ms.
  const auto due = frame_time_ + frames * period;
  const auto exposure = device_->expose(frame_number_ + frames);
  // No frame comes in time, so the reader is held for the whole timeout, or until the session
  // ends. Frame number and time stay as they were.
  if (!allowed || !exposure || due > now + kReadTimeout) {
    wait(lock, session, now + kReadTimeout);
    return false;
  }
  frame_number_ += frames;
  frame_time_ = due;
  // This copy keeps the scene alive if `set_scene` replaces it while the picture is drawn without
  // the mutex, which lets other calls proceed meanwhile.
  const auto scene = scene_;
  const double seconds = std::chrono::duration<double>(due - present_from_).count();
  lock.unlock();

  const cv::Mat picture = takePicture(*exposure, *scene, seconds, hasTurnedSensors(settings_));

  lock.lock();
  // Drawing used up part of the time until the frame is due, and this waits for the rest. If the
  // session ended meanwhile, the caller's image stays untouched.
  if (!wait(lock, session, due)) return false;
  lock.unlock();
  image.assign(picture);
  return true;
}

// An unplugged camera at the same path is replaced. The new one inherits its `present_from_`, so
// that a swap doesn't cut the absence short.
std::shared_ptr<Camera> Backend::plug(const Settings& settings) {
  std::lock_guard lock(mutex_);
  auto present_from = Camera::Clock::now();
  const auto same = std::find_if(cameras_.begin(), cameras_.end(),
                                 [&](const auto& camera) { return camera->settings_.path == settings.path; });
  if (same != cameras_.end()) {
    std::unique_lock camera_lock((*same)->mutex_);
    if ((*same)->plugged_) throw std::invalid_argument("There is a camera at " + settings.path + " already");
    present_from = (*same)->present_from_;
    // Erasing may destroy the camera, and its mutex must not be locked then.
    camera_lock.unlock();
    cameras_.erase(same);
  }
  return cameras_.emplace_back(std::make_shared<Camera>(settings, present_from));
}

// Cameras in use are listed as well, those unplugged or still restarting are not.
void Backend::enumerate(std::vector<device_info>& devices) {
  std::lock_guard lock(mutex_);
  devices.clear();
  for (const auto& camera : cameras_) {
    std::lock_guard camera_lock(camera->mutex_);
    if (!camera->present()) continue;
    devices.push_back(usbIds(camera->settings_.model));
    devices.back().path = camera->settings_.path;
  }
}

std::shared_ptr<Stream> Backend::open(const std::string& path) {
  std::unique_lock lock(mutex_);
  for (const auto& camera : cameras_) {
    if (camera->settings_.path != path) continue;
    // The copy keeps the camera alive once the backend is unlocked. Opening runs the interceptor,
    // which may then call this backend without blocking on its mutex.
    const auto found = camera;
    lock.unlock();
    return found->open();
  }
  return nullptr;
}

}  // namespace camwright::simulation
