#pragma once

#include <xnnpack.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <tuple>
#include <utility>

#include "interpreter/Memory.h"

/// The functions of XNNPACK that our operators call, as they were in 2022 (Debian 12), in terms of those of
/// 2024 (Debian 13). These are told sizes later, borrow the memory they work in, and leave limits to an
/// operator of their own. In this namespace, the older ones hide those of the same names.
namespace tflite {

struct xnn_operator {
  ::xnn_operator_t newer = nullptr;
  std::unique_ptr<xnn_operator> limits;  ///< Works on the result.
  size_t channels = 1;
  uint32_t flags = 0;
  LargeVector<float> slopes;
  Buffer workspace;

  void* work(size_t bytes) { return (workspace = allocateBuffer(bytes)).get(); }
  ~xnn_operator() { ::xnn_delete_operator(newer); }
};
using xnn_operator_t = xnn_operator*;

inline void xnn_delete_operator(xnn_operator_t op) { delete op; }

inline xnn_status xnn_run_operator(xnn_operator_t op, pthreadpool_t threads) {
  if (const auto failure = ::xnn_run_operator(op->newer, threads)) return failure;
  return op->limits ? xnn_run_operator(op->limits.get(), threads) : xnn_status_success;
}

/// Creates an operator at the place that its last argument points to. `create(op, others...)` fills it in.
template <typename Create>
struct Creator {
  Create create;

  template <typename... Arguments>
  xnn_status operator()(Arguments... arguments) const {
    return call(std::tuple(arguments...), std::make_index_sequence<sizeof...(arguments) - 1>());
  }

