#include <immintrin.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <memory>
#include <vector>

#include "interpreter/Convolution.h"

/// Convolutions with AVX2 and FMA.
///
/// The result is computed in tiles, a few neighbouring pixels by a part of their channels, whose sums stay in
/// registers. The compiler keeps them there only if every loop over them is unrolled. Functions are compiled
/// for AVX2 one by one, not the file: the linker may choose an inline function of a header that was compiled
/// here for the whole program.
namespace tflite {
namespace {

constexpr int kLanes = 8;
struct alignas(sizeof(float) * kLanes) Vector {
  float lanes[kLanes];
};

struct Layer;
struct Part;

/// Computes a tile. `pixels` lists the input from its first window on, `result` is its first value.
using Kernel = void (*)(const Layer& layer, const Part& part, const float* const* pixels, float* result);

/// Neighbouring channels of the result, as many as one or two vectors hold.
struct Part {
  int first;
  const Kernel* kernels;        ///< For tiles of 1, 2, ... pixels.
  LargeVector<Vector> weights;  ///< The biases, then the weights of each input in the order of the sum.
};

/// What the kernels need to know. Steps are between places in the list of pixels.
struct Layer {
  Size window;
  int inputs;
  ptrdiff_t outputs;
  Limits limits;
  ptrdiff_t rowStep;     ///< From one row of a window to the next.
  ptrdiff_t columnStep;  ///< From one column of a window to the next.
  ptrdiff_t pixelStep;   ///< From one window to the next.
};

/// With the operands in this order, a sum that is no number becomes the lower limit, as in older XNNPACKs.
[[gnu::target("avx2,fma")]] inline void store(float* to, __m256 sum, const Limits& limits) {
  const __m256 raised = _mm256_max_ps(sum, _mm256_set1_ps(limits.low));
  _mm256_storeu_ps(to, _mm256_min_ps(raised, _mm256_set1_ps(limits.high)));
}

/// Each output is a sum over all inputs.
template <int Vectors, int Pixels>
[[gnu::target("avx2,fma")]] void dense(const Layer& layer, const Part& part, const float* const* pixels,
                                       float* result) {
  const Vector* weights = part.weights.data();
  __m256 sums[Pixels * Vectors];
#pragma GCC unroll 12
  for (int i = 0; i < Pixels * Vectors; ++i) sums[i] = _mm256_load_ps(weights[i % Vectors].lanes);

  for (int row = 0; row < layer.window.height; ++row) {
    for (int column = 0; column < layer.window.width; ++column) {
      const float* from[Pixels];
#pragma GCC unroll 6
      for (int i = 0; i < Pixels; ++i)
        from[i] = pixels[row * layer.rowStep + column * layer.columnStep + i * layer.pixelStep];

      for (int input = 0; input < layer.inputs; ++input) {
        weights += Vectors;
#pragma GCC unroll 12
        for (int i = 0; i < Pixels * Vectors; ++i)
          sums[i] = _mm256_fmadd_ps(_mm256_broadcast_ss(from[i / Vectors] + input),
                                    _mm256_load_ps(weights[i % Vectors].lanes), sums[i]);
      }
    }
  }
#pragma GCC unroll 12
  for (int i = 0; i < Pixels * Vectors; ++i)
    store(result + i / Vectors * layer.outputs + i % Vectors * kLanes, sums[i], layer.limits);
}

/// Each output is a sum over its own channel. A pixel is loaded once for all windows that hold it.
template <int Width, int Stride, int Pixels>
[[gnu::target("avx2,fma")]] void depthwise(const Layer& layer, const Part& part, const float* const* pixels,
                                           float* result) {
  const Vector* weights = part.weights.data();
  __m256 sums[Pixels];
#pragma GCC unroll 8
  for (int i = 0; i < Pixels; ++i) sums[i] = _mm256_load_ps(weights->lanes);
  ++weights;

  for (int row = 0; row < layer.window.height; ++row, weights += Width) {
    __m256 factors[Width];
#pragma GCC unroll 5
    for (int i = 0; i < Width; ++i) factors[i] = _mm256_load_ps(weights[i].lanes);
#pragma GCC unroll 19
    for (int column = 0; column < (Pixels - 1) * Stride + Width; ++column) {
      const __m256 value = _mm256_loadu_ps(pixels[row * layer.rowStep + column] + part.first);
#pragma GCC unroll 8
      for (int i = 0; i < Pixels; ++i) {
        const int place = column - i * Stride;
        if (place >= 0 && place < Width) sums[i] = _mm256_fmadd_ps(value, factors[place], sums[i]);
      }
    }
  }
#pragma GCC unroll 8
  for (int i = 0; i < Pixels; ++i) store(result + i * layer.outputs, sums[i], layer.limits);
}

template <int Vectors>
constexpr Kernel kDense[] = {dense<Vectors, 1>, dense<Vectors, 2>, dense<Vectors, 3>,
                             dense<Vectors, 4>, dense<Vectors, 5>, dense<Vectors, 6>};
template <int Width, int Stride>
constexpr Kernel kDepthwise[] = {depthwise<Width, Stride, 1>, depthwise<Width, Stride, 2>,
                                 depthwise<Width, Stride, 3>, depthwise<Width, Stride, 4>,
                                 depthwise<Width, Stride, 5>, depthwise<Width, Stride, 6>,
                                 depthwise<Width, Stride, 7>, depthwise<Width, Stride, 8>};

const Kernel* depthwiseKernels(int width, int stride) {
  if (width == 3) return stride == 1 ? kDepthwise<3, 1> : kDepthwise<3, 2>;
  return stride == 1 ? kDepthwise<5, 1> : kDepthwise<5, 2>;
}

LargeVector<Vector> pack(const Convolution& convolution, int first, int vectors) {
  const auto& [image, result, sweep, groups, limits, weights, bias, depthwise] = convolution;
  const size_t inputs = groups.inputs * sweep.window.height * sweep.window.width;
  const size_t outputs = result[3];
  LargeVector<Vector> packed((1 + inputs) * vectors);
  for (int i = 0; i < vectors * kLanes; ++i) {
    const size_t output = first + i;
    Vector* to = &packed[i / kLanes];
    to->lanes[i % kLanes] = bias ? bias[output] : 0;
    for (size_t input = 0; input < inputs; ++input) {
      to += vectors;
      to->lanes[i % kLanes] = weights[depthwise ? input * outputs + output : output * inputs + input];
    }
  }
  return packed;
}

/// Where the outputs don't divide evenly, the last part starts earlier and computes some again.
std::vector<Part> split(const Convolution& convolution) {
  const auto& [window, stride, dilation, padding] = convolution.sweep;
  const int outputs = convolution.result[3];
  std::vector<Part> parts;
  for (int done = 0; done < outputs;) {
    const bool isWide = !convolution.depthwise && outputs >= 2 * kLanes && outputs - done > kLanes;
    const int vectors = isWide ? 2 : 1;
    const int first = std::min(done, outputs - vectors * kLanes);
    const Kernel* dense = isWide ? kDense<2> : kDense<1>;
    parts.push_back({first, convolution.depthwise ? depthwiseKernels(window.width, stride.width) : dense,
                     pack(convolution, first, vectors)});
    done = first + vectors * kLanes;
  }
  return parts;
}

/// Takes denormal numbers for zero, like XNNPACK while it runs: they take the processor many times as long.
class FlushDenormals {
 public:
  FlushDenormals() { _mm_setcsr(before_ | _MM_FLUSH_ZERO_ON | _MM_DENORMALS_ZERO_ON); }
  ~FlushDenormals() { _mm_setcsr(before_); }
  FlushDenormals(const FlushDenormals&) = delete;
  FlushDenormals& operator=(const FlushDenormals&) = delete;

