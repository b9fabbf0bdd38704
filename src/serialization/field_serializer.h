#pragma once

#include <cstdint>

namespace vesk {

class IArchiveVeskSerial;
class OArchiveVeskSerial;

/// What a type is to the archive. The kind decides how a field with an identifier is tagged.
enum class serial_kind : std::int32_t {
  unknown = -1,
  boolean,
  i8,
  ui8,
  i16,
  ui16,
  i32,
  ui32,
  i64,
  ui64,
  f32,
  f64,
  f80,
  reference,
  array,
  string,
  map,
  identified_structure,  ///< has fields with identifiers
  positional_structure,
};

const char* ToString(serial_kind kind);

/// Writes and reads the values of one type. There is one serializer for each type, shared by all threads.
class field_serializer {
 public:
  virtual ~field_serializer() = default;

  /// Whether the type is an array or a structure.
  virtual bool is_structured() const = 0;
  virtual serial_kind kind() const = 0;

  /// The number of bytes that `serialize` will write.
  virtual std::uint64_t size(const void* value) const = 0;
  virtual void serialize(OArchiveVeskSerial& archive, const void* value) const = 0;

  /// `size` is the number of bytes that the archive gives for the value, 0 where it gives none.
  virtual void deserialize(IArchiveVeskSerial& archive, void* value, std::uint64_t size) const = 0;

  /// Whether values of the type differ in size by their nature: strings, vectors, maps.
  virtual bool is_dynamic() const = 0;
};

/// The serializer of T; defined in serializers.h.
template <typename T>
const field_serializer& get_field_serializer();

}  // namespace vesk
