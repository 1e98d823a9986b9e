// Bytes made shorter, as zlib and gzip streams.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace vexa {

enum class Packing { zlib, gzip };
std::vector<uint8_t> compressed(std::span<const uint8_t> bytes, Packing form = Packing::zlib);

// Of either form. Damaged data, and such as holds more than `most` bytes, raise E_FAIL: a few bytes can stand for
// gigabytes.
std::vector<uint8_t> uncompressed(std::span<const uint8_t> bytes, size_t most = size_t{1} << 30);

}  // namespace vexa
