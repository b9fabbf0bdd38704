/*
 * Works out how loops walk through dense tensors: `broadcast` finds the shape of a result, and
 * `repeatedDistances` tells how each operand steps along it.
 */
#include "interpreter/Loops.h"

namespace tflite {

std::vector<ptrdiff_t> distances(const Shape& shape) {
  // With a dim of 0 the others can be so large that the products below overflow.
  if (elementCount(shape) == 0) return std::vector<ptrdiff_t>(shape.size());
  std::vector<ptrdiff_t> distances(shape.size(), 1);
  // {2, 3, 4} gives {12, 4, 1}.
  for (size_t i = shape.size(); i-- > 1;) distances[i - 1] = distances[i] * shape[i];
  return distances;
}

std::vector<ptrdiff_t> repeatedDistances(const Shape& shape, const Shape& result) {
  std::vector<ptrdiff_t> repeated(result.size());
  const std::vector<ptrdiff_t> own = distances(shape);
  // Shapes are aligned at their last dims: {3, 1} in {2, 3, 4} gives {0, 1, 0}.
  const size_t lead = result.size() - shape.size();
  for (size_t i = 0; i < shape.size(); ++i)
    if (shape[i] != 1) repeated[lead + i] = own[i];
  return repeated;
}

Shape broadcast(const Shape& a, const Shape& b) {
  // From here on, `a` has at least as many dims.
  if (a.size() < b.size()) return broadcast(b, a);
  Shape result = a;
  const size_t lead = a.size() - b.size();
  for (size_t i = 0; i < b.size(); ++i) {
    int& dim = result[lead + i];
    // {2, 1, 4} and {3, 1} give {2, 3, 4}; 2 against 3 throws.
    if (dim != b[i] && dim != 1 && b[i] != 1)
      throw std::runtime_error("the shapes of its operands do not fit");
    if (dim == 1) dim = b[i];
  }
  return result;
}

Rows rowsAlong(size_t dimension, const Shape& shape) {
  const auto at = shape.begin() + dimension;
  // {2, 3, 4, 5} along dimension 1 gives 2, 3 and 20.
  return {elementCount({shape.begin(), at}), static_cast<size_t>(*at), elementCount({at + 1, shape.end()})};
}

}  // namespace tflite
