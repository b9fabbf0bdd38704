#include "Evaluator/BoneLengthCorrection.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>
#include <utility>

#include "Evaluator/Checks.h"
#include "log/Log.h"

namespace vesk {
namespace {

constexpr std::chrono::seconds kForgetAfter(5);

/// The lengths as the user has written them: a list for each finger, from the palm outwards.
BoneLengths parseBoneLengths(const Value& content) {
  const struct {
    const char* key;
    size_t firstBone;
    size_t bones;
  } fingers[] = {{"thumb_lengths", 0, 3},
                 {"index_lengths", 4, 4},
                 {"middle_lengths", 9, 4},
                 {"ring_lengths", 14, 4},
                 {"pinky_lengths", 19, 4}};
  BoneLengths lengths{};
  for (const auto& [key, firstBone, bones] : fingers) {
    const Value::Array finger = content.get(key).asArray();
    if (finger.size() < bones) throw std::out_of_range("invalid vector subscript");
    for (size_t i = 0; i < bones; ++i) lengths[firstBone + i] = finger[i].as<float>();
  }
  return lengths;
}

/// 1 for a variance of nothing, 0 from the kill threshold on. NaN stays NaN.
float confidence(float logVariance, float killThreshold) {
  return killThreshold == 0 ? 0 : std::max(1 - std::exp(logVariance) / killThreshold, 0.0f);
}

}  // namespace

BoneLengthCorrection::BoneLengthCorrection(const std::filesystem::path& userFile,
                                           std::shared_ptr<OwningTensor> lastPoseLeft,
                                           std::shared_ptr<OwningTensor> lastPoseRight) {
  left_.lastPose = std::move(lastPoseLeft);
  right_.lastPose = std::move(lastPoseRight);
  std::error_code closed;  // a file in a folder that can't be entered counts as missing
  if (std::filesystem::exists(userFile, closed)) loadUserBoneLengths(userFile);
  if (learning_) VESK_LOG_INFO(console, "Enabling auto bone-length calibration");
}

void BoneLengthCorrection::loadUserBoneLengths(const std::filesystem::path& file) {
  VESK_LOG_INFO(console, "Applying user bone-lengths from file user_bone_lengths.json");
  const Value content = readUserFile(file, "Failed to open user bone lengths file");
  try {
    left_.lengths = right_.lengths = parseBoneLengths(content);
    learning_ = false;
  } catch (const std::exception& error) {
    VESK_LOG_ERROR(console, "Failed to load user_bone_lengths.json: {}", error.what());
  }
}

void BoneLengthCorrection::learn(const PoseData& pose, float killThreshold, Clock::time_point now) {
  left_.learn(pose.leftPresence(), confidence(pose.leftVariance(), killThreshold), pose.leftJoints(), now);
  right_.learn(pose.rightPresence(), confidence(pose.rightVariance(), killThreshold), pose.rightJoints(),
               now);
}

void BoneLengthCorrection::Hand::learn(float presence, float confidence, const JointArray& joints,
                                       Clock::time_point now) {
  if (presence != 0) {
    lastSeen = now;
  } else if (now - lastSeen >= kForgetAfter) {
    bestConfidence = 0;
  }
  if (!(confidence >= bestConfidence)) return;
  bestConfidence = confidence;
  lengths = boneLengthsFromJoints(joints.data());
}

void BoneLengthCorrection::correct(PoseData& pose) const {
  pose.applyLeftBoneLengths(left_.lengths);
  pose.applyRightBoneLengths(right_.lengths);
  left_.correctLastPose();
  right_.correctLastPose();
}

void BoneLengthCorrection::Hand::correctLastPose() const {
  if (float* joints = floatsOf(lastPose, std::tuple_size_v<JointArray>)) applyBoneLengths(joints, lengths);
}

}  // namespace vesk
