/*
 * Runs networks of a single operator and checks them against answers obtained beforehand. One test
 * feeds a fixed pattern to prepared models and compares shapes and floats; the other rebuilds a
 * model from the name in each recorded line and leaves the comparison to the reference helpers.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <fstream>

#include "OperatorCases.h"
#include "reference/OneNode.h"

namespace tflite {
namespace {

TEST(Operators, ComputeWhatTheReferenceComputes) {
  for (const OperatorCase& test : operatorCases()) {
    SCOPED_TRACE(test.name);
    Network network(test.model);
    ASSERT_TRUE(network.interpreter);
    ASSERT_EQ(network.allocate(), kTfLiteOk);
    for (size_t i = 0; i < network.interpreter->inputs().size(); ++i) {
      const TestBuffer& input = network.input(i);
      // One element more than the division gives, so that rounding down never leaves too few
      // bytes: 6 bytes ask for 2 elements.
      std::memcpy(input.data(), pattern(input.size() / 4 + 1, i).data(), input.size());
    }
    ASSERT_EQ(network.interpreter->Invoke(), kTfLiteOk);

    const TfLiteTensor& result = *network.interpreter->tensor(network.interpreter->outputs()[0]);
    EXPECT_EQ(std::vector<int>(result.dims->data, result.dims->data + result.dims->size), test.shape);
    const std::vector<float> output = network.output(0).floats();
    ASSERT_EQ(output.size(), test.expected.size());
    float largest = 0;
    for (const float expected : test.expected) largest = std::max(largest, std::abs(expected));
    // The tolerance follows the largest expected magnitude: 0.005 if that is 50, and none if all
    // are 0.
    for (size_t i = 0; i < output.size(); ++i) EXPECT_NEAR(output[i], test.expected[i], 1e-4f * largest) << i;
  }
}

TEST(Operators, AgreeWithRecordedAnswers) {
  std::ifstream recorded(VESK_RECORDED_ANSWERS);
  int count = 0;
  for (std::string line; std::getline(recorded, line); ++count) {
    const std::string name = line.substr(0, line.find(':'));
    SCOPED_TRACE(name);
    const reference::Model model = reference::write(name);
    const reference::Answer answer = reference::readAnswer(line.substr(name.size() + 1));
    EXPECT_EQ(reference::compare(reference::run(model.file, model.inputs), answer, model.steps), "");
  }
  // Without a readable recording the loop has no pass and would prove nothing.
  EXPECT_GT(count, 0);
}

}  // namespace
}  // namespace tflite
