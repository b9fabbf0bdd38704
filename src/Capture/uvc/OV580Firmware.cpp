// New firmware for the cameras on an OV580 bridge: it goes into their flash memory, 32 bytes at a time.
#include <algorithm>
#include <cstring>
#include <stdexcept>

#include "Capture/uvc/OV580CaptureDevice.h"
#include "Capture/uvc/Pause.h"
#include "Firmware/LoadFirmware.h"
#include "log/Log.h"

namespace vesk::uvc {
namespace {

using camwright::HandlerResult;
using camwright::OVT_XU;
using camwright::VideoCapture;
using Bytes = std::vector<uint8_t>;

constexpr size_t kFlashSize = 96 * 1024;
constexpr size_t kWriteSize = 32;
constexpr size_t kReadSize = 56;

/// A command to the flash. A read finds its answer in the same block.
using Block = std::array<uint8_t, 64>;
constexpr Block kErase{0x09, 0x80};
constexpr Block kSeekToStart{0x09, 0x81};

HandlerResult Send(VideoCapture& camera, const Block& block) {
  return camera.set_xu(OVT_XU::Command, block.data(), block.size());
}

HandlerResult Receive(VideoCapture& camera, Block& block) {
  return camera.get_xu(OVT_XU::Command, block.data(), block.size());
}

Block WriteCommand(const uint8_t* data, size_t size) {
  Block block{0x09, 0x82, static_cast<uint8_t>(size)};
  std::copy_n(data, size, &block[4]);
  return block;
}

/// Turns the block into a request and leaves the rest of it as it was.
void RequestRead(Block& block, size_t address, size_t size) {
  const auto where = static_cast<uint32_t>(size << 24 | (address & 0xFFFFFF));
  block[0] = 0x09;
  block[1] = 0x83;
  std::memcpy(&block[2], &where, sizeof where);
}

void AnnounceVersion(VideoCapture& camera, const std::optional<SemVersion>& version) {
  const std::array<uint16_t, 2> target{version ? version->ToBCD() : uint16_t{0xFFFF}, 0};
  const auto result = camera.set_xu(camwright::VESK_XU::UpgradeTarget, target.data(), sizeof target);
  VESK_LOG_INFO(console, "VESK_XU_SET_UPGRADE_TARGET status {}", static_cast<int>(result));
  if (result != HandlerResult::Success)
    throw std::runtime_error("Firmware update failed, set target firmware version.");
}

void TestMemory(VideoCapture& camera) {
  Block block{};
  RequestRead(block, 0, kReadSize);
  if (Send(camera, block) != HandlerResult::Success)
    throw std::runtime_error("Firmware update failed, testing memory read set_xu");
  if (Receive(camera, block) != HandlerResult::Success)
    throw std::runtime_error("Firmware update failed, testing memory read get_xu");
  VESK_LOG_INFO(console, "Device memory test successful");
}

void EraseFlash(VideoCapture& camera) {
  auto result = Send(camera, kErase);
  VESK_LOG_INFO(console, "XU_PROGRAM_SPI:XU_PROGRAM_SPI_FLASH_ERASE status {}", static_cast<int>(result));
  if (result != HandlerResult::Success) throw std::runtime_error("Firmware update failed, erasing memory");

  result = Send(camera, kSeekToStart);
  VESK_LOG_INFO(console, "XU_PROGRAM_SPI:XU_PROGRAM_SPI_FLASH_SET_ADR status {}", static_cast<int>(result));
  if (result != HandlerResult::Success)
    throw std::runtime_error("Firmware update failed, setting flash write address");
}

void WriteFlash(VideoCapture& camera, const Bytes& image) {
  int progress = -10;  // percent, in steps of ten
  for (size_t offset = 0; offset < image.size(); offset += kWriteSize) {
    const size_t size = std::min(kWriteSize, image.size() - offset);
    const auto result = Send(camera, WriteCommand(&image[offset], size));
    if (result != HandlerResult::Success) {
      VESK_LOG_INFO(console, "XU_PROGRAM_SPI:XU_PROGRAM_SPI_FLASH_SET_START status {}",
                    static_cast<int>(result));
      throw std::runtime_error("Firmware update failed, writing flash update");
    }
    if (static_cast<int>(offset * 100 / image.size()) - progress < 9) continue;
    progress += 10;
    VESK_LOG_INFO(console, "- Progress: {}", progress);
  }
  VESK_LOG_INFO(console, "Firmware write-out completed");
}

}  // namespace

void OV580CaptureDevice::update_firmware(const Bytes& image, std::optional<SemVersion> version) {
  constexpr int kAttempts = 10;
  VESK_LOG_INFO(console, "{} Firmware Update", device_type_);
  firmware::check_ov580_magic(image);
  AnnounceVersion(*camera_, version);
  if (image.size() >= kFlashSize)
    throw std::runtime_error("The supplied firmware is too big to fit on the device");
  TestMemory(*camera_);

  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    VESK_LOG_INFO(console, "Starting Firmware write");
    EraseFlash(*camera_);
    WriteFlash(*camera_, image);
    if (DumpFirmware(image.size()) == image) {
      VESK_LOG_INFO(console, "Firmware verification succeeded");
      reboot();
      return;
    }
    VESK_LOG_INFO(console, "Firmware verification failed! - 5 second backoff");
    Pause(std::chrono::seconds(5));
  }
  VESK_LOG_INFO(console, "Abandoning firmare update!");
  throw std::runtime_error("Firmware update abandoned, retries failed");
}

Bytes OV580CaptureDevice::DumpFirmware(size_t size) {
  Bytes flash(size);
  Block block{};
  for (size_t offset = 0; offset < size; offset += kReadSize) {
    const size_t count = std::min(kReadSize, size - offset);
    RequestRead(block, offset, count);
    auto result = Send(*camera_, block);
    if (result != HandlerResult::Success) {
      VESK_LOG_INFO(console, "XU_PROGRAM_SPI:XU_PROGRAM_SPI_FLASH_READ (set_xu) status {}",
                    static_cast<int>(result));
      throw std::runtime_error("Firmware update failed, verifying flash updatei (set_xu)");
    }
    result = Receive(*camera_, block);
    if (result != HandlerResult::Success) {
      VESK_LOG_INFO(console, "XU_PROGRAM_SPI:XU_PROGRAM_SPI_FLASH_READ (get_xu) status {}",
                    static_cast<int>(result));
      throw std::runtime_error("Firmware update failed, verifying flash updatei (get_xu)");
    }
    // Each group of four bytes arrives in reverse.
    for (size_t i = 0; i < count; ++i) flash[offset + i] = block[8 + (i ^ 3)];
  }
  return flash;
}

}  // namespace vesk::uvc
