#include "Evaluator/TensorDumper.h"

#include <fmt/format.h>

#include <algorithm>
#include <stdexcept>

namespace vesk {

void TensorDumper::dump_tensor(const Tensor& tensor, const TensorInfo& info) {
  std::string description = info.class_ + "-" + info.format;
  std::replace(description.begin(), description.end(), '/',
               '_');  // a model must not choose the folder
  const std::string name = prefix_ + "-" + description + ".dat";

  std::ofstream& stream = streams_[name];
  if (!stream.is_open()) stream.open(name, std::ios::binary);
  if (!stream.is_open()) throw std::runtime_error("Unable to open " + name + " for writing.");
  stream.write(static_cast<const char*>(tensor.data), static_cast<std::streamsize>(tensor.byteSize()));
  stream.flush();  // a full disk shows now
  if (!stream)
    throw std::runtime_error(fmt::format("Failed to write {} bytes to file: {}", tensor.byteSize(), name));
}

}  // namespace vesk