 private:
  const unsigned before_ = _mm_getcsr();
};

/// The rows and columns that the windows over an image cover, border included.
struct Extent {
  int64_t rows;
  int64_t columns;
};

Extent covered(const Convolution& convolution) {
  const auto& [window, stride, dilation, padding] = convolution.sweep;
  const int64_t lastRow = (convolution.result[1] - int64_t{1}) * stride.height;
  const int64_t lastColumn = (convolution.result[2] - int64_t{1}) * stride.width;
  return {lastRow + (window.height - int64_t{1}) * dilation.height + 1,
          lastColumn + (window.width - int64_t{1}) * dilation.width + 1};
}

class Avx2Convolution {
 public:
  explicit Avx2Convolution(const Convolution& convolution)
      : image_(convolution.image),
        result_(convolution.result),
        sweep_(convolution.sweep),
        covered_(covered(convolution)),
        borderPixel_(image_[3]),
        parts_(split(convolution)),
        layer_{sweep_.window,
               image_[3],
               result_[3],
               convolution.limits,
               covered_.columns * sweep_.dilation.height,
               sweep_.dilation.width,
               sweep_.stride.width} {
    const int mostPixels = convolution.depthwise ? std::size(kDepthwise<3, 1>) : std::size(kDense<1>);
    tiles_ = (result_[2] + mostPixels - 1) / mostPixels;
  }

