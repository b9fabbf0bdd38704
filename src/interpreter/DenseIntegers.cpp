/*
 * Computes dense convolutions of 8-bit numbers in integers, with kernels for AVX2 and AVX-512
 * VNNI. Binding packs weights, biases and factors into parts of one or two vectors of outputs. A
 * run then widens image rows into a ring of 16-bit rows, points at those under the window and cuts
 * each row of the result into tiles, which a kernel computes part by part. The packed layer is
 * shared and constant, while each bound step has a ring of its own, because a run writes to it.
 */
#include <immintrin.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <iterator>
#include <memory>
#include <type_traits>
#include <vector>

#include "interpreter/Convolution.h"

// GCC 12 warns of its own header.
#pragma GCC diagnostic ignored "-Wuninitialized"

/// Dense convolutions of 8-bit numbers.
///
/// The rows of the image become 16-bit numbers around zero as they are needed, border included. The processor
/// then multiplies two neighbouring ones with their weights and adds both to a sum in one step. As in
/// Avx2Convolution.cpp, the sums of a tile stay in registers, and functions are compiled for their processor
/// one by one.
namespace tflite {
namespace {

struct Layer;
struct Part;

/// Computes a tile: a few neighbouring pixels by the outputs of a part. `rows` are those under the window,
/// from its first pixel on.
using Kernel = void (*)(const Layer& layer, const Part& part, const int16_t* const* rows, uint8_t* result);

/// What a processor can do.
struct Machine {
  int lanes;             ///< Sums in a vector.
  const Kernel* narrow;  ///< For tiles of 1, 2, ... pixels by one vector.
  const Kernel* wide;    ///< The same by two vectors.
};

// With two vectors this makes 12 sums, which leaves 4 of AVX2's 16 registers for numbers and
// products. The kernel tables need an entry for each size up to this one, and the unrolling by 12
// follows from it.
constexpr int kMostPixels = 6;

/// Neighbouring outputs, as many as one or two vectors hold.
struct Part {
  int first;
  // May be less than the lanes in the last part. Kernels compute the spare lanes too but do not
  // store them.
  int count;
  // Indexed by the pixels of a tile less one.
  const Kernel* kernels;
  // Kernels read this and the next two lists with aligned loads, so with AVX-512 their storage
  // must start at a multiple of 64 bytes.
  LargeVector<int32_t> biases;
  LargeVector<float> factors;
  LargeVector<int32_t> weights;  ///< Pairs of 16 bits.
};

struct Layer {
  int rows;             ///< Of the window.
  int pairs;            ///< Of numbers in each of them.
  // Counted in 16-bit numbers, not in bytes or pixels.
  ptrdiff_t pixelStep;  ///< From one window to the next.
  // Of the whole layer, not of a part: the distance in bytes from one pixel of the result to the
  // next.
  ptrdiff_t outputs;
  Requantization requantization;
};

// Copying bytes allows any address and breaks no aliasing rule. On x86 the first number lands in
// the low 16 bits, where pack also puts its weight.
inline int32_t pairAt(const int16_t* numbers) {
  int32_t pair;
  std::memcpy(&pair, numbers, sizeof(pair));
  return pair;
}

[[gnu::target("avx2")]] inline __m256i load256(const int32_t* numbers) {
  return _mm256_load_si256(reinterpret_cast<const __m256i*>(numbers));
}

// Sum i belongs to pixel i / Vectors and vector i % Vectors: with two vectors, sum 5 is the second
// vector of the third pixel. All pixels of the tile share the weights, which are read straight
// through, so the loops must keep the order in which pack wrote them.
template <int Vectors, int Pixels>
[[gnu::target("avx512f,avx512bw,avx512vl,avx512vnni")]] void multiplyVnni(const Layer& layer,
                                                                          const Part& part,
                                                                          const int16_t* const* rows,
                                                                          uint8_t* result) {
  constexpr int kLanes = 16;
  const int32_t* weights = part.weights.data();
  __v16si sums[Pixels * Vectors];  // as __m512i, GCC 12 would copy them in every round
#pragma GCC unroll 12
  for (int i = 0; i < Pixels * Vectors; ++i)
    sums[i] = (__v16si)_mm512_load_si512(part.biases.data() + i % Vectors * kLanes);

  for (int row = 0; row < layer.rows; ++row) {
    const int16_t* from = rows[row];
    for (int pair = 0; pair < layer.pairs; ++pair, from += 2, weights += Vectors * kLanes) {
#pragma GCC unroll 12
      for (int i = 0; i < Pixels * Vectors; ++i) {
        const int32_t numbers = pairAt(from + i / Vectors * layer.pixelStep);
        // One instruction multiplies both 16-bit halves of each lane and adds the two products to
        // its 32-bit sum.
        sums[i] = (__v16si)_mm512_dpwssd_epi32((__m512i)sums[i], _mm512_set1_epi32(numbers),
                                               _mm512_load_si512(weights + i % Vectors * kLanes));
      }
    }
  }
  // The limit is applied before the zero point is added, so it is lowered by that: 127 with a zero
  // point of -128 gives 255. It must come before the conversion to integers, which turns a float
  // that is too large into the lowest integer.
  const __m512 highest =
      _mm512_set1_ps(static_cast<float>(layer.requantization.high - layer.requantization.zeroPoint));
#pragma GCC unroll 12
  for (int i = 0; i < Pixels * Vectors; ++i) {
    const int lane = i % Vectors * kLanes;
    const __m512 real =
        _mm512_mul_ps(_mm512_cvtepi32_ps((__m512i)sums[i]), _mm512_load_ps(part.factors.data() + lane));
    // Rounds to the nearest integer, and halves to the even one in the processor's default mode.
    const __m512i rounded = _mm512_add_epi32(_mm512_cvtps_epi32(_mm512_min_ps(real, highest)),
                                             _mm512_set1_epi32(layer.requantization.zeroPoint));
    const int left = std::min(part.count - lane, kLanes);
    // The mask stores only the outputs of this part: with 5 left it is 31, five ones. The bytes
    // after them belong to the next pixel or lie past the end of the result. Narrowing keeps the
    // low byte, which serves signed and unsigned results alike.
    _mm512_mask_cvtepi32_storeu_epi8(result + i / Vectors * layer.outputs + lane,
                                     static_cast<__mmask16>((1 << left) - 1),
                                     _mm512_max_epi32(rounded, _mm512_set1_epi32(layer.requantization.low)));
  }
}

// The same layout and steps as in multiplyVnni, with 8 lanes and with separate instructions for
// multiplying and adding.
template <int Vectors, int Pixels>
[[gnu::target("avx2")]] void multiplyAvx2(const Layer& layer, const Part& part, const int16_t* const* rows,
                                          uint8_t* result) {
  constexpr int kLanes = 8;
  const int32_t* weights = part.weights.data();
  __m256i sums[Pixels * Vectors];
#pragma GCC unroll 12
  for (int i = 0; i < Pixels * Vectors; ++i) sums[i] = load256(part.biases.data() + i % Vectors * kLanes);

  for (int row = 0; row < layer.rows; ++row) {
    const int16_t* from = rows[row];
    for (int pair = 0; pair < layer.pairs; ++pair, from += 2, weights += Vectors * kLanes) {
#pragma GCC unroll 12
      for (int i = 0; i < Pixels * Vectors; ++i) {
        const __m256i numbers = _mm256_set1_epi32(pairAt(from + i / Vectors * layer.pixelStep));
        // The numbers and weights lie within 255 of zero, so two products add up to at most 2 *
        // 255 * 255 = 130050, far within 32 bits.
        const __m256i products = _mm256_madd_epi16(numbers, load256(weights + i % Vectors * kLanes));
        sums[i] = _mm256_add_epi32(sums[i], products);
      }
    }
  }
  const __m256 highest =
      _mm256_set1_ps(static_cast<float>(layer.requantization.high - layer.requantization.zeroPoint));
#pragma GCC unroll 12
  for (int i = 0; i < Pixels * Vectors; ++i) {
    const int lane = i % Vectors * kLanes;
    const __m256 real =
        _mm256_mul_ps(_mm256_cvtepi32_ps(sums[i]), _mm256_load_ps(part.factors.data() + lane));
    const __m256i rounded = _mm256_add_epi32(_mm256_cvtps_epi32(_mm256_min_ps(real, highest)),
                                             _mm256_set1_epi32(layer.requantization.zeroPoint));
    const __m256i numbers = _mm256_max_epi32(rounded, _mm256_set1_epi32(layer.requantization.low));
    const __m128i words =
        _mm_packs_epi32(_mm256_castsi256_si128(numbers), _mm256_extracti128_si256(numbers, 1));
    // Packing to unsigned bytes would turn negative words into 0, so only their low byte is kept
    // first: -3 becomes 253, which is the same byte as -3 in int8_t. The upper eight bytes come
    // from the unmasked words and are dropped.
    const int64_t bytes =
        _mm_cvtsi128_si64(_mm_packus_epi16(_mm_and_si128(words, _mm_set1_epi16(255)), words));
    uint8_t* to = result + i / Vectors * layer.outputs + lane;
    // A partial vector copies only its own outputs, so as not to write over the next pixel or past
    // the end.
    if (part.count - lane >= kLanes)
      std::memcpy(to, &bytes, kLanes);
    else
      std::memcpy(to, &bytes, part.count - lane);
  }
}

// Entry p - 1 is the kernel for p pixels.
template <int Vectors>
constexpr Kernel kVnni[] = {multiplyVnni<Vectors, 1>, multiplyVnni<Vectors, 2>, multiplyVnni<Vectors, 3>,
                            multiplyVnni<Vectors, 4>, multiplyVnni<Vectors, 5>, multiplyVnni<Vectors, 6>};
template <int Vectors>
constexpr Kernel kAvx2[] = {multiplyAvx2<Vectors, 1>, multiplyAvx2<Vectors, 2>, multiplyAvx2<Vectors, 3>,
                            multiplyAvx2<Vectors, 4>, multiplyAvx2<Vectors, 5>, multiplyAvx2<Vectors, 6>};

// The lanes here must equal kLanes of the kernels, since pack lays out the weights by them.
constexpr Machine kAvx2Machine{8, kAvx2<1>, kAvx2<2>};
constexpr Machine kVnniMachine{16, kVnni<1>, kVnni<2>};

/// A weight less its zero point.
int weight(const QuantizedConvolution& quantized, size_t index) {
  // Signed weights are taken as they are, since TensorFlow Lite fixes their zero point at 0.
  // Unsigned ones share one zero point and may end up anywhere from -255 to 255, which is why they
  // are packed in 16 bits.
  const void* weights = quantized.convolution.weights;
  return quantized.factors.type == kTfLiteInt8
             ? static_cast<const int8_t*>(weights)[index]
             : static_cast<const uint8_t*>(weights)[index] - quantized.factors.quantization->zeroPoints[0];
}

// Reorders the weights from one output after another to the order in which a kernel reads them: by
// row of the window, then by pair, then by lane.
Part pack(const QuantizedConvolution& quantized, const Requantization& requantization, const Machine& machine,
          int first, int vectors) {
  const auto& convolution = quantized.convolution;
  const Size& window = convolution.sweep.window;
  const int length = window.width * convolution.image[3];
  // An odd length leaves the last pair half empty: 3 pixels of 3 channels are 9 numbers in 5
  // pairs. The missing weight stays zero, so the number that a kernel reads beyond the window adds
  // nothing.
  const int pairs = (length + 1) / 2;
  const int lanes = vectors * machine.lanes;
  Part part{first,
            std::min(lanes, convolution.result[3] - first),
            vectors == 1 ? machine.narrow : machine.wide,
            LargeVector<int32_t>(lanes),
            LargeVector<float>(lanes),
            LargeVector<int32_t>(static_cast<size_t>(window.height) * pairs * lanes)};
  for (int i = 0; i < part.count; ++i) {
    const int output = first + i;
    part.biases[i] = convolution.bias ? convolution.bias[output] : 0;
    part.factors[i] = requantization.factors[output];
    for (int row = 0; row < window.height; ++row)
      for (int k = 0; k < length; ++k) {
        // Without the cast to 16 unsigned bits, the sign of a negative weight would spill into the
        // other half of its pair.
        const auto number = static_cast<uint16_t>(
            weight(quantized, (static_cast<size_t>(output) * window.height + row) * length + k));
        // Number k = 5 goes to the upper half of pair 2. As halves are merged by OR, the list must
        // start as zeros.
        part.weights[(static_cast<size_t>(row) * pairs + k / 2) * lanes + i] |= number << k % 2 * 16;
      }
  }
  return part;
}

/// Makes 16-bit numbers around zero of 8-bit ones.
template <typename Integer>
[[gnu::target("avx2")]] void widen(const Integer* from, size_t count, int zeroPoint, int16_t* to) {
  constexpr size_t kAtOnce = 16;
  const __m256i zero = _mm256_set1_epi16(static_cast<int16_t>(zeroPoint));
  size_t i = 0;
  for (; i + kAtOnce <= count; i += kAtOnce) {
    const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(from + i));
    // Signed bytes are extended by their sign and unsigned ones by zeros.
    const __m256i wide =
        std::is_signed_v<Integer> ? _mm256_cvtepi8_epi16(bytes) : _mm256_cvtepu8_epi16(bytes);
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(to + i), _mm256_sub_epi16(wide, zero));
  }
  // The last numbers, fewer than 16, go one by one, so that nothing is read or written past the
  // end.
  for (; i < count; ++i) to[i] = static_cast<int16_t>(from[i] - zeroPoint);
}

