#include <immintrin.h>

#include <algorithm>
#include <cstddef>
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
  std::vector<Vector> weights;  ///< The biases, then the weights of each input in the order of the sum.
};

/// A convolution over a list of pixels: all that its windows cover, row by row.
struct Layer {
  Size window;
  int inputs;
  ptrdiff_t outputs;
  Limits limits;
  ptrdiff_t rowStep;     ///< From one row of the window to the next.
  ptrdiff_t columnStep;  ///< From one column of the window to the next.
  ptrdiff_t pixelStep;   ///< From one window to the next.
};

/// With the operands in this order, a sum that is no number becomes the lower limit, as in XNNPACK.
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

std::vector<Vector> pack(const Convolution& convolution, int first, int vectors) {
  const auto& [image, result, sweep, groups, limits, weights, bias, depthwise] = convolution;
  const size_t inputs = groups.inputs * sweep.window.height * sweep.window.width;
  std::vector<Vector> packed((1 + inputs) * vectors);
  for (size_t i = 0; i < packed.size(); ++i) {
    for (int lane = 0; lane < kLanes; ++lane) {
      const size_t output = first + i % vectors * kLanes + lane;
      float& to = packed[i].lanes[lane];
      if (i < static_cast<size_t>(vectors))
        to = bias ? bias[output] : 0;
      else
        to = depthwise ? weights[(i / vectors - 1) * result[3] + output]
                       : weights[output * inputs + i / vectors - 1];
    }
  }
  return packed;
}

/// The last part starts earlier where the outputs don't divide evenly, and computes some again.
std::vector<Part> split(const Convolution& convolution) {
  const int outputs = convolution.result[3];
  std::vector<Part> parts;
  for (int done = 0; done < outputs;) {
    const int vectors = !convolution.depthwise && outputs >= 2 * kLanes && outputs - done > kLanes ? 2 : 1;
    const int first = std::min(done, outputs - vectors * kLanes);
    const Kernel* kernels = convolution.depthwise ? depthwiseKernels(convolution.sweep.window.width,
                                                                     convolution.sweep.stride.width)
                            : vectors == 2        ? kDense<2>
                                                  : kDense<1>;
    parts.push_back({first, kernels, pack(convolution, first, vectors)});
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
  const auto along = [](int64_t positions, int64_t stride, int64_t window, int64_t dilation) {
    return (positions - 1) * stride + (window - 1) * dilation + 1;
  };
  return {along(convolution.result[1], stride.height, window.height, dilation.height),
          along(convolution.result[2], stride.width, window.width, dilation.width)};
}

class Avx2Convolution {
 public:
  explicit Avx2Convolution(const Convolution& convolution)
      : image_(convolution.image),
        result_(convolution.result),
        border_(convolution.sweep.border(image_)),
        covered_(covered(convolution)),
        borderPixel_(image_[3]),
        parts_(split(convolution)),
        tiles_((result_[2] + mostPixels(convolution) - 1) / mostPixels(convolution)),
        rowStep_(covered_.columns * convolution.sweep.stride.height),
        layer_{convolution.sweep.window,
               image_[3],
               result_[3],
               convolution.limits,
               covered_.columns * convolution.sweep.dilation.height,
               convolution.sweep.dilation.width,
               convolution.sweep.stride.width} {}

  /// The covered pixels of all images, row by row.
  std::vector<const float*> list(const float* images) const {
    std::vector<const float*> pixels;
    pixels.reserve(image_[0] * covered_.rows * covered_.columns);
    for (int batch = 0; batch < image_[0]; ++batch, images += elementCount(image_) / image_[0])
      for (int64_t row = 0; row < covered_.rows; ++row)
        for (int64_t column = 0; column < covered_.columns; ++column)
          pixels.push_back(pixel(images, row - border_.top, column - border_.left));
    return pixels;
  }

  void run(const float* const* pixels, float* result) const {
    const FlushDenormals flush;
    for (int batch = 0; batch < result_[0]; ++batch) {
      const float* const* image = pixels + batch * covered_.rows * covered_.columns;
      for (int row = 0; row < result_[1]; ++row, result += result_[2] * layer_.outputs)
        computeRow(image + row * rowStep_, result);
    }
  }

 private:
  static int mostPixels(const Convolution& convolution) { return convolution.depthwise ? 8 : 6; }

  const float* pixel(const float* image, int64_t row, int64_t column) const {
    const bool isInside = row >= 0 && row < image_[1] && column >= 0 && column < image_[2];
    return isInside ? image + (row * image_[2] + column) * image_[3] : borderPixel_.data();
  }

  /// In tiles of nearly equal size.
  void computeRow(const float* const* pixels, float* result) const {
    const int size = result_[2] / tiles_;
    const int larger = result_[2] % tiles_;
    for (int tile = 0; tile < tiles_; ++tile) {
      const int count = size + (tile < larger ? 1 : 0);
      for (const Part& part : parts_) part.kernels[count - 1](layer_, part, pixels, result + part.first);
      pixels += count * layer_.pixelStep;
      result += count * layer_.outputs;
    }
  }

  Shape image_;
  Shape result_;
  Border border_;
  Extent covered_;
  std::vector<float> borderPixel_;
  std::vector<Part> parts_;
  int tiles_;  ///< In a row of the result.
  ptrdiff_t rowStep_;
  Layer layer_;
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
    return [shared, pixels = shared->list(at.input<float>(0)), result = at.result<float>()] {
      shared->run(pixels.data(), result);
    };
  };
}

}  // namespace tflite
