#include <algorithm>
#include <cmath>
#include <string_view>

#include "Capture/camwright/SimulatedDevice.h"
#include "DataStructures/SemVersion.h"

namespace camwright::simulation {
namespace {

constexpr uint16_t kAmbientFirmware = 0x405;  // works without LEDs, so it knows fine gain but no strobe
constexpr uint16_t kFirstWithVariants = 0x350;

constexpr double kLowestPulse = 10;  // microseconds
constexpr double kHighestPulse = 1000;
constexpr double kPulseUnits = 62.5;  // nanoseconds

constexpr auto kImuPeriod = std::chrono::milliseconds(4);

constexpr std::string_view kImuCalibration =
    R"({"accelerometer":{"0":[1.000000,0.000000,0.000000,0.000000,1.000000,0.000000,)"
    R"(0.000000,0.000000,1.000000,0.010000,-0.020000,0.030000]},)"
    R"("gyroscope":{"0":[1.000000,0.000000,0.000000,0.000000,1.000000,0.000000,)"
    R"(0.000000,0.000000,1.000000,0.001000,0.002000,-0.003000]}})";

/// Flash memory: erasing sets every bit, writing only clears bits.
class Flash {
 public:
  void erase() { std::fill(bytes_.begin(), bytes_.end(), 0xFF); }

  bool seek(uint32_t address) {
    position_ = address;
    return address < bytes_.size();
  }

  bool write(const uint8_t* data, size_t count) {
    if (position_ + count > bytes_.size()) return false;
    for (size_t i = 0; i < count; ++i) bytes_[position_++] &= data[i];
    return true;
  }

  const std::vector<uint8_t>& bytes() const { return bytes_; }

 private:
  std::vector<uint8_t> bytes_ = std::vector<uint8_t>(96 * 1024, 0xFF);
  size_t position_ = 0;
};

/// The cameras on the OV580 bridge.
class Ov580 : public Device {
 public:
  explicit Ov580(const Settings& settings)
      : settings_(settings), firmware_(vesk::SemVersion(settings.firmware).ToBCD()), state_(settings) {}

  Reply write(const Access& access) override;
  bool read(Access& access) override;
  Clock::time_point ready(const Access& access, Clock::time_point now) const override;

  Clock::duration frame_period() const override { return state_.format.period(); }
  std::optional<Exposure> expose(uint64_t frame_number) const override;

  void restart() override;
  std::string firmware() const override { return vesk::SemVersion::FromBCD(firmware_).ToString(); }
  std::vector<uint8_t> flash() const override { return flash_.bytes(); }

 private:
  /// What the camera forgets when it loses power.
  struct State {
    explicit State(const Settings& settings);

    StreamFormat format;
    double exposure = 500;  // microseconds
    double gain = 15;
    uint8_t fine_gain = 16;       // sixteenths
    std::array<bool, 2> isp{};    // for each camera, multiplies its light
    uint8_t strobe_interval = 0;  // every nth frame is dark
    double pulse_delay = 0;       // 62.5 ns
    double strobe_shift = 0;      // 23.5 us
    std::optional<Clock::time_point> imu_start;
    size_t next_imu_packet = 0;
    uint16_t upgrade_target = 0xFFFF;
    std::vector<uint8_t> reply;  // to the last flash read
  };

  bool writeNumber(const Access& access);
  bool writeBlock(const Access& access);
  bool writeVeskUnit(const Access& access);
  Reply command(const std::vector<uint8_t>& block);
  Reply writeRegister(uint32_t address, uint8_t value);
  bool flashCommand(const std::vector<uint8_t>& block);

  bool readNumber(Access& access) const;
  bool readBlock(Access& access);
  std::vector<uint8_t> resolutionConfigs() const;
  std::vector<uint8_t> nextImuPacket();
  std::vector<uint8_t> imuSample() const;

  bool ambient() const { return firmware_ == kAmbientFirmware; }

