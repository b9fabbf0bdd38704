/*
 * Builds reproducible hands for tests: random floats seeded by the id fill the whole struct, then
 * the fields that need a sensible value are overwritten.
 */
#pragma once

#include <Eigen/Geometry>
#include <array>
#include <cstring>
#include <random>

#include "VeskC/VeskC.h"

namespace vesk::test {

/// A hand in which every field has a value of its own.
inline VESK_HAND makeHand(std::uint32_t id, eVeskHandType type) {
  std::mt19937 random(id);
  std::uniform_real_distribution<float> number(1, 100);
  std::array<float, sizeof(VESK_HAND) / sizeof(float)> numbers;
  for (float& n : numbers) n = number(random);
  VESK_HAND hand;
  // The array holds whole floats, so this copy stays inside it only while the struct's size is a
  // multiple of a float's. Integer fields get float bit patterns here, which is why they are set
  // afterwards.
  std::memcpy(&hand, numbers.data(), sizeof(hand));

  // Each axis component is at least 1, so normalizing never divides by zero.
  const auto turn = [&] {
    const Eigen::Vector3f axis(number(random), number(random), number(random));
    const Eigen::Quaternionf q(Eigen::AngleAxisf(1, axis.normalized()));
    return VESK_QUATERNION{q.x(), q.y(), q.z(), q.w()};
  };
  hand.id = id;
  hand.flags = 3;
  hand.type = type;
  hand.visible_time = 1500000;
  hand.arm.rotation = turn();
  for (int i = 0; i < 5; ++i) {
    VESK_DIGIT& digit = hand.digits[i];
    digit.finger_id = i;
    digit.is_extended = i % 2;
    for (int k = 0; k < 4; ++k) {  // one width for the digit, and bones that join
      digit.bones[k].width = digit.bones[0].width;
      digit.bones[k].rotation = turn();
      if (k > 0) digit.bones[k].prev_joint = digit.bones[k - 1].next_joint;
    }
  }
  hand.palm.normal = {0, -1, 0};
  hand.palm.direction = {0, 0, -1};
  hand.palm.orientation = {0, 0, 0, 1};
  return hand;
}

}  // namespace vesk::test
