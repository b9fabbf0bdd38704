#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <new>
#include <string>
#include <unordered_map>
#include <vector>

namespace vesk {

enum class TensorType : int32_t {
  None = 0,
  UInt8 = 1,
  Int8 = 2,
  UInt16 = 3,
  Int16 = 4,
  Float16 = 5,
  UInt32 = 6,
  Int32 = 7,
  Float32 = 8,
  Float64 = 9,
  UInt64 = 10,
  Int64 = 11,
  Complex64 = 12,
};

/// Bytes per element; 0 for `None` and for codes that are no type.
uint64_t element_size(TensorType type);

/// The enumerator's name, "<unknown>" for codes that are no type.
const char* to_string(TensorType type);

/// A view of one tensor's data, copied freely. It owns nothing: a copy is stale once the tensor behind it is
/// resized or destroyed.
struct Tensor {
  /// Throws when `dims` hold more than 2^31 - 1 elements.
  Tensor(void* data, std::vector<int32_t> dims, TensorType type);

  uint64_t byteSize() const { return static_cast<uint64_t>(count) * element_size; }

  /// Stores `value` in one element, converted to the tensor's type; integers keep the low bits. False when
  /// the element does not exist or the type is none of the integers and not `Float32`.
  bool setValue(uint64_t index, int32_t value) const;

  /// The same for a float: truncated towards zero for integers, where NaN and what the integer cannot hold
  /// becomes its lowest value.
  bool setValue(uint64_t index, float value) const;

  void* data;
  std::vector<int32_t> dims;  ///< Outermost first.
  int64_t count;              ///< Product of `dims`: 1 without any, 0 when it is negative.
  TensorType type;
  uint64_t element_size;
};

/// Aligns to 64 bytes, as engines ask of the buffers they are bound to, and leaves room after the end,
/// because their vector instructions read a little past it.
template <typename T>
struct TensorAllocator {
  using value_type = T;
  static constexpr std::align_val_t kAlignment{64};
  static constexpr size_t kReadAhead = 64;

  TensorAllocator() = default;
  template <typename Other>
  TensorAllocator(const TensorAllocator<Other>&) {}

  T* allocate(size_t n) { return static_cast<T*>(::operator new(n * sizeof(T) + kReadAhead, kAlignment)); }
  void deallocate(T* memory, size_t) { ::operator delete(memory, kAlignment); }

  friend bool operator==(const TensorAllocator&, const TensorAllocator&) { return true; }
  friend bool operator!=(const TensorAllocator&, const TensorAllocator&) { return false; }
};

using TensorStorage = std::vector<uint8_t, TensorAllocator<uint8_t>>;

/// A tensor with its buffer, zeroed at first. Held by shared pointers: the evaluator's map, and each engine
/// that is bound to the buffer.
class OwningTensor {
 public:
  OwningTensor(TensorType type, const std::vector<int32_t>& dims);

  OwningTensor(const OwningTensor&) = delete;
  OwningTensor& operator=(const OwningTensor&) = delete;

  /// Keeps the first bytes and zeroes new ones. The buffer may move, so every copy of the view is stale.
  void resize(const std::vector<int32_t>& dims);

  const Tensor& tensor() const { return tensor_; }
  Tensor copyTensor() const { return tensor_; }

 private:
  TensorStorage storage_;
  Tensor tensor_;
};

/// All tensors of one model by unique identifier (see TensorInfo). Stages that name a tensor alike share its
/// buffer. Owned by the evaluator, used by one thread at a time, destroyed after the model's engines.
using TensorMap = std::unordered_map<std::string, std::shared_ptr<OwningTensor>>;

}  // namespace vesk