  const Settings settings_;
  uint16_t firmware_;
  Flash flash_;
  State state_;
};

struct Mode {
  uint16_t width, height, fps;  // of one image
};

/// The fastest mode of a model on USB 2 or 3.
Mode fastestMode(const Settings& settings) {
  switch (settings.model) {
    case Model::Tq880:
    case Model::SixWz:
      return {384, 384, 90};
    case Model::DravikRig2:
      return {640, 480, 60};
    default:
      return settings.usb_speed == 2 ? Mode{256, 512, 90} : Mode{512, 512, 120};
  }
}

/// From the centre of a legacy calibration's pixel plane to its sides, in its units. What the service makes
/// of the images differs by model and version.
float legacyHalfWidth(const Settings& settings) {
  if (settings.model != Model::Vesk2 && settings.model != Model::MVista) return 384;
  return settings.calibration_version == 0 ? 400 : 512;
}

StreamFormat fastestFormat(const Settings& settings) {
  const Mode mode = fastestMode(settings);
  return {{2 * mode.width, mode.height}, double(mode.fps), double(mode.fps)};
}

Ov580::State::State(const Settings& settings) : format(fastestFormat(settings)) {}

bool allZero(const std::vector<uint8_t>& bytes, size_t from) {
  return std::all_of(bytes.begin() + from, bytes.end(), [](uint8_t byte) { return byte == 0; });
}

Device::Reply accepted(bool yes) { return yes ? Device::Reply::Accepted : Device::Reply::Refused; }

Device::Reply Ov580::write(const Access& access) {
  const size_t size = access.data.size();
  switch (access.target) {
    case Access::Number:
      return accepted(writeNumber(access));
    case Access::Block:
      return accepted(size == 8 && writeBlock(access));
    case Access::VeskUnit:
      return accepted(writeVeskUnit(access));
    case Access::OvtUnit:
      if (access.number != int(OVT_XU::Command) || size != 64) return Reply::Refused;
      return command(access.data);
    case Access::QmUnit:
      if (access.number != int(QM_XU::FineGain) || size != 1 || !ambient()) return Reply::Refused;
      state_.fine_gain = access.data[0];
      return Reply::Accepted;
    default:
      return Reply::Refused;
  }
}

bool Ov580::writeNumber(const Access& access) {
  const double value = access.value();
  switch (access.number) {
    case CAP_PROP_EXPOSURE:
      if (!isWhole(value, 1, 1e6)) return false;
      state_.exposure = value;
      return true;
    case CAP_PROP_GAIN:
      if (!isWhole(value, 1, 255)) return false;
      state_.gain = value;
      return true;
    case CAP_PROP_DEVICE_IDENTIFIER:
      return isWhole(value, 0, 255);
    default:
      return state_.format.write(access);
  }
}

bool Ov580::writeBlock(const Access& access) {
  const double value = access.value();
  switch (access.number) {
    case CAP_PROP_LED_PULSE_WIDTH:
      // Callers reckon with units of 62 ns.
      return isWhole(value, 0, std::ceil(kHighestPulse * 1000 / std::floor(kPulseUnits)));
    case CAP_PROP_IR_PULSE_DELAY:
      if (!isWhole(value, 0, 0xFFFF)) return false;
      state_.pulse_delay = value;
      return true;
    case CAP_PROP_IR_STROBE_SHIFT:
      if (!isWhole(value, 0, 0xFFFF)) return false;
      state_.strobe_shift = value;
      return true;
    case CAP_PROP_IMU:
      if (value == 0) {
        state_.imu_start.reset();
      } else if (!state_.imu_start) {
        state_.imu_start = Clock::now();
      }
      return value == 0 || value == 1;
    default:
      return false;
  }
}

bool Ov580::writeVeskUnit(const Access& access) {
  const auto& data = access.data;
  switch (VESK_XU(access.number)) {
    case VESK_XU::StrobeInterval:
      if (data.size() != 1 || ambient()) return false;
      state_.strobe_interval = data[0];
      return true;
    case VESK_XU::LedColour:
      return data.size() == 4;
    case VESK_XU::FrameInterval:
      return data.size() == 4 &&
             state_.format.set_period(std::chrono::nanoseconds(int64_t{100} * load<int32_t>(data)));
    case VESK_XU::UpgradeTarget:
      if (data.size() != 4 || !allZero(data, 2)) return false;
      state_.upgrade_target = load<uint16_t>(data);
      return true;
    default:
      return false;
  }
}

Device::Reply Ov580::command(const std::vector<uint8_t>& block) {
  switch (block[0]) {
    case 0x02:
      return allZero(block, 6) ? writeRegister(load<uint32_t>(block, 1), block[5]) : Reply::Refused;
    case 0x09:
      return accepted(flashCommand(block));
    default:
      return Reply::Refused;
  }
}

Device::Reply Ov580::writeRegister(uint32_t address, uint8_t value) {
  constexpr uint8_t kIspOn = 0x7A;
  switch (address) {
    case 0x80181000:
    case 0x80181800:
      if (value != 0 && value != kIspOn) return Reply::Refused;
      state_.isp[address == 0x80181800] = value == kIspOn;
      return Reply::Accepted;
    case 0x80182200:
      return value == 0xDA ? Reply::Restarts : Reply::Refused;
    default:
      return Reply::Refused;
  }
}

bool Ov580::flashCommand(const std::vector<uint8_t>& block) {
  switch (block[1]) {
    case 0x80:
      if (!allZero(block, 2)) return false;
      flash_.erase();
      return true;
    case 0x81:
      return allZero(block, 5) && flash_.seek(load<uint32_t>(block, 2));
    case 0x82: {
      const size_t count = block[2];
      return count >= 1 && count <= 32 && block[3] == 0 && allZero(block, 4 + count) &&
             flash_.write(&block[4], count);
    }
    case 0x83: {
      const uint32_t address = load<uint32_t>(block, 2) & 0xFFFFFF;
      const uint32_t count = block[5];
      if (count < 1 || count > 56 || address + count > flash_.bytes().size()) return false;
      state_.reply = block;
      for (uint32_t i = 0; i < (count + 3) / 4 * 4; ++i) {  // each group of four arrives in reverse
        const size_t from = address + (i ^ 3);
        state_.reply[8 + i] = from < flash_.bytes().size() ? flash_.bytes()[from] : 0xFF;
      }
      return true;
    }
    default:
      return false;
  }
}

bool Ov580::read(Access& access) {
  switch (access.target) {
    case Access::Number:
      return readNumber(access);
    case Access::Block:
      return readBlock(access);
    case Access::Text:
      access.data.assign(settings_.serial.begin(), settings_.serial.end());
      return access.number == CAP_PROP_SERIAL_NUMBER;
    case Access::Range:
      store(access.data, 0, kLowestPulse);
      store(access.data, 8, kHighestPulse);
      return access.number == CAP_PROP_LED_PULSE_WIDTH;
    case Access::Calibration: {
      const Mode mode = fastestMode(settings_);
      const int width = std::max(mode.width, mode.height);  // USB 2 leaves out every second column
      access.data = MakeCalibrationRecord(settings_.calibration_version, {width, mode.height},
                                          legacyHalfWidth(settings_));
      return true;
    }
    case Access::OvtUnit:
      return access.number == int(OVT_XU::Command) && !state_.reply.empty() && answer(access, state_.reply);
    case Access::QmUnit:
      return access.number == int(QM_XU::Temperatures) && answer(access, {0x80, 31, 0x40, 33});
    default:
      return false;
  }
}

bool Ov580::readNumber(Access& access) const {
  switch (access.number) {
    case CAP_PROP_EXPOSURE:
      return answer(access, state_.exposure);
    case CAP_PROP_GAIN:
      return answer(access, state_.gain);
    default:
      return state_.format.read(access);
  }
}

bool Ov580::readBlock(Access& access) {
  switch (access.number) {
    case CAP_PROP_DEVICE_VARIANT:
      return firmware_ >= kFirstWithVariants && answer(access, settings_.model == Model::SixWz ? 1.0 : 0.0);
    case CAP_PROP_VESK_XU_RESOLUTION_CONFIGS:
      return answer(access, resolutionConfigs());
    case CAP_PROP_DEVICE_CAPABILITIES: {
      std::vector<uint8_t> capabilities(20);
      store(capabilities, 12, uint64_t(kPulseUnits * 1'000'000));
      return answer(access, capabilities);
    }
    case CAP_PROP_IR_PULSE_DELAY:
      return answer(access, state_.pulse_delay);
    case CAP_PROP_IR_STROBE_SHIFT:
      return answer(access, state_.strobe_shift);
    case CAP_PROP_IMU_CALIBRATION:
      return answer(access, nextImuPacket());
    case CAP_PROP_IMU_CAPABILITIES:
      return answer(access, 8.0);
    case CAP_PROP_FIRMWARE_VERSION:
      return answer(access, firmware_);
    case CAP_PROP_IMU:
      return state_.imu_start && answer(access, imuSample());
    case CAP_PROP_OVT_FRAME_DURATION_CYCLES:
      return answer(access, std::round(static_cast<double>(state_.format.period().count()) / 12.5));
    default:
      return false;
  }
}

/// One mode for USB 2 and one for USB 3, 40 bytes each.
std::vector<uint8_t> Ov580::resolutionConfigs() const {
  std::vector<uint8_t> configs(80);
  auto camera = settings_;
  for (const size_t entry : {0, 1}) {
    camera.usb_speed = entry == 0 ? 2 : 3;
    store(configs, 40 * entry, fastestMode(camera));
  }
  return configs;
}

/// The calibration text in pieces, again from the start after the last.
std::vector<uint8_t> Ov580::nextImuPacket() {
  constexpr size_t kPayload = 152;
  constexpr size_t kPackets = (kImuCalibration.size() + kPayload - 1) / kPayload;
  const auto text = kImuCalibration.substr(state_.next_imu_packet * kPayload, kPayload);
  state_.next_imu_packet = (state_.next_imu_packet + 1) % kPackets;

  std::vector<uint8_t> packet(4 + kPayload);
  store(packet, 0, static_cast<uint16_t>(text.size()));
  packet[2] = kPackets;
  std::copy(text.begin(), text.end(), packet.begin() + 4);
  return packet;
}

/// The camera lies still and is warm.
std::vector<uint8_t> Ov580::imuSample() const {
  using std::chrono::microseconds;
  constexpr int16_t kOneG = 4096;
  constexpr int16_t kTenDegreesAbove25 = 3268;
  std::vector<uint8_t> sample(24);
  store(sample, 4, kOneG);
  store(sample, 12, kTenDegreesAbove25);
  const auto samples = (Clock::now() - *state_.imu_start) / kImuPeriod;
  store(sample, 16, uint64_t(microseconds(kImuPeriod * samples).count()));
  return sample;
}

Device::Clock::time_point Ov580::ready(const Access& access, Clock::time_point now) const {
  if (access.target != Access::Block || access.number != CAP_PROP_IMU || !state_.imu_start) return now;
  return *state_.imu_start + kImuPeriod * ((now - *state_.imu_start) / kImuPeriod + 1);
}

std::optional<Exposure> Ov580::expose(uint64_t frame_number) const {
  // The image processor amplifies, which is why it is used with a gain of 2 instead of 15.
  constexpr double kIspGain = 7.5;
  constexpr double kNominal = 500 * 15;
  const bool dark = state_.strobe_interval > 0 && frame_number % state_.strobe_interval == 0;

  Exposure exposure;
  exposure.size = state_.format.image_size();
  const double light = dark ? 0 : state_.exposure * state_.gain * state_.fine_gain / 16 / kNominal;
  for (const size_t camera : {0, 1}) exposure.light[camera] = light * (state_.isp[camera] ? kIspGain : 1);

  exposure.metadata.resize(68);
  store(exposure.metadata, 0, static_cast<uint32_t>(frame_number));
  store(exposure.metadata, 4, uint32_t(!dark && !ambient()));  // LEDs on
  store(exposure.metadata, 8, static_cast<uint32_t>(state_.exposure));
  store(exposure.metadata, 12, static_cast<uint32_t>(state_.gain));
  store(exposure.metadata, 16, settings_.image_offsets);
  return exposure;
}

void Ov580::restart() {
  constexpr std::array<uint8_t, 4> kMagic{'O', 'V', 'T', 'I'};
  const bool bootable = std::equal(kMagic.begin(), kMagic.end(), flash_.bytes().begin());
  if (bootable && state_.upgrade_target != 0xFFFF) firmware_ = state_.upgrade_target;
  state_ = State(settings_);
}

}  // namespace

std::unique_ptr<Device> MakeOv580(const Settings& settings) { return std::make_unique<Ov580>(settings); }

}  // namespace camwright::simulation
