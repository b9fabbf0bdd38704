#pragma once

namespace vesk {

// The compressed formats, as template arguments of the compression and decompression streams.
struct Zlib;
struct BZip2;
struct Zstd;

}  // namespace vesk
