#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

#include "Execution/Tensor.h"

namespace vesk {
namespace {

TEST(Tensor, CountsElementsAndBytes) {
  struct Case {
    TensorType type;
    std::vector<int32_t> dims;
    int64_t count;
    uint64_t bytes;
  };
  for (const auto& [type, dims, count, bytes] : {
           Case{TensorType::Float64, {2, 3}, 6, 48},
           Case{TensorType::UInt8, {}, 1, 1},
           Case{TensorType::Float32, {65536, 65536, 0}, 0, 0},
           Case{TensorType::Float32, {2, -3}, 0, 0},
           Case{static_cast<TensorType>(99), {5}, 5, 0},
       }) {
    const OwningTensor tensor(type, dims);
    EXPECT_EQ(tensor.tensor().count, count);
    EXPECT_EQ(tensor.tensor().byteSize(), bytes);
  }
  EXPECT_THROW(OwningTensor(TensorType::UInt8, {65536, 65536}), std::length_error);
}

TEST(Tensor, ResizingKeepsTheFirstBytesAndZeroesNewOnes) {
  OwningTensor tensor(TensorType::Float32, {4});
  std::memset(tensor.tensor().data, 0xff, 16);
  tensor.resize({2});
  tensor.resize({4});
  const auto* bytes = static_cast<const uint8_t*>(tensor.tensor().data);
  EXPECT_EQ(std::vector<uint8_t>(bytes, bytes + 16),
            (std::vector<uint8_t>{255, 255, 255, 255, 255, 255, 255, 255, 0, 0, 0, 0, 0, 0, 0, 0}));
  tensor.resize({1000});
  EXPECT_EQ(reinterpret_cast<uintptr_t>(tensor.tensor().data) % 64, 0u);
}

TEST(Tensor, StoresValuesInItsOwnType) {
  const auto stored = [](TensorType type, auto value) {
    const OwningTensor tensor(type, {1});
    int64_t bits = 0;
    if (!tensor.tensor().setValue(0, value)) return int64_t{-12345};
    std::memcpy(&bits, tensor.tensor().data, tensor.tensor().byteSize());
    return bits;
  };
  EXPECT_EQ(stored(TensorType::Int32, 2.9f), 2);
  EXPECT_EQ(stored(TensorType::UInt8, 300.0f), 44);
  EXPECT_EQ(stored(TensorType::Int32, NAN), 0x80000000);
  EXPECT_EQ(stored(TensorType::UInt64, 1.5e19f), static_cast<int64_t>(static_cast<uint64_t>(1.5e19f)));
  EXPECT_EQ(stored(TensorType::Int64, -7), -7);
  EXPECT_EQ(stored(TensorType::Float32, 1), 0x3f800000);
  EXPECT_EQ(stored(TensorType::Float64, 1.0f), -12345);
  EXPECT_FALSE(OwningTensor(TensorType::Int32, {1}).tensor().setValue(1, 5));
}

}  // namespace
}  // namespace vesk
