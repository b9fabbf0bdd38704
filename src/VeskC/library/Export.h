#pragma once

#include <cxxabi.h>

#include <exception>
#include <memory>
#include <type_traits>
#include <utility>

#include "VeskC/VeskC.h"
#include "VeskC/session/VeskConnection.h"
#include "VeskC/shared/ApiCallScope.h"
#include "VeskC/shared/api_exception.h"

/// What every exported function is wrapped in: no exception reaches the application, and the "veskc" log
/// tells what went wrong.
///
///   eVeskRS VeskGetFrameSize(VESK_CONNECTION handle, uint64_t* size) {
///     return vesk::Traced(__func__, [&]() -> vesk::Result {
///       if (!handle || !size) return eVeskRS_InvalidArgument;
///       return vesk::Answer([&] { *size = handle->connection->...; });
///     });
///   }

/// What a connection handle points to. A call takes a copy of the pointer, so that the connection stays until
/// the call ends, whoever destroys the handle meanwhile.
struct VESK_CONNECTION_HOLDER {
  std::shared_ptr<vesk::VeskConnection> connection;
};

/// A cancelled thread unwinds like an exception, but without an object that a reference could refer to.
#define VESK_CATCHES_CANCELLATION __attribute__((no_sanitize("undefined")))

namespace vesk {

/// An exported function and where it stands. Made from `__func__`.
struct Site {
  Site(const char* function, int line = __builtin_LINE(), const char* file = __builtin_FILE())  // NOLINT
      : function(function), line(line), file(file) {}

  /// Writes "Internal error, exception: ...".
  void LogError(const char* what) const;

  const char* function;
  int line;
  const char* file;
};

/// A result code, with the line that returned it.
struct Result {
  Result(eVeskRS code, int line = __builtin_LINE()) : code(code), line(line) {}  // NOLINT

  eVeskRS code;
  int line;
};

/// Runs a function. What it throws is logged, and `otherwise` returned.
template <typename T, typename Function>
VESK_CATCHES_CANCELLATION T Guarded(const Site& site, T otherwise, Function&& function) {
  try {
    return std::forward<Function>(function)();
  } catch (const std::exception& error) {
    site.LogError(error.what());
  } catch (const abi::__forced_unwind&) {
    throw;  // the application cancels the thread
  } catch (...) {
    site.LogError("unknown");  // thrown by a callback of the application
  }
  return otherwise;
}

/// The same for a function that answers with a code.
template <typename Function>
eVeskRS Guarded(const Site& site, Function&& function) {
  return Guarded(site, eVeskRS_UnknownError, [&]() -> eVeskRS { return function(); });
}

/// Traces the call as well. `function` returns a `Result`.
template <typename Function>
eVeskRS Traced(const Site& site, Function&& function) {
  return Guarded(site, [&] {
    ApiCallScope scope(site.function, site.line, site.file);
    const Result result = function();
    return scope.Return(result.code, result.line);
  });
}

/// The same for a function without a result, which gets the scope to end it.
template <typename Function>
void TracedVoid(const Site& site, Function&& function) {
  Guarded(site, nullptr, [&] {
    ApiCallScope scope(site.function, site.line, site.file);
    function(scope);
    return nullptr;
  });
}

/// Runs what may fail for a reason that has a code: the code, or success.
template <typename Function>
VESK_CATCHES_CANCELLATION eVeskRS Answer(Function&& function) {
  try {
    if constexpr (std::is_void_v<std::invoke_result_t<Function>>) {
      function();
      return eVeskRS_Success;
    } else {
      return function();
    }
  } catch (const api_exception& failure) {
    return failure.code;
  } catch (const abi::__forced_unwind&) {
    throw;
  } catch (...) {
    return eVeskRS_UnknownError;
  }
}

}  // namespace vesk
