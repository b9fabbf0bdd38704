/*
 * Decodes one CBOR sample into a tree owned by `root_` and hands out its values by key, checked
 * and converted. The constructor settles once that the root is a map of definite length whose keys
 * are plain text, so `find` can walk the pairs without checking them again. The typed readers go
 * through `get`, which throws for an absent key, and test the type before they touch the value.
 */
#include "recording/CborMap.h"

#include <cbor.h>

#include <algorithm>
#include <stdexcept>

namespace qm {
namespace {

using Transform = vesk::RecordedFrame::Transform;

/// Whether the arrays and maps announce more elements than there are bytes. libcbor takes memory for all of
/// them before it looks for the first.
bool announces_too_much(const std::vector<uint8_t>& bytes) {
  // An element takes at least one byte, so a well-formed sample can't exceed its own size: an
  // array of 16 four-byte floats counts 16 in 81 bytes. A double, because several huge counts
  // could wrap a `size_t` and look small.
  double total = 0;
  cbor_callbacks callbacks = cbor_empty_callbacks;
  callbacks.array_start = callbacks.map_start = [](void* sum, size_t count) {
    *static_cast<double*>(sum) += static_cast<double>(count);
  };
  cbor_decoder_result item{};
  for (size_t position = 0; position < bytes.size(); position += item.read) {
    item = cbor_stream_decode(&bytes[position], bytes.size() - position, &callbacks, &total);
    // What was counted up to here still decides; the damage itself is left for `cbor_load` to
    // find.
    if (item.status != CBOR_DECODER_FINISHED) break;
  }
  return total > static_cast<double>(bytes.size());
}

std::shared_ptr<cbor_item_t> load(const std::vector<uint8_t>& bytes) {
  cbor_load_result result{};
  cbor_item_t* root = announces_too_much(bytes) ? nullptr : cbor_load(bytes.data(), bytes.size(), &result);
  if (!root) throw std::runtime_error("Failed to load CBOR root. Bytes read: " + std::to_string(result.read));
  // The deleter gives up the one reference that `cbor_load` returned. Items from `find` and `get`
  // are borrowed from this tree.
  return {root, [](cbor_item_t* item) { cbor_decref(&item); }};
}

[[noreturn]] void throw_unexpected(const std::string& key) {
  throw std::runtime_error("Unexpected value type for key: " + key);
}

Transform read_transform(const std::string& key, const cbor_item_t* item) {
  Transform transform;
  if (!cbor_isa_array(item)) throw_unexpected(key);
  if (cbor_array_size(item) != transform.size()) {
    throw std::runtime_error("Unexpected cbor array size: expecting: 16, received: " +
                             std::to_string(cbor_array_size(item)));
  }
  cbor_item_t** elements = cbor_array_handle(item);
  std::transform(elements, elements + transform.size(), transform.begin(), [&](const cbor_item_t* element) {
    // Floats of any width pass, but a 1 stored as an integer is refused.
    if (!cbor_is_float(element)) throw_unexpected(key);
    return static_cast<float>(cbor_float_get_float(element));
  });
  return transform;
}

// A string of indefinite length is kept in chunks, so its handle wouldn't point at the text.
bool is_text(const cbor_item_t* item) { return cbor_isa_string(item) && cbor_string_is_definite(item); }

std::string to_text(const cbor_item_t* item) {
  return {reinterpret_cast<const char*>(cbor_string_handle(item)), cbor_string_length(item)};
}

}  // namespace

CborMap::CborMap(const std::vector<uint8_t>& bytes) : root_(load(bytes)) {
  if (!cbor_isa_map(root_.get()) || !cbor_map_is_definite(root_.get()))
    throw std::runtime_error("CBOR root is not a map");
  const cbor_pair* pairs = cbor_map_handle(root_.get());
  if (!std::all_of(pairs, pairs + cbor_map_size(root_.get()),
                   [](const cbor_pair& pair) { return is_text(pair.key); }))
    throw std::runtime_error("CBOR key is not a string");
}

cbor_item_t* CborMap::find(const std::string& key) const {
  const cbor_pair* begin = cbor_map_handle(root_.get());
  const cbor_pair* end = begin + cbor_map_size(root_.get());
  const auto* pair = std::find_if(begin, end, [&](const cbor_pair& p) { return to_text(p.key) == key; });
  return pair == end ? nullptr : pair->value;
}

cbor_item_t* CborMap::get(const std::string& key) const {
  cbor_item_t* item = find(key);
  if (!item) throw std::runtime_error("Field not found: " + key);
  return item;
}

uint64_t CborMap::number(const std::string& key, uint64_t highest) const {
  const cbor_item_t* item = get(key);
  // The limit is that of the caller's type, so its cast loses nothing: 300 asked for as `uint8_t`
  // throws. Negative integers are a type of their own in CBOR and are refused too.
  if (!cbor_isa_uint(item) || cbor_get_int(item) > highest) throw_unexpected(key);
  return cbor_get_int(item);
}

std::string CborMap::text(const std::string& key) const {
  const cbor_item_t* item = get(key);
  if (!is_text(item)) throw_unexpected(key);
  return to_text(item);
}

Transform CborMap::transform(const std::string& key) const { return read_transform(key, get(key)); }

std::vector<Transform> CborMap::transforms(const std::string& key) const {
  const cbor_item_t* item = get(key);
  if (!cbor_isa_array(item)) throw_unexpected(key);
  std::vector<Transform> transforms;
  for (size_t i = 0; i < cbor_array_size(item); ++i)
    transforms.push_back(read_transform(key, cbor_array_handle(item)[i]));
  return transforms;
}

}  // namespace qm
