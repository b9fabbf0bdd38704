/*
 * Blends two tracking frames into one, also for x beyond the newer frame. Hands are matched by id:
 * the newer frame decides which appear, and those that the older one has too are blended part by
 * part. Measures go along a straight line, directions and rotations are brought back to length
 * one, and flags switch over half way. Fingers are placed relative to the moving palm, with a
 * weight of their own that levels off.
 */
#include "VeskC/shared/InterpolateTrackingEvent.h"

#include <algorithm>
#include <cmath>

#include "VeskC/shared/Times.h"

namespace vesk {
namespace {

constexpr float kPi = 3.1415927f;

VESK_VECTOR operator+(VESK_VECTOR a, VESK_VECTOR b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
VESK_VECTOR operator-(VESK_VECTOR a, VESK_VECTOR b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
VESK_VECTOR operator*(VESK_VECTOR a, float factor) { return {a.x * factor, a.y * factor, a.z * factor}; }

float Lerp(float a, float b, float x) { return (b - a) * x + a; }
VESK_VECTOR Lerp(VESK_VECTOR a, VESK_VECTOR b, float x) { return (b - a) * x + a; }

int64_t LerpTime(int64_t a, int64_t b, float x) {
  constexpr float kLimit = 9e18f;  // within 64 bits
  // Only the difference goes through float, so large timestamps keep their exact value. Adding a
  // half before the floor rounds to the nearest: from 1000 to 2001 at x = 0.5 the step is
  // floor(501.0) = 501, which gives 1501. The clamp is needed because converting a float beyond 64
  // bits is undefined.
  const float step = std::floor(static_cast<float>(SubtractTimes(b, a)) * x + 0.5f);
  return AddTimes(a, static_cast<int64_t>(std::clamp(step, -kLimit, kLimit)));
}

/// Opposite directions have nothing between them: the nearer one stands for it.
VESK_VECTOR LerpDirection(VESK_VECTOR a, VESK_VECTOR b, float x) {
  const VESK_VECTOR sum = Lerp(a, b, x);
  const float length = std::sqrt(sum.x * sum.x + sum.y * sum.y + sum.z * sum.z);
  // Dividing by zero would give NaN.
  if (length == 0) return x < 0.5f ? a : b;
  return {sum.x / length, sum.y / length, sum.z / length};
}

/// Takes the shorter way round.
VESK_QUATERNION LerpRotation(VESK_QUATERNION a, VESK_QUATERNION b, float x) {
  // A quaternion and its negative are the same rotation; a negative dot product means that the
  // blend would go the long way round.
  if (a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w < 0) b = {-b.x, -b.y, -b.z, -b.w};
  const VESK_QUATERNION sum = {Lerp(a.x, b.x, x), Lerp(a.y, b.y, x), Lerp(a.z, b.z, x), Lerp(a.w, b.w, x)};
  const float length = std::sqrt(sum.x * sum.x + sum.y * sum.y + sum.z * sum.z + sum.w * sum.w);
  if (length == 0) return x < 0.5f ? a : b;
  return {sum.x / length, sum.y / length, sum.z / length, sum.w / length};
}

/// How the palm moves: from one frame to the other, and up to now.
struct PalmMotion {
  VESK_VECTOR whole;
  VESK_VECTOR now;
};

/// Follows the palm, and changes by `x` relative to it.
VESK_BONE LerpBone(const VESK_BONE& a, const VESK_BONE& b, float x, const PalmMotion& palm) {
  const auto joint = [&](VESK_VECTOR from, VESK_VECTOR to) {
    // The palm's share of the movement is taken out, the rest weighted, and the palm's way so far
    // added. If the palm moves by 10 and a joint from 0 to 16, x = 0.5 for both gives (16 - 0 -
    // 10) * 0.5 + 5 = 8.
    return (to - from - palm.whole) * x + (from + palm.now);
  };
  return {joint(a.prev_joint, b.prev_joint), joint(a.next_joint, b.next_joint), Lerp(a.width, b.width, x),
          LerpRotation(a.rotation, b.rotation, x)};
}

VESK_PALM LerpPalm(const VESK_PALM& a, const VESK_PALM& b, float x) {
  VESK_PALM palm;
  palm.position = Lerp(a.position, b.position, x);
  palm.stabilized_position = Lerp(a.stabilized_position, b.stabilized_position, x);
  palm.velocity = Lerp(a.velocity, b.velocity, x);
  palm.normal = LerpDirection(a.normal, b.normal, x);
  palm.width = Lerp(a.width, b.width, x);
  palm.direction = LerpDirection(a.direction, b.direction, x);
  palm.orientation = LerpRotation(a.orientation, b.orientation, x);
  return palm;
}

/// About x up to 1 and never more than 1.5, so that fingers don't bend on and on beyond the newest frame:
/// 1.5 - ln(1 + e^z) / 4 with z = 4 (1.5 - x). The logarithm is written so that no z overflows.
float DigitWeight(float x) {
  // Examples: x = 0 gives about 0, x = 1 about 0.97 and x = 2 about 1.47.
  const float z = 4 * (1.5f - x);
  return 1.5f - (std::max(z, 0.0f) + std::log1p(std::exp(-std::abs(z)))) / 4;
}

}  // namespace

VESK_HAND InterpolateHand(const VESK_HAND& a, const VESK_HAND& b, float x) {
  VESK_HAND hand;
  hand.id = b.id;
  hand.flags = x < 0.5f ? a.flags : b.flags;
  hand.type = x < 0.5f ? a.type : b.type;
  // With x outside 0 to 1 the line leaves the range of the value, hence the clamps here and below.
  hand.confidence = std::clamp(Lerp(a.confidence, b.confidence, x), 0.0f, 1.0f);
  hand.visible_time = static_cast<uint64_t>(
      LerpTime(static_cast<int64_t>(a.visible_time), static_cast<int64_t>(b.visible_time), x));
  hand.pinch_distance = std::max(Lerp(a.pinch_distance, b.pinch_distance, x), 0.0f);
  hand.grab_angle = std::clamp(Lerp(a.grab_angle, b.grab_angle, x), 0.0f, kPi);
  hand.pinch_strength = std::clamp(Lerp(a.pinch_strength, b.pinch_strength, x), 0.0f, 1.0f);
  hand.grab_strength = std::clamp(Lerp(a.grab_strength, b.grab_strength, x), 0.0f, 1.0f);
  hand.palm = LerpPalm(a.palm, b.palm, x);

  const float weight = DigitWeight(x);
  const VESK_VECTOR motion = b.palm.position - a.palm.position;
  for (int i = 0; i < 5; ++i) {
    const VESK_DIGIT& from = a.digits[i];
    const VESK_DIGIT& to = b.digits[i];
    VESK_DIGIT& digit = hand.digits[i];
    digit.finger_id = from.finger_id;
    for (int bone = 0; bone < 4; ++bone)
      digit.bones[bone] = LerpBone(from.bones[bone], to.bones[bone], weight, {motion, motion * x});
    // Goes by the weight, as the bones do, and not by x: at x = 0.5 the weight is just below a
    // half, so this still comes from the older frame while the hand's flags come from the newer.
    digit.is_extended = weight < 0.5f ? from.is_extended : to.is_extended;
  }
  // Without palm motion this is a plain blend by x.
  hand.arm = LerpBone(a.arm, b.arm, x, {});
  return hand;
}

void InterpolateTrackingEvent(const VESK_TRACKING_EVENT& a, const VESK_TRACKING_EVENT& b, float x,
                              VESK_TRACKING_EVENT* out) {
  const VESK_TRACKING_EVENT& nearer = x < 0.5f ? a : b;
  out->info.reserved = nullptr;  // the frames' own leads to memory that is used again
  out->info.frame_id = nearer.info.frame_id;
  out->info.timestamp = LerpTime(a.info.timestamp, b.info.timestamp, x);
  out->tracking_frame_id = nearer.tracking_frame_id;
  out->hand_count = b.hand_count;
  out->frame_rate = Lerp(a.frame_rate, b.frame_rate, x);

  const VESK_HAND* const last = a.hands + a.hand_count;
  for (uint32_t i = 0; i < b.hand_count; ++i) {
    const VESK_HAND& hand = b.hands[i];
    const VESK_HAND* const earlier =
        std::find_if(static_cast<const VESK_HAND*>(a.hands), last,
                     [&](const VESK_HAND& candidate) { return candidate.id == hand.id; });
    // A hand that is new in b is copied unchanged, even near x = 0; one that only a has is left
    // out.
    out->hands[i] = earlier == last ? hand : InterpolateHand(*earlier, hand, x);
  }
}

}  // namespace vesk
