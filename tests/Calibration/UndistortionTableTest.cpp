/*
 * Checks the 64 by 64 grids that tell where in a camera's image each viewing direction lies. Cells
 * hold x and y as fractions of the image size, with y counted from the bottom up. A grid comes
 * from projecting one ray per cell through a calibration, or from the hardcoded table when the
 * calibration is null or flat.
 */
#include <gmock/gmock.h>

#include "Calibration/FisheyeCalibration.h"
#include "Calibration/FlatCalibration.h"
#include "Calibration/KbRad4.h"
#include "Calibration/UndistortionTable.h"
#include "Calibration/VeskCalibration.h"

namespace vesk {
namespace {

Point2 Cell(const UndistortionGrid& grid, int row, int column) {
  // Rows follow one another with two floats per cell: row 63, column 32 starts at 2 * (64 * 63 +
  // 32) = 8128.
  return Point2(&grid[static_cast<std::size_t>(2 * (64 * row + column))]);
}

/// Whether x grows along every row and y falls down every column, as in an image that isn't mirrored.
bool IsUpright(const UndistortionGrid& grid) {
  for (int i = 0; i < 64; ++i) {
    for (int j = 1; j < 64; ++j) {
      // Written as !(a > b) so that a NaN fails as well.
      if (!(Cell(grid, i, j).x() > Cell(grid, i, j - 1).x())) return false;
      if (!(Cell(grid, j, i).y() < Cell(grid, j - 1, i).y())) return false;
    }
  }
  return true;
}

TEST(UndistortionTable, HoldsTheGridOfATypicalCamera) {
  const UndistortionGrid& grid = HardcodedUndistortionTable();
  EXPECT_EQ(Cell(grid, 0, 0), Point2(0.152475F, 0.845913F));
  EXPECT_EQ(Cell(grid, 63, 32), Point2(0.504732F, 0.026050F));
  EXPECT_TRUE(IsUpright(grid));
  for (std::size_t i = 0; i < grid.size(); i += 2) {
    ASSERT_TRUE(grid[i] >= 0.025612F && grid[i] <= 0.971642F) << i << ": " << grid[i];
    ASSERT_TRUE(grid[i + 1] >= 0.026050F && grid[i + 1] <= 0.972074F) << i << ": " << grid[i + 1];
  }
}

TEST(UndistortionTable, TellsWhereEachDirectionLies) {
  const qm::KbRad4Camera camera{
      {200, 200, 318, 242, 0, {0.02F, -0.01F, 0, 0}}, {1, 0, 0, 0, 1, 0, 0, 0, 1}, {}, 640, 480};
  const auto radial = std::make_shared<qm::KbRad4>(std::vector{camera, camera});
  LegacyCamera lens;
  lens.f = lens.extrinsicF = 200;
  lens.offset = {318, 242};
  lens.radial = {0.3F, 0, 0, 0, 0, 0};
  const auto legacy = std::make_shared<VeskCalibration>(640.0F, 480.0F, 40.0F, 0.0F, lens, lens,
                                                        ImageOffsets{}, std::array{1.0F, 1.0F}, true);

  // The number beside each calibration is added to its pixels before scaling: nothing for KbRad4,
  // half a pixel for the legacy lens.
  const std::vector<std::pair<std::shared_ptr<Calibration>, float>> cases{{radial, 0.0F}, {legacy, 0.5F}};
  for (const auto& [calibration, pixel_centre] : cases) {
    const auto table = GenerateUndistortionTable(calibration, true);
    for (const auto& [row, column] : {std::pair(0, 0), {5, 60}, {31, 32}, {63, 63}}) {
      // Columns 0 and 63 look along -31.5 / 8 = -3.9375 and 3.9375, so straight ahead falls
      // between cells 31 and 32.
      const Point2 ray((column - 31.5F) / 8, (row - 31.5F) / 8);
      const Point2 pixel = calibration->RectilinearToPixel(ray, 1);
      const Point2 cell = Cell((*table)[1], row, column);
      EXPECT_NEAR(cell.x(), (pixel.x() + pixel_centre) / 640, 1e-5) << calibration->get_type_name();
      EXPECT_NEAR(cell.y(), 1 - (pixel.y() + pixel_centre) / 480, 1e-5) << calibration->get_type_name();
    }
  }
}

TEST(UndistortionTable, FillsTheCamerasThatThereAre) {
  const UndistortionGrid none{};
  EXPECT_EQ((*GenerateUndistortionTable(nullptr, true))[1], HardcodedUndistortionTable());
  const auto flat = std::make_shared<FlatCalibration>(std::vector<float>{}, "vesk");
  // With false, the hardcoded table fills only the first grid. The fisheye pair below has a second
  // camera of its own and fills both grids even so.
  EXPECT_EQ(*GenerateUndistortionTable(flat, false), (UndistortionTable{HardcodedUndistortionTable(), none}));

  const FisheyeCamera lens{200, 200, 320, 240, {}, {}};
  const auto fisheye = std::make_shared<FisheyeCalibration>(640, 480, FisheyeCalibrationData{40, lens, lens});
  EXPECT_TRUE(IsUpright((*GenerateUndistortionTable(fisheye, false))[1]));

  const auto lone = std::make_shared<qm::KbRad4>(std::vector<qm::KbRad4Camera>(1));
  // The flag is set, yet no hardcoded grid steps in for the camera that a KbRad4 calibration
  // lacks.
  EXPECT_EQ((*GenerateUndistortionTable(lone, true))[1], none);
}

}  // namespace
}  // namespace vesk
