// How natively compiled models describe their tensors.
#pragma once

#include <stdint.h>

struct tensor {
  uint64_t id;
  const char* class;
  const char* format;
  uint64_t rank;
  const uint64_t* dims;
  uint32_t element_kind;  // 0 float, 1 bytes
};

struct tensors {
  uint64_t count;
  const struct tensor* items;
};
