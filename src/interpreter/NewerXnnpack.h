/*
 * Makes calls in the older style work on newer operators. A creator fills an operator object that
 * owns the newer handle and remembers what the newer function wants to be told later. The setup
 * function then gives the newer operator its sizes, provides a workspace where one is needed and
 * passes on the pointers, and running executes the handle and after it a possible follower. So the
 * order is create, set up, run, and the input, the output and the operator object have to stay in
 * place from setup until the run is over.
 */
#pragma once

#include <algorithm>
#include <cmath>
#include <memory>
#include <utility>

#include "interpreter/Memory.h"
#include "interpreter/Xnnpack.h"

/// XNNPACK's functions of 2022 (Debian 12), which our operators call, in terms of those of 2024 (Debian 13).
/// The newer ones are told sizes later, borrow the memory they work in, and leave limits to an operator of
/// their own. In this namespace, the older ones hide those of the same names.
namespace tflite {

// Owns the newer handle and the memory that it borrows. The destructor's body deletes the handle
// before the members go, so it never outlives its slopes or workspace. The unique pointers rule
// out copies and the declared destructor rules out moves, so no two objects hold the same handle.
struct xnn_operator {
  ~xnn_operator() { ::xnn_delete_operator(newer); }
  // Replaces the workspace, which makes the pointer from an earlier call invalid. The new buffer
  // is allocated before the old one is released, so for a moment both count towards the limit.
  // Zero bytes still give a pointer that is not null.
  void* work(size_t bytes) { return (workspace = allocateBuffer(bytes)).get(); }

