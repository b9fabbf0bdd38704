/*
 * Prepares convolutions, fully connected layers, pools, means and bilinear resizing. Each function
 * checks the shapes and options of its node, works out the shape of the result and adds the step
 * that computes it, or several steps for a mean. Convolutions, fully connected layers and pools of
 * single pixels all end in `bindConvolution`, and `Sweep` tells where windows lie. Shapes are
 * fixed here, while the pointers to inputs and results come later, through `Operands`.
 */
#include <algorithm>
#include <cstdint>
#include <limits>
#include <stdexcept>

#include "interpreter/Convolution.h"
#include "interpreter/Node.h"
#include "interpreter/Operators.h"
#include "interpreter/Sweep.h"

/// Operators that look at an image through windows, or at all of it at once.
namespace tflite {
namespace {

template <typename Options>
void convolve(Node& node, const Options& options, const Groups& groups, bool depthwise) {
  const Shape& image = node.image(0);
  const Shape& filter = node.image(1);
  const Sweep sweep{{filter[1], filter[2]},
                    {options.stride_h(), options.stride_w()},
                    {options.dilation_h(), options.dilation_w()},
                    options.padding()};
  // Each group makes its own outputs, and the result holds those of all groups side by side. The
  // biases must be as many.
  const size_t channels = groups.count * groups.outputs;
  const Shape result = sweep.over(image, static_cast<int>(channels));
  const float* weights = node.constantFloats(1, elementCount(filter));
  const float* bias = node.has(2) ? node.constantFloats(2, channels) : nullptr;
  node.compute(result, bindConvolution({image, result, sweep, groups, limits(options.activation()), weights,
                                        bias, depthwise}));
}

/// `bindPool(image, sweep, limits)` makes the step.
template <typename BindPool>
void pool(Node& node, BindPool bindPool) {
  const auto& options = node.options<file::Pool2DOptions>();
  const Shape& image = node.image(0);
  const Sweep sweep{{options.filter_h(), options.filter_w()},
                    {options.stride_h(), options.stride_w()},
                    {1, 1},
                    options.padding()};
  const Shape result = sweep.over(image, image[3]);
  // The mean and the maximum of a single pixel are both that pixel, so one replacement below
  // serves both kinds of pool.
  if (sweep.window.height != 1 || sweep.window.width != 1)
    return node.compute(result, bindPool(image, sweep, limits(options.activation())));

  // XNNPACK pools no single pixels. A convolution that leaves every channel as it is picks them.
  const std::vector<float> ones(image[3], 1.0f);
  // One group for each channel, with one input and one output, keeps the channels apart. Strides
  // and activation limits still apply.
  const Groups groups{ones.size(), 1, 1};
  node.compute(result, bindConvolution({image, result, sweep, groups, limits(options.activation()),
                                        ones.data(), nullptr, true}));
}

/// Averages `rows` rows of each batch, element by element.
Bind bindRowMean(size_t batch, size_t rows, size_t length) {
  constexpr size_t kLongest = 1 << 16;
  if (length > kLongest) {  // XNNPACK keeps the sums of a row on the stack
    return [=](const Operands& at) -> Task {
      return [=, from = at.input<float>(0), sums = at.result<float>()] {
        // The sums grow in the result itself, which still holds the values of the last run.
        std::fill_n(sums, batch * length, 0.0f);
        // `row / rows` is the batch: with 3 rows in each, row 4 belongs to batch 1. Every element
        // is divided before it is added, so the sums stay as small as the mean. Without rows the
        // loop does not run, and nothing is divided by zero.
        for (size_t row = 0; row < batch * rows; ++row)
          for (size_t i = 0; i < length; ++i)
            sums[row / rows * length + i] += from[row * length + i] / static_cast<float>(rows);
      };
    };
  }
  constexpr float kInfinity = std::numeric_limits<float>::infinity();
  // The length serves as the number of channels and as the distance between rows, in the input and
  // in the result. Infinite limits leave the mean unclamped.
  const auto op =
      createXnn(xnn_create_global_average_pooling_nwc_f32, length, length, length, -kInfinity, kInfinity, 0);
  return bindXnn(op, [batch, rows](xnn_operator_t op, const Operands& at) {
    return xnn_setup_global_average_pooling_nwc_f32(op, batch, rows, at.input<float>(0), at.result<float>(),
                                                    nullptr);
  });
}

}  // namespace

void prepareConv2D(Node& node) {
  const int channels = node.image(0)[3];
  const Shape& filter = node.image(1);  // outputs, height, width, inputs
  // The first condition also keeps the second from dividing by zero when there are channels:
  // `channels / filter[3]` is then at least 1.
  if (channels % filter[3] != 0 || filter[0] % (channels / filter[3]) != 0)
    throw std::runtime_error("its filter does not fit the channels of the image");

  // An image of 32 channels and a filter with 8 inputs make 4 groups; 64 outputs are then 16 for
  // each group.
  const size_t groups = channels / filter[3];
  convolve(node, node.options<file::Conv2DOptions>(),
           {groups, static_cast<size_t>(filter[3]), filter[0] / groups}, false);
}

void prepareDepthwiseConv2D(Node& node) {
  const int channels = node.image(0)[3];
  const Shape& filter = node.image(1);  // 1, height, width, outputs
  // The outputs must be a multiple of the channels: 8 channels and 16 outputs make 8 groups of one
  // input and 2 outputs each.
  if (filter[0] != 1 || filter[3] % channels != 0)
    throw std::runtime_error("its filter does not fit the channels of the image");

  convolve(node, node.options<file::DepthwiseConv2DOptions>(),
           {static_cast<size_t>(channels), 1, static_cast<size_t>(filter[3] / channels)}, true);
}

void prepareFullyConnected(Node& node) {
  const auto& options = node.options<file::FullyConnectedOptions>();
  const Shape& input = node.floats(0);
  const Shape& weights = node.floats(1);  // outputs, inputs
  // The test for zero comes before the remainder, which would divide by it. Without
  // `keep_num_dims` only the number of elements has to fit, so a row may span several dims of the
  // input.
  if (weights.size() != 2 || weights[1] == 0 || elementCount(input) % weights[1] != 0 ||
      (options.keep_num_dims() && (input.empty() || input.back() != weights[1])))
    throw std::runtime_error("its weights do not fit the input");

  // Each row of the input is a pixel.
  const int pixels = static_cast<int>(elementCount(input) / weights[1]);
  // An image one pixel high, under a window of a single pixel, multiplies each row by all the
  // weights: the one group joins every input with every output.
  const Shape image{1, 1, pixels, weights[1]};
  const Shape outputs{1, 1, pixels, weights[0]};
  const Sweep pixelByPixel{{1, 1}, {1, 1}, {1, 1}, file::Padding::Valid};
  const Groups all{1, static_cast<size_t>(weights[1]), static_cast<size_t>(weights[0])};
  const float* factors = node.constantFloats(1, elementCount(weights));
  const float* bias = node.has(2) ? node.constantFloats(2, weights[0]) : nullptr;
  const Bind bind = bindConvolution(
      {image, outputs, pixelByPixel, all, limits(options.activation()), factors, bias, false});

  // An input of {2, 3, 4} with weights of {5, 12} gives 24 / 12 = 2 rows, so {2, 5}. With
  // `keep_num_dims` and weights of {5, 4} there are 6 rows, and the result is {2, 3, 5}.
  Shape result{pixels, weights[0]};
  if (options.keep_num_dims()) {
    result = input;
    result.back() = weights[0];
  }
  node.compute(result, bind);
}

void prepareAveragePool2D(Node& node) {
  pool(node, [](const Shape& image, const Sweep& sweep, const Limits& limits) {
    // The order of the names must be that of the fields of `Border`, which is also the order
    // XNNPACK takes them in.
    const auto [top, right, bottom, left] = sweep.border(image);
    const auto op = createXnn(xnn_create_average_pooling2d_nhwc_f32, top, right, bottom, left,
                              sweep.window.height, sweep.window.width, sweep.stride.height,
                              sweep.stride.width, image[3], image[3], image[3], limits.low, limits.high, 0);
    // The lambda keeps its own copy of the shape, because it runs after the reference has gone out
    // of scope.
    return bindXnn(op, [image](xnn_operator_t op, const Operands& at) {
      return xnn_setup_average_pooling2d_nhwc_f32(op, image[0], image[1], image[2], at.input<float>(0),
                                                  at.result<float>(), nullptr);
    });
  });
}

void prepareMaxPool2D(Node& node) {
  pool(node, [](const Shape& image, const Sweep& sweep, const Limits& limits) {
    const auto [top, right, bottom, left] = sweep.border(image);
    // The two ones after the strides are the dilation. The channels come three times: as their
    // number, and as the distance between pixels in the input and in the result.
    const auto op =
        createXnn(xnn_create_max_pooling2d_nhwc_f32, top, right, bottom, left, sweep.window.height,
                  sweep.window.width, sweep.stride.height, sweep.stride.width, 1, 1, image[3], image[3],
                  image[3], limits.low, limits.high, 0);
    return bindXnn(op, [image](xnn_operator_t op, const Operands& at) {
      return xnn_setup_max_pooling2d_nhwc_f32(op, image[0], image[1], image[2], at.input<float>(0),
                                              at.result<float>(), nullptr);
    });
  });
}

/// One dimension after the other: sums stay short, so that large images lose no precision.
void prepareMean(Node& node) {
  Shape shape = node.floats(0);
  const int rank = static_cast<int>(shape.size());
  std::vector<bool> averaged(rank);
  // Flags make the order of the axes irrelevant, and an axis that is named twice is averaged once.
  for (const int axis : node.constantInts(1)) averaged[dimensionOf(axis, shape)] = true;

  // The shape that the node promises, with or without the averaged dims. The steps in between keep
  // these as 1, so that the axes still count the same dims.
  Shape result;
  for (int i = 0; i < rank; ++i)
    if (!averaged[i])
      result.push_back(shape[i]);
    else if (node.options<file::ReducerOptions>().keep_dims())
      result.push_back(1);

  // The loop below runs from the last axis to the first, so this one is averaged last.
  const int first = static_cast<int>(std::find(averaged.begin(), averaged.end(), true) - averaged.begin());
  if (first == rank) throw std::runtime_error("it has no dimension to average over");

  int from = node.index(0);
  // A shape of {2, 4, 6, 3} averaged over 1 and 2 takes two steps: 8 batches of 6 rows make {2, 4,
  // 1, 3}, then 2 batches of 4 rows make {2, 3}, or {2, 1, 1, 3} with `keep_dims`. The rows have 3
  // elements in both.
  for (int axis = rank - 1; axis >= first; --axis) {
    if (!averaged[axis]) continue;
    const size_t batch = elementCount({shape.begin(), shape.begin() + axis});
    const size_t length = elementCount({shape.begin() + axis + 1, shape.end()});
    const Bind mean = bindRowMean(batch, shape[axis], length);
    shape[axis] = 1;
    const bool last = axis == first;
    // Only the last step writes the output of the node. The others write temporaries, each of
    // which is the input of the next step.
    const int to = last ? node.output() : node.graph().addTemporary(kTfLiteFloat32);
    node.graph().addStep({from}, to, kTfLiteFloat32, last ? result : shape, mean);
    from = to;
  }
}

void prepareResizeBilinear(Node& node) {
  const auto& options = node.options<file::ResizeBilinearOptions>();
  const Shape& image = node.image(0);
  const std::vector<int> size = node.constantInts(1);
  if (size.size() != 2 || size[0] < 1 || size[1] < 1) throw std::runtime_error("it has no valid new size");
  // The two options place the pixels differently, and the choice of flags below would silently
  // prefer the corners.
  if (options.align_corners() && options.half_pixel_centers())
    throw std::runtime_error("it cannot align both corners and pixel centres");

  // From 3 pixels to 5, aligned corners move by 2 / 4 = 0.5 pixels for each new one, the other
  // modes by 3 / 5 = 0.6. Without flags XNNPACK works with pixel centres, so the case with neither
  // option has to ask for the legacy mode.
  const uint32_t flags = options.align_corners()        ? XNN_FLAG_ALIGN_CORNERS
                         : options.half_pixel_centers() ? 0
                                                        : XNN_FLAG_TENSORFLOW_LEGACY_MODE;
  const auto op = createXnn(xnn_create_resize_bilinear2d_nhwc_f32, image[3], image[3], image[3], flags);
  // Only height and width change; the batch and the channels stay as they are.
  node.compute({image[0], size[0], size[1], image[3]},
               bindXnn(op, [image, size](xnn_operator_t op, const Operands& at) {
                 return xnn_setup_resize_bilinear2d_nhwc_f32(op, image[0], image[1], image[2], size[0],
                                                             size[1], at.input<float>(0), at.result<float>(),
                                                             nullptr);
               }));
}

}  // namespace tflite
