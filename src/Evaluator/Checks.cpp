#include "Evaluator/Checks.h"

#include <fstream>
#include <stdexcept>

#include "log/Log.h"
#include "platform/Environment.h"
#include "utility/Json.h"

namespace vesk {

float* floatsOf(const std::shared_ptr<OwningTensor>& tensor, int64_t count) {
  if (!tensor || tensor->tensor().type != TensorType::Float32 || tensor->tensor().count < count)
    return nullptr;
  return static_cast<float*>(tensor->tensor().data);
}

Value readUserFile(const std::filesystem::path& file, const char* failure) {
  std::ifstream stream(file);
  if (!stream || std::filesystem::is_directory(file)) {
    VESK_LOG_ERROR(console, "{}", failure);
    throw std::runtime_error(failure);
  }
  return ReadJsonFile(std::move(stream));
}

void throwForDevelopers() {
  if (platform::EnvironmentVariable("OSTREL_DEV")) throw std::runtime_error("Tracking pipeline failure");
}

}  // namespace vesk
