#pragma once

#include <fmt/format.h>

#include <string_view>
#include <type_traits>

namespace vesk {

/// Traces one call of the client library in the "veskc" log: that it began, and how it ended.
///
///   ApiCallScope scope("VeskOpenConnection");
///   if (!connection) return scope.Return(eVeskRS_InvalidArgument);
///
/// A scope that ends without `Return` or `DropThrough` was left by an exception. Lives on the caller's stack;
/// costs next to nothing while the category's level is above trace.
class ApiCallScope {
 public:
  struct Line {
    Line(int number) : number(number) {}  // NOLINT: converts on purpose
    int number;
  };

  explicit ApiCallScope(std::string_view function, int line = __builtin_LINE(),
                        std::string_view file = __builtin_FILE());
  ~ApiCallScope();
  ApiCallScope(const ApiCallScope&) = delete;
  ApiCallScope& operator=(const ApiCallScope&) = delete;

  /// Hands the value back.
  template <typename T>
  T Return(T value, int line = __builtin_LINE()) {
    pending_ = false;
    if (!Traces()) return value;
    if constexpr (std::is_enum_v<T>)
      Write(line, fmt::format(" return {}", static_cast<std::underlying_type_t<T>>(value)));
    else if constexpr (std::is_pointer_v<T>)
      Write(line, fmt::format(" return {}", fmt::ptr(value)));
    else
      Write(line, fmt::format(" return {}", value));
    return value;
  }
  void Return(Line line = __builtin_LINE()) { End(line.number, " return"); }
  void DropThrough(int line = __builtin_LINE()) { End(line, " drop through"); }

 private:
  static bool Traces();
  void End(int line, std::string_view how) {
    pending_ = false;
    if (Traces()) Write(line, how);
  }
  void Write(int line, std::string_view how) const;

  const std::string_view file_;
  const int line_;
  const std::string_view function_;
  bool pending_ = true;
};

}  // namespace vesk
