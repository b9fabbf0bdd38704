/*
 * Builds the computations that fold many elements into fewer, and those for running sums and for
 * finding the best elements. The functions take a node, look at its shapes and constants and
 * register steps; an outer lambda binds a step to the addresses of its operands, and the inner
 * lambda that it returns does the work. Plain reductions hand a fold such as Sum to bindReduction,
 * which starts the result at the fold's kNone and folds the input into it row by row. Float means
 * go dimension by dimension through temporaries, integer means through a tensor of int64_t sums.
 * reductions() ties the functions to their operators.
 */
#include <algorithm>
#include <functional>
#include <limits>
#include <numeric>
#include <stdexcept>
#include <vector>

#include "interpreter/Loops.h"
#include "interpreter/Node.h"
#include "interpreter/Operators.h"

/// Operators that make one element of all elements along some dimensions, and others that go along one.
namespace tflite {
namespace {

/// How several numbers become one: what none of them are, and what one more makes of a total.
struct Sum {
  template <typename Number>
  static constexpr Number kNone = 0;
  template <typename Total, typename Number>
  Total operator()(Total total, Number number) const {
    // The number takes the type of the total before the addition, so that averageIntegers can add
    // int32_t numbers up in int64_t.
    return wrapping(total) + wrapping(static_cast<Total>(number));
  }
};
struct Product {
  template <typename Number>
  static constexpr Number kNone = 1;
  template <typename Number>
  Number operator()(Number total, Number number) const {
    return wrapping(total) * wrapping(number);
  }
};
template <typename Better>
struct Best {
  // The start must lose against other numbers: std::greater finds 1 better than 0, so Largest
  // starts at the lowest number, while Smallest starts at the greatest.
  template <typename Number>
  static constexpr Number kNone = Better()(1, 0) ? std::numeric_limits<Number>::lowest()
                                                 : std::numeric_limits<Number>::max();
  template <typename Number>
  Number operator()(Number total, Number number) const {
    // A comparison with NaN is false, so a NaN does not replace the total. Among equals the total
    // stays.
    return Better()(number, total) ? number : total;
  }
};
using Largest = Best<std::greater<>>;
using Smallest = Best<std::less<>>;
struct Any {
  template <typename>
  static constexpr bool kNone = false;
  bool operator()(bool total, bool more) const { return total || more; }
};
struct All {
  template <typename>
  static constexpr bool kNone = true;
  bool operator()(bool total, bool more) const { return total && more; }
};

/// The dims that a node reduces to one element each, and its result.
struct Reduction {
  explicit Reduction(const Node& node) : shape(node.input(0).shape), reduced(shape.size()) {
    // An axis that is named twice sets the same flag again and so counts once.
    for (const int axis : node.constantInts(1)) reduced[dimensionOf(axis, shape)] = true;
    const bool keepsDims = node.options<file::ReducerOptions>().keep_dims;
    // For a shape of {2, 3, 4} and axis 1 the result is {2, 4}, or {2, 1, 4} if the dims are kept.
    for (size_t i = 0; i < shape.size(); ++i)
      if (!reduced[i] || keepsDims) result.push_back(reduced[i] ? 1 : shape[i]);
  }

