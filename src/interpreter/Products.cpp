/*
 * Prepares convolutions, fully connected layers and products of matrices, all of them as
 * convolutions. The convolutions and the fully connected layer check their filter, describe the
 * work as a `Convolution` and pass it to `convolve`, which chooses between integer arithmetic, a
 * detour through floats and a plain float product. Float products, including those of matrices,
 * end in `addProduct`, which binds weights once if they are constant and otherwise anew in each
 * run.
 */
#include "interpreter/Products.h"

#include <cstdint>
#include <stdexcept>
#include <utility>
#include <vector>

#include "interpreter/Convolution.h"
#include "interpreter/Node.h"
#include "interpreter/Operators.h"
#include "interpreter/Quantized.h"
#include "interpreter/Sweep.h"
#include "interpreter/Views.h"

/// Operators that multiply their input with weights and add up.
namespace tflite {
namespace {

/// Null when the numbers are no integers, or must be computed in floats.
Bind bindQuantized(const Node& node, const Convolution& convolution) {
  const auto& [image, result, sweep, groups, limits, weights, bias, depthwise] = convolution;
  const int32_t* biases = nullptr;
  // The weights are handed over while the node is prepared, so they must be constant here.
  // Otherwise null sends `convolve` on to `prepareInFloats`, and so do biases that are not
  // constant 32-bit integers.
  if (!isQuantized(node.input(0)) || !node.input(1).constant) return nullptr;
  if (node.has(2)) {
    const Value& value = node.input(2);
    if (value.type != kTfLiteInt32 || !value.constant) return nullptr;
    biases = static_cast<const int32_t*>(value.constant);
  }
  return bindQuantizedConvolution(
      {{image, result, sweep, groups, limits, node.input(1).constant, biases, depthwise},
       node.input(0),
       node.input(1),
       node.output()});
}

/// Prepares a node whose operands are an image, weights and perhaps biases. The convolution is given without
/// the last two, and the node's output may have another shape than its result.
void convolve(Node& node, const Convolution& convolution, const Shape& output, const Prepare& prepare) {
  // Compared with the channels of the convolution's own result, not with `output`, whose rank may
  // differ. It comes first so that it holds for all three ways below.
  if (node.has(2) && elementCount(node.input(2).shape) != static_cast<size_t>(convolution.result[3]))
    throw std::runtime_error("its biases do not fit the output");
  if (const Bind bind = bindQuantized(node, convolution))
    return node.compute({0}, node.input(0).type, output, bind);
  // `prepare` is the operator function that called, such as `conv2D`, passed along for preparing
  // the node in floats. One quantized operand is enough to get here, for example quantized weights
  // with a float input.
  if (isQuantized(node.input(0)) || isQuantized(node.input(1))) return prepareInFloats(node, prepare);

  addProduct(node.graph(), {node.inputIndex(0), node.inputIndex(1), node.has(2) ? node.inputIndex(2) : -1},
             {node.outputIndex(), kTfLiteFloat32, output},
             [convolution](const float* weights, const float* biases) {
               // Completed in a copy, since this function runs again in each run when the weights
               // are not constant, and the captured description must stay as it was.
               Convolution complete = convolution;
               complete.weights = weights;
               complete.bias = biases;
               return bindConvolution(complete);
             });
}

template <typename Options>
void convolveImage(Node& node, const Options& options, const Groups& groups, bool depthwise,
                   const Prepare& prepare) {
  const Shape& image = node.anyImage(0);
  const Shape& filter = node.anyImage(1);
  const Sweep sweep = sweepOf(options, {filter[1], filter[2]});
  // The result has `count * outputs` channels: 4 groups of 16 outputs make 64.
  const Shape result = sweep.over(image, static_cast<int>(groups.count * groups.outputs));
  convolve(node, {image, result, sweep, groups, limits(options.activation), nullptr, nullptr, depthwise},
           result, prepare);
}

void conv2D(Node& node) {
  const int channels = node.anyImage(0)[3];
  const Shape& filter = node.anyImage(1);  // outputs, height, width, inputs
  // The number of groups is not in the options but follows from the shapes: 32 channels and a
  // filter of [64, 3, 3, 8] make 4 groups of 8 inputs and 16 outputs. The order of the tests
  // matters: with 8 channels and 16 filter inputs the first one throws, before the second would
  // divide by 8 / 16 = 0.
  if (channels % filter[3] != 0 || filter[0] % (channels / filter[3]) != 0)
    throw std::runtime_error("its filter does not fit the channels of the image");

  const size_t groups = channels / filter[3];
  convolveImage(node, node.options<file::Conv2DOptions>(),
                {groups, static_cast<size_t>(filter[3]), filter[0] / groups}, false, conv2D);
}

void depthwiseConv2D(Node& node) {
  const int channels = node.anyImage(0)[3];
  const Shape& filter = node.anyImage(1);  // 1, height, width, outputs
  // Each channel is a group with one input. 32 channels and a filter of [1, 3, 3, 64] give 32
  // groups of 2 outputs.
  if (filter[0] != 1 || filter[3] % channels != 0)
    throw std::runtime_error("its filter does not fit the channels of the image");

  convolveImage(node, node.options<file::DepthwiseConv2DOptions>(),
                {static_cast<size_t>(channels), 1, static_cast<size_t>(filter[3] / channels)}, true,
                depthwiseConv2D);
}

void fullyConnected(Node& node) {
  const auto options = node.options<file::FullyConnectedOptions>();
  if (options.weights_format != file::WeightsFormat::Plain)
    throw std::runtime_error("its weights are in an order for other processors");
  const Shape& input = node.input(0).shape;
  const Shape& weights = node.input(1).shape;  // outputs, inputs
  if (weights.size() != 2 || weights[1] == 0 || elementCount(input) % weights[1] != 0 ||
      (options.keep_num_dims && (input.empty() || input.back() != weights[1])))
    throw std::runtime_error("its weights do not fit the input");

  // The input is cut into rows of `weights[1]` elements whatever its dimensions: [2, 7, 7, 8] with
  // weights [10, 392] makes 2 rows and the result [2, 10]. With `keep_num_dims` only the last
  // dimension changes, so [2, 3, 4] with weights [5, 4] is computed as 6 rows but gives [2, 3, 5].
  const int rows = static_cast<int>(elementCount(input) / weights[1]);
  Shape result{rows, weights[0]};
  if (options.keep_num_dims) {
    result = input;
    result.back() = weights[0];
  }
  convolve(node, connection(rows, weights[1], weights[0], options.activation), result, fullyConnected);
}

/// Has a node read an operand of matrices as those of `batches`, its rows and columns exchanged if asked.
void layOut(Node& node, size_t operand, const Shape& batches, bool transposed) {
  // The operand needs at least two dimensions for `end() - 2`, which `batchMatMul` has checked
  // through `batchesOf`.
  const Shape& shape = node.floats(operand);
  Shape result = batches;
  result.insert(result.end(), shape.end() - 2, shape.end());
  std::vector<ptrdiff_t> from = repeatedDistances(shape, result);
  // Sizes and distances are exchanged together, so that the copy walks the source by columns: [4,
  // 2, 3] becomes [4, 3, 2].
  if (transposed) {
    std::swap(result.end()[-1], result.end()[-2]);
    std::swap(from.end()[-1], from.end()[-2]);
  }
  if (!transposed && result == shape) return;
  const int arranged = node.graph().addTemporary(kTfLiteFloat32);
  arrange(node.graph(), node.inputIndex(operand), arranged, result, {0, loopsOver(result, from)});
  // From here on `floats` and `inputIndex` of this operand refer to the arranged matrices.
  node.readFrom(operand, arranged);
}

/// Each matrix of the first operand by one of the second.
void batchMatMul(Node& node) {
  const auto options = node.options<file::BatchMatMulOptions>();
  const auto batchesOf = [&](size_t operand) {
    const Shape& shape = node.floats(operand);
    if (shape.size() < 2) throw std::runtime_error("its operands must be matrices");
    return Shape(shape.begin(), shape.end() - 2);
  };
  // Found before `layOut`, which replaces the operands and with them the shapes that `batchesOf`
  // reads.
  const Shape batches = broadcast(batchesOf(0), batchesOf(1));
  const bool sharesSecond = elementCount(batchesOf(1)) == 1;
  layOut(node, 0, batches, options.adj_x);
  // The weights of a product are laid out as outputs by inputs, which is the second matrix
  // transposed. With `adj_y` it already comes that way, hence the negation.
  layOut(node, 1, sharesSecond ? Shape() : batches, !options.adj_y);

  Shape result = node.floats(0);
  const Shape& second = node.floats(1);  // columns, then what is added up
  const int inputs = result.back();
  const int columns = second.end()[-2];
  if (second.back() != inputs) throw std::runtime_error("its matrices do not fit");
  // A shared second matrix turns all batches into one product with more rows: [8, 2, 3] by [3, 5]
  // is one product of 16 rows, while [8, 2, 3] by [8, 3, 5] is 8 products of 2 rows. The condition
  // below keeps the divisors from being zero.
  const size_t count = sharesSecond ? 1 : elementCount(batches);
  const int rows = count == 0 || inputs == 0 ? 0 : static_cast<int>(elementCount(result) / inputs / count);
  result.back() = columns;
  const Convolution product = connection(rows, inputs, columns, file::Activation::None);
  addProduct(node.graph(), {node.inputIndex(0), node.inputIndex(1), -1},
             {node.outputIndex(), kTfLiteFloat32, result}, [=](const float* weights, const float*) -> Bind {
               std::vector<Bind> matrices;
               Convolution one = product;
               // Each matrix gets a convolution of its own. With 2 rows, 3 inputs and 5 columns,
               // matrix 1 takes its weights from element 15, its input from 6 and writes from 10.
               for (size_t i = 0; i < count; ++i) {
                 one.weights = weights + i * columns * inputs;
                 matrices.push_back(bindConvolution(one));
               }
               return [=](const Operands& at) -> Task {
                 std::vector<Task> tasks;
                 for (size_t i = 0; i < count; ++i)
                   tasks.push_back(matrices[i]({{at.input<float>(0) + i * rows * inputs},
                                                {at.result<float>() + i * rows * columns}}));
                 return [tasks] {
                   for (const Task& task : tasks) task();
                 };
               };
             });
}

}  // namespace

// `bind` turns pointers to weights and biases into a step, with null for biases that are absent. A
// negative `biases` means there are none.
void addProduct(Graph& graph, const Factors& factors, const Graph::Result& result, const BindWeights& bind) {
  std::vector<int> inputs{factors.input, factors.weights};
  if (factors.biases >= 0) inputs.push_back(factors.biases);
  const void* constants[3] = {};
  bool areKnown = true;
  for (size_t i = 0; i < inputs.size(); ++i) {
    const Value& value = graph.value(inputs[i]);
    if (value.type != kTfLiteFloat32) throw std::runtime_error("it computes 32-bit floats only");
    constants[i] = value.constant;
    // The input, at 0, may vary in any case. Only weights and biases decide whether the product
    // can be bound now.
    areKnown = areKnown && (i == 0 || value.constant);
  }
  if (areKnown)
    return graph.addStep(
        {factors.input}, {result},
        bind(static_cast<const float*>(constants[1]), static_cast<const float*>(constants[2])));
  // Weights that are computed have their content only when the step runs. So each run makes the
  // three calls in a row: bind the weights, set up for the addresses, compute.
  graph.addStep(inputs, {result}, [bind](const Operands& at) -> Task {
    return
        [bind, at] { bind(at.input<float>(1), at.inputs.size() > 2 ? at.input<float>(2) : nullptr)(at)(); };
  });
}

Family products() {
  using file::Operator;
  // The entries marked `Itself` take quantized operands and choose their arithmetic in `convolve`.
  // `BATCH_MATMUL` keeps the default `ThroughFloats`, as `layOut` and `addProduct` accept floats
  // only.
  return {
      {Operator::BATCH_MATMUL, batchMatMul},
      {Operator::CONV_2D, conv2D, Quantized::Itself},
      {Operator::DEPTHWISE_CONV_2D, depthwiseConv2D, Quantized::Itself},
      {Operator::FULLY_CONNECTED, fullyConnected, Quantized::Itself},
  };
}

}  // namespace tflite