  ::xnn_operator_t newer = nullptr;
  std::unique_ptr<xnn_operator> next;  ///< Works on the result.
  // Known at creation, but wanted by the newer functions when they are told the sizes.
  size_t channels = 1;
  // Kept for an operator whose newer handle is created as late as in setup.
  uint32_t flags = 0;
  size_t rowHeight = 0;  ///< Of what a transposed convolution makes of a row, if nothing is cut off.
  // Handed to the newer operator as a second input, so they have to live until it has run.
  LargeVector<float> slopes;
  Buffer workspace;
};
using xnn_operator_t = xnn_operator*;

inline void xnn_delete_operator(xnn_operator_t op) { delete op; }

// The follower comes second because it reads what the first one has written. The recursion would
// go down a chain of any length.
inline xnn_status xnn_run_operator(xnn_operator_t op, pthreadpool_t threads) {
  check(::xnn_run_operator(op->newer, threads));
  return op->next ? xnn_run_operator(op->next.get(), threads) : xnn_status_success;
}

/// An older function that creates an operator: `fill(op, arguments...)` does it.
template <typename Fill>
struct Creator {
  Fill fill;
};
// Lets a creator be declared from a lambda without naming its type, as C++17 does not deduce that
// for an aggregate by itself.
template <typename Fill>
Creator(Fill) -> Creator<Fill>;

// The operator has an owner before it is filled, so if a creator throws halfway, the destructor
// still frees the handle and the follower made so far.
template <typename Fill, typename... Arguments>
std::shared_ptr<xnn_operator> createXnn(const Creator<Fill>& create, Arguments... arguments) {
  auto op = std::make_shared<xnn_operator>();
  check(create.fill(*op, arguments...));
  return op;
}

// Each element from one other.

template <xnn_unary_operator kind>
constexpr Creator newerUnary{[](xnn_operator& op, size_t, size_t, size_t, auto... parametersAndFlags) {
  // The trailing zero makes sure that there is a second number even when flags are the only
  // argument. Clamp gets {low, high, flags, 0} and uses the first two; a leaky ReLU gets {slope,
  // flags, 0}, so its slope comes first; abs gets {flags, 0} and reads neither.
  const float numbers[] = {static_cast<float>(parametersAndFlags)..., 0};
  xnn_unary_params parameters;
  parameters.clamp = {numbers[0], numbers[1]};  // a union: the others have the first at most
  return xnn_create_unary_elementwise_nc(kind, xnn_datatype_fp32, xnn_datatype_fp32, &parameters, nullptr,
                                         nullptr, 0, &op.newer);
}};
constexpr auto xnn_create_abs_nc_f32 = newerUnary<xnn_unary_abs>;
constexpr auto xnn_create_bankers_rounding_nc_f32 = newerUnary<xnn_unary_bankers_rounding>;
constexpr auto xnn_create_ceiling_nc_f32 = newerUnary<xnn_unary_ceiling>;
constexpr auto xnn_create_clamp_nc_f32 = newerUnary<xnn_unary_clamp>;
constexpr auto xnn_create_elu_nc_f32 = newerUnary<xnn_unary_elu>;
constexpr auto xnn_create_floor_nc_f32 = newerUnary<xnn_unary_floor>;
constexpr auto xnn_create_hardswish_nc_f32 = newerUnary<xnn_unary_hardswish>;
constexpr auto xnn_create_leaky_relu_nc_f32 = newerUnary<xnn_unary_leaky_relu>;
constexpr auto xnn_create_negate_nc_f32 = newerUnary<xnn_unary_negate>;
constexpr auto xnn_create_sigmoid_nc_f32 = newerUnary<xnn_unary_sigmoid>;
constexpr auto xnn_create_square_nc_f32 = newerUnary<xnn_unary_square>;
constexpr auto xnn_create_square_root_nc_f32 = newerUnary<xnn_unary_square_root>;

/// Those for 8-bit numbers take a scale, a zero point and limits, which are always those of the type.
template <xnn_datatype from, xnn_datatype to>
constexpr Creator newerConversion{[](xnn_operator& op, size_t, size_t, size_t, auto first, auto... others) {
  // For 8-bit numbers the others begin with the zero point, and the limits and flags behind it are
  // not used. For half-precision floats the flags are the sole argument and land in the first, so
  // the list is just {0}.
  const int zeroPoint[] = {static_cast<int>(others)..., 0};
  const xnn_quantization_params quantization{zeroPoint[0], static_cast<float>(first)};
  // In each conversion below at least one side is a float, which has no scale, so the same
  // quantization can be given for both sides.
  return xnn_create_unary_elementwise_nc(xnn_unary_convert, from, to, nullptr, &quantization, &quantization,
                                         0, &op.newer);
}};
constexpr auto xnn_create_convert_nc_f16_f32 = newerConversion<xnn_datatype_fp16, xnn_datatype_fp32>;
constexpr auto xnn_create_convert_nc_f32_f16 = newerConversion<xnn_datatype_fp32, xnn_datatype_fp16>;
constexpr auto xnn_create_convert_nc_f32_qs8 = newerConversion<xnn_datatype_fp32, xnn_datatype_qint8>;
constexpr auto xnn_create_convert_nc_f32_qu8 = newerConversion<xnn_datatype_fp32, xnn_datatype_quint8>;
constexpr auto xnn_create_convert_nc_qs8_f32 = newerConversion<xnn_datatype_qint8, xnn_datatype_fp32>;
constexpr auto xnn_create_convert_nc_qu8_f32 = newerConversion<xnn_datatype_quint8, xnn_datatype_fp32>;

// One implementation for all functions of one input, as they differ in nothing but the handle.
struct SetupUnary {
  xnn_status operator()(xnn_operator_t op, size_t count, const void* from, void* to,
                        pthreadpool_t threads) const {
    // Treats the data as a flat row of single elements, since the shape does not matter here. The
    // creators ignore the channels they are given, so the count has to be that of all elements: 10
    // rows of 4 channels are 40.
    check(xnn_reshape_unary_elementwise_nc(op->newer, count, 1, 1, 1, threads));
    return xnn_setup_unary_elementwise_nc(op->newer, from, to);
  }
};
// Being objects and not functions, these end the lookup of their names here, so global functions
// of the same names do not compete with them.
constexpr SetupUnary xnn_setup_abs_nc_f32, xnn_setup_bankers_rounding_nc_f32, xnn_setup_ceiling_nc_f32,
    xnn_setup_clamp_nc_f32, xnn_setup_convert_nc_f16_f32, xnn_setup_convert_nc_f32_f16,
    xnn_setup_convert_nc_f32_qs8, xnn_setup_convert_nc_f32_qu8, xnn_setup_convert_nc_qs8_f32,
    xnn_setup_convert_nc_qu8_f32, xnn_setup_elu_nc_f32, xnn_setup_floor_nc_f32, xnn_setup_hardswish_nc_f32,
    xnn_setup_leaky_relu_nc_f32, xnn_setup_negate_nc_f32, xnn_setup_sigmoid_nc_f32, xnn_setup_square_nc_f32,
    xnn_setup_square_root_nc_f32;

// Each element from two others.

template <xnn_binary_operator kind>
constexpr Creator newerBinary{[](xnn_operator& op, uint32_t) {
  // The null pointers stand for quantizations, which floats do not have.
  return xnn_create_binary_elementwise_nd(kind, xnn_datatype_fp32, nullptr, nullptr, nullptr, 0, &op.newer);
}};
// These take flags alone; the arithmetic ones below take limits as well.
constexpr auto xnn_create_maximum_nd_f32 = newerBinary<xnn_binary_maximum>;
constexpr auto xnn_create_minimum_nd_f32 = newerBinary<xnn_binary_minimum>;
constexpr auto xnn_create_squared_difference_nd_f32 = newerBinary<xnn_binary_squared_difference>;

template <xnn_binary_operator kind>
constexpr Creator newerArithmetic{[](xnn_operator& op, float low, float high, uint32_t flags) {
  // One finite limit is enough to need a clamp: 0 and infinity, as for a ReLU, add a follower,
  // while minus and plus infinity add none and save a second pass over the result.
  if (std::isfinite(low) || std::isfinite(high)) {
    op.next = std::make_unique<xnn_operator>();
    // Calls the fill function itself, since the follower belongs to this operator and not to a
    // shared pointer.
    check(xnn_create_clamp_nc_f32.fill(*op.next, 1, 1, 1, low, high, flags));
  }
  return newerBinary<kind>.fill(op, flags);
}};
constexpr auto xnn_create_add_nd_f32 = newerArithmetic<xnn_binary_add>;
constexpr auto xnn_create_divide_nd_f32 = newerArithmetic<xnn_binary_divide>;
constexpr auto xnn_create_multiply_nd_f32 = newerArithmetic<xnn_binary_multiply>;
constexpr auto xnn_create_subtract_nd_f32 = newerArithmetic<xnn_binary_subtract>;

struct SetupBinary {
  xnn_status operator()(xnn_operator_t op, size_t rankOfA, const size_t* a, size_t rankOfB, const size_t* b,
                        const float* fromA, const float* fromB, float* to, pthreadpool_t threads) const {
    check(xnn_reshape_binary_elementwise_nd(op->newer, rankOfA, a, rankOfB, b, threads));
    if (op->next) {
      // Counts the elements of the broadcast result, as the clamp wants a flat count. Dims are
      // matched from the last one backwards, and a missing one counts as 1. For {3, 1} and {2, 1,
      // 4} the factors are 4 from b, 3 from a and 2 from b, which makes 24.
      size_t count = 1;
      for (size_t i = 1; i <= std::max(rankOfA, rankOfB); ++i) {
        const size_t ofA = i <= rankOfA ? a[rankOfA - i] : 1;
        count *= ofA == 1 && i <= rankOfB ? b[rankOfB - i] : ofA;
      }
      // Clamps in place: by the time the follower runs, the unclamped result is in the output.
      check(xnn_setup_clamp_nc_f32(op->next.get(), count, to, to, threads));
    }
    return xnn_setup_binary_elementwise_nd(op->newer, fromA, fromB, to);
  }
};
constexpr SetupBinary xnn_setup_add_nd_f32, xnn_setup_divide_nd_f32, xnn_setup_maximum_nd_f32,
    xnn_setup_minimum_nd_f32, xnn_setup_multiply_nd_f32, xnn_setup_squared_difference_nd_f32,
    xnn_setup_subtract_nd_f32;

// Rows of channels.

/// One long row is faster than several short ones, so it keeps the slopes of several.
constexpr Creator xnn_create_prelu_nc_f32{
    [](xnn_operator& op, size_t channels, size_t, size_t, const float* slopes, uint32_t flags) {
      op.channels = channels;
      // Stores 8 copies for 2 to 1023 channels and one otherwise. With 3 channels that makes 24
      // slopes, the same three over and over.
      for (int copies = 1 < channels && channels < 1024 ? 8 : 1; copies > 0; --copies)
        op.slopes.insert(op.slopes.end(), slopes, slopes + channels);
      return newerBinary<xnn_binary_prelu>.fill(op, flags);
    }};
inline xnn_status xnn_setup_prelu_nc_f32(xnn_operator_t op, size_t rows, const float* from, float* to,
                                         pthreadpool_t threads) {
  // Yields the number of copies, 8 or 1, as the slopes are all that tells it.
  size_t together = op->slopes.size() / op->channels;
  // Rows can be joined if they divide evenly into groups. Otherwise each row stays alone and just
  // the first copy of the slopes is read.
  if (rows % together != 0) together = 1;
  // With 3 channels and 8 copies, 16 rows become {2, 24} and 10 rows stay {10, 3}. The second
  // number is also the whole shape of the slopes, which is why the call below passes a pointer to
  // it.
  const size_t shape[] = {rows / together, op->channels * together};
  return SetupBinary()(op, 2, shape, 1, shape + 1, from, op->slopes.data(), to, threads);
}

constexpr Creator xnn_create_softmax_nc_f32{
    [](xnn_operator& op, size_t channels, size_t, size_t, uint32_t flags) {
      op.channels = channels;
      return ::xnn_create_softmax_nc_f32(flags, &op.newer);
    }};
inline xnn_status xnn_setup_softmax_nc_f32(xnn_operator_t op, size_t rows, const float* from, float* to,
                                           pthreadpool_t threads) {
  const size_t channels = op->channels;
  // The channels appear three times: as their number and as the distance between rows in the input
  // and in the output, which therefore have no gaps.
  check(xnn_reshape_softmax_nc_f32(op->newer, channels, channels, channels, rows, threads));
  return ::xnn_setup_softmax_nc_f32(op->newer, from, to);
}

constexpr Creator xnn_create_global_average_pooling_nwc_f32{
    [](xnn_operator& op, size_t channels, size_t, size_t, float, float, uint32_t flags) {
      // A creator is not told the number of rows, so the shape to average over is put together in
      // setup.
      op.channels = channels;
      return xnn_create_reduce_nd(xnn_reduce_mean, xnn_datatype_fp32, nullptr, nullptr, flags, &op.newer);
    }};
inline xnn_status xnn_setup_global_average_pooling_nwc_f32(xnn_operator_t op, size_t batch, size_t rows,
                                                           const float* from, float* to,
                                                           pthreadpool_t threads) {
  // Averages over the middle dim: a shape of {2, 49, 8} gives 2 times 8 means, one for each image
  // and channel.
  const int64_t axis = 1;
  const size_t shape[] = {batch, rows, op->channels};
  check(xnn_reshape_reduce_nd(op->newer, 1, &axis, 3, shape, nullptr, nullptr, threads));
  return xnn_setup_reduce_nd(op->newer, nullptr, from, to);  // floats need no memory to be summed in
}

// Images.

/// The newer functions could share code and weights among operators.
template <auto create>
constexpr Creator newerConvolution{
    [](xnn_operator& op, auto... arguments) { return create(arguments..., nullptr, nullptr, &op.newer); }};
// The colons matter: without them the name would mean the constant that is being declared here.
constexpr auto xnn_create_convolution2d_nhwc_f32 = newerConvolution<::xnn_create_convolution2d_nhwc_f32>;
constexpr auto xnn_create_convolution2d_nhwc_qu8 = newerConvolution<::xnn_create_convolution2d_nhwc_qu8>;
// The newer function has another name, so it needs no colons.
constexpr auto xnn_create_convolution2d_nhwc_qc8 = newerConvolution<xnn_create_convolution2d_nhwc_qs8_qc8w>;

template <auto reshape, auto setup>
constexpr auto setupConvolution = [](xnn_operator_t op, size_t batch, size_t height, size_t width, auto* from,
                                     auto* to, pthreadpool_t threads) {
  size_t bytes = 0, alignment, newHeight, newWidth;
  // Has to come first, as it tells how large a workspace these sizes need. The alignment and the
  // new sizes are filled in because the function reports them, but they are not read; the
  // workspace is aligned to 64 bytes in any case.
  check(reshape(op->newer, batch, height, width, &bytes, &alignment, &newHeight, &newWidth, threads));
  // The operator object keeps the workspace, since it is used during the run and not here.
  return setup(op->newer, op->work(bytes), from, to);
};
constexpr auto xnn_setup_convolution2d_nhwc_f32 =
    setupConvolution<xnn_reshape_convolution2d_nhwc_f32, ::xnn_setup_convolution2d_nhwc_f32>;
constexpr auto xnn_setup_convolution2d_nhwc_qu8 =
    setupConvolution<xnn_reshape_convolution2d_nhwc_qu8, ::xnn_setup_convolution2d_nhwc_qu8>;
constexpr auto xnn_setup_convolution2d_nhwc_qc8 =
    setupConvolution<xnn_reshape_convolution2d_nhwc_qs8_qc8w, xnn_setup_convolution2d_nhwc_qs8_qc8w>;

constexpr Creator xnn_create_deconvolution2d_nhwc_f32{
    [](xnn_operator& op, uint32_t top, uint32_t right, uint32_t bottom, uint32_t left, uint32_t height,
       uint32_t width, uint32_t strideHeight, auto... others) {
      // Zero turns off the splitting into rows in setup, as the height of a result is never zero
      // there. Padding at the top or bottom cuts rows off the whole image, which would be wrong
      // for each row on its own.
      op.rowHeight = top + bottom == 0 ? strideHeight : 0;
      return ::xnn_create_deconvolution2d_nhwc_f32(top, right, bottom, left, height, width, strideHeight,
                                                   others..., nullptr, nullptr, &op.newer);
    }};
inline xnn_status xnn_setup_deconvolution2d_nhwc_f32(xnn_operator_t op, size_t batch, size_t height,
                                                     size_t width, uint32_t missingRows,
                                                     uint32_t missingColumns, const float* from, float* to,
                                                     pthreadpool_t threads) {
  size_t newHeight = 0, newWidth;
  // Can be called twice for one setup; the last call decides what the operator works on.
  const auto reshape = [&](size_t images, size_t rows) {
    check(xnn_reshape_deconvolution2d_nhwc_f32(op->newer, images, rows, width, missingRows, missingColumns,
                                               &newHeight, &newWidth, threads));
  };
  // Tells the height of the result, which shows whether rows overlap. With stride 2 and a kernel
  // of height 2, 5 rows give 2 * 4 + 2 = 10, which is 5 * 2, so each row makes two of its own and
  // becomes an image. With a kernel of height 3 they give 11, share rows and stay together.
  reshape(batch, height);
  // It works on as many pixels at once as there are images, for a single one pixel by pixel. Rows that share
  // none of the result can be images.
  if (newHeight == height * op->rowHeight) reshape(batch * height, 1);
  // The pointers are the same for both ways of splitting: images follow one another in memory just
  // as rows do.
  return ::xnn_setup_deconvolution2d_nhwc_f32(op->newer, from, to);
}

/// The older functions that create a pool take the channels before the limits.
constexpr Creator xnn_create_average_pooling2d_nhwc_f32{
    [](xnn_operator& op, uint32_t top, uint32_t right, uint32_t bottom, uint32_t left, uint32_t height,
       uint32_t width, uint32_t strideHeight, uint32_t strideWidth, size_t channels, size_t, size_t,
       float low, float high, uint32_t flags) {
      // The newer function takes the channels at setup, so they are left out of the call below.
      op.channels = channels;
      return ::xnn_create_average_pooling2d_nhwc_f32(top, right, bottom, left, height, width, strideHeight,
                                                     strideWidth, low, high, flags, &op.newer);
    }};
inline xnn_status xnn_setup_average_pooling2d_nhwc_f32(xnn_operator_t op, size_t batch, size_t height,
                                                       size_t width, const float* from, float* to,
                                                       pthreadpool_t threads) {
  const size_t channels = op->channels;
  size_t bytes = 0, alignment, newHeight, newWidth;
  // Pixels are taken to lie without gaps, so the channels also serve as both strides.
  check(xnn_reshape_average_pooling2d_nhwc_f32(op->newer, batch, height, width, channels, channels, channels,
                                               &bytes, &alignment, &newHeight, &newWidth, threads));
  return ::xnn_setup_average_pooling2d_nhwc_f32(op->newer, op->work(bytes), from, to);
}

/// The newer function takes no strides that pass over pixels. Then it pools everywhere, and a convolution
/// that leaves every channel as it is picks the results.
constexpr Creator xnn_create_max_pooling2d_nhwc_f32{
    [](xnn_operator& op, uint32_t top, uint32_t right, uint32_t bottom, uint32_t left, uint32_t height,
       uint32_t width, uint32_t strideHeight, uint32_t strideWidth, uint32_t dilationHeight,
       uint32_t dilationWidth, size_t channels, size_t, size_t, float low, float high, uint32_t flags) {
      op.channels = channels;
      // A stride larger than the window leaves out pixels. With a window of 2, a stride of 3 and 8
      // rows, pooling everywhere gives 7 rows, of which the follower picks 0, 3 and 6, the same 3
      // that the stride would have given.
      if (strideHeight > height || strideWidth > width) {
        // One weight for each channel. They can go at the end of this block because creating a
        // convolution packs the weights into memory of its own.
        const LargeVector<float> ones(channels, 1.0f);
        op.next = std::make_unique<xnn_operator>();
        // A 1x1 kernel without padding or bias, with as many groups as channels and one channel in
        // and out of each, multiplies every value it visits by 1. Its strides are the ones asked
        // for.
        check(xnn_create_convolution2d_nhwc_f32.fill(*op.next, 0, 0, 0, 0, 1, 1, strideHeight, strideWidth, 1,
                                                     1, channels, 1, 1, channels, channels, ones.data(),
                                                     nullptr, low, high, XNN_FLAG_DEPTHWISE_CONVOLUTION));
        // Has to come after the follower was created with the real strides.
        strideHeight = strideWidth = 1;
      }
      return ::xnn_create_max_pooling2d_nhwc_f32(top, right, bottom, left, height, width, strideHeight,
                                                 strideWidth, dilationHeight, dilationWidth, low, high, flags,
                                                 &op.newer);
    }};
inline xnn_status xnn_setup_max_pooling2d_nhwc_f32(xnn_operator_t op, size_t batch, size_t height,
                                                   size_t width, const float* from, float* to,
                                                   pthreadpool_t threads) {
  const size_t channels = op->channels;
  size_t newHeight = 0, newWidth = 0;
  // With a follower, the new sizes are those of pooling at every position, not those of the final
  // result.
  check(xnn_reshape_max_pooling2d_nhwc_f32(op->newer, batch, height, width, channels, channels, channels,
                                           &newHeight, &newWidth, threads));
  if (op->next) {
    // Holds the result of pooling everywhere: one image of 7 by 7 pixels with 8 channels takes 392
    // floats, or 1568 bytes.
    auto* everywhere = static_cast<float*>(op->work(batch * newHeight * newWidth * channels * sizeof(float)));
    // The follower is given the caller's output before that pointer is redirected to the
    // workspace, which the pool fills and the follower then reads.
    check(xnn_setup_convolution2d_nhwc_f32(op->next.get(), batch, newHeight, newWidth, everywhere, to,
                                           threads));
    to = everywhere;
  }
  return ::xnn_setup_max_pooling2d_nhwc_f32(op->newer, from, to);
}

/// The newer function creates it for one size of the result.
constexpr Creator xnn_create_resize_bilinear2d_nhwc_f32{
    [](xnn_operator& op, size_t channels, size_t, size_t, uint32_t flags) {
      // Just takes notes; the newer handle stays null until the first setup, which therefore has
      // to come before a run.
      op.channels = channels;
      op.flags = flags;
      return xnn_status_success;
    }};
inline xnn_status xnn_setup_resize_bilinear2d_nhwc_f32(xnn_operator_t op, size_t batch, size_t height,
                                                       size_t width, size_t newHeight, size_t newWidth,
                                                       const float* from, float* to, pthreadpool_t threads) {
  const size_t channels = op->channels;
  // The size of the result is fixed when the newer operator is created, so each setup deletes the
  // previous one and makes another. The handle is set to null along with that, so that the
  // destructor does not delete it a second time if creating the next one fails.
  size_t bytes = 0, alignment;
  ::xnn_delete_operator(std::exchange(op->newer, nullptr));
  check(::xnn_create_resize_bilinear2d_nhwc_f32(newHeight, newWidth, op->flags, &op->newer));
  check(xnn_reshape_resize_bilinear2d_nhwc_f32(op->newer, batch, height, width, channels, channels, channels,
                                               &bytes, &alignment, threads));
  // The workspace is renewed too, as its size belongs to the operator just created.
  return ::xnn_setup_resize_bilinear2d_nhwc_f32(op->newer, op->work(bytes), from, to);
}

}  // namespace tflite
