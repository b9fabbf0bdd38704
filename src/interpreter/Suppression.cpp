#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "interpreter/Loops.h"
#include "interpreter/Node.h"
#include "interpreter/Operators.h"

/// The choice among detections that overlap: the last step of networks that find things in images.
namespace tflite {
namespace {

/// Between two corners, whichever they are.
struct Box {
  float y1, x1, y2, x2;

  float area() const { return std::abs((y2 - y1) * (x2 - x1)); }
};

/// The common part of two boxes, as a share of all that they cover.
float overlap(const Box& a, const Box& b) {
  const auto common = [](float a1, float a2, float b1, float b2) {
    return std::max(
        0.0f, std::min(std::max(a1, a2), std::max(b1, b2)) - std::max(std::min(a1, a2), std::min(b1, b2)));
  };
  if (a.area() <= 0 || b.area() <= 0) return 0;
  const float both = common(a.y1, a.y2, b.y1, b.y2) * common(a.x1, a.x2, b.x1, b.x2);
  return both / (a.area() + b.area() - both);
}

/// Takes the box with the highest score again and again, and drops those that overlap it too much. With a
/// `softness`, the others get lower scores the more they overlap it.
int suppress(const Box* boxes, LargeVector<float>& scores, int most, float mostOverlap, float leastScore,
             float softness, int32_t* chosen, float* chosenScores) {
  constexpr float kDropped = -std::numeric_limits<float>::infinity();
  for (int count = 0; count < most; ++count) {
    const auto best = std::max_element(scores.begin(), scores.end());
    if (best == scores.end() || !(*best > leastScore)) return count;
    const Box& box = boxes[best - scores.begin()];
    chosen[count] = static_cast<int32_t>(best - scores.begin());
    if (chosenScores) chosenScores[count] = *best;
    *best = kDropped;
    for (size_t i = 0; i < scores.size(); ++i) {
      if (!(scores[i] > leastScore)) continue;
      const float share = overlap(box, boxes[i]);
      if (share >= mostOverlap)
        scores[i] = kDropped;
      else if (softness > 0)
        scores[i] *= std::exp(-share * share / (2 * softness));
    }
  }
  return most;
}

/// Boxes, their scores, how many to choose, and the limits of overlap and score. The lists of those chosen
/// are filled up with zeros.
void prepare(Node& node, bool isSoft) {
  const Shape& boxes = node.floats(0);
  const int most = node.constantInt(2);
  if (boxes.size() != 2 || boxes[1] != 4 || node.floats(1) != Shape{boxes[0]} || most < 0)
    throw std::runtime_error("it needs one score for each box");
  std::vector<int> operands = {node.inputIndex(0), node.inputIndex(1)};
  for (size_t i = 3; i < (isSoft ? 6 : 5); ++i) {
    if (elementCount(node.floats(i)) != 1) throw std::runtime_error("it needs one number for each limit");
    operands.push_back(node.inputIndex(i));
  }
  std::vector<Graph::Result> results = {{node.outputIndex(0), kTfLiteInt32, {most}}};
  if (isSoft) results.push_back({node.outputIndex(1), kTfLiteFloat32, {most}});
  results.push_back({node.outputIndex(isSoft ? 2 : 1), kTfLiteInt32, {}});

  const auto bind = [=, count = boxes[0]](const Operands& at) -> Task {
    return [=, scores = LargeVector<float>(count)]() mutable {
      std::copy_n(at.input<float>(1), count, scores.begin());
      auto* chosen = at.result<int32_t>(0);
      float* chosenScores = isSoft ? at.result<float>(1) : nullptr;
      std::fill_n(chosen, most, 0);
      if (isSoft) std::fill_n(chosenScores, most, 0.0f);
      *at.result<int32_t>(isSoft ? 2 : 1) =
          suppress(at.input<Box>(0), scores, most, *at.input<float>(2), *at.input<float>(3),
                   isSoft ? *at.input<float>(4) : 0, chosen, chosenScores);
    };
  };
  node.graph().addStep(operands, results, bind);
}

}  // namespace

Family suppression() {
  using file::Operator;
  return {
      {Operator::NON_MAX_SUPPRESSION_V4, [](Node& node) { prepare(node, false); }},
      {Operator::NON_MAX_SUPPRESSION_V5, [](Node& node) { prepare(node, true); }},
  };
}

}  // namespace tflite
