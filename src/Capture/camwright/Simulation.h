#pragma once

#include <array>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <opencv2/core.hpp>
#include <string>
#include <vector>

#include "Capture/camwright/VideoCapture.h"

/// Cameras without hardware. They check what they are sent as the real ones do, so that camera classes,
/// device managers and firmware updates run for real against them.
///
///   auto cameras = std::make_shared<simulation::Backend>();
///   auto camera = cameras->plug(simulation::Settings::of(simulation::Model::Tq880));
///   VideoCapture capture(cameras);
///
/// Every call may come from any thread.
namespace camwright::simulation {

enum class Model { Kvn, Tq880, SixWz, Vesk2, MVista, DravikRig2 };

/// One camera of a model.
struct Settings {
  /// With current firmware, on USB 3. Cameras of one model need serial numbers of their own.
  static Settings of(Model model, const std::string& serial = {});

  Model model = Model::Tq880;
  std::string serial;
  std::string path;  // "simulated/" and the serial number
  std::string firmware;
  int usb_speed = 3;                       // or 2
  int calibration_version = 3;             // of the stored record: 0 and 2 legacy, 3 radial
  std::array<int16_t, 4> image_offsets{};  // as they stand in the frame metadata; the pictures have none
};
bool operator==(const Settings& a, const Settings& b);

/// What the left camera (0) or the right one (1) sees: one channel of `size`, any depth, 255 for white at the
/// exposure that a camera starts with. Called on the thread that reads the frame; `seconds` since the camera
/// came.
using Scene = std::function<cv::Mat(int camera, cv::Size size, double seconds)>;

/// A bright disc on black that circles once in four seconds. Every camera sees it until it gets another
/// scene.
cv::Mat MovingSpot(int camera, cv::Size size, double seconds);

/// The calibration of the simulated test rig, which doesn't store its own: the content of the file
/// "dravik-fdg-cal-R2A.json" beside the program.
std::string RigCalibration();

/// One call that reaches a camera.
struct Access {
  enum Target { Open, Frame, Calibration, Number, Block, Text, Range, VeskUnit, OvtUnit, QmUnit };

  Target target = Open;
  int number = 0;  // property or selector
  bool write = false;
  std::vector<uint8_t> data;  // a number is an 8-byte double, a range two of them

  double value() const;  // the 8-byte double, NaN if there is none
};

/// Sees every call, a write before the camera does, a read once the camera has answered. It may change the
/// data, answer false to refuse the call, or throw. It runs once at a time and must not call `intercept`.
using Interceptor = std::function<bool(Access& access)>;

class Device;

/// A test's hold on one camera. Made by `Backend::plug`.
class Camera : public std::enable_shared_from_this<Camera> {
 public:
  using Clock = std::chrono::steady_clock;

  /// `present_from` is when the machine can see it.
  Camera(const Settings& settings, Clock::time_point present_from);
  ~Camera();

  /// Pulls the cable out, which ends the stream. Plugged in again, the camera keeps its path and stays unseen
  /// until 2.5 s after it left, as it does when it restarts.
  void unplug();
  void plug();

  void intercept(Interceptor interceptor);
  void set_scene(Scene scene);

  /// The writes that the camera has accepted since the last call.
  std::vector<Access> take_journal();
  std::string firmware() const;
  /// The memory that firmware updates write.
  std::vector<uint8_t> flash() const;

 private:
  friend class Backend;
  class Session;

  std::shared_ptr<Stream> open();
  bool call(uint64_t session, Access& access);
  bool read_frame(uint64_t session, cv::OutputArray image);
  bool allows(Access& access);

  // With mutex_ held:
  bool present() const;
  void leave();
  void end_session();
  /// Waits until then; false when the session ended before.
  bool wait(std::unique_lock<std::mutex>& lock, uint64_t session, Clock::time_point until);

  const Settings settings_;

  std::mutex interceptor_mutex_;  // guards the interceptor, held while it runs
  Interceptor interceptor_;

  mutable std::mutex mutex_;  // guards everything below
  std::condition_variable session_ended_;
  std::unique_ptr<Device> device_;
  std::vector<Access> journal_;
  std::shared_ptr<const Scene> scene_;
  bool plugged_ = true;
  Clock::time_point present_from_;
  uint64_t session_ = 0;  // the current or last one
  bool in_use_ = false;
  uint64_t frame_number_ = 0;  // of the last frame delivered
  Clock::time_point frame_time_;
};

/// A machine and the simulated cameras that were ever plugged into it.
class Backend : public backend {
 public:
  /// Throws when another camera sits at this path.
  std::shared_ptr<Camera> plug(const Settings& settings);

  void enumerate(std::vector<device_info>& devices) override;
  std::shared_ptr<Stream> open(const std::string& path) override;

 private:
  std::mutex mutex_;  // guards cameras_
  std::vector<std::shared_ptr<Camera>> cameras_;
};

/// From now on `create_backend` answers this one. For tests of what calls it.
void install(std::shared_ptr<backend> cameras);

}  // namespace camwright::simulation
