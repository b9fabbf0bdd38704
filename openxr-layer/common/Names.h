#pragma once

#include <fmt/format.h>

#include <string_view>

#include "common/OpenXr.h"

/// How log lines call the values of OpenXR: by their enumerants.
namespace Zorvalith::OpenXR {

std::string_view Name(XrResult result);
std::string_view Name(XrStructureType type);
std::string_view Name(XrHandJointSetEXT jointSet);
std::string_view Name(XrHandTrackingDataSourceEXT source);

/// Prints a value by its `Name`. Enumerations would be printed as numbers otherwise.
template <typename T>
struct NameFormatter : fmt::formatter<std::string_view> {
  template <typename Context>
  auto format(T value, Context& context) const {
    return fmt::formatter<std::string_view>::format(Name(value), context);
  }
};

}  // namespace Zorvalith::OpenXR

template <>
struct fmt::formatter<XrResult> : Zorvalith::OpenXR::NameFormatter<XrResult> {};
template <>
struct fmt::formatter<XrStructureType> : Zorvalith::OpenXR::NameFormatter<XrStructureType> {};
template <>
struct fmt::formatter<XrHandJointSetEXT> : Zorvalith::OpenXR::NameFormatter<XrHandJointSetEXT> {};
