#include <algorithm>
#include <stdexcept>

#include "interpreter/Convolution.h"
#include "interpreter/Node.h"
#include "interpreter/Operators.h"
#include "interpreter/Products.h"
#include "interpreter/Sweep.h"
#include "interpreter/TransposedConvolution.h"
#include "interpreter/Views.h"

/// Convolutions of volumes: [batch, depth, height, width, channels].
///
/// Each layer of the result depends on a few layers of the input. Their channels side by side make an image,
/// whose convolution is that layer.
namespace tflite {
namespace {

/// For each layer of the result, the layers of the input that are multiplied with those of the weights: -1
/// for none.
using Layers = LargeVector<int>;

/// Adds a step that puts the layers of a volume side by side, `window` of them for each image.
int stack(Graph& graph, int from, const Layers& layers, int window) {
  const Shape volume = graph.value(from).shape;
  const int images = dimension(int64_t{volume[0]} * static_cast<int64_t>(layers.size()) / window);
  const size_t pixels = elementCount({volume[2], volume[3]});
  const size_t channels = volume[4];
  const int to = graph.addTemporary(kTfLiteFloat32);
  const Shape shape{images, volume[2], volume[3], dimension(int64_t{window} * volume[4])};
  graph.addStep({from}, {{to, kTfLiteFloat32, shape}}, [=](const Operands& at) -> Task {
    return [=, from = at.input<float>(0), to = at.result<float>()] {
      for (size_t i = 0; i < volume[0] * layers.size(); ++i) {
        const int layer = layers[i % layers.size()];
        const float* source = from + (i / layers.size() * volume[1] + std::max(layer, 0)) * pixels * channels;
        float* target = to + (i / window * pixels * window + i % window) * channels;
        for (size_t pixel = 0; pixel < pixels; ++pixel, source += channels, target += channels * window)
          if (layer < 0)
            std::fill_n(target, channels, 0.0f);
          else
            std::copy_n(source, channels, target);
      }
    };
  });
  return to;
}

/// Adds a step that gives the weights the layout of an image's: [outputs, height, width, depth and inputs].
int flatten(Graph& graph, int from, const std::vector<int>& order) {
  const Shape shape = graph.value(from).shape;
  const int to = graph.addTemporary(kTfLiteFloat32);
  arrange(graph, from, to,
          {shape[order[0]], shape[1], shape[2], dimension(int64_t{shape[0]} * shape[order[4]])},
          reordered(shape, order));
  return to;
}

/// The shapes of the volume and its filter, and whether there is a bias for each output.
const Shape& volume(const Node& node, size_t i) {
  const Shape& shape = node.floats(i);
  if (shape.size() != 5 || std::find(shape.begin(), shape.end(), 0) != shape.end())
    throw std::runtime_error("its operand " + std::to_string(i) + " must have 5 dimensions");
  return shape;
}

int biases(const Node& node, size_t i, int outputs) {
  if (!node.has(i)) return -1;
  if (elementCount(node.floats(i)) != static_cast<size_t>(outputs))
    throw std::runtime_error("its biases do not fit the output");
  return node.inputIndex(i);
}

void conv3D(Node& node) {
  const auto options = node.options<file::Conv3DOptions>();
  const Shape& input = volume(node, 0);
  const Shape& filter = volume(node, 1);  // depth, height, width, inputs, outputs
  if (filter[3] != input[4]) throw std::runtime_error("its filter does not fit the channels of the input");

  const Sweep depth{{filter[0], 1}, {options.stride_d, 1}, {options.dilation_d, 1}, options.padding};
  const Shape column{1, input[1], 1, 1};
  const int before = static_cast<int>(depth.border(column).top);
  const int count = depth.over(column, 1)[1];
  Layers layers;
  for (int64_t i = 0; i < count; ++i)
    for (int64_t k = 0; k < filter[0]; ++k) {
      const int64_t layer = i * options.stride_d + k * options.dilation_d - before;
      layers.push_back(layer >= 0 && layer < input[1] ? static_cast<int>(layer) : -1);
    }

  const int images = stack(node.graph(), node.inputIndex(0), layers, filter[0]);
  const int weights = flatten(node.graph(), node.inputIndex(1), {4, 1, 2, 0, 3});
  const Shape image = node.graph().value(images).shape;
  const Sweep sweep = sweepOf(options, {filter[1], filter[2]});
  const Shape result = sweep.over(image, filter[4]);
  const Groups all{1, static_cast<size_t>(image[3]), static_cast<size_t>(filter[4])};
  addProduct(node.graph(), {images, weights, biases(node, 2, filter[4])},
             {node.outputIndex(), kTfLiteFloat32, {input[0], count, result[1], result[2], result[3]}},
             [=, limits = limits(options.activation)](const float* weights, const float* biases) {
               return bindConvolution({image, result, sweep, all, limits, weights, biases, false});
             });
}

/// The operands are the shape of the result, weights, a volume and perhaps biases.
void conv3DTranspose(Node& node) {
  const auto options = node.options<file::Conv3DOptions>();
  const Shape result = node.constantInts(0);
  const Shape& filter = volume(node, 1);  // depth, height, width, outputs, inputs
  const Shape& input = volume(node, 2);
  if (result.size() != 5 || result[0] != input[0] || result[4] != filter[3] || input[4] != filter[4])
    throw std::runtime_error("its filter does not fit the input and its result");

  const int64_t before =
      fit(input[1], result[1], filter[0], options.stride_d, options.dilation_d, options.padding).before;
  Layers layers;
  for (int64_t i = 0; i < result[1]; ++i)
    for (int64_t k = 0; k < filter[0]; ++k) {
      const int64_t place = i + before - k * options.dilation_d;
      const bool isThere = place >= 0 && place % options.stride_d == 0 && place / options.stride_d < input[1];
      layers.push_back(isThere ? static_cast<int>(place / options.stride_d) : -1);
    }

  const int images = stack(node.graph(), node.inputIndex(2), layers, filter[0]);
  const int weights = flatten(node.graph(), node.inputIndex(1), {3, 1, 2, 0, 4});
  const Shape image = node.graph().value(images).shape;
  const Sweep sweep = sweepOf(options, {filter[1], filter[2]});
  addProduct(node.graph(), {images, weights, biases(node, 3, filter[3])},
             {node.outputIndex(), kTfLiteFloat32, result},
             transposedConvolution(image, {image[0], result[2], result[3], result[4]}, sweep,
                                   limits(options.activation)));
}

}  // namespace

Family volumes() {
  return {{file::Operator::CONV_3D, conv3D}, {file::Operator::CONV_3D_TRANSPOSE, conv3DTranspose}};
}

}  // namespace tflite
