/*
 * Checks how a CalibrationInput fills a float tensor with the values of a camera's calibration.
 * Each test gives the input the fixture's shared tensor and the path of an override file in a
 * temporary folder, pushes calibrations in and reads the tensor back through values(). The tensor
 * keeps its content between the steps, so the order of calls within a test matters.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "Calibration/FisheyeCalibration.h"
#include "Calibration/FlatCalibration.h"
#include "Calibration/KbRad4.h"
#include "Evaluator/CalibrationInput.h"
#include "support/TemporaryFolder.h"

namespace vesk {
namespace {

using testing::ElementsAre;

class CalibrationInputTest : public testing::Test {
 protected:
  CalibrationInputTest() { file = folder / "calibration.json"; }

  // Asks the tensor for its data and count on each call, so a resize shows here too.
  std::vector<float> values() const {
    const auto* data = static_cast<const float*>(tensor->tensor().data);
    return {data, data + tensor->tensor().count};
  }

  static FlatCalibration flat(std::vector<float> values) { return {std::move(values), "flat"}; }

  // Declared first, so it exists before the path is built from it.
  const vesk::test::TemporaryFolder folder;
  std::filesystem::path file;
  std::shared_ptr<OwningTensor> tensor =
      std::make_shared<OwningTensor>(TensorType::Float32, std::vector<int32_t>{1, 4});
};

TEST_F(CalibrationInputTest, FollowsTheCamera) {
  CalibrationInput input(tensor, file);
  input.setCameraCalibration(flat({1, 2, 3, 4}));
  EXPECT_THAT(values(), ElementsAre(1, 2, 3, 4));
  // Two values for four places: the rest becomes 0, and nothing of the old 3 and 4 stays.
  input.setCameraCalibration(flat({5, 6}));
  EXPECT_THAT(values(), ElementsAre(5, 6, 0, 0));
  input.setCameraCalibration(flat({1, 2, 3, 4, 5}));
  EXPECT_THAT(values(), ElementsAre(5, 6, 0, 0)) << "too long";

  // Only the places of the cameras.
  std::vector<qm::KbRad4Camera> cameras(2);
  cameras[0].intrinsics.fx = 100;
  const qm::KbRad4 before(cameras);
  cameras[0].intrinsics.fx = 200;
  cameras[1].translation = {0.04f, 0, 0};
  const qm::KbRad4 after(cameras);
  input.updateFromDevice(after);
  EXPECT_THAT(values(), ElementsAre(5, 6, 0, 0)) << "there are none";
  // Makes room for all values of a KbRad4 with two cameras; the comparison below includes the
  // length.
  tensor->resize({47});
  input.setCameraCalibration(before);
  input.updateFromDevice(after);
  std::vector<float> expected = after.as_vector();
  // Index 1 is fx of the first camera. The device says 200, but the 100 of `before` stays, while
  // the second camera's new translation arrives.
  expected[1] = 100;
  EXPECT_EQ(values(), expected);
  input.updateFromDevice(FisheyeCalibration(8, 8, FisheyeCalibrationData()));
  EXPECT_EQ(values(), expected) << "it can't tell where the cameras are";
}

TEST_F(CalibrationInputTest, TakesTheValuesOfTheOverrideFileWhenSwitchedOn) {
  std::ofstream(file) << R"([1, "2.5", true, null])";
  CalibrationInput input(tensor, file);
  input.setCameraCalibration(flat({5, 6, 7, 8}));
  EXPECT_THAT(values(), ElementsAre(5, 6, 7, 8));
  input.toggleOverride();
  input.setCameraCalibration(flat({5, 6, 7, 8}));
  // Text is parsed as a number, true counts as 1 and null as 0.
  EXPECT_THAT(values(), ElementsAre(1, 2.5, 1, 0));

  // The file is read again for the next calibration. Three values don't fit four places, so the
  // camera's own are used.
  std::ofstream(file) << "[1, 2, 3]";
  input.setCameraCalibration(flat({5, 6, 7, 8}));
  EXPECT_THAT(values(), ElementsAre(5, 6, 7, 8)) << "another number of values";
  std::ofstream(file) << "{}";
  EXPECT_THROW(input.setCameraCalibration(flat({5})), std::exception);
  std::filesystem::remove(file);
  std::filesystem::create_directory(file);
  EXPECT_THROW(input.setCameraCalibration(flat({5})), std::exception);
}

}  // namespace
}  // namespace vesk
