#include "Execution/Tensor.h"

#include <algorithm>
#include <limits>
#include <stdexcept>
#include <utility>

namespace vesk {
namespace {

int64_t elementCount(const std::vector<int32_t>& dims) {
  if (std::find(dims.begin(), dims.end(), 0) != dims.end()) return 0;

  int64_t count = 1;
  for (const int32_t dim : dims) {
    count *= dim;
    if (count > std::numeric_limits<int32_t>::max() || count < std::numeric_limits<int32_t>::min())
      throw std::length_error("A tensor cannot hold more than 2147483647 elements");
  }
  return std::max<int64_t>(count, 0);
}

template <typename Integer>
Integer truncate(float value) {
  constexpr auto lowest = std::numeric_limits<Integer>::min();
  constexpr auto limit = -static_cast<float>(lowest);
  return value >= -limit && value < limit ? static_cast<Integer>(value) : lowest;
}

uint64_t truncateUnsigned(float value) {
  constexpr float kTwoTo63 = 9223372036854775808.0f;
  return value >= kTwoTo63 && value < 2 * kTwoTo63 ? static_cast<uint64_t>(value)
                                                   : static_cast<uint64_t>(truncate<int64_t>(value));
}

template <typename Stored>
bool store(const Tensor& tensor, uint64_t index, Stored value) {
  static_cast<Stored*>(tensor.data)[index] = value;
  return true;
}

bool hasElement(const Tensor& tensor, uint64_t index) {
  return tensor.data && index < static_cast<uint64_t>(tensor.count);
}

}  // namespace

uint64_t element_size(TensorType type) {
  switch (type) {
    case TensorType::UInt8:
    case TensorType::Int8:
      return 1;
    case TensorType::UInt16:
    case TensorType::Int16:
    case TensorType::Float16:
      return 2;
    case TensorType::UInt32:
    case TensorType::Int32:
    case TensorType::Float32:
      return 4;
    case TensorType::Float64:
    case TensorType::UInt64:
    case TensorType::Int64:
    case TensorType::Complex64:
      return 8;
    case TensorType::None:
      break;
  }
  return 0;
}

const char* to_string(TensorType type) {
  switch (type) {
    case TensorType::None:
      return "None";
    case TensorType::UInt8:
      return "UInt8";
    case TensorType::Int8:
      return "Int8";
    case TensorType::UInt16:
      return "UInt16";
    case TensorType::Int16:
      return "Int16";
    case TensorType::Float16:
      return "Float16";
    case TensorType::UInt32:
      return "UInt32";
    case TensorType::Int32:
      return "Int32";
    case TensorType::Float32:
      return "Float32";
    case TensorType::Float64:
      return "Float64";
    case TensorType::UInt64:
      return "UInt64";
    case TensorType::Int64:
      return "Int64";
    case TensorType::Complex64:
      return "Complex64";
  }
  return "<unknown>";
}

Tensor::Tensor(void* data, std::vector<int32_t> dims, TensorType type)
    : data(data),
      dims(std::move(dims)),
      count(elementCount(this->dims)),
      type(type),
      element_size(vesk::element_size(type)) {}

bool Tensor::setValue(uint64_t index, int32_t value) const {
  if (!hasElement(*this, index)) return false;
  switch (type) {
    case TensorType::UInt8:
    case TensorType::Int8:
      return store(*this, index, static_cast<uint8_t>(value));
    case TensorType::UInt16:
    case TensorType::Int16:
      return store(*this, index, static_cast<uint16_t>(value));
    case TensorType::UInt32:
    case TensorType::Int32:
      return store(*this, index, value);
    case TensorType::UInt64:
    case TensorType::Int64:
      return store(*this, index, static_cast<int64_t>(value));
    case TensorType::Float32:
      return store(*this, index, static_cast<float>(value));
    default:
      return false;
  }
}

bool Tensor::setValue(uint64_t index, float value) const {
  if (!hasElement(*this, index)) return false;
  switch (type) {
    case TensorType::Float32:
      return store(*this, index, value);
    case TensorType::Int64:
      return store(*this, index, truncate<int64_t>(value));
    case TensorType::UInt64:
      return store(*this, index, truncateUnsigned(value));
    case TensorType::UInt32:
      return store(*this, index, static_cast<uint32_t>(truncate<int64_t>(value)));
    default:
      return setValue(index, truncate<int32_t>(value));
  }
}

OwningTensor::OwningTensor(TensorType type, const std::vector<int32_t>& dims) : tensor_(nullptr, {0}, type) {
  resize(dims);
}

void OwningTensor::resize(const std::vector<int32_t>& dims) {
  Tensor resized(nullptr, dims, tensor_.type);
  storage_.resize(resized.byteSize());
  resized.data = storage_.data();
  tensor_ = std::move(resized);
}

}  // namespace vesk
