/// The exported functions for the library's clock.
#include "Metrics/Clock.h"

#include "VeskC/library/Export.h"
#include "VeskClock/ClockFit.h"

using vesk::Answer;

/// From an application's clock to the library's.
struct VESK_CLOCK_REBASER_OBJECT {
  vesk::ClockFit fit;
};

int64_t VeskGetNow(void) { return vesk::GetNowMicroseconds(); }

int64_t VeskTelemetryGetNow(void) { return 0; }

eVeskRS VeskCreateClockRebaser(VESK_CLOCK_REBASER* rebaser) {
  if (!rebaser) return eVeskRS_InvalidArgument;
  // The handle is assigned only after `new` has succeeded, so a failed allocation gives
  // UnknownError and leaves `*rebaser` as it was.
  return Answer([&] { *rebaser = new VESK_CLOCK_REBASER_OBJECT; });
}

// Null is fine, as `delete` ignores it.
void VeskDestroyClockRebaser(VESK_CLOCK_REBASER rebaser) { delete rebaser; }

eVeskRS VeskUpdateRebase(VESK_CLOCK_REBASER rebaser, int64_t application_time, int64_t library_time) {
  if (!rebaser) return eVeskRS_InvalidArgument;
  // Conversions use the same fit, so each pair added here can change what VeskRebaseClock answers
  // from then on.
  rebaser->fit.Add(application_time, library_time);
  return eVeskRS_Success;
}

eVeskRS VeskRebaseClock(VESK_CLOCK_REBASER rebaser, int64_t application_time, int64_t* library_time) {
  if (!rebaser || !library_time) return eVeskRS_InvalidArgument;
  *library_time = rebaser->fit.Convert(application_time);
  return eVeskRS_Success;
}