// Holds a packed layer, which does not change after construction. What a run alters is in Rows, so
// runs with different Rows can share one object.
class DenseIntegers {
 public:
  DenseIntegers(const QuantizedConvolution& quantized, const Machine& machine)
      : image_(quantized.convolution.image),
        result_(quantized.convolution.result),
        sweep_(quantized.convolution.sweep),
        zeroPoint_(quantized.input.quantization->zeroPoints[0]),
        isSigned_(quantized.input.type == kTfLiteInt8),
        layer_{sweep_.window.height, (sweep_.window.width * image_[3] + 1) / 2,
               sweep_.stride.width * ptrdiff_t{image_[3]}, result_[3], requantizationOf(quantized)} {
    // Takes two vectors of outputs at a time, and a single one when no more than that is left.
    // With 16 lanes, 40 outputs make a wide part of 32 and a narrow one of 8.
    for (int done = 0; done < result_[3]; done += 2 * machine.lanes)
      parts_.push_back(
          pack(quantized, layer_.requantization, machine, done, result_[3] - done > machine.lanes ? 2 : 1));
    const Border border = sweep_.border(image_);
    top_ = static_cast<int>(border.top);
    left_ = static_cast<int>(border.left);
    // A window of 3 rows with a dilation of 2 spans 5 rows. The ring has a slot for each of them,
    // including those that the window skips.
    height_ = (sweep_.window.height - 1) * sweep_.dilation.height + 1;
    // Must hold both what the last window reaches and all of the image, because widenRow writes
    // whole rows. For 4 results with a stride of 2 and a window of 3, the windows reach 3 * 2 + 3
    // = 9 pixels, but an image 10 wide needs 10.
    width_ = std::max((result_[2] - 1) * sweep_.stride.width + sweep_.window.width, left_ + image_[2]);
  }

