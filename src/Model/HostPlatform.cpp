#include "Model/HostPlatform.h"

#include "platform/Environment.h"

namespace vesk {
namespace {

std::vector<std::string> readEngineNames() {
  std::vector<std::string> names;
  if (!platform::EnvironmentVariable("VESK_NO_TFLITE")) names.push_back("tflite");
  if (!platform::EnvironmentVariable("VESK_NO_AOT")) names.push_back("aot");
  return names;
}

const std::vector<std::string> kEngineNames = readEngineNames();

std::vector<std::string> hostCpuExtensions() {
  // Also tells whether the operating system keeps the registers.
  return __builtin_cpu_supports("avx") ? std::vector<std::string>{"avx"} : std::vector<std::string>();
}

}  // namespace

const std::vector<std::string>& availableEngineNames() { return kEngineNames; }

HostPlatform HostPlatform::Current() {
  return {"Linux", __VERSION__, "x86_64", hostCpuExtensions(), availableEngineNames()};
}

}  // namespace vesk
