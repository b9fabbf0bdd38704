/*
 * Compares records of the C interface by their whole memory, so a field added to one takes part
 * without a change here. Each != negates its ==, which keeps the two in agreement.
 */
#pragma once

#include <cstring>

#include "VeskC/VeskC.h"

// Records are equal when their bytes are: +0 differs from -0, and a NaN equals itself.

inline bool operator==(const VESK_VECTOR& a, const VESK_VECTOR& b) {
  // `a` is a reference, so `sizeof a` is the size of the record.
  return std::memcmp(&a, &b, sizeof a) == 0;
}
inline bool operator!=(const VESK_VECTOR& a, const VESK_VECTOR& b) { return !(a == b); }

inline bool operator==(const VESK_QUATERNION& a, const VESK_QUATERNION& b) {
  return std::memcmp(&a, &b, sizeof a) == 0;
}
inline bool operator!=(const VESK_QUATERNION& a, const VESK_QUATERNION& b) { return !(a == b); }

inline bool operator==(const VESK_HEAD_POSE_EVENT& a, const VESK_HEAD_POSE_EVENT& b) {
  return std::memcmp(&a, &b, sizeof a) == 0;
}
inline bool operator!=(const VESK_HEAD_POSE_EVENT& a, const VESK_HEAD_POSE_EVENT& b) { return !(a == b); }