  /// The rows under a window, one after the other and then from the first again.
  struct Rows {
    LargeVector<int16_t> numbers;
    std::vector<const int16_t*> pointers;  ///< Where each row of the window goes on.
  };
  Rows makeRows() const {
    // The extra number is for an odd window at the end of the last row, where a kernel reads a
    // whole pair.
    return {LargeVector<int16_t>(static_cast<size_t>(height_) * width_ * image_[3] + 1),
            std::vector<const int16_t*>(sweep_.window.height)};
  }

  void run(const uint8_t* image, Rows& rows, uint8_t* result) const {
    const size_t rowSize = static_cast<size_t>(width_) * image_[3];
    for (int i = 0; i < image_[0]; ++i, image += elementCount(image_) / image_[0]) {
      // The ring still holds rows of the previous image, so each image starts anew.
      int done = 0;
      for (int row = 0; row < result_[1]; ++row) {
        const int first = row * sweep_.stride.height;
        // Widens only rows that the ring lacks. With a height of 3 and a stride of 1, the first
        // result row needs rows 0 to 2 and the next one only row 3, which replaces row 0. A stride
        // beyond the height skips the rows between windows. Rows are counted from the top of the
        // border, hence the subtraction of top_.
        for (done = std::max(done, first); done < first + height_; ++done)
          widenRow(image, done - top_, &rows.numbers[done % height_ * rowSize]);
        // The window may wrap around the ring: with a height of 3 and no dilation, the window from
        // row 1 uses slots 1, 2 and 0. The pointers are set again for each result row because
        // computeRow moves them.
        for (int k = 0; k < sweep_.window.height; ++k)
          rows.pointers[k] = &rows.numbers[(first + k * sweep_.dilation.height) % height_ * rowSize];
        computeRow(rows.pointers, result);
        result += result_[2] * layer_.outputs;
      }
    }
  }