 private:
  template <typename Arguments, size_t... i>
  xnn_status call(const Arguments& arguments, std::index_sequence<i...>) const {
    auto op = std::make_unique<xnn_operator>();
    if (const auto failure = create(*op, std::get<i>(arguments)...)) return failure;
    *std::get<sizeof...(i)>(arguments) = op.release();
    return xnn_status_success;
  }
};
template <typename Create>
Creator(Create) -> Creator<Create>;

// Each element from one other.

/// The older functions take up to two parameters after the channels.
template <xnn_unary_operator kind>
constexpr Creator newerUnary{[](xnn_operator& op, size_t, size_t, size_t, auto... parametersAndFlags) {
  const float numbers[] = {static_cast<float>(parametersAndFlags)..., 0};
  xnn_unary_params parameters;
  parameters.clamp = {numbers[0], numbers[1]};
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
constexpr Creator newerConversion{[](xnn_operator& op, size_t, size_t, size_t, float scale, auto... others) {
  const int numbers[] = {static_cast<int>(others)..., 0};
  const xnn_quantization_params quantization{numbers[0], scale};
  return xnn_create_unary_elementwise_nc(xnn_unary_convert, from, to, nullptr, &quantization, &quantization,
                                         0, &op.newer);
}};
constexpr auto xnn_create_convert_nc_f16_f32 = newerConversion<xnn_datatype_fp16, xnn_datatype_fp32>;
constexpr auto xnn_create_convert_nc_f32_f16 = newerConversion<xnn_datatype_fp32, xnn_datatype_fp16>;
constexpr auto xnn_create_convert_nc_f32_qs8 = newerConversion<xnn_datatype_fp32, xnn_datatype_qint8>;
constexpr auto xnn_create_convert_nc_f32_qu8 = newerConversion<xnn_datatype_fp32, xnn_datatype_quint8>;
constexpr auto xnn_create_convert_nc_qs8_f32 = newerConversion<xnn_datatype_qint8, xnn_datatype_fp32>;
constexpr auto xnn_create_convert_nc_qu8_f32 = newerConversion<xnn_datatype_quint8, xnn_datatype_fp32>;

struct SetupUnary {
  xnn_status operator()(xnn_operator_t op, size_t count, const void* from, void* to,
                        pthreadpool_t threads) const {
    if (const auto failure = xnn_reshape_unary_elementwise_nc(op->newer, count, 1, 1, 1, threads))
      return failure;
    return xnn_setup_unary_elementwise_nc(op->newer, from, to);
  }
};
constexpr SetupUnary xnn_setup_abs_nc_f32, xnn_setup_bankers_rounding_nc_f32, xnn_setup_ceiling_nc_f32,
    xnn_setup_clamp_nc_f32, xnn_setup_convert_nc_f16_f32, xnn_setup_convert_nc_f32_f16,
    xnn_setup_convert_nc_f32_qs8, xnn_setup_convert_nc_f32_qu8, xnn_setup_convert_nc_qs8_f32,
    xnn_setup_convert_nc_qu8_f32, xnn_setup_elu_nc_f32, xnn_setup_floor_nc_f32, xnn_setup_hardswish_nc_f32,
    xnn_setup_leaky_relu_nc_f32, xnn_setup_negate_nc_f32, xnn_setup_sigmoid_nc_f32, xnn_setup_square_nc_f32,
    xnn_setup_square_root_nc_f32;

// Each element from two others.

template <xnn_binary_operator kind>
constexpr Creator newerBinary{[](xnn_operator& op, uint32_t) {
  return xnn_create_binary_elementwise_nd(kind, xnn_datatype_fp32, nullptr, nullptr, nullptr, 0, &op.newer);
}};
constexpr auto xnn_create_maximum_nd_f32 = newerBinary<xnn_binary_maximum>;
constexpr auto xnn_create_minimum_nd_f32 = newerBinary<xnn_binary_minimum>;
constexpr auto xnn_create_squared_difference_nd_f32 = newerBinary<xnn_binary_squared_difference>;

template <xnn_binary_operator kind>
constexpr Creator newerArithmetic{[](xnn_operator& op, float low, float high, uint32_t flags) {
  if (std::isfinite(low) || std::isfinite(high)) {
    op.limits = std::make_unique<xnn_operator>();
    if (const auto failure = xnn_create_clamp_nc_f32.create(*op.limits, 1, 1, 1, low, high)) return failure;
  }
  return newerBinary<kind>.create(op, flags);
}};
constexpr auto xnn_create_add_nd_f32 = newerArithmetic<xnn_binary_add>;
constexpr auto xnn_create_divide_nd_f32 = newerArithmetic<xnn_binary_divide>;
constexpr auto xnn_create_multiply_nd_f32 = newerArithmetic<xnn_binary_multiply>;
constexpr auto xnn_create_subtract_nd_f32 = newerArithmetic<xnn_binary_subtract>;

struct SetupBinary {
  xnn_status operator()(xnn_operator_t op, size_t rankOfA, const size_t* shapeOfA, size_t rankOfB,
                        const size_t* shapeOfB, const float* a, const float* b, float* to,
                        pthreadpool_t threads) const {
    if (const auto failure =
            xnn_reshape_binary_elementwise_nd(op->newer, rankOfA, shapeOfA, rankOfB, shapeOfB, threads))
      return failure;
    if (op->limits) {
      size_t count = 1;
      for (size_t i = 1; i <= std::max(rankOfA, rankOfB); ++i)
        count *= i > rankOfA || (i <= rankOfB && shapeOfA[rankOfA - i] == 1) ? shapeOfB[rankOfB - i]
                                                                             : shapeOfA[rankOfA - i];
      if (const auto failure = xnn_setup_clamp_nc_f32(op->limits.get(), count, to, to, threads))
        return failure;
    }
    return xnn_setup_binary_elementwise_nd(op->newer, a, b, to);
  }
};
constexpr SetupBinary xnn_setup_add_nd_f32, xnn_setup_divide_nd_f32, xnn_setup_maximum_nd_f32,
    xnn_setup_minimum_nd_f32, xnn_setup_multiply_nd_f32, xnn_setup_squared_difference_nd_f32,
    xnn_setup_subtract_nd_f32;

// Rows of channels.

constexpr Creator xnn_create_prelu_nc_f32{
    [](xnn_operator& op, size_t channels, size_t, size_t, const float* slopes, uint32_t flags) {
      op.slopes.assign(slopes, slopes + channels);
      return newerBinary<xnn_binary_prelu>.create(op, flags);
    }};
inline xnn_status xnn_setup_prelu_nc_f32(xnn_operator_t op, size_t rows, const float* from, float* to,
                                         pthreadpool_t threads) {
  const size_t shape[] = {rows, op->slopes.size()};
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
  if (const auto failure = xnn_reshape_softmax_nc_f32(op->newer, channels, channels, channels, rows, threads))
    return failure;
  return ::xnn_setup_softmax_nc_f32(op->newer, from, to);
}

constexpr Creator xnn_create_global_average_pooling_nwc_f32{
    [](xnn_operator& op, size_t channels, size_t, size_t, float, float, uint32_t flags) {
      op.channels = channels;
      return xnn_create_reduce_nd(xnn_reduce_mean, xnn_datatype_fp32, nullptr, nullptr, flags, &op.newer);
    }};
inline xnn_status xnn_setup_global_average_pooling_nwc_f32(xnn_operator_t op, size_t batch, size_t rows,
                                                           const float* from, float* to,
                                                           pthreadpool_t threads) {
  const int64_t axis = 1;
  const size_t shape[] = {batch, rows, op->channels};
  if (const auto failure = xnn_reshape_reduce_nd(op->newer, 1, &axis, 3, shape, nullptr, nullptr, threads))
    return failure;
  return xnn_setup_reduce_nd(op->newer, nullptr, from, to);  // floats need no memory to be summed in
}

// Images.

/// The newer functions could share weights and code among operators.
template <auto create>
constexpr Creator newerConvolution{
    [](xnn_operator& op, auto... arguments) { return create(arguments..., nullptr, nullptr, &op.newer); }};

constexpr auto xnn_create_convolution2d_nhwc_f32 = newerConvolution<::xnn_create_convolution2d_nhwc_f32>;
constexpr auto xnn_create_convolution2d_nhwc_qu8 = newerConvolution<::xnn_create_convolution2d_nhwc_qu8>;
constexpr auto xnn_create_convolution2d_nhwc_qc8 = newerConvolution<xnn_create_convolution2d_nhwc_qs8_qc8w>;
constexpr auto xnn_create_deconvolution2d_nhwc_f32 = newerConvolution<::xnn_create_deconvolution2d_nhwc_f32>;

template <auto reshape, auto setup>
constexpr auto setupConvolution = [](xnn_operator_t op, size_t batch, size_t height, size_t width, auto* from,
                                     auto* to, pthreadpool_t threads) {
  size_t bytes = 0, alignment, newHeight, newWidth;
  if (const auto failure =
          reshape(op->newer, batch, height, width, &bytes, &alignment, &newHeight, &newWidth, threads))
    return failure;
  return setup(op->newer, op->work(bytes), from, to);
};
constexpr auto xnn_setup_convolution2d_nhwc_f32 =
    setupConvolution<xnn_reshape_convolution2d_nhwc_f32, ::xnn_setup_convolution2d_nhwc_f32>;
constexpr auto xnn_setup_convolution2d_nhwc_qu8 =
    setupConvolution<xnn_reshape_convolution2d_nhwc_qu8, ::xnn_setup_convolution2d_nhwc_qu8>;
constexpr auto xnn_setup_convolution2d_nhwc_qc8 =
    setupConvolution<xnn_reshape_convolution2d_nhwc_qs8_qc8w, xnn_setup_convolution2d_nhwc_qs8_qc8w>;

inline xnn_status xnn_setup_deconvolution2d_nhwc_f32(xnn_operator_t op, size_t batch, size_t height,
                                                     size_t width, uint32_t missingRows,
                                                     uint32_t missingColumns, const float* from, float* to,
                                                     pthreadpool_t threads) {
  size_t newHeight, newWidth;
  if (const auto failure = xnn_reshape_deconvolution2d_nhwc_f32(
          op->newer, batch, height, width, missingRows, missingColumns, &newHeight, &newWidth, threads))
    return failure;
  return ::xnn_setup_deconvolution2d_nhwc_f32(op->newer, from, to);
}

constexpr Creator xnn_create_average_pooling2d_nhwc_f32{
    [](xnn_operator& op, uint32_t top, uint32_t right, uint32_t bottom, uint32_t left, uint32_t height,
       uint32_t width, uint32_t strideHeight, uint32_t strideWidth, size_t channels, size_t, size_t,
       float low, float high, uint32_t flags) {
      op.channels = channels;
      return ::xnn_create_average_pooling2d_nhwc_f32(top, right, bottom, left, height, width, strideHeight,
                                                     strideWidth, low, high, flags, &op.newer);
    }};
inline xnn_status xnn_setup_average_pooling2d_nhwc_f32(xnn_operator_t op, size_t batch, size_t height,
                                                       size_t width, const float* from, float* to,
                                                       pthreadpool_t threads) {
  const size_t channels = op->channels;
  size_t bytes = 0, alignment, newHeight, newWidth;
  if (const auto failure = xnn_reshape_average_pooling2d_nhwc_f32(op->newer, batch, height, width, channels,
                                                                  channels, channels, &bytes, &alignment,
                                                                  &newHeight, &newWidth, threads))
    return failure;
  return ::xnn_setup_average_pooling2d_nhwc_f32(op->newer, op->work(bytes), from, to);
}

constexpr Creator xnn_create_max_pooling2d_nhwc_f32{
    [](xnn_operator& op, uint32_t top, uint32_t right, uint32_t bottom, uint32_t left, uint32_t height,
       uint32_t width, uint32_t strideHeight, uint32_t strideWidth, uint32_t dilationHeight,
       uint32_t dilationWidth, size_t channels, size_t, size_t, float low, float high, uint32_t flags) {
      op.channels = channels;
      return ::xnn_create_max_pooling2d_nhwc_f32(top, right, bottom, left, height, width, strideHeight,
                                                 strideWidth, dilationHeight, dilationWidth, low, high, flags,
                                                 &op.newer);
    }};
inline xnn_status xnn_setup_max_pooling2d_nhwc_f32(xnn_operator_t op, size_t batch, size_t height,
                                                   size_t width, const float* from, float* to,
                                                   pthreadpool_t threads) {
  const size_t channels = op->channels;
  size_t newHeight, newWidth;
  if (const auto failure = xnn_reshape_max_pooling2d_nhwc_f32(
          op->newer, batch, height, width, channels, channels, channels, &newHeight, &newWidth, threads))
    return failure;
  return ::xnn_setup_max_pooling2d_nhwc_f32(op->newer, from, to);
}

/// The newer function creates it for one size of the result.
constexpr Creator xnn_create_resize_bilinear2d_nhwc_f32{
    [](xnn_operator& op, size_t channels, size_t, size_t, uint32_t flags) {
      op.channels = channels;
      op.flags = flags;
      return xnn_status_success;
    }};
inline xnn_status xnn_setup_resize_bilinear2d_nhwc_f32(xnn_operator_t op, size_t batch, size_t height,
                                                       size_t width, size_t newHeight, size_t newWidth,
                                                       const float* from, float* to, pthreadpool_t threads) {
  ::xnn_delete_operator(std::exchange(op->newer, nullptr));
  if (const auto failure =
          ::xnn_create_resize_bilinear2d_nhwc_f32(newHeight, newWidth, op->flags, &op->newer))
    return failure;
  const size_t channels = op->channels;
  size_t bytes = 0, alignment;
  if (const auto failure = xnn_reshape_resize_bilinear2d_nhwc_f32(
          op->newer, batch, height, width, channels, channels, channels, &bytes, &alignment, threads))
    return failure;
  return ::xnn_setup_resize_bilinear2d_nhwc_f32(op->newer, op->work(bytes), from, to);
}

}  // namespace tflite
