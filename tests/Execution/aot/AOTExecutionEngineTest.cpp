#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <stdlib.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iterator>

#include "Execution/aot/AOTExecutionEngine.h"
#include "support/TemporaryFolder.h"
#include "support/UserFolder.h"

namespace vesk::aot {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

std::string read(const std::filesystem::path& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

/// A library, with some text in it replaced by another of the same length.
std::vector<uint8_t> library(const char* path, const std::string& text = "", const std::string& other = "") {
  std::string bytes = read(path);
  EXPECT_EQ(text.size(), other.size());
  for (size_t at = bytes.find(text); !text.empty() && at != std::string::npos; at = bytes.find(text, at))
    bytes.replace(at, text.size(), other);
  return {bytes.begin(), bytes.end()};
}

class AOTExecutionEngineTest : public testing::TestWithParam<const char*> {
 protected:
  AOTExecutionEngineTest() {
    std::filesystem::create_directory(folder / "tmp");
    setenv("TMPDIR", (folder / "tmp").c_str(), 1);
    setenv("OSTREL_LOGDIR", logs.c_str(), 1);
  }

  std::vector<std::string> temporaryFiles() const {
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(folder / "tmp"))
      names.push_back(entry.path().filename());
    std::sort(names.begin(), names.end());
    return names;
  }

  const test::UserFolder folder;
  inline static const test::TemporaryFolder logs;
};

template <typename T>
std::vector<T> values(const TensorMap& tensors, const std::string& identifier) {
  const Tensor& tensor = tensors.at(identifier)->tensor();
  return {static_cast<T*>(tensor.data), static_cast<T*>(tensor.data) + tensor.count};
}

TEST_P(AOTExecutionEngineTest, RunsSeveralAtOnceAndLeavesNothingBehind) {
  for (const char* name : {"qm_tmp_left", "qm_tmp_", "other"}) std::ofstream(folder / "tmp" / name);

  TensorMap firstTensors;
  TensorMap secondTensors;
  auto first = create_execution_engine(library(GetParam()), firstTensors, {}, 3);
  std::ofstream(folder / "hand_tracker_config.json") << R"({"num_model_cpu_threads": 5})";
  auto second = create_execution_engine(library(GetParam()), secondTensors, {{"init_threshold", 0}}, 3);
  EXPECT_THAT(temporaryFiles(), ElementsAre("other", "qm_tmp_", HasSubstr("qm_tmp_"), HasSubstr(".dat")));

  // The first reads its tensors and keeps its own threshold, the second reads the caller's images.
  static_cast<uint8_t*>(firstTensors.at("input_image_1|nhwc")->tensor().data)[2] = 80;
  static_cast<float*>(secondTensors.at("init_threshold|classifier_threshold")->tensor().data)[0] = 2;
  const uint8_t images[2][4] = {{1, 2, 3, 6}, {4, 4, 4, 4}};
  EXPECT_EQ(second->image_pointer_count(), 2);
  EXPECT_THROW(second->set_image_pointers({images[0]}), std::runtime_error);
  second->set_image_pointers({images[0], images[1]});
  for (const float run : {1, 2}) {
    ASSERT_TRUE(first->run() && second->run());
    EXPECT_THAT(values<float>(firstTensors, "hand_data|opaque"), ElementsAre(-10, 10, 3));
    EXPECT_THAT(values<float>(secondTensors, "hand_data|opaque"), ElementsAre(1, 2, 5));
    EXPECT_THAT(values<uint8_t>(secondTensors, "pixels|opaque"), ElementsAre(1, 2, 3, 6));
    EXPECT_THAT(values<float>(firstTensors, "runs|state_variable"), ElementsAre(run));
  }
  EXPECT_TRUE(first->reshape_tensor("input_image_1|nhwc", {2, 2}, firstTensors));
  EXPECT_FALSE(first->reshape_tensor("input_image_1|nhwc", {4, 4}, firstTensors));
  EXPECT_FALSE(first->reshape_tensor("unknown", {2, 2}, firstTensors));

  const auto metadata = get_tensor_metadata(second);
  EXPECT_THAT(read("/proc/self/maps"), HasSubstr("qm_tmp_"));
  first.reset();
  second.reset();
  EXPECT_THAT(read("/proc/self/maps"), Not(HasSubstr("qm_tmp_")));
  EXPECT_THAT(temporaryFiles(), ElementsAre("other", "qm_tmp_"));

  EXPECT_EQ(metadata->GetTensorsByClassPrefix("input_image", TensorDirection::Input).size(), 2);
  EXPECT_EQ(metadata->GetUniqueIdentifier("output_0"), "runs|state_variable_update");
  EXPECT_FALSE(metadata->UsesDefaultValue("init_threshold"));
  EXPECT_TRUE(metadata->UsesDefaultValue("runs"));
  EXPECT_THROW(metadata->UsesDefaultValue("pixels"), std::runtime_error);
}

TEST_P(AOTExecutionEngineTest, FollowsTensorsThatOtherStagesChange) {
  TensorMap tensors;
  const auto engine = create_execution_engine(library(GetParam()), tensors, {}, {});
  const auto image = tensors.at("input_image_0|nhwc");
  image->resize({1000});
  EXPECT_FALSE(engine->run());
  image->resize({2, 2});
  static_cast<uint8_t*>(image->tensor().data)[0] = 48;
  EXPECT_TRUE(engine->run());
  EXPECT_THAT(values<float>(tensors, "hand_data|opaque"), ElementsAre(2, -10, 1));

  image->resize({3, 2});
  EXPECT_THROW(create_execution_engine(library(GetParam()), tensors, {}, {}), std::runtime_error);
}

TEST_P(AOTExecutionEngineTest, RefusesUnfitLibraries) {
  const std::string camera0 = "input_image_0";
  const std::string camera1 = "input_image_1";
  const std::string both("input_image\0\0", 13);
  const struct {
    std::vector<uint8_t> library;
    std::string message;
  } cases[] = {
      {{}, "Error loading"},
      {library("/lib/x86_64-linux-gnu/libm.so.6"), "Library is probably not an AOT model"},
      {library(BY_NAME, "run_model", "ran_model"), "failed to initialise AOTv1"},
      {library(INTERFACE_TABLE, "GetAOTInterface", "GetAOTinterface"), "failed to initialise AOTv2"},
      {library(GetParam(), camera1, "input_image_x"), "Malformed input tensor class name: input_image_x"},
      {library(GetParam(), camera1, camera0), "to the same input image tensor twice"},
      {library(GetParam(), camera1, "input_image_2"), "must be numbered from 0"},
      {library(GetParam(), camera1, both), "there cannot be any numbered ones"},
      {library(GetParam(), camera0, both), "there can be no others"},
  };
  for (const auto& [library, message] : cases) {
    TensorMap tensors;
    try {
      create_execution_engine(library, tensors, {}, {});
      ADD_FAILURE() << message;
    } catch (const std::exception& error) {
      EXPECT_THAT(error.what(), HasSubstr(message));
    }
    EXPECT_THAT(temporaryFiles(), ElementsAre());
  }
}

INSTANTIATE_TEST_SUITE_P(Generations, AOTExecutionEngineTest, testing::Values(BY_NAME, INTERFACE_TABLE),
                         [](const auto& library) { return std::filesystem::path(library.param).stem(); });

TEST_F(AOTExecutionEngineTest, WritesTheLinesOfTheLibrary) {
  TensorMap tensors;
  create_execution_engine(library(INTERFACE_TABLE), tensors, {}, 2);
  const std::string line = "{2} threads" + std::string(243, ' ') + "\n";
  EXPECT_THAT(read(logs / "tracker_log.txt"), AllOf(HasSubstr(line), Not(HasSubstr("unknown level"))));
}

}  // namespace
}  // namespace vesk::aot
