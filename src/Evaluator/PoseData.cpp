#include "Evaluator/PoseData.h"

#include <cstring>

namespace vesk {

PoseData::PoseData(const float* values) { std::memcpy(&values_, values, sizeof values_); }

void PoseData::applyLeftBoneLengths(const BoneLengths& lengths) {
  applyBoneLengths(values_.shapes[0].joints.data(), lengths);
}

void PoseData::applyRightBoneLengths(const BoneLengths& lengths) {
  applyBoneLengths(values_.shapes[1].joints.data(), lengths);
}

}  // namespace vesk
