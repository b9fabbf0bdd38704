/*
 * Checks that the model that merely carries numbers reads them from JSON, writes them to JSON and
 * a blob, and refuses other documents.
 */
#include <gmock/gmock.h>

#include "Calibration/FlatCalibration.h"
#include "utility/Value.h"

namespace vesk {
namespace {

TEST(FlatCalibration, CarriesItsNumbers) {
  const FlatCalibration calibration(
      Value::parse(R"({"name": "flat", "format": 3, "data": ["1.5", true, null, 0.0625]})"));
  // Text, true and null convert as `Value` does: to 1.5, 1 and 0.
  EXPECT_EQ(calibration.as_vector(), (std::vector<float>{1.5F, 1, 0, 0.0625F}));
  EXPECT_EQ(calibration.get_type_name(), "3");
  EXPECT_EQ(FlatCalibration(calibration.to_json()).as_vector(), calibration.as_vector());
  EXPECT_TRUE(calibration.PixelToRectilinear({1, 2}, 0).hasNaN());

  // The second number counts in thousandths, cut: 62.5 gives 62. Without it the baseline is 0.
  EXPECT_EQ(FlatCalibration({2, 0.0625F}, "vesk").get_baseline(), 62);
  EXPECT_EQ(FlatCalibration({2}, "vesk").get_baseline(), 0);
  EXPECT_THAT(FlatCalibration({1, 2}, "ab").to_blob().data,
              testing::ElementsAre(2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x80, 0x3F, 0, 0, 0, 0x40, 'a', 'b', 0));

  for (const char* text : {R"({"name": "Flat", "data": []})", R"({"name": "flat", "data": 5})", "[]"})
    EXPECT_THROW(FlatCalibration(Value::parse(text)), std::exception) << text;
}

}  // namespace
}  // namespace vesk
