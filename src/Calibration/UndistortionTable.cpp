/*
 * Produces, for up to two cameras, grids that tell where fixed viewing directions land in the raw
 * image. The calibration's type picks the concrete model, which writes its own grid; with no
 * calibration, or a type that has no generator, a stored grid is copied instead. That stored grid
 * is computed once from a fitted camera and then corrected at ten reference cells.
 */
#include "Calibration/UndistortionTable.h"

#include <algorithm>
#include <limits>

#include "Calibration/FisheyeCalibration.h"
#include "Calibration/KbRad4.h"
#include "Calibration/VeskCalibration.h"
#include "log/Log.h"

namespace vesk {
namespace {

constexpr int kSide = 64;

// The model writes through a bare float pointer, so each grid must hold 2 * kSide * kSide floats,
// and cameras may not exceed the table's two.
template <class Model>
void Fill(UndistortionTable& table, const Model& model, int cameras) {
  for (int camera = 0; camera < cameras; ++camera)
    model.fill_undistortion_table(table[static_cast<std::size_t>(camera)].data(), kSide, kSide, camera);
}

/// A camera fitted to the reference cells of the stored grid.
VeskCalibration TypicalCamera() {
  constexpr float kSize = 384;
  LegacyCamera camera;
  camera.f = camera.extrinsicF = 0.3163077F * kSize;
  camera.offset = {0.4971802F * kSize - 0.5F, 0.5004897F * kSize - 0.5F};
  camera.tangential = {-0.002836176F, -0.002399022F};
  camera.rotation = {0.01010826F, 0.004352083F, 0.002183575F};
  camera.radialSP = {0.1414761F, -0.09723432F, 0.01330157F, 0, 0, 0};
  // The last three radialSP coefficients are zero, so the denominator is 1 and has no pole; the
  // radius needs no limit. Both must be set here because the constructor runs with fitting off.
  camera.limitSP = std::numeric_limits<float>::max();
  return VeskCalibration(kSize, kSize, 0, 0, camera, camera, {}, {1, 1}, false);
}

UndistortionGrid StoredGrid() {
  struct Cell {
    int row, column;
    float x, y;
  };
  constexpr Cell kReference[]{
      {0, 0, 0.152475F, 0.845913F},   {0, 31, 0.491841F, 0.972074F},  {0, 63, 0.846041F, 0.844428F},
      {31, 0, 0.025636F, 0.507303F},  {31, 31, 0.476107F, 0.522492F}, {31, 63, 0.971642F, 0.505300F},
      {32, 32, 0.515520F, 0.482908F}, {63, 0, 0.151616F, 0.153072F},  {63, 32, 0.504732F, 0.026050F},
      {63, 63, 0.843833F, 0.151566F},
  };

  UndistortionGrid grid;
  TypicalCamera().fill_undistortion_table(grid.data(), kSide, kSide, 0);
  for (const Cell& cell : kReference) {
    // Cells are row by row with two floats each: row 31, column 63 starts at 2 * (64 * 31 + 63) =
    // 4094.
    const std::size_t index = 2 * (kSide * cell.row + cell.column);
    grid[index] = cell.x;
    grid[index + 1] = cell.y;
  }
  return grid;
}

}  // namespace

const UndistortionGrid& HardcodedUndistortionTable() {
  // Built on first use; initialisation of a local static is thread-safe, and later calls return
  // the same grid.
  static const UndistortionGrid grid = StoredGrid();
  return grid;
}

std::shared_ptr<const UndistortionTable> GenerateUndistortionTable(
    const std::shared_ptr<const Calibration>& calibration, bool second_camera) {
  // Value-initialised, so a camera that nothing fills below keeps a grid of zeros.
  const auto table = std::make_shared<UndistortionTable>();
  const int wanted = second_camera ? 2 : 1;
  switch (calibration ? calibration->get_type() : CalibrationType::Flat) {
    case CalibrationType::Legacy:
      VESK_LOG_INFO(console, "Generating VeskCalibration Distortion Matrix");
      Fill(*table, dynamic_cast<const VeskCalibration&>(*calibration), wanted);
      break;
    case CalibrationType::Fisheye:
      VESK_LOG_INFO(console, "Generating FisheyeCalibration Distortion Matrix");
      Fill(*table, dynamic_cast<const FisheyeCalibration&>(*calibration), 2);
      break;
    case CalibrationType::KbRad4: {
      VESK_LOG_INFO(console, "Generating KbRad4 Distortion Matrix");
      const auto& radial = dynamic_cast<const qm::KbRad4&>(*calibration);
      // At most two, since the table has no room for further cameras.
      Fill(*table, radial, std::min(2, static_cast<int>(radial.cameras().size())));
      break;
    }
    case CalibrationType::Flat:
    case CalibrationType::ForwardDistortionGrid:
      VESK_LOG_INFO(console, "Generating Hardcoded Distortion Matrix");
      std::fill_n(table->begin(), wanted, HardcodedUndistortionTable());
      break;
  }
  return table;
}

}  // namespace vesk
