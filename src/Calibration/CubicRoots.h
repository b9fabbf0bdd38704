#pragma once

#include <array>

namespace vesk {

/// Finds the roots of c[0] + c[1] x + c[2] x^2 + c[3] x^3 with the three-stage algorithm of Jenkins and
/// Traub.
///
/// Writes the roots in the order found and returns their number: three, fewer when the search does not
/// converge, or -1 (and nothing written) when c[3] is 0. A real root has the imaginary part 0 exactly.
int FindPolynomialRoots(const std::array<double, 4>& coefficients, std::array<double, 3>& real,
                        std::array<double, 3>& imaginary);

}  // namespace vesk
