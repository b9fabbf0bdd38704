/*
 * Hands out the text that `VESK_BUILD_REVISION` stood for when this was compiled.
 */
#include "DataStructures/Version.h"

namespace vesk {

const char* BuildRevision() { return VESK_BUILD_REVISION; }

}  // namespace vesk