  /// The addresses of the covered pixels of all images, row by row. Those of the border share one.
  LargeVector<const float*> listPixels(const float* images) const {
    const Border border = sweep_.border(image_);
    LargeVector<const float*> pixels;
    pixels.reserve(image_[0] * covered_.rows * covered_.columns);
    for (int64_t image = 0; image < image_[0]; ++image) {
      for (int64_t row = -int64_t{border.top}; row < covered_.rows - border.top; ++row) {
        for (int64_t column = -int64_t{border.left}; column < covered_.columns - border.left; ++column) {
          const bool isInside = row >= 0 && row < image_[1] && column >= 0 && column < image_[2];
          const int64_t pixel = (image * image_[1] + row) * image_[2] + column;
          pixels.push_back(isInside ? images + pixel * image_[3] : borderPixel_.data());
        }
      }
    }
    return pixels;
  }

  void run(const LargeVector<const float*>& pixels, float* result) const {
    const FlushDenormals flush;
    for (int image = 0; image < result_[0]; ++image) {
      for (int64_t row = 0; row < result_[1]; ++row) {
        const int64_t coveredRow = image * covered_.rows + row * sweep_.stride.height;
        computeRow(&pixels[coveredRow * covered_.columns], result);
        result += result_[2] * layer_.outputs;
      }
    }
  }

 private:
  /// In tiles of nearly equal size.
  void computeRow(const float* const* pixels, float* result) const {
    const int size = result_[2] / tiles_;
    const int larger = result_[2] % tiles_;
    int done = 0;
    for (int tile = 0; tile < tiles_; ++tile) {
      const int count = size + (tile < larger ? 1 : 0);
      const float* const* from = pixels + done * layer_.pixelStep;
      float* to = result + done * layer_.outputs;
      for (const Part& part : parts_) part.kernels[count - 1](layer_, part, from, to + part.first);
      done += count;
    }
  }

  Shape image_;
  Shape result_;
  Sweep sweep_;
  Extent covered_;
  std::vector<float> borderPixel_;
  std::vector<Part> parts_;
  Layer layer_;
  int tiles_;  ///< In a row of the result.
};

bool isSupported(const Convolution& convolution) {
  constexpr double kMostPixels = 1 << 24;  // that are worth a list
  const auto [rows, columns] = covered(convolution);
  if (static_cast<double>(rows) * columns * convolution.image[0] > kMostPixels) return false;
  if (convolution.result[3] < kLanes) return false;
  if (!convolution.depthwise) return convolution.groups.count == 1;

  const auto& [window, stride, dilation, padding] = convolution.sweep;
  return convolution.groups.outputs == 1 && dilation.width == 1 && stride.width <= 2 &&
         (window.width == 3 || window.width == 5);
}

/// Windows of one pixel without gaps between them need no border: all rows are one.
Convolution joinRows(Convolution convolution) {
  const auto& [window, stride, dilation, padding] = convolution.sweep;
  const auto isOne = [](const Size& size) { return size.height == 1 && size.width == 1; };
  if (!isOne(window) || !isOne(stride)) return convolution;
  for (Shape* shape : {&convolution.image, &convolution.result})
    *shape = {1, 1, (*shape)[0] * (*shape)[1] * (*shape)[2], (*shape)[3]};
  return convolution;
}

}  // namespace

Bind bindAvx2Convolution(const Convolution& convolution) {
  if (!isSupported(convolution)) return nullptr;
  const auto shared = std::make_shared<const Avx2Convolution>(joinRows(convolution));
  return [shared](const Operands& at) -> Task {
    return [shared, pixels = shared->listPixels(at.input<float>(0)), result = at.result<float>()] {
      shared->run(pixels, result);
    };
  };
}

}  // namespace tflite
