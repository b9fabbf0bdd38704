/*
 * Holds several calibration models to one interface, reached through their base class. The first
 * test checks the tensor's length, the frames and where the extrinsics lie inside the tensor. The
 * second puts extreme numbers into three of the models and calls their methods, where getting to
 * the end is the success.
 */
#include <gmock/gmock.h>

#include <limits>

#include "Calibration/Calibration.h"
#include "Calibration/FisheyeCalibration.h"
#include "Calibration/FlatCalibration.h"
#include "Calibration/ForwardDistortionGrid.h"
#include "Calibration/KbRad4.h"
#include "Calibration/VeskCalibration.h"
#include "utility/Json.h"

namespace vesk {
namespace {

TEST(Calibration, GivesTheNetworksOneTensorPerModel) {
  std::vector<qm::GridCamera> grid(2);
  std::vector<qm::KbRad4Camera> radial(2);
  // Both models put the second camera at x = -0.04, which the last check expects as 40: a thousand
  // times as much, with the sign turned.
  grid[1].transformation.matrix(0, 3) = radial[1].translation[0] = -0.04F;

  // Each entry holds a model, its tensor length and the indexes at which the cameras' extrinsics
  // start. The second block begins twelve numbers before the end: 47 - 35 = 12 and 15164 - 15152 =
  // 12.
  const std::tuple<std::shared_ptr<Calibration>, std::size_t, std::vector<std::uint64_t>> models[] = {
      {std::make_shared<VeskCalibration>(640, 480, 64, 0, LegacyCamera{}, LegacyCamera{}, ImageOffsets{},
                                         std::array<float, 2>{1, 1}, false),
       71,
       {}},
      {std::make_shared<FisheyeCalibration>(640, 480, FisheyeCalibrationData{}), 23, {}},
      {std::make_shared<FlatCalibration>(std::vector<float>(7), "vesk"), 7, {}},
      {std::make_shared<qm::KbRad4>(radial), 47, {12, 35}},
      {std::make_shared<qm::ForwardDistortionGrid>(grid), 15164, {7570, 15152}},
  };
  for (const auto& [model, length, indexes] : models) {
    SCOPED_TRACE(model->get_type_name());
    const std::vector<float> tensor = model->as_vector();
    EXPECT_EQ(tensor.size(), length);
    EXPECT_TRUE(model->get_transform_to(model->get_native_frame())->isIdentity());
    EXPECT_FALSE(model->get_transform_to(static_cast<CoordinateFrame>(2)));

    if (indexes.empty()) continue;
    const std::vector<TensorExtrinsics> extrinsics = model->get_extrinsics_rt();
    ASSERT_EQ(extrinsics.size(), indexes.size());
    for (std::size_t i = 0; i < indexes.size(); ++i) {
      // An assertion, as the next line uses the index to point into the tensor.
      ASSERT_EQ(extrinsics[i].index, indexes[i]);
      EXPECT_TRUE(std::equal(extrinsics[i].values.begin(), extrinsics[i].values.end(), &tensor[indexes[i]]));
    }
    EXPECT_EQ(extrinsics[1].values[9], 40);
  }
}

/// Peers and recordings decide about these numbers: the results may be useless, but not harmful.
TEST(Calibration, BearsAnyNumbers) {
  constexpr float kInfinity = std::numeric_limits<float>::infinity();
  // 1e38 is finite, but ten times as much no longer fits a float, so products with it easily
  // overflow.
  for (const float odd : {std::numeric_limits<float>::quiet_NaN(), kInfinity, -kInfinity, 0.0F, 1e38F}) {
    qm::KbRad4Camera camera{{odd, odd, odd, odd, odd, {odd, odd, odd, odd}}, {}, {odd, 0, 0}, odd, 0};
    camera.rotation.fill(odd);
    const FisheyeCamera lens{odd, odd, odd, odd, {odd, odd, odd, odd}, {odd, odd, odd}};
    const std::shared_ptr<Calibration> models[] = {
        std::make_shared<qm::KbRad4>(std::vector{qm::KbRad4Camera{}, camera}),
        std::make_shared<FisheyeCalibration>(1, 1, FisheyeCalibrationData{odd, lens, lens}),
        std::make_shared<FlatCalibration>(std::vector<float>{odd, odd}, ""),
    };
    // The results of these calls aren't looked at; an exception or a crash is what fails here.
    for (const auto& model : models) {
      model->Rotate180();
      model->get_baseline();
      model->get_transform_to(CoordinateFrame::VeskLegacy);
      for (const int index : {0, 1}) {
        model->PixelToRectilinear({odd, 1}, index);
        model->RectilinearToPixel({odd, 1}, index);
      }
      // JSON has no NaN or infinity, yet writing must still give a text.
      EXPECT_NE(WriteJson(model->to_json()), "");
    }
  }
}

}  // namespace
}  // namespace vesk
