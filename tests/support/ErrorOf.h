#pragma once

#include <exception>
#include <string>

namespace vesk::test {

/// What a call throws, as text; empty when it returns.
template <typename Call>
std::string errorOf(Call&& call) {
  try {
    call();
  } catch (const std::exception& error) {
    return error.what();
  }
  return "";
}

}  // namespace vesk::test
