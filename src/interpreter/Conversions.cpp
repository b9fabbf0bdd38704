/*
 * Prepares casts from one element type to another. XNNPACK converts between half and single floats
 * and from unsigned bytes to floats; the other pairs go through bindConversion, whose loops call
 * convert on single elements.
 */
#include <cmath>
#include <limits>
#include <stdexcept>
#include <type_traits>

#include "interpreter/Loops.h"
#include "interpreter/Node.h"
#include "interpreter/Operators.h"

/// Operators that give elements another type.
namespace tflite {
namespace {

/// Integers keep their low bits. Floats lose their fraction and become what the integer can hold.
template <typename To, typename From>
To convert(From number) {
  if constexpr (std::is_floating_point_v<From> && std::is_integral_v<To>) {
    // C++ leaves the cast of NaN, or of a float beyond the integer's range, undefined, so these
    // cases are settled first. For int8_t, 300.5 gives 127, -200 gives -128 and 2.9 gives 2.
    if (std::isnan(number)) return 0;
    if (number <= static_cast<From>(std::numeric_limits<To>::min())) return std::numeric_limits<To>::min();
    // The largest int32_t becomes 2147483648 as a float, which is one too many. The >= catches
    // that float too, before it reaches the cast.
    if (number >= static_cast<From>(std::numeric_limits<To>::max())) return std::numeric_limits<To>::max();
  }
  return static_cast<To>(number);
}

/// The step that converts numbers to another type.
template <typename From>
Bind bindConversion(TfLiteType to, const Shape& shape) {
  // A comparison with zero makes 0.5 true, where a cast to an integer would give 0.
  if (to == kTfLiteBool)
    return bindElements<uint8_t, From>([](From number) { return uint8_t{number != 0}; }, shape, shape);
  Bind bind;
  withNumber<float, int32_t, int64_t, int16_t, int8_t, uint8_t>(to, [&](auto number) {
    using To = decltype(number);
    bind = bindElements<To, From>([](From from) { return convert<To>(from); }, shape, shape);
  });
  return bind;
}

}  // namespace

void prepareCast(Node& node) {
  const Shape& shape = node.input(0).shape;
  const TfLiteType from = node.input(0).type;
  const TfLiteType to = node.output().type;
  // XNNPACK sees the elements as this many rows of one channel, whatever their shape.
  const size_t count = elementCount(shape);
  if (from == kTfLiteFloat16 && to == kTfLiteFloat32)
    return node.compute(shape, bindRows<void, float>(createXnn(xnn_create_convert_nc_f16_f32, 1, 1, 1, 0),
                                                     count, xnn_setup_convert_nc_f16_f32));
  if (from == kTfLiteFloat32 && to == kTfLiteFloat16)
    return node.compute({0}, to, shape,
                        bindRows<float, void>(createXnn(xnn_create_convert_nc_f32_f16, 1, 1, 1, 0), count,
                                              xnn_setup_convert_nc_f32_f16));
  // The scale of 1 and zero point of 0 keep the values: 200 becomes 200.0.
  if (from == kTfLiteUInt8 && to == kTfLiteFloat32)
    return node.compute(
        shape, bindRows<uint8_t, float>(createXnn(xnn_create_convert_nc_qu8_f32, 1, 1, 1, 1.0f, 0, 0), count,
                                        xnn_setup_convert_nc_qu8_f32));
  if (from == kTfLiteBool) return node.compute({0}, to, shape, bindConversion<uint8_t>(to, shape));
  withNumber<float, int32_t, int64_t, int16_t, int8_t, uint8_t>(
      from, [&](auto number) { node.compute({0}, to, shape, bindConversion<decltype(number)>(to, shape)); });
}

}  // namespace tflite
