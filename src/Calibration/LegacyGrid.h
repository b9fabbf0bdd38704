#pragma once

#include "Calibration/LegacyCamera.h"

namespace vesk {

/// Evenly spaced points: column j, row i stands for origin + (j, i) step.
struct Grid {
  Point2 origin;
  Point2 step;
};

/// The centres of columns x rows cells that fill the rectangle between two corners. With `wholeRange` the
/// step is the whole extent, so that one step leads from edge to edge.
Grid GridSpec(const Point2& corner, const Point2& opposite, float columns, float rows, bool wholeRange);

/// A direction and a layout for `MapGrid`.
enum GridFlags : unsigned {
  kWriteX = 0,
  kWriteY = 1,
  kWriteXY = 2,
  kWriteYX = 3,
  kFromPixels = 0,
  kToPixels = 4,
};

/// Maps every point of `input` between the camera's planes P and R and writes the results row by row, in
/// steps from the origin of `output`. With `space` set, directions take the place of R: points of S when
/// written, (x, 1, y) in the legacy device frame when read.
void MapGrid(const LegacyCamera& camera, unsigned flags, float* buffer, const Grid& input, int columns,
             int rows, bool space, const Grid& output);

}  // namespace vesk
