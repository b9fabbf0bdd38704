#include <algorithm>

#include "Capture/camwright/RegisterKnock.h"
#include "Capture/camwright/SimulatedDevice.h"
#include "DataStructures/SemVersion.h"

namespace camwright::simulation {
namespace {

constexpr size_t kIdentifierSize = 14;
constexpr int kVersionRegister = 98;

/// A header, sections of words behind their length and address, and an end record with the sum of all words.
bool isBootImage(const std::vector<uint8_t>& image) {
  if (image.size() < 4 || image[0] != 'C' || image[1] != 'Y' || (image[2] & 1) != 0 || image[3] != 0xB0)
    return false;
  uint32_t sum = 0;
  size_t position = 4;
  while (position + 12 <= image.size()) {
    const size_t words = load<uint32_t>(image, position);
    if (words == 0) return sum == load<uint32_t>(image, position + 8);
    position += 8;
    if (words > (image.size() - position) / 4) return false;
    for (size_t i = 0; i < words; ++i, position += 4) sum += load<uint32_t>(image, position);
  }
  return false;
}

/// The first camera model: registers behind two video properties, and an update that streams words.
class Kvn : public Device {
 public:
  explicit Kvn(const Settings& settings)
      : calibration_(MakeCalibrationRecord(settings.calibration_version, {640, 240}, 320)),
        identifier_(settings.serial.begin(), settings.serial.end()),
        version_(vesk::SemVersion(settings.firmware).ToBCD()) {
    identifier_.resize(kIdentifierSize);
  }

  Reply write(const Access& access) override;
  bool read(Access& access) override;

  Clock::duration frame_period() const override { return state_.format.period(); }
  std::optional<Exposure> expose(uint64_t frame_number) const override;

  void restart() override;
  std::string firmware() const override { return vesk::SemVersion::FromBCD(version_).ToString(); }
  std::vector<uint8_t> flash() const override { return image_; }

 private:
  struct State {
    StreamFormat format{{1280, 240}, 115, 115};
    double exposure = 300;  // microseconds
    double gain = 16;       // sixteenths
    int address = 0;
    std::vector<uint8_t> command = std::vector<uint8_t>(4);
    std::optional<Clock::time_point> update_start;
  };

  bool isCommandRegister() const { return state_.address >= 40 && state_.address < 44; }
  bool takesWords() const;
  Reply writeRegister(uint8_t value);
  std::optional<uint8_t> readRegister() const;

  const std::vector<uint8_t> calibration_;
  std::vector<uint8_t> identifier_;
  uint16_t version_;
  std::vector<uint8_t> image_;
  State state_;
};

Device::Reply Kvn::write(const Access& access) {
  if (access.target != Access::Number) return Reply::Refused;
  const double value = access.value();
  const auto take = [value](double& setting, double lowest, double highest) {
    if (!isWhole(value, lowest, highest)) return Reply::Refused;
    setting = value;
    return Reply::Accepted;
  };
  switch (access.number) {
    case CAP_PROP_EXPOSURE:
      return take(state_.exposure, 1, 8000);
    case CAP_PROP_GAIN:
      return take(state_.gain, 16, 31);
    case CAP_PROP_CONTRAST:
    case CAP_PROP_WB_TEMPERATURE:
      return Reply::Accepted;
    case CAP_PROP_REGISTER_ADDRESS:
      state_.address = static_cast<int>(value);
      return isCommandRegister() || readRegister() ? Reply::Accepted : Reply::Refused;
    case CAP_PROP_REGISTER_DATA:
      return isWhole(value, 0, 0xFF) ? writeRegister(static_cast<uint8_t>(value)) : Reply::Refused;
    case CAP_PROP_FIRMWARE_WORD: {
      if (!takesWords() || !isWhole(value, 0, 0xFFFF)) return Reply::Refused;
      const auto word = static_cast<uint16_t>(value);
      image_.push_back(word & 0xFF);
      image_.push_back(word >> 8);
      return Reply::Accepted;
    }
    default:
      return state_.format.write(access) ? Reply::Accepted : Reply::Refused;
  }
}

bool Kvn::takesWords() const {
  return state_.update_start && Clock::now() - *state_.update_start > std::chrono::milliseconds(50);
}

Device::Reply Kvn::writeRegister(uint8_t value) {
  if (!isCommandRegister()) return Reply::Refused;
  const int byte = state_.address - 40;
  state_.command[byte] = value;
  if (byte != 3) return Reply::Accepted;
  switch (load<uint32_t>(state_.command)) {
    case knock::kStartUpdate:
      image_.clear();
      state_.update_start = Clock::now();
      return Reply::Accepted;
    case knock::kRestart:
      return Reply::Restarts;
    default:
      return Reply::Refused;
  }
}

std::optional<uint8_t> Kvn::readRegister() const {
  const int address = state_.address;
  if (address == int(knock::kCommandRegister)) return takesWords() ? knock::kAnswer : 0;
  if (state_.update_start) return {};  // nothing else answers during an update
  if (address >= 0 && address < int(kIdentifierSize)) return identifier_[address];
  if (address == kVersionRegister) return version_ & 0xFF;
  if (address == kVersionRegister + 1) return version_ >> 8;
  return {};
}

bool Kvn::read(Access& access) {
  if (access.target == Access::Calibration) {
    access.data = calibration_;
    return true;
  }
  if (access.target != Access::Number) return false;
  switch (access.number) {
    case CAP_PROP_EXPOSURE:
      return answer(access, state_.exposure);
    case CAP_PROP_GAIN:
      return answer(access, state_.gain);
    case CAP_PROP_REGISTER_DATA: {
      const auto byte = readRegister();
      return byte && answer(access, *byte);
    }
    default:
      return state_.format.read(access);
  }
}

std::optional<Exposure> Kvn::expose(uint64_t) const {
  if (state_.update_start) return {};
  const double light = state_.exposure * state_.gain / (300 * 16);
  return Exposure{state_.format.image_size(), {light, light}, {}};
}

void Kvn::restart() {
  // Firmware made for another camera would give it a false identity.
  const bool own =
      std::search(image_.begin(), image_.end(), identifier_.begin(), identifier_.end()) != image_.end();
  if (state_.update_start && image_.size() % 256 == 0 && own && isBootImage(image_)) version_ = 0x170;
  state_ = State();
}

}  // namespace

std::unique_ptr<Device> MakeKvn(const Settings& settings) { return std::make_unique<Kvn>(settings); }

}  // namespace camwright::simulation
