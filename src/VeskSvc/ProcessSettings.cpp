#include "VeskSvc/ProcessSettings.h"

#include <array>
#include <cerrno>
#include <cstring>
#include <fstream>
#include <stdexcept>
#include <utility>

#include "log/Log.h"
#include "platform/Process.h"
#include "utility/Json.h"

namespace vesk {

ProcessSettings ReadProcessSettings(const std::string& path) {
  std::ifstream file(path);
  if (!file) throw std::runtime_error("File " + path + " does not exist.");
  const Value config = ReadJsonFile(std::move(file));
  const Value* own = config.find("vesk_service_config");
  if (!own || !own->is<Value::Hash>()) throw std::runtime_error("File " + path + ": Value is not a hash");
  return {own->getOr("process_niceness", 0), own->getOr("cpu_affinity_mask", 0)};
}

void Apply(const ProcessSettings& settings) {
  if (settings.cpu_affinity_mask != 0 && !platform::SetAffinity(settings.cpu_affinity_mask))
    VESK_LOG_WARN(console, "The service may run on every processor: {}", std::strerror(errno));

  constexpr std::array kNiceness{19, 10, 0, -5, -10, -15};
  const int priority = settings.process_niceness;
  if (priority < 1 || priority > static_cast<int>(kNiceness.size())) return;
  if (!platform::SetNiceness(kNiceness[static_cast<size_t>(priority) - 1]))
    VESK_LOG_INFO(console, "The service runs at normal priority: {}", std::strerror(errno));
}

}  // namespace vesk
