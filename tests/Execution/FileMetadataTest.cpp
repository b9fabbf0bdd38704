/*
 * Checks what FileMetadata reads from the JSON description of a network: tensors by direction,
 * class or format, numeric parameters and groups of manual inputs. The descriptions are given as
 * text, without a file on disk. Broken text doesn't stop the construction; the tests show which
 * later calls then return defaults and which throw.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <stdexcept>

#include "Execution/FileMetadata.h"

namespace vesk {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

FileMetadata metadata(const std::string& text) { return FileMetadata({text.begin(), text.end()}); }

std::vector<std::string> names(const std::vector<TensorInfo>& tensors) {
  std::vector<std::string> names;
  for (const auto& tensor : tensors) names.push_back(tensor.name);
  return names;
}

TEST(FileMetadata, DescribesTensorsParametersAndGroups) {
  const auto file = metadata(R"({
    "inputs": [
      {"name": "image:0", "class": "input_image", "format": "stereo_nhwc_var"},
      {"name": "init", "class": "init_threshold_2", "format": "classifier_threshold"},
      {"name": "bare:3", "format": "opaque"}],
    "outputs": [{"name": "hands", "class": "hand_data", "format": "hands184"}],
    "arg_dict": {"init_threshold": "0.6", "flag": true, "filter_palm_vel": 0.9},
    "manual_update": [{"input": "a", "value": "b"}, {"input": "c", "value": "d"}, {"input": "a", "value": "e"}]
  })");
  // The suffix after the colon is cut off, and the tensor without a class is left out.
  EXPECT_THAT(names(file.GetTensorsByDirection(TensorDirection::Input)), ElementsAre("image", "init"));
  EXPECT_THAT(names(file.GetTensorsByClassPrefix("init_threshold", TensorDirection::Input)),
              ElementsAre("init"));
  // This lookup wants the whole class, so init_threshold_2 isn't found, unlike by prefix above.
  EXPECT_THAT(names(file.GetTensors("init_threshold", TensorDirection::Input)), IsEmpty());
  EXPECT_THAT(names(file.GetTensorsByFormat("hands184", TensorDirection::Output)), ElementsAre("hands"));
  EXPECT_EQ(file.GetTensors("hand_data", TensorDirection::Output).at(0).direction, TensorDirection::Output);

  // Suffixes are ignored on both sides, so image:1 finds image:0. A tensor without a class still
  // has an identifier, and an unknown name gives itself without the suffix.
  EXPECT_EQ(file.GetUniqueIdentifier("image:1"), "input_image|stereo_nhwc_var");
  EXPECT_EQ(file.GetUniqueIdentifier("bare"), "|opaque");
  EXPECT_EQ(file.GetUniqueIdentifier("foo:3"), "foo");

  EXPECT_FLOAT_EQ(file.GetParam("init_threshold"), 0.6f);
  EXPECT_FLOAT_EQ(file.GetParam("flag"), 1);
  // The 0.9 of the file doesn't count for this parameter.
  EXPECT_FLOAT_EQ(file.GetParam("filter_palm_vel"), 0.3f);
  EXPECT_FLOAT_EQ(file.GetParam("missing"), 0);

  // The names keep their order and duplicates, while the mapping has one entry per input and the
  // last value wins: a leads to e.
  EXPECT_THAT(file.GetInputNames("manual_update"), ElementsAre("a", "c", "a"));
  EXPECT_THAT(file.GetInputMapping("manual_update"),
              ElementsAre(testing::Pair("a", "e"), testing::Pair("c", "d")));
  EXPECT_THAT(file.GetInputNames("manual_init"), IsEmpty());
}

TEST(FileMetadata, ReportsBrokenFilesWhenAsked) {
  // Nothing at all, text that breaks off, and valid JSON that isn't an object.
  for (const char* text : {"", "{\"inputs\":", "[1]"}) {
    const auto file = metadata(text);
    EXPECT_THAT(names(file.GetTensorsByDirection(TensorDirection::Input)), IsEmpty()) << text;
    EXPECT_EQ(file.GetUniqueIdentifier("a:0"), "a") << text;
    EXPECT_FLOAT_EQ(file.GetParam("filter_arm_vel"), 0.07f) << text;
    // In a readable file a missing parameter is 0; here asking for it throws, though the filter
    // parameter above still has its default.
    EXPECT_THROW(file.GetParam("init_threshold"), std::runtime_error) << text;
  }
  const auto file = metadata(R"({"inputs": [{"name": 1, "class": "x", "format": "y"}], "outputs": 5,
                                 "manual_init": [{}]})");
  // A name that is a number breaks the listing, yet the identifier lookup below finds it as text.
  EXPECT_THROW(file.GetTensorsByDirection(TensorDirection::Input), std::exception);
  EXPECT_THAT(names(file.GetTensorsByDirection(TensorDirection::Output)), IsEmpty());
  EXPECT_EQ(file.GetUniqueIdentifier("1"), "x|y");
  EXPECT_THROW(file.GetInputNames("manual_init"), std::exception);
}

}  // namespace
}  // namespace vesk
