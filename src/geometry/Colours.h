/// Colours as red, green and blue or as hue (in degrees), saturation and value; all others lie in [0, 1].
#pragma once

#include <algorithm>

namespace vesk::geometry {

/// Without saturation the result is black, whatever the value.
template <typename T>
void hsvToRgb(T hue, T saturation, T value, T& red, T& green, T& blue) {
  const auto store = [&](T r, T g, T b) { red = r, green = g, blue = b; };
  if (saturation <= 0) return store(0, 0, 0);

  const T sextant = hue >= 360 ? 0 : hue / 60;
  const int i = static_cast<int>(sextant);
  const T f = sextant - i;
  const T p = value * (1 - saturation);
  const T q = value * (1 - saturation * f);
  const T t = value * (1 - saturation * (1 - f));
  switch (i) {
    case 0:
      return store(value, t, p);
    case 1:
      return store(q, value, p);
    case 2:
      return store(p, value, t);
    case 3:
      return store(p, q, value);
    case 4:
      return store(t, p, value);
    default:
      return store(value, p, q);
  }
}

/// Greys have hue 0.
template <typename T>
void rgbToHsv(T red, T green, T blue, T& hue, T& saturation, T& value) {
  const T greatest = std::max({red, green, blue});
  const T range = greatest - std::min({red, green, blue});
  value = greatest;
  hue = saturation = 0;
  if (greatest <= 0 || range == 0) return;

  saturation = range / greatest;
  if (red >= greatest)
    hue = 60 * ((green - blue) / range);
  else if (green >= greatest)
    hue = 60 * ((blue - red) / range + 2);
  else
    hue = 60 * ((red - green) / range + 4);
  if (hue < 0) hue += 360;
}

}  // namespace vesk::geometry
