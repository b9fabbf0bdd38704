/*
 * Gathers descriptions of the system and processor from os-release, `uname` and the CPUID
 * instruction.
 */
#include "platform/Machine.h"

#include <cpuid.h>
#include <sys/utsname.h>

#include <cstring>
#include <fstream>

namespace vesk::platform {
namespace {

/// The text in the registers of these leaves, in this order; empty when the processor lacks one.
std::string readLeaves(unsigned first, unsigned last) {
  std::string text;
  for (unsigned leaf = first; leaf <= last; ++leaf) {
    unsigned registers[4];
    if (!__get_cpuid(leaf, &registers[0], &registers[1], &registers[2], &registers[3])) return {};
    // Each leaf adds 16 bytes in the order eax, ebx, ecx, edx.
    text.append(reinterpret_cast<const char*>(registers), sizeof registers);
  }
  return text;
}

}  // namespace

std::string PlatformName() { return "Linux"; }

std::string OsVersionName() {
  std::ifstream file("/etc/os-release");
  const std::string key = "PRETTY_NAME=\"";
  // The value runs to the last quote of the line: for PRETTY_NAME="Debian 12" the key has 13
  // characters and the quote is at 22, which leaves 9.
  for (std::string line; std::getline(file, line);)
    if (line.compare(0, key.size(), key) == 0) return line.substr(key.size(), line.rfind('"') - key.size());
  return "Unknown";
}

std::string KernelVersion() {
  utsname names{};
  return ::uname(&names) == 0 ? names.release : "";
}

std::string CpuManufacturer() {
  const std::string registers = readLeaves(0, 0);
  if (registers.empty()) return "Unknown";
  // The vendor's text is spread over ebx, edx and ecx, in that order, hence the offsets 4, 12 and
  // 8: "Genu", "ineI", "ntel".
  const std::string vendor = registers.substr(4, 4) + registers.substr(12, 4) + registers.substr(8, 4);
  if (vendor == "GenuineIntel") return "Intel";
  return vendor == "AuthenticAMD" ? "AMD" : vendor;
}

std::string CpuModel() {
  // Three leaves make 48 bytes, which may be padded with zeros.
  const std::string name = readLeaves(0x80000002, 0x80000004);
  const std::string model = name.c_str();  // up to the first zero
  return model.empty() ? "Unknown" : model;
}

}  // namespace vesk::platform