 private:
  void widenRow(const uint8_t* image, int row, int16_t* to) const {
    const size_t count = static_cast<size_t>(image_[2]) * image_[3];
    if (row < 0 || row >= image_[1]) {
      // Widened numbers have lost their zero point, so 0 is the real zero that a border stands
      // for.
      std::fill_n(to, static_cast<size_t>(width_) * image_[3], int16_t{0});
      return;
    }
    const uint8_t* from = image + row * count;
    // Only the pixels are written. The borders at both sides must hold zeros from the start, and
    // they keep them because nothing else writes there.
    to += static_cast<size_t>(left_) * image_[3];
    if (isSigned_)
      widen(reinterpret_cast<const int8_t*>(from), count, zeroPoint_, to);
    else
      widen(from, count, zeroPoint_, to);
  }

  /// In tiles of nearly equal size.
  void computeRow(std::vector<const int16_t*>& rows, uint8_t* result) const {
    // For 13 pixels this gives 3 tiles of 5, 4 and 4, rather than 6, 6 and a slow single one.
    // There are never more tiles than pixels, so each has at least one.
    const int tiles = (result_[2] + kMostPixels - 1) / kMostPixels;
    for (int tile = 0; tile < tiles; ++tile) {
      const int count = result_[2] / tiles + (tile < result_[2] % tiles ? 1 : 0);
      for (const Part& part : parts_) part.kernels[count - 1](layer_, part, rows.data(), result + part.first);
      // The pointers move on only after all parts have read the same pixels.
      for (const int16_t*& row : rows) row += count * layer_.pixelStep;
      result += count * layer_.outputs;
    }
  }

