/*
 * Turns a status from XNNPACK into an exception, with a message of its own for lack of memory; on
 * success it just returns.
 */
#pragma once

#include <xnnpack.h>

#include <stdexcept>
#include <string>

namespace tflite {

/// Throws what XNNPACK refuses.
inline void check(xnn_status status) {
  if (status == xnn_status_out_of_memory) throw std::runtime_error("it needs too much memory");
  if (status != xnn_status_success)
    throw std::runtime_error("XNNPACK refuses it with status " + std::to_string(status));
}

}  // namespace tflite

#ifdef XNN_DEPRECATED  // there since 2024
#include "interpreter/NewerXnnpack.h"
#endif
