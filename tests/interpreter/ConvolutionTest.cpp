/*
 * Holds our AVX2 convolutions and our dense 8-bit convolutions against XNNPACK, which computes the
 * expected result from the same random input. A generator draws a convolution, a binder turns it
 * into something that runs on an input and an output buffer, and the two outputs are compared: bit
 * by bit for plain convolutions and integers, within a tolerance for depthwise ones. The generator
 * owns the weights that a convolution points to, so one case has to be finished before the next is
 * drawn. The last test expects the AVX2 binder to decline convolutions with one unfit property.
 */
#include <gtest/gtest.h>
#include <xmmintrin.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <memory>
#include <random>
#include <utility>
#include <vector>

#include "interpreter/Convolution.h"

namespace tflite {
namespace {

constexpr float kInfinity = std::numeric_limits<float>::infinity();

/// Makes convolutions of every kind that our kernels take. Each is valid until the next.
class RandomConvolutions {
 public:
  Convolution next(bool depthwise) {
    const int inputs = depthwise ? any(8, 40) : any(1, 20);
    const int outputs = depthwise ? inputs : any(8, 50);
    const Size window{any(1, 5), depthwise ? 2 * any(1, 2) + 1 : any(1, 5)};
    const Size stride{any(1, 3), any(1, depthwise ? 2 : 3)};
    const Size dilation{any(1, 3), depthwise ? 1 : any(1, 3)};
    const Sweep sweep{window, stride, dilation, any(0, 1) ? file::Padding::Same : file::Padding::Valid};
    // The widest reach of a window is (5 - 1) * 3 + 1 = 13 pixels, so even without padding an
    // image of 13 by 13 leaves room for one result.
    const Shape image{any(1, 2), any(13, 20), any(13, 30), inputs};
    weights_ = floats(static_cast<size_t>(window.height) * window.width * outputs * (depthwise ? 1 : inputs));
    bias_ = floats(outputs);
    const Groups groups = depthwise ? Groups{static_cast<size_t>(inputs), 1, 1}
                                    : Groups{1, static_cast<size_t>(inputs), static_cast<size_t>(outputs)};
    const Limits limits = any(0, 1) ? Limits{0, 6} : Limits{-kInfinity, kInfinity};
    const float* bias = any(0, 3) ? bias_.data() : nullptr;
    return {image, sweep.over(image, outputs), sweep, groups, limits, weights_.data(), bias, depthwise};
  }

  std::vector<float> floats(size_t count) {
    std::vector<float> numbers(count);
    for (float& number : numbers) number = std::uniform_real_distribution<float>(-1, 1)(random_);
    return numbers;
  }

 private:
  int any(int from, int to) { return std::uniform_int_distribution(from, to)(random_); }

  // Has the default seed, so the draws repeat from run to run and the index that a failed
  // assertion prints leads back to the same case.
  std::mt19937 random_;
  std::vector<float> weights_;
  std::vector<float> bias_;
};

std::vector<float> run(const Bind& bind, const std::vector<float>& image, const Shape& result) {
  std::vector<float> output(elementCount(result));
  bind({{image.data()}, {output.data()}})();
  return output;
}

class Avx2Convolution : public testing::Test {
 protected:
  void SetUp() override {
    if (!__builtin_cpu_supports("avx2") || !__builtin_cpu_supports("fma")) GTEST_SKIP() << "no AVX2";
    initializeXnnpack();
  }

  /// Our result beside XNNPACK's.
  std::pair<std::vector<float>, std::vector<float>> compute(const Convolution& convolution,
                                                            std::vector<float> image) {
    const std::vector<float> ours = run(bindAvx2Convolution(convolution), image, convolution.result);
    image.resize(image.size() + 4);  // XNNPACK reads past the end
    return {ours, run(bindXnnConvolution(convolution), image, convolution.result)};
  }

