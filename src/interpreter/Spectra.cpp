#include <algorithm>
#include <complex>
#include <stdexcept>
#include <unsupported/Eigen/FFT>

#include "interpreter/Loops.h"
#include "interpreter/Node.h"
#include "interpreter/Operators.h"

/// Operators that make complex numbers, and real ones of them.
namespace tflite {
namespace {

using Complex = std::complex<float>;

bool isLength(int length) { return length > 0 && length <= 1 << 20 && (length & (length - 1)) == 0; }

/// A single number is its own spectrum. Eigen crashes there.
template <typename Number>
void transformRow(Eigen::FFT<float>& fft, Complex* to, const Number* from, int length) {
  if (length == 1)
    *to = *from;
  else
    fft.fwd(to, from, length);
}

/// The spectrum of the last two dims, cut or filled with zeros to a new height and width. Of each row, the
/// half is left out that mirrors the other one.
void transform(Node& node) {
  const Shape& shape = node.floats(0);
  const std::vector<int> size = node.constantInts(1);
  if (shape.size() < 2 || size.size() != 2 || !isLength(size[0]) || !isLength(size[1]))
    throw std::runtime_error("it transforms images with sides that are a power of 2");
  const int sourceHeight = *(shape.end() - 2), sourceWidth = shape.back();
  const int height = size[0], width = size[1], half = width / 2 + 1;
  Shape result(shape.begin(), shape.end() - 2);
  const size_t images = elementCount(result);
  result.insert(result.end(), {height, half});

  const auto bind = [=](const Operands& at) -> Task {
    Eigen::FFT<float> fft;
    fft.SetFlag(Eigen::FFT<float>::HalfSpectrum);
    return [=, row = std::vector<float>(width), column = std::vector<Complex>(height),
            spectrum = std::vector<Complex>(height)]() mutable {
      const auto* from = at.input<float>(0);
      auto* to = at.result<Complex>();
      for (size_t image = 0; image < images;
           ++image, from += sourceHeight * sourceWidth, to += height * half) {
        std::fill_n(to, height * half, Complex());
        for (int y = 0; y < std::min(height, sourceHeight); ++y) {
          std::copy_n(from + y * sourceWidth, std::min(width, sourceWidth), row.begin());
          transformRow(fft, to + y * half, row.data(), width);
        }
        for (int x = 0; x < half; ++x) {
          for (int y = 0; y < height; ++y) column[y] = to[y * half + x];
          transformRow(fft, spectrum.data(), column.data(), height);
          for (int y = 0; y < height; ++y) to[y * half + x] = spectrum[y];
        }
      }
    };
  };
  node.compute({0}, kTfLiteComplex64, result, bind);
}

/// Makes a real number of each complex one.
Prepare eachComplex(float (*function)(const Complex&)) {
  return [function](Node& node) {
    const Shape& shape = node.input(0).shape;
    if (node.input(0).type != kTfLiteComplex64) throw std::runtime_error("it computes complex numbers only");
    node.compute(shape, bindElements<float, Complex>(function, shape, shape));
  };
}

}  // namespace

Family spectra() {
  using file::Operator;
  return {
      {Operator::COMPLEX_ABS, eachComplex([](const Complex& x) { return std::abs(x); })},
      {Operator::IMAG, eachComplex([](const Complex& x) { return x.imag(); })},
      {Operator::REAL, eachComplex([](const Complex& x) { return x.real(); })},
      {Operator::RFFT2D, transform},
  };
}

}  // namespace tflite
