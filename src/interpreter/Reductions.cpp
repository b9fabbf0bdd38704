#include <algorithm>
#include <limits>
#include <stdexcept>
#include <vector>

#include "interpreter/Node.h"
#include "interpreter/Operators.h"

/// Operators that make one element of all elements along some dimensions.
namespace tflite {
namespace {

/// Averages `rows` rows of each batch, element by element.
Bind bindRowMean(size_t batch, size_t rows, size_t length) {
  constexpr size_t kLongest = 1 << 16;
  if (length > kLongest) {  // XNNPACK keeps the sums of a row on the stack
    return [=](const Operands& at) -> Task {
      return [=, from = at.input<float>(0), sums = at.result<float>()] {
        std::fill_n(sums, batch * length, 0.0f);
        for (size_t row = 0; row < batch * rows; ++row)
          for (size_t i = 0; i < length; ++i)
            sums[row / rows * length + i] += from[row * length + i] / static_cast<float>(rows);
      };
    };
  }
  constexpr float kInfinity = std::numeric_limits<float>::infinity();
  const auto op =
      createXnn(xnn_create_global_average_pooling_nwc_f32, length, length, length, -kInfinity, kInfinity, 0);
  return bindXnn(op, [batch, rows](xnn_operator_t op, const Operands& at) {
    return xnn_setup_global_average_pooling_nwc_f32(op, batch, rows, at.input<float>(0), at.result<float>(),
                                                    nullptr);
  });
}

}  // namespace

/// One dimension after the other: sums stay short, so that large images lose no precision.
void prepareMean(Node& node) {
  Shape shape = node.floats(0);
  const int rank = static_cast<int>(shape.size());
  std::vector<bool> averaged(rank);
  for (const int axis : node.constantInts(1)) averaged[dimensionOf(axis, shape)] = true;

  Shape result;
  for (int i = 0; i < rank; ++i)
    if (!averaged[i])
      result.push_back(shape[i]);
    else if (node.options<file::ReducerOptions>().keep_dims)
      result.push_back(1);

  const int first = static_cast<int>(std::find(averaged.begin(), averaged.end(), true) - averaged.begin());
  if (first == rank) throw std::runtime_error("it has no dimension to average over");

  int from = node.inputIndex(0);
  for (int axis = rank - 1; axis >= first; --axis) {
    if (!averaged[axis]) continue;
    const size_t batch = elementCount({shape.begin(), shape.begin() + axis});
    const size_t length = elementCount({shape.begin() + axis + 1, shape.end()});
    const Bind mean = bindRowMean(batch, shape[axis], length);
    shape[axis] = 1;
    const bool last = axis == first;
    const int to = last ? node.outputIndex() : node.graph().addTemporary(kTfLiteFloat32);
    node.graph().addStep({from}, {{to, kTfLiteFloat32, last ? result : shape}}, mean);
    from = to;
  }
}

}  // namespace tflite