  RandomConvolutions random;
};

TEST_F(Avx2Convolution, GivesTheBitsOfXnnpack) {
  if (__builtin_cpu_is("znver1")) GTEST_SKIP() << "there XNNPACK sums in another order";
  // The exception flags are left out since ordinary arithmetic raises them, for instance for an
  // inexact result. What remains, such as rounding and the flushing of denormal numbers, has to be
  // the same after the loop.
  const unsigned before = _mm_getcsr() & ~_MM_EXCEPT_MASK;
  for (int i = 0; i < 300; ++i) {
    const Convolution convolution = random.next(false);
    std::vector<float> image = random.floats(elementCount(convolution.image));
    image[i % image.size()] = std::numeric_limits<float>::quiet_NaN();
    if (i % 4 == 0)
      for (float& value : image) value *= 1e-38f;  // some become denormal
    auto [ours, expected] = compute(convolution, image);
    // Our kernels have to give the lower limit where a NaN comes in: 0 with limits 0 and 6,
    // -infinity without limits. Where XNNPACK leaves the NaN, the expectation is set to that
    // limit.
    for (float& value : expected)
      if (std::isnan(value)) value = convolution.limits.low;  // newer versions leave it
    ASSERT_EQ(std::memcmp(ours.data(), expected.data(), ours.size() * sizeof(float)), 0) << i;
  }
  EXPECT_EQ(_mm_getcsr() & ~_MM_EXCEPT_MASK, before) << "denormal numbers are for others to keep";
}

TEST_F(Avx2Convolution, AgreesWithXnnpackChannelByChannel) {
  for (int i = 0; i < 300; ++i) {
    const Convolution convolution = random.next(true);
    const auto [ours, expected] = compute(convolution, random.floats(elementCount(convolution.image)));
    // The tolerance follows the largest number of the whole output, not the one compared: with a
    // largest of 5 it is 5e-6, also for a result near 0, where large terms may have cancelled.
    float largest = 0;
    for (const float value : expected) largest = std::max(largest, std::abs(value));
    for (size_t k = 0; k < ours.size(); ++k) ASSERT_NEAR(ours[k], expected[k], 1e-6f * largest) << i;
  }
}

/// One of 8-bit numbers. What it is made of lives as long.
struct RandomIntegers {
  RandomIntegers(RandomConvolutions& random, bool isSigned) {
    const auto& [image, result, sweep, groups, limits, floats, bias, depthwise] = random.next(false);
    const TfLiteType type = isSigned ? kTfLiteInt8 : kTfLiteUInt8;
    const auto quantization = [&](float scale) {
      return std::make_shared<const Quantization>(Quantization{{scale}, {isSigned ? 0 : 117}});
    };
    input = {type, {}, true, nullptr, quantization(0.03f)};
    factors = {type, {}, true, nullptr, quantization(0.01f)};
    output = {type, {}, true, nullptr, quantization(0.1f)};
    for (int i = 0; i < sweep.window.height * sweep.window.width * image[3] * result[3]; ++i)
      weights.push_back(static_cast<uint8_t>(floats[i] * 127));
    for (int i = 0; i < result[3]; ++i) biases.push_back(i * 1000 - 20000);
    // The result shape is computed anew because the dilation changes it: without padding and at
    // stride 1, 13 columns under a window of 5 dilated by 3 give one column, undilated they give
    // 9.
    Sweep dense = sweep;
    dense.dilation.width = 1;
    // Points into the vectors of this object, so they are filled first and must not grow
    // afterwards. A copy of the object would still point into the vectors of the one it came from.
    convolution = {image, dense.over(image, result[3]), dense, groups, limits, weights.data(), biases.data(),
                   false};
  }
  QuantizedConvolution get() const { return {convolution, input, factors, output}; }

  Value input, factors, output;
  std::vector<uint8_t> weights;
  std::vector<int32_t> biases;
  ConvolutionOf<void, int32_t> convolution;
};

TEST(DenseIntegers, GivesTheBitsOfXnnpack) {
  initializeXnnpack();
  std::vector<Instructions> all;
  if (__builtin_cpu_supports("avx2")) all.push_back(Instructions::Avx2);
  if (__builtin_cpu_supports("avx512vnni")) all.push_back(Instructions::Avx512Vnni);
  if (all.empty()) GTEST_SKIP() << "no AVX2";
  RandomConvolutions random;
  for (int i = 0; i < 300; ++i) {
    const RandomIntegers numbers(random, i % 2 == 0);
    std::vector<uint8_t> image(elementCount(numbers.convolution.image) + 16);  // XNNPACK reads past the end
    for (size_t k = 0; k < image.size(); ++k) image[k] = static_cast<uint8_t>(k * k + i);
    const auto run = [&](const Bind& bind) {
      std::vector<uint8_t> result(elementCount(numbers.convolution.result));
      bind({{image.data()}, {result.data()}})();
      return result;
    };
    const std::vector<uint8_t> expected = run(bindXnnIntegers(numbers.get()));
    for (const Instructions instructions : all)
      ASSERT_EQ(run(bindDenseIntegers(numbers.get(), instructions)), expected) << i;
  }
}

TEST_F(Avx2Convolution, LeavesOtherKindsToXnnpack) {
  // Starts from a convolution that the kernels take and changes one thing, so a refusal can be put
  // down to that. The convolution is bound but not run, so its weights need not fit the change.
  const auto decline = [&](bool depthwise, auto change) {
    Convolution convolution = random.next(depthwise);
    change(convolution);
    EXPECT_FALSE(bindAvx2Convolution(convolution));
  };
  decline(false, [](Convolution& dense) { dense.result[3] = 7; });
  decline(false, [](Convolution& dense) { dense.groups.count = 2; });
  decline(false, [](Convolution& dense) { dense.sweep.window.width = 1 << 25; });
  decline(true, [](Convolution& depthwise) { depthwise.groups.outputs = 2; });
  decline(true, [](Convolution& depthwise) { depthwise.sweep.window.width = 4; });
  decline(true, [](Convolution& depthwise) { depthwise.sweep.stride.width = 3; });
  decline(true, [](Convolution& depthwise) { depthwise.sweep.dilation.width = 2; });
}

}  // namespace
}  // namespace tflite
