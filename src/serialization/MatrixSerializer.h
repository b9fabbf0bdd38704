#pragma once

#include <Eigen/Core>

#include "serialization/serializers.h"

namespace vesk {

/// Matrices of a fixed size are written as their coefficients in storage order.
template <int Rows, int Columns>
struct serial_traits<Eigen::Matrix<double, Rows, Columns>> : scalar_traits {
  using Matrix = Eigen::Matrix<double, Rows, Columns>;
  static_assert(Rows > 0 && Columns > 0);
  static constexpr std::size_t kBytes = Rows * Columns * sizeof(double);

  static serial_kind kind() { return serial_kind::reference; }
  static std::uint64_t size(const Matrix&) { return kBytes; }
  static void write(OArchiveVeskSerial& archive, const Matrix& matrix) {
    archive.WriteBytes(matrix.data(), kBytes);
  }
  static void read(IArchiveVeskSerial& archive, Matrix& matrix, std::uint64_t) {
    archive.ReadBytes(matrix.data(), kBytes);
  }
};

}  // namespace vesk
