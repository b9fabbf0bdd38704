#pragma once

#include <exception>

#include "VeskC/VeskC.h"

namespace vesk {

/// A failure that the application gets as a result code. The exported functions catch it.
class api_exception : public std::exception {
 public:
  explicit api_exception(eVeskRS code) : code(code) {}
  const char* what() const noexcept override { return ""; }

  const eVeskRS code;
};

}  // namespace vesk