  // Members are initialised in this order, and layer_ is made from the three shapes before it, so
  // it must stay behind them.
  Shape image_;
  Shape result_;
  Sweep sweep_;
  int zeroPoint_;
  bool isSigned_;
  Layer layer_;
  std::vector<Part> parts_;
  int top_;     ///< Of the border.
  int left_;    ///< The same.
  int height_;  ///< From the first row under a window to the last.
  int width_;   ///< Of a row with its border.
};

/// With few pixels, weights are read more often than multiplied, and XNNPACK's are half as large.
bool isDense(const QuantizedConvolution& quantized) {
  const auto& [image, result, sweep, groups, limits, weights, bias, depthwise] = quantized.convolution;
  constexpr double kMostNumbers = 1 << 24;  // that are worth keeping in rows
  // Computed in double, as the products could overflow an int.
  const double rows = (sweep.window.height - 1.0) * sweep.dilation.height + 1;
  const double columns = static_cast<double>(image[2]) + sweep.stride.width + sweep.window.width;
  // The numbers under a row of the window must be neighbours to be read in pairs, so dilation is
  // allowed between rows but not within them.
  return !depthwise && groups.count == 1 && sweep.dilation.width == 1 &&
         int64_t{result[1]} * result[2] >= kMostPixels && rows * columns * image[3] < kMostNumbers;
}

}  // namespace

Bind bindDenseIntegers(const QuantizedConvolution& quantized, Instructions instructions) {
  if (!isDense(quantized)) return nullptr;
  const Machine& machine = instructions == Instructions::Avx2 ? kAvx2Machine : kVnniMachine;
  // Weights and biases are packed here, so the returned function needs neither them nor
  // `quantized` any more.
  const auto shared = std::make_shared<const DenseIntegers>(quantized, machine);
  return [shared](const Operands& at) -> Task {
    // The ring is made once for each binding and used again by each run of its task, so one task
    // must not run twice at the same time.
    const auto rows = std::make_shared<DenseIntegers::Rows>(shared->makeRows());
    // Signed operands pass as unsigned bytes too; widenRow casts them back.
    return [shared, rows, from = at.input<uint8_t>(0), to = at.result<uint8_t>()] {
      shared->run(from, *rows, to);
    };
  };
}

}  // namespace tflite
