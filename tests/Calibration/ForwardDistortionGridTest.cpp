/*
 * Tests the distortion grid with a lens whose pixels can be worked out by formula. One helper
 * builds the lens table, another a rig file around it, and the tests load that file, sometimes
 * damaged, and compare pixels, extrinsics, tensors and bytes with computed values. The file lists
 * the right camera first, while the model puts the left one at index 0, so an index into the
 * file's JSON and a camera index mean different cameras.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <cstring>

#include "Calibration/ForwardDistortionGrid.h"
#include "Calibration/KbRad4.h"
#include "utility/Json.h"
#include "utility/Value.h"

namespace qm {
namespace {

using testing::HasSubstr;
using vesk::Matrix4;
using vesk::Point2;
using vesk::Value;

/// A lens that moves the point (x, y) to (x + x y / 10, y): bilinear, so that the grid holds it exactly.
Value distortion() {
  // The four numbers after the 70 x 54 size undo the loop's formula: -4 * 0.125 + 0.5 = 0 is the
  // first column or row, and 4 * 0.125 + 0.5 = 1 the last. The points that follow go row by row.
  Value::Array parameters{70, 54, 0.125, 0.125, 0.5, 0.5};
  for (int row = 0; row < 54; ++row)
    for (int column = 0; column < 70; ++column) {
      const double x = (column / 69.0 - 0.5) * 8;
      const double y = (row / 53.0 - 0.5) * 8;
      parameters.insert(parameters.end(), {x + x * y / 10, y});
    }
  return parameters;
}

/// A calibration file with the right camera first, placed from a frame of the rig's own.
Value file() {
  Value json = Value::parse(R"({
    "intrinsics": [
      {"name": "cam_ir_right", "type": "pinhole", "distortionModel": "GRID_INVERSE",
       "focalLengthPixels": [400, 402], "principalPointPixels": [320, 200], "resolutionPixels": [640, 400]},
      {"name": "cam_rgb_left"},
      {"name": "cam_ir_left", "type": "pinhole", "distortionModel": "GRID_INVERSE",
       "focalLengthPixels": [410, 412], "principalPointPixels": [321, 201], "resolutionPixels": [640, 400]}],
    "transformations": [
      {"from": "rig", "to": "cam_ir_left", "quaternionXYZW": [0, 0, 1, 0], "translationMeters": [0.01, 0, 0]},
      {"from": "rig", "to": "cam_ir_right", "quaternionXYZW": [0, 0, 1, 0], "translationMeters": [-0.05, 0, 0]}]})");
  json["intrinsics"][0]["inverseDistortionParameters"] = distortion();
  json["intrinsics"][2]["inverseDistortionParameters"] = distortion();
  return json;
}

TEST(ForwardDistortionGrid, FindsThePixelOfARay) {
  const ForwardDistortionGrid grid(640, 400, file());
  EXPECT_EQ(grid.invalid_fields(), 0);
  const auto expected = [](double x, double y) {
    return Point2((x + x * y / 10) * 410 + 321, y * 412 + 201);
  };
  for (float x = -4; x <= 4; x += 0.3F)
    for (float y = -4; y <= 4; y += 0.3F)
      EXPECT_LT((grid.RectilinearToPixel({x, y}, 0) - expected(x, y)).norm(), 1e-3) << x << ", " << y;

  // Steps of 0.3 from -4 end at 3.8, so the far corner gets its own check: no cell lies beyond it.
  EXPECT_LT((grid.RectilinearToPixel({4, 4}, 0) - expected(4, 4)).norm(), 1e-3);
  // Rays outside the grid stop at its edge; NaN has no nearest edge and stays NaN.
  EXPECT_LT((grid.RectilinearToPixel({-INFINITY, 1e30F}, 0) - expected(-4, 4)).norm(), 1e-3);
  EXPECT_TRUE(grid.RectilinearToPixel({0, NAN}, 0).hasNaN());
  EXPECT_THROW(grid.RectilinearToPixel({0, 0}, 2), std::out_of_range);
  EXPECT_THROW(grid.RectilinearToPixel({0, 0}, -1), std::out_of_range);
}

TEST(ForwardDistortionGrid, PlacesTheCamerasRelativeToTheLeftOne) {
  ForwardDistortionGrid grid(640, 400, file());
  EXPECT_TRUE(grid.get_extrinsic_matrix(0).isIdentity());
  Matrix4 expected = Matrix4::Identity();
  // Both cameras have the same half turn, so the rotations cancel and -0.05 - 0.01 = -0.06
  // remains. The model gives it as 60, a thousand times as much and with the sign turned.
  expected(0, 3) = 60;
  EXPECT_TRUE(grid.get_extrinsic_matrix(1).isApprox(expected)) << "not as other models place it";
  EXPECT_NEAR(grid.get_baseline(), 60000, 1);

  Matrix4 right = Matrix4::Identity();
  right(0, 3) = -0.06F;
  EXPECT_THROW(grid.set_extrinsics({right}), std::invalid_argument);
  grid.set_extrinsics({right, Matrix4::Identity()});
  EXPECT_TRUE(grid.get_extrinsic_matrix(0).isApprox(expected));
}

TEST(ForwardDistortionGrid, ReportsWhatDoesNotFitTheImages) {
  Value json = file();
  EXPECT_EQ(ForwardDistortionGrid(640, 480, json).invalid_fields(), ForwardDistortionGrid::kHeightDiffers);
  EXPECT_EQ(ForwardDistortionGrid(NAN, 400, json).invalid_fields(), ForwardDistortionGrid::kWidthDiffers);
  json["intrinsics"][0].asHash().erase("inverseDistortionParameters");
  const ForwardDistortionGrid incomplete(640, 400, json);
  EXPECT_EQ(incomplete.invalid_fields(), ForwardDistortionGrid::kDistortionMissing);
  // Entry 0 of the file is the right camera, hence index 1 here. Loading without the table works;
  // mapping is what throws.
  EXPECT_THROW(incomplete.RectilinearToPixel({0, 0}, 1), std::runtime_error);
}

TEST(ForwardDistortionGrid, HalvesTheIntrinsicsForBinnedImages) {
  const std::vector<float> tensor = ForwardDistortionGrid(640, 400, file(), true).as_vector();
  // Pixel centres sit at halves, so the principal point moves to (321 + 0.5) / 2 - 0.5 = 160.25,
  // while the focal length is just halved, 410 / 2 = 205.
  EXPECT_EQ(std::vector<float>(tensor.begin(), tensor.begin() + 4),
            (std::vector<float>{205, 206, 160.25, 100.25}));
}

TEST(ForwardDistortionGrid, TurnsWithTheDevice) {
  for (const bool binned : {false, true}) {
    const ForwardDistortionGrid upright(640, 400, file(), binned);
    ForwardDistortionGrid turned = upright;
    turned.Rotate180();
    EXPECT_TRUE(turned.get_extrinsic_matrix(1).isApprox(upright.get_extrinsic_matrix(1)));
    EXPECT_EQ(turned.to_native_json()["intrinsics"][0]["name"].ToString(), "cam_ir_left");
    const Point2 last = binned ? Point2(319, 199) : Point2(639, 399);
    for (const Point2& ray : {Point2(0.4F, -0.7F), Point2(-3, 2)})
      for (const int camera : {0, 1}) {
        // After a half turn the cameras swap places, the ray points the other way and pixels count
        // from the far corner. For ray (0, 0) and camera 0, unbinned, the upright right camera
        // gives (320, 200), so the turned one must give (639 - 320, 399 - 200) = (319, 199).
        const Point2 expected = last - upright.RectilinearToPixel(-ray, 1 - camera);
        EXPECT_LT((turned.RectilinearToPixel(ray, camera) - expected).norm(), 1e-3) << ray.transpose();
      }
    turned.Rotate180();
    EXPECT_THAT(turned.as_vector(), testing::Pointwise(testing::FloatNear(1e-4F), upright.as_vector()));
  }
}

TEST(ForwardDistortionGrid, SurvivesItsBinaryForm) {
  Value json = file();
  json["intrinsics"][0]["type"] = "a text that a record can't hold";
  const ForwardDistortionGrid original(640, 400, json);
  std::vector<std::uint8_t> blob = original.to_blob().data;
  // Eight bytes of count and two records of 30464: 8 + 2 * 30464 = 60936.
  ASSERT_EQ(blob.size(), 60936);
  const ForwardDistortionGrid read(blob);
  EXPECT_EQ(read.to_bytes(), blob);
  EXPECT_EQ(read.as_vector(), original.as_vector());
  // Fifteen characters of the text survive, and the right camera has moved from entry 0 to index
  // 1.
  EXPECT_EQ(read.to_native_json()["intrinsics"][1]["type"].ToString(), "a text that a r");

  // The length of the first camera's name.
  std::memset(&blob[8 + 30280 + 16], 0xff, 8);
  // The length now claims 2^64 - 1 characters; the name comes out empty instead of being read past
  // the record.
  EXPECT_EQ(ForwardDistortionGrid(blob).to_native_json()["intrinsics"][0]["name"].ToString(), "");
}

TEST(ForwardDistortionGrid, ArrivesAsPinholeCameras) {
  const ForwardDistortionGrid grid(640, 400, file());
  const KbRad4 received(640, 400, Value::parse(vesk::WriteJson(grid.to_json())));
  ASSERT_EQ(received.cameras().size(), 2);
  EXPECT_EQ(received.get_camera_matrix(0), (std::vector<float>{410, 0, 321, 0, 412, 201, 0, 0, 1}));
  // The distortion doesn't make the journey: the receiver sees pinhole cameras with zero
  // coefficients.
  EXPECT_EQ(received.get_distortion_coefficients(0), std::vector<float>(4));
  EXPECT_NEAR(received.get_baseline(), grid.get_baseline(), 1);
}

TEST(ForwardDistortionGrid, RefusesWhatIsIncomplete) {
  const auto bytes = [](std::uint64_t count, std::size_t size) {
    std::vector<std::uint8_t> blob(size);
    std::memcpy(blob.data(), &count, std::min(size, sizeof(count)));
    return blob;
  };
  // Too short for the count, no camera, one byte short of 8 + 30464, and a count whose product
  // 2^60 * 30464 wraps to 0 in 64 bits, which would make 8 bytes look enough.
  for (const auto& blob : {bytes(1, 7), bytes(0, 8), bytes(1, 30471), bytes(std::uint64_t{1} << 60, 8)})
    EXPECT_THROW(ForwardDistortionGrid{blob}, std::runtime_error) << blob.size();

  const Value good = file();
  const auto refused = [&](const std::function<void(Value&)>& damage) {
    Value json = good;
    damage(json);
    EXPECT_ANY_THROW(ForwardDistortionGrid(640, 400, json));
  };
  refused([](Value& json) { json = 5; });
  refused([](Value& json) { json.asHash().erase("intrinsics"); });
  refused([](Value& json) { json["transformations"] = "none"; });
  refused([](Value& json) { json["transformations"][0] = 1; });
  refused([](Value& json) { json["transformations"][0]["quaternionXYZW"].asArray().pop_back(); });
  refused([](Value& json) { json["intrinsics"][0]["focalLengthPixels"] = Value::Array{1}; });
  refused([](Value& json) { json["intrinsics"][0]["resolutionPixels"] = Value::Array{640}; });
  // One short of the 6 + 2 * 70 * 54 = 7566 numbers. Unlike a table that is missing altogether,
  // this is refused at once.
  refused([](Value& json) { json["intrinsics"][0]["inverseDistortionParameters"].asArray().pop_back(); });
}

}  // namespace
}  // namespace qm
