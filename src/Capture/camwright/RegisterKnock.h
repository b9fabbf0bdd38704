#pragma once

#include <cstdint>

/// The words by which the first camera model's command register starts and ends a firmware update. Camera and
/// service must agree on them.
namespace camwright::knock {

constexpr uint32_t kCommandRegister = 40;      // four bytes written, the answer is read at the first
constexpr uint32_t kStartUpdate = 0x55AA3C01;  // the camera answers with kAnswer once it takes firmware words
constexpr uint32_t kRestart = 0x55AA3C02;      // ends the update
constexpr uint8_t kAnswer = 0xA5;

}  // namespace camwright::knock
