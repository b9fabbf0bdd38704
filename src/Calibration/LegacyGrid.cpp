/*
 * Lays out evenly spaced points and sends them through a camera's maps, by way of S in both
 * directions, into a flat buffer of grid coordinates.
 */
#include "Calibration/LegacyGrid.h"

#include "geometry/CameraRays.h"

namespace vesk {

Grid GridSpec(const Point2& corner, const Point2& opposite, float columns, float rows, bool wholeRange) {
  const Point2 extent = opposite - corner;
  const Point2 cell = extent.cwiseQuotient(Point2(columns, rows));
  // Corners (0, 0) and (4, 2) with 4 columns and 2 rows give the origin (0.5, 0.5) and the step
  // (1, 1), or (4, 2) for the whole range.
  return {corner + cell / 2, wholeRange ? extent : cell};
}

void MapGrid(const LegacyCamera& camera, unsigned flags, float* buffer, const Grid& input, int columns,
             int rows, bool space, const Grid& output) {
  const auto map = [&](Point2 q) {
    if (flags & kToPixels) {
      if (space) q.x() = -q.x();  // the device frame's x runs against that of the planes
      return camera.MapSP(geometry::rectilinearToStereographic(q));
    }
    const Point2 s = camera.MapPS(q);
    return space ? s : geometry::stereographicToRectilinear(s);
  };

  // `kWriteYX` has both layout bits set and so serves as the mask. The buffer needs two floats per
  // point for XY and YX, otherwise one.
  const unsigned layout = flags & kWriteYX;
  for (int row = 0; row < rows; ++row) {
    for (int column = 0; column < columns; ++column) {
      const Point2 point = map(input.origin + Point2(column, row).cwiseProduct(input.step));
      const Point2 out = (point - output.origin).cwiseQuotient(output.step);
      if (layout == kWriteYX) *buffer++ = out.y();
      if (layout != kWriteY) *buffer++ = out.x();
      if (layout == kWriteY || layout == kWriteXY) *buffer++ = out.y();
    }
  }
}

}  // namespace vesk
