#pragma once

#include "VeskC/VeskC.h"

namespace vesk {

/// The hands between two frames: those of `a` at x = 0, of `b` at x = 1, and on their way beyond for other x.
/// `out->hands` must offer room for the hands of `b`, which are the ones that it gets. Needs no memory.
void InterpolateTrackingEvent(const VESK_TRACKING_EVENT& a, const VESK_TRACKING_EVENT& b, float x,
                              VESK_TRACKING_EVENT* out);

/// The same for one hand.
VESK_HAND InterpolateHand(const VESK_HAND& a, const VESK_HAND& b, float x);

}  // namespace vesk
