#include "serialization/field_serializer.h"

#include <stdexcept>

namespace vesk {

const char* ToString(serial_kind kind) {
  constexpr const char* kNames[] = {"bool", "i8",  "ui8", "i16", "ui16",  "i32",    "ui32", "i64",   "ui64",
                                    "f32",  "f64", "f80", "ref", "array", "string", "map",  "descr", "DESCR"};
  if (kind == serial_kind::unknown) return "[?]";
  if (kind < serial_kind::boolean || kind > serial_kind::positional_structure)
    throw std::invalid_argument("Attempted to ToString an unrecognized serial atom type");
  return kNames[static_cast<std::int32_t>(kind)];
}

}  // namespace vesk