  // This has to stay in front of `reduced`: members are initialized in the order of their
  // declaration, and the constructor takes the size of `reduced` from this one.
  Shape shape;
  std::vector<bool> reduced;
  Shape result;
};

// Walks the input once, with a second pointer into the result that stands still along reduced
// dims. For {2, 3} reduced along axis 1, `kept` is {2, 1}: the input moves by {3, 1} and the
// result by {1, 0}, so three numbers in turn meet the same total. Total may be wider than Number.
template <typename Fold, typename Total, typename Number>
Bind bindReduction(const Reduction& reduction) {
  const Shape& shape = reduction.shape;
  Shape kept = shape;
  for (size_t i = 0; i < shape.size(); ++i)
    if (reduction.reduced[i]) kept[i] = 1;
  const std::vector<ptrdiff_t> to = repeatedDistances(kept, shape), from = distances(shape);
  Loops<2> loops;
  for (size_t i = 0; i < shape.size(); ++i) loops.push_back({shape[i], {to[i], from[i]}});
  loops = joined(loops);
  // The task takes the address of the last loop, so there must be one. A scalar has no dims and
  // gets a loop over its single element.
  if (loops.empty()) loops.push_back({1, {}});

  const auto row = [](const Loop<2>& loop, Total* to, const Number* from) {
    // A step of 0 means that the last loop is reduced, and its whole row goes into one total.
    // Otherwise the row is folded element by element into as many neighbouring totals.
    if (loop.steps[0] == 0)
      *to = std::accumulate(from, from + loop.count, *to, Fold());
    else
      for (int i = 0; i < loop.count; ++i) to[i] = Fold()(to[i], from[i]);
  };
  return [=, results = elementCount(kept)](const Operands& at) -> Task {
    // Without inputs there is no address to ask for. This happens when reduce() finds the input
    // empty.
    return [=, from = at.inputs.empty() ? nullptr : at.input<Number>(0), to = at.result<Total>()] {
      // The fold reads the result before it writes it, so the totals have to be set anew on each
      // run.
      std::fill_n(to, results, Fold::template kNone<Total>);
      forEachRow(loops.data(), &loops.back(), row, to, from);
    };
  };
}

template <typename Fold, typename... Numbers>
void reduce(Node& node) {
  const Reduction reduction(node);
  const TfLiteType type = node.input(0).type;
  // An empty input is not even named as an operand. Summing {0, 3} along axis 0 leaves three
  // zeros, and a product leaves three ones.
  const bool isEmpty = elementCount(reduction.shape) == 0;  // its result is a constant
  withNumber<Numbers...>(type, [&](auto number) {
    using Number = decltype(number);
    node.compute(isEmpty ? std::vector<size_t>() : std::vector<size_t>{0}, type, reduction.result,
                 bindReduction<Fold, Number, Number>(reduction));
  });
}

/// Averages `rows` rows of each batch, element by element.
Bind bindRowMean(size_t batch, size_t rows, size_t length) {
  constexpr size_t kLongest = 1 << 16;
  if (length > kLongest) {  // XNNPACK keeps the sums of a row on the stack
    return [=](const Operands& at) -> Task {
      return [=, from = at.input<float>(0), sums = at.result<float>()] {
        std::fill_n(sums, batch * length, 0.0f);
        // `row / rows` is the batch to which a row belongs: with 3 rows in a batch, row 4 adds to
        // batch 1. Dividing before adding keeps the sums in the range of the inputs.
        for (size_t row = 0; row < batch * rows; ++row)
          for (size_t i = 0; i < length; ++i)
            sums[row / rows * length + i] += from[row * length + i] / static_cast<float>(rows);
      };
    };
  }
  constexpr float kInfinity = std::numeric_limits<float>::infinity();
  // The three lengths are the channels and the distances between rows of input and output, which
  // are therefore packed. Infinite bounds leave the means unclamped.
  const auto op =
      createXnn(xnn_create_global_average_pooling_nwc_f32, length, length, length, -kInfinity, kInfinity, 0);
  return bindXnn(op, [batch, rows](xnn_operator_t op, const Operands& at) {
    return xnn_setup_global_average_pooling_nwc_f32(op, batch, rows, at.input<float>(0), at.result<float>(),
                                                    nullptr);
  });
}

/// One dimension after the other: sums stay short, so that large images lose no precision.
void averageFloats(Node& node) {
  // These are copies. `shape` shrinks with each pass below, while `result` stays the shape that
  // the node must finally have.
  auto [shape, reduced, result] = Reduction(node);
  const int rank = static_cast<int>(shape.size());
  const int first = static_cast<int>(std::find(reduced.begin(), reduced.end(), true) - reduced.begin());
  if (first == rank) return reduce<Sum, float>(node);  // each number is the mean of itself

  int from = node.inputIndex(0);
  // From the last dim to the first. For {1, 8, 6, 16} and axes 1 and 2, the first pass averages 8
  // batches of 6 rows into a temporary of {1, 8, 1, 16}, and the second averages 1 batch of 8 rows
  // into the output.
  for (int axis = rank - 1; axis >= first; --axis) {
    if (!reduced[axis]) continue;
    const auto [batch, rows, length] = rowsAlong(axis, shape);
    const Bind mean = bindRowMean(batch, rows, length);
    shape[axis] = 1;
    // `first` is the lowest reduced axis, so its pass comes last and writes the output. Only there
    // may the reduced dims be missing from the shape, since no later pass counts its axes by it.
    const bool last = axis == first;
    const int to = last ? node.outputIndex() : node.graph().addTemporary(kTfLiteFloat32);
    node.graph().addStep({from}, {{to, kTfLiteFloat32, last ? result : shape}}, mean);
    from = to;
  }
}

template <typename Number>
void averageIntegers(Node& node) {
  const Reduction reduction(node);
  const Shape& result = reduction.result;
  // How many numbers go into each mean: {2, 3, 4} along axis 1 has 24 elements for 8 results,
  // hence 3. The maximum avoids a division by zero when the result is empty.
  const auto count =
      static_cast<int64_t>(elementCount(reduction.shape) / std::max<size_t>(elementCount(result), 1));
  const int sums = node.graph().addTemporary(kTfLiteInt64);
  node.graph().addStep({node.inputIndex(0)}, {{sums, kTfLiteInt64, result}},
                       bindReduction<Sum, int64_t, Number>(reduction));
  // Integer division rounds towards zero, so a sum of -7 over 2 numbers gives -3.
  const auto average = [count](int64_t sum) { return static_cast<Number>(sum / count); };
  node.graph().addStep({sums}, {{node.outputIndex(), typeOf<Number>(), result}},
                       bindElements<Number, int64_t>(average, result, result));
}

void average(Node& node) {
  if (node.input(0).type == kTfLiteFloat32) return averageFloats(node);
  withNumber<int32_t, int64_t>(node.input(0).type,
                               [&](auto number) { averageIntegers<decltype(number)>(node); });
}

/// Calls `function(from, to)` for each row along a dimension, with the first elements of both rows.
template <typename Number, typename Result, typename Function>
Bind bindRowsAlong(const Rows& rows, size_t lengthOfResult, const Function& function) {
  // Neighbours along the dimension are `rows.inner` elements apart, and `function` has to step by
  // that itself. In {2, 3, 4} along axis 1, the row with outer 1 and inner 2 starts at 1 * 3 * 4 +
  // 2 = 14 and goes on at 18 and 22. With a result length of 1 it is written to 1 * 1 * 4 + 2 = 6.
  return [=](const Operands& at) -> Task {
    return [=, from = at.input<Number>(0), to = at.result<Result>()] {
      for (size_t outer = 0; outer < rows.outer; ++outer)
        for (size_t inner = 0; inner < rows.inner; ++inner)
          function(from + outer * rows.length * rows.inner + inner,
                   to + outer * lengthOfResult * rows.inner + inner);
    };
  };
}

/// The place of the element along a dimension that is `better` than all others, and of the first among
/// equals.
template <typename Better>
void findBest(Node& node) {
  const Value& input = node.input(0);
  const size_t axis = dimensionOf(node.constantInt(1), input.shape);
  const Rows rows = rowsAlong(axis, input.shape);
  Shape result = input.shape;
  result.erase(result.begin() + static_cast<ptrdiff_t>(axis));
  withNumber<float, int32_t, int64_t>(input.type, [&](auto number) {
    using Number = decltype(number);
    // The type of the places comes from the output and is independent of the type of the input.
    withNumber<int32_t, int64_t>(node.output().type, [&](auto index) {
      using Index = decltype(index);
      const auto find = [rows](const Number* from, Index* to) {
        size_t best = 0;
        // `Better` is strict, so a later equal does not displace the first.
        for (size_t i = 1; i < rows.length; ++i)
          if (Better()(from[i * rows.inner], from[best * rows.inner])) best = i;
        *to = static_cast<Index>(best);
      };
      node.compute({0}, node.output().type, result, bindRowsAlong<Number, Index>(rows, 1, find));
    });
  });
}

/// Each element becomes the sum of those up to it.
void sumUp(Node& node) {
  const Value& input = node.input(0);
  const auto options = node.options<file::CumsumOptions>();
  const Rows rows = rowsAlong(dimensionOf(node.constantInt(1), input.shape), input.shape);
  withNumber<float, int32_t, int64_t>(input.type, [&](auto number) {
    using Number = decltype(number);
    const auto sum = [rows, options](const Number* from, Number* to) {
      Number total = 0;
      for (size_t i = 0; i < rows.length; ++i) {
        const size_t at = (options.reverse ? rows.length - 1 - i : i) * rows.inner;
        // The input is read before the result is written at the same place, as an exclusive sum
        // stores the total without it. {1, 2, 3} becomes {1, 3, 6}, or {0, 1, 3} if exclusive, {6,
        // 5, 3} if reversed and {5, 3, 0} if both.
        const Number next = Sum()(total, from[at]);
        to[at] = options.exclusive ? total : next;
        total = next;
      }
    };
    node.compute({0}, input.type, input.shape, bindRowsAlong<Number, Number>(rows, rows.length, sum));
  });
}

/// The largest elements of each row of the last dimension, and where they were.
void findLargest(Node& node) {
  const Value& input = node.input(0);
  const int count = node.constantInt(1);
  if (input.shape.empty() || count < 0 || count > input.shape.back())
    throw std::runtime_error("it asks for more elements than there are");
  Shape result = input.shape;
  result.back() = count;
  withNumber<float, int32_t, int64_t>(input.type, [&](auto number) {
    using Number = decltype(number);
    const auto bind = [count, length = input.shape.back(),
                       total = elementCount(input.shape)](const Operands& at) -> Task {
      // The list of places is allocated when the step is bound and used again for each row and
      // run, which is why the lambda is mutable.
      return [=, order = std::vector<int32_t>(length)]() mutable {
        auto* values = at.result<Number>(0);
        auto* places = at.result<int32_t>(1);
        // If the last dim is 0, so is `total`, and the loop ends before it could advance by
        // nothing.
        for (const Number* row = at.input<Number>(0); row < at.input<Number>(0) + total; row += length) {
          std::iota(order.begin(), order.end(), 0);
          // Sorts places instead of values, and lower places first among equals: {3, 9, 9, 1} with
          // a count of 2 gives the values {9, 9} and the places {1, 2}.
          std::partial_sort(order.begin(), order.begin() + count, order.end(), [row](int32_t a, int32_t b) {
            return row[a] > row[b] || (row[a] == row[b] && a < b);
          });
          for (int i = 0; i < count; ++i) {
            *values++ = row[order[i]];
            *places++ = order[i];
          }
        }
      };
    };
    node.graph().addStep(
        {node.inputIndex(0)},
        {{node.outputIndex(0), input.type, result}, {node.outputIndex(1), kTfLiteInt32, result}}, bind);
  });
}

/// Combines the rows that have the same number in the second operand, which numbers the first dims.
template <typename Fold, typename... Numbers>
void reduceSegments(Node& node, int segments) {
  const Value &data = node.input(0), &numbers = node.input(1);
  const size_t numbered = numbers.shape.size();
  // The shape of the numbers must be the beginning of the shape of the data, as one number stands
  // for everything in the remaining dims.
  if (numbers.type != kTfLiteInt32 || numbered > data.shape.size() ||
      !std::equal(numbers.shape.begin(), numbers.shape.end(), data.shape.begin()))
    throw std::runtime_error("its segments do not fit the input");
  // Data of {4, 3} with numbers of {4} and 5 segments gives {5, 3}, and `length` is 3.
  Shape result(data.shape.begin() + static_cast<ptrdiff_t>(numbered), data.shape.end());
  const size_t length = elementCount(result);
  result.insert(result.begin(), segments);

  withNumber<Numbers...>(data.type, [&](auto number) {
    using Number = decltype(number);
    node.compute(
        {0, 1}, data.type, result, [=, rows = elementCount(numbers.shape)](const Operands& at) -> Task {
          return [=] {
            const auto* segment = at.input<int32_t>(1);
            const auto* from = at.input<Number>(0);
            auto* to = at.result<Number>();
            // Segments to which no row belongs keep this value.
            std::fill_n(to, segments * length, Fold::template kNone<Number>);
            for (size_t row = 0; row < rows; ++row, from += length) {
              // Rows with a negative number are left out. The numbers are read while the network
              // runs, so the upper bound can be checked only here, before it becomes an offset
              // into the result.
              if (segment[row] < 0) continue;
              if (segment[row] >= segments)
                throw std::runtime_error("A network numbers a segment that it has not");
              std::transform(from, from + length, to + segment[row] * length, to + segment[row] * length,
                             [](Number number, Number total) { return Fold()(total, number); });
            }
          };
        });
  });
}

void sumSegments(Node& node) {
  const std::vector<int> segments = node.constantInts(1);
  if (!std::is_sorted(segments.begin(), segments.end()))
    throw std::runtime_error("its segments are in disorder");
  // In sorted numbers the last is the largest, so {0, 0, 2} makes 3 segments. The addition is done
  // in 64 bits because the largest int has no successor.
  reduceSegments<Sum, float, int32_t>(node, segments.empty() ? 0 : dimension(int64_t{segments.back()} + 1));
}

template <typename Fold>
void reduceUnsortedSegments(Node& node) {
  reduceSegments<Fold, float, int32_t>(node, node.constantInt(2));
}

}  // namespace

Family reductions() {
  using file::Operator;
  return {
      {Operator::ARG_MAX, findBest<std::greater<>>},
      {Operator::ARG_MIN, findBest<std::less<>>},
      {Operator::CUMSUM, sumUp},
      {Operator::MEAN, average},
      {Operator::REDUCE_ALL, reduce<All, Truth>},
      {Operator::REDUCE_ANY, reduce<Any, Truth>},
      {Operator::REDUCE_MAX, reduce<Largest, float, int32_t, int64_t>},
      {Operator::REDUCE_MIN, reduce<Smallest, float, int32_t, int64_t>},
      {Operator::REDUCE_PROD, reduce<Product, float, int32_t, int64_t>},
      {Operator::SEGMENT_SUM, sumSegments},
      {Operator::SUM, reduce<Sum, float, int32_t, int64_t>},
      {Operator::TOPK_V2, findLargest},
      {Operator::UNSORTED_SEGMENT_MAX, reduceUnsortedSegments<Largest>},
      {Operator::UNSORTED_SEGMENT_MIN, reduceUnsortedSegments<Smallest>},
      {Operator::UNSORTED_SEGMENT_PROD, reduceUnsortedSegments<Product>},
      {Operator::UNSORTED_SEGMENT_SUM, reduceUnsortedSegments<Sum>},
  };
}

}  // namespace tflite
