/*
 * Checks that calibration JSON turns into the right model, or into none. Samples come mostly from
 * the models' own writers, are altered where a document could fit two models, and go through the
 * factory with a 640 x 480 image. One grid also goes the whole way through written text and back.
 */
#include <gmock/gmock.h>

#include "Calibration/CalibrationFactory.h"
#include "Calibration/FisheyeCalibration.h"
#include "Calibration/ForwardDistortionGrid.h"
#include "Calibration/KbRad4.h"
#include "Calibration/VeskCalibration.h"
#include "utility/Json.h"

namespace vesk {
namespace {

TEST(CalibrationFactory, RecognisesEveryModel) {
  const Value legacy = VeskCalibration(640, 480, 64, 0, {}, {}, {}, {1, 1}, true).to_json();
  const Value fisheye = FisheyeCalibration(640, 480, FisheyeCalibrationData{}).to_json();
  const Value kbrad4 = qm::KbRad4(std::vector<qm::KbRad4Camera>(2)).to_json();
  // One entry with the grid's distortion model is enough, even behind an empty one.
  const Value grid =
      Value::parse(R"({"intrinsics": [{}, {"distortionModel": "GRID_INVERSE"}], "transformations": []})");

  // The intrinsics decide before the name, and the name before the cameras.
  Value gridNamedFisheye = grid;
  gridNamedFisheye["name"] = "fisheye";
  // This one gets the grid's intrinsics but not its transformations, and stays a KbRad4.
  Value brokenGrid = kbrad4;
  brokenGrid["intrinsics"] = grid.get("intrinsics");
  Value legacyWithCameras = legacy;
  legacyWithCameras["cameras"] = kbrad4.get("cameras");

  const std::pair<Value, CalibrationType> cases[] = {
      {legacy, CalibrationType::Legacy},
      {fisheye, CalibrationType::Fisheye},
      {kbrad4, CalibrationType::KbRad4},
      {grid, CalibrationType::ForwardDistortionGrid},
      {gridNamedFisheye, CalibrationType::ForwardDistortionGrid},
      {brokenGrid, CalibrationType::KbRad4},
      {legacyWithCameras, CalibrationType::Legacy},
  };
  for (const auto& [json, type] : cases) {
    const auto calibration = calib_from_json(json, 640, 480);
    ASSERT_TRUE(calibration);
    EXPECT_EQ(calibration->get_type(), type);
  }
}

TEST(CalibrationFactory, BuildsARecordedGridAgain) {
  std::vector<qm::GridCamera> cameras(2);
  for (const int i : {0, 1}) {
    qm::GridCamera& camera = cameras[i];
    const std::string name = i == 0 ? "cam_ir_left" : "cam_ir_right";
    camera.intrinsics = {300, 301, 319.5F + i, 239.5F, {}, name, "type"};
    // Each number is a tenth of its index, found from its address, so swapped or lost numbers
    // would show.
    for (float& number : camera.intrinsics.inverseDistortion)
      number = 0.1F * static_cast<float>(&number - camera.intrinsics.inverseDistortion.data());
    camera.transformation = {Matrix4::Identity(), "body", name};
    camera.transformation.matrix(0, 3) = -0.0625F * i;
    camera.width = 640;
    camera.height = 480;
  }
  Matrix4 to_legacy = Matrix4::Identity();
  to_legacy(0, 3) = 32;
  const qm::ForwardDistortionGrid grid(cameras, to_legacy);

  const auto read =
      calib_from_json(Value::parse(WriteJson(calib_to_json(grid), {true, false, true})), 640, 480);
  // Equality is exact, so the text has to carry floats such as 0.1 without loss. The cast throws
  // if another model came back.
  EXPECT_EQ(dynamic_cast<const qm::ForwardDistortionGrid&>(*read), grid);
  EXPECT_EQ(read->get_transform_to(CoordinateFrame::VeskLegacy), to_legacy);
}

TEST(CalibrationFactory, RefusesTheRest) {
  // A hash that matches no model gives null; one unfit camera beside a good one is enough for
  // that.
  for (const char* text : {"{}", R"({"name": "flat", "data": [1]})", R"({"cameras": []})",
                           R"({"cameras": {}})", R"({"cameras": [{"calibration": {"name": "other"}}]})",
                           R"({"cameras": [{"calibration": {"name": "QM_kb_rad4"}}, 5]})"})
    EXPECT_EQ(calib_from_json(Value::parse(text), 640, 480), nullptr) << text;
  // These throw instead: the first two are no hash, the others name a model but lack its data.
  for (const char* text : {"[]", "5", R"({"name": "vesk"})", R"({"name": "fisheye"})"})
    EXPECT_ANY_THROW(calib_from_json(Value::parse(text), 640, 480)) << text;
}

}  // namespace
}  // namespace vesk
