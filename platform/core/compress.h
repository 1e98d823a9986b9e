// Compression with zlib, as zlib and gzip streams.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace vexa {

enum class Packing { zlib, gzip };
std::vector<uint8_t> compressed(std::span<const uint8_t> bytes, Packing form = Packing::zlib);

// Reads zlib and gzip streams. Raises E_FAIL for damaged data and where the result would exceed `maxSize` bytes, since a
// few compressed bytes can stand for gigabytes.
std::vector<uint8_t> uncompressed(std::span<const uint8_t> bytes, size_t maxSize = size_t{1} << 30);

}  // namespace vexa
